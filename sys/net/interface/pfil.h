/*
 * Packet-filter hooks: places where a filter sees the packets that pass, may change or take them,
 * and hears of interfaces and addresses that come and go.
 *
 * A place is a pfil_head. Whoever runs it knows nothing of the hooks, and takes no lock: each list
 * exists twice, a writer fills the one that is not in use and then switches over. Where there is no
 * hook, running costs one look at the list.
 */
#pragma once

#include "kern/sync/psref.h"
#include "lib/libkern/list.h"
#include <cstdint>

struct ifaddr;
struct ifnet;
struct mbuf;

/* Not 0, or no packet any more: the hook has taken it. */
using pfil_func = int(void *argument, mbuf **, ifnet *, int direction);
using pfil_event_func = void(void *argument, unsigned long command, void *object);

enum : int {
    PFIL_IN = 0x1,
    PFIL_OUT = 0x2,
    PFIL_ALL = PFIL_IN | PFIL_OUT,
    PFIL_IFADDR = 0x8, /* events; the command is that of the ioctl */
    PFIL_IFNET = 0x10, /* the command is one of these: */

    PFIL_IFNET_ATTACH = 0,
    PFIL_IFNET_DETACH = 1,
};

/* What a head belongs to, and what its key says. */
enum : int {
    PFIL_TYPE_AF = 1,    /* a family: its number */
    PFIL_TYPE_IFNET = 2, /* an interface; null: all of them */
};

inline constexpr unsigned PFIL_MAX_HOOKS = 8;

struct pfil_hook {
    void (*hook_func)(); /* a pfil_func or pfil_event_func */
    void *hook_arg;
};

struct pfil_list {
    pfil_hook hooks[PFIL_MAX_HOOKS];
    unsigned nhooks;
    psref_target psref; /* who runs them */
};

struct pfil_listset {
    pfil_list *active;
    pfil_list lists[2];
};

struct pfil_head {
    pfil_listset ph_in;
    pfil_listset ph_out;
    pfil_listset ph_ifaddr;
    pfil_listset ph_ifnet;
    int ph_type;
    void *ph_key;
    list_link<pfil_head> ph_list;
};

extern "C" {
void pfil_init();

pfil_head *pfil_head_create(int type, void *key); /* null: there is one already */
void pfil_head_destroy(pfil_head *);
pfil_head *pfil_head_get(int type, void *key);

/*
 * Hooks for PFIL_IN stand before those that were there, others behind them. ENOSPC, EEXIST. From
 * threads only.
 */
int pfil_add_hook(pfil_func *, void *argument, int directions, pfil_head *);
int pfil_remove_hook(pfil_func *, void *argument, int directions, pfil_head *);
int pfil_add_ihook(pfil_event_func *, void *argument, int event, pfil_head *);
int pfil_remove_ihook(pfil_event_func *, void *argument, int event, pfil_head *);

/* After a result other than 0, and when there is no packet any more, it is not the caller's. */
int pfil_run_filters(pfil_head *, mbuf **, ifnet *, int direction);
void pfil_run_addrhooks(pfil_head *, unsigned long command, ifaddr *);
void pfil_run_ifhooks(pfil_head *, unsigned long command, ifnet *);
}

/* The same for places that every packet passes. */
inline int pfil_run_hooks(pfil_head *head, mbuf **packet, ifnet *ifp, int direction)
{
    if (!head || (direction == PFIL_IN ? head->ph_in : head->ph_out).active->nhooks == 0)
        return 0;
    return pfil_run_filters(head, packet, ifp, direction);
}
