/*
 * Keeps a radix tree of routes for each address family and translates between routes and the
 * tree's nodes. rtbl_init lets the domains put their trees into the array, and has to run before
 * rt_gettable can hand one out. Lookup, insertion and deletion work on such a tree; the walks take
 * a family and find the tree themselves. No function here takes a lock, so callers must keep
 * changes and walks apart.
 */
#include "net/route/table.h"
#include "abi/errno.h"
#include "abi/socket.h"
#include "io/socket/domain.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"

/* By family. Their keys are the destinations, already masked. */
static constinit radix_node_head *rt_tables[AF_MAX + 1] = {};

/* An address is a key as it stands: its first byte is its length. */
static radix_key key_of(const sockaddr *address)
{
    return reinterpret_cast<radix_key>(address);
}

static rtentry *entry_of(radix_node *leaf)
{
    if (!leaf || leaf->rn_flags & RNF_ROOT)
        return nullptr;
    return reinterpret_cast<rtentry *>(leaf);
}

void rtbl_init()
{
    for (const domain &dom : domains) {
        if (!dom.dom_rtattach)
            continue;
        KASSERT(dom.dom_maxrtkey <= max_keylen);
        dom.dom_rtattach(&rt_tables[dom.dom_family], dom.dom_rtoffset);
    }
}

int rt_inithead(radix_node_head **slot, int bit_offset)
{
    // A slot that is already filled keeps its tree and the routes in it.
    if (!*slot) {
        auto *head = kmem_new<radix_node_head>();
        rn_inithead0(head, bit_offset);
        *slot = head;
    }
    return 1;
}

radix_node_head *rt_gettable(int family)
{
    // As unsigned, a negative family becomes a huge number: -1 turns into 4294967295 and fails the
    // one comparison.
    return unsigned(family) <= AF_MAX ? rt_tables[family] : nullptr;
}

rtentry *rt_matchaddr(const radix_node_head *table, const sockaddr *destination)
{
    return entry_of(rn_match(key_of(destination), table));
}

rtentry *rt_lookup(const radix_node_head *table, const sockaddr *destination,
                   const sockaddr *netmask)
{
    return entry_of(rn_lookup(key_of(destination), key_of(netmask), table));
}

int rt_addaddr(radix_node_head *table, rtentry *rt, const sockaddr *netmask)
{
    // The tree links the entry's own rt_nodes, so the entry must stay in place until rt_deladdr. A
    // null from rn_addroute means that key and mask are taken.
    return rn_addroute(key_of(rt->_rt_key), key_of(netmask), table, rt->rt_nodes) ? 0 : EEXIST;
}

rtentry *rt_deladdr(radix_node_head *table, const sockaddr *destination, const sockaddr *netmask)
{
    radix_node *leaf = rn_delete(key_of(destination), key_of(netmask), table);

    // A leaf that is still marked active would leave the tree pointing at an entry its caller may
    // free.
    if (leaf && leaf->rn_flags & (RNF_ACTIVE | RNF_ROOT))
        panic("rt_deladdr");
    return entry_of(leaf);
}

void rt_assert_inactive(const rtentry *rt)
{
    if (rt->rt_nodes[0].rn_flags & (RNF_ACTIVE | RNF_ROOT))
        panic("rtfree 2");
}

bool rt_refines(const sockaddr *mask, const sockaddr *other)
{
    return rn_refines(key_of(mask), key_of(other));
}

// Carries function and argument through the tree's single pointer. It lives on the stack of the
// walk that uses it.
struct rtbl_visitor {
    int (*function)(rtentry *, void *);
    void *argument;
};

static int visit_entry(radix_node *leaf, void *argument)
{
    auto *visitor = static_cast<rtbl_visitor *>(argument);

    return visitor->function(entry_of(leaf), visitor->argument);
}

int rt_walktree(int family, int (*function)(rtentry *, void *), void *argument)
{
    rtbl_visitor visitor = {function, argument};
    const radix_node_head *table = rt_gettable(family);

    // A family without routes gives 0, just like a walk that ran to its end.
    return table ? rn_walktree(table, visit_entry, &visitor) : 0;
}

rtentry *rtbl_search_matched_entry(int family, int (*matcher)(rtentry *, void *), void *argument)
{
    rtbl_visitor visitor = {matcher, argument};
    const radix_node_head *table = rt_gettable(family);

    return table ? entry_of(rn_search_matched(table, visit_entry, &visitor)) : nullptr;
}
