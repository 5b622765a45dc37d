/* The algorithms by name. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/string.h"
#include "netinet/tcp/congestion/congctl.h"

// Keeps a list of congestion algorithms, each a name with its table of functions, and counts the
// connections that use each one. Registering adds to the list and rebuilds the string of names.
// Selecting finds an entry by name and makes it either the default or the algorithm of one
// connection. A connection stores only the table's address, so releasing it or changing its
// algorithm searches the list by that address to find the count.
struct tcp_congctlent {
    tailq_link<tcp_congctlent> link;
    const tcp_congctl *vector;
    unsigned users; /* connections */
    char name[TCPCC_MAXLEN];
};

constinit char tcp_congctl_global_name[TCPCC_MAXLEN] = {};
constinit char tcp_congctl_avail[10 * TCPCC_MAXLEN] = {};

static constinit tailq<tcp_congctlent, &tcp_congctlent::link> tcp_congctlhd;
static constinit const tcp_congctlent *tcp_congctl_global = nullptr;

static tcp_congctlent *find_congctl(const char *name)
{
    for (tcp_congctlent &entry : tcp_congctlhd) {
        if (strcmp(entry.name, name) == 0)
            return &entry;
    }
    return nullptr;
}

static tcp_congctlent *find_congctl(const tcp_congctl *vector)
{
    for (tcp_congctlent &entry : tcp_congctlhd) {
        if (entry.vector == vector)
            return &entry;
    }
    return nullptr;
}

static void tcp_congctl_fillnames()
{
    tcp_congctl_avail[0] = '\0';
    for (const tcp_congctlent &entry : tcp_congctlhd) {
        if (tcp_congctl_avail[0])
            strlcat(tcp_congctl_avail, " ", sizeof(tcp_congctl_avail));
        strlcat(tcp_congctl_avail, entry.name, sizeof(tcp_congctl_avail));
    }
}

int tcp_congctl_register(const char *name, const tcp_congctl *vector)
{
    if (find_congctl(name))
        return EEXIST;
    auto *entry = kmem_new<tcp_congctlent>();
    entry->vector = vector;
    strlcpy(entry->name, name, sizeof(entry->name));
    tcp_congctlhd.push_back(entry);
    tcp_congctl_fillnames();
    // The first to be registered becomes the default. It must be in the list by now, because the
    // selection looks it up by name.
    if (!tcp_congctl_global)
        tcp_congctl_select(nullptr, entry->name);
    return 0;
}

int tcp_congctl_unregister(const char *name)
{
    tcp_congctlent *entry = find_congctl(name);

    if (!entry)
        return ENOENT;
    // The default is not counted in `users`, so it is checked by itself. An entry in use has to
    // stay, or its connections would not find their count again.
    if (entry == tcp_congctl_global || entry->users)
        return EBUSY;
    tcp_congctlhd.remove(entry);
    kmem_delete(entry);
    tcp_congctl_fillnames();
    return 0;
}

int tcp_congctl_select(tcpcb *tp, const char *name)
{
    KASSERT(name);
    tcp_congctlent *entry = find_congctl(name);

    if (!entry)
        return EINVAL;
    if (!tp) {
        tcp_congctl_global = entry;
        strlcpy(tcp_congctl_global_name, entry->name, sizeof(tcp_congctl_global_name));
        return 0;
    }
    // The old count goes down before the new one goes up, so choosing the same algorithm again
    // leaves it as it was: 1, 0, 1.
    if (tp->t_congctl)
        find_congctl(tp->t_congctl)->users--;
    tp->t_congctl = entry->vector;
    entry->users++;
    return 0;
}

// Once for each connection: `t_congctl` stays set, and a second call would count down again.
void tcp_congctl_release(tcpcb *tp)
{
    KASSERT(tp->t_congctl);
    find_congctl(tp->t_congctl)->users--;
}

const char *tcp_congctl_bystruct(const tcp_congctl *tcc)
{
    KASSERT(tcc);
    const tcp_congctlent *entry = find_congctl(tcc);

    return entry ? entry->name : nullptr;
}

void tcp_congctl_init()
{
    tcp_congctl_register("reno", &tcp_reno_ctl);
    tcp_congctl_register("newreno", &tcp_newreno_ctl);
    tcp_congctl_register("cubic", &tcp_cubic_ctl);
    // Until here "reno" is the default, as the first in the list.
    tcp_congctl_select(nullptr, "newreno");
}
