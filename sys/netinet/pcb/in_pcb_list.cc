/*
 * Answers a sysctl request with one pcbinfo record for each control block of a protocol's table
 * that the caller may see. The handler checks the request and then walks the table under
 * softnet_lock. describe_inpcb fills a single kernel buffer, which is copied out with the lock
 * given up before the next block is described. Counting goes on when the program's room is used
 * up, so that the length reported covers the whole list.
 */
#include "netinet/pcb/in_pcb_list.h"
#include "abi/errno.h"
#include "abi/pcbinfo.h"
#include "io/socket/domain.h"
#include "io/socket/socket.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "lib/libkern/minmax.h"
#include "netinet/ip/in.h"
#include "netinet/pcb/in_pcb.h"

static constexpr int SPARE = 20; /* for sockets that appear before the program asks again */

/* Who may not see kernel addresses gets something else that tells records apart. */
static std::uint64_t identity(const void *record, bool expose)
{
    std::uint64_t shown = reinterpret_cast<std::uintptr_t>(record);

    if (!expose && record)
        hash_value(&shown, sizeof(shown), &record, sizeof(record));
    return shown;
}

static void describe_inpcb(const inpcb *inp, bool expose, pcbinfo *info) REQUIRES(softnet_lock)
{
    const socket *so = inp->inp_socket;

    *info = {.pi_pcb = identity(inp, expose),
             .pi_ppcb = identity(inp->inp_protocb, expose),
             .pi_socket = identity(so, expose),
             .pi_family = so->so_proto->pr_domain->dom_family,
             .pi_type = so->so_proto->pr_type,
             .pi_protocol = so->so_proto->pr_protocol,
             .pi_pflags = std::int32_t(inp->inp_flags),
             .pi_sostate = so->so_state,
             .pi_prstate = inp->inp_state,
             .pi_rcvq = so->so_rcv.sb_cc,
             .pi_sndq = so->so_snd.sb_cc};
    inpcb_fetch_sockaddr(inp, satosin(&info->pi_src));
    // The assignment above zeroes what it does not name, so without a peer pi_dst stays zero and
    // shows nothing of the block described before in the same buffer.
    if (inp->inp_state == INPCB_ST_CONNECTED)
        inpcb_fetch_peeraddr(inp, satosin(&info->pi_dst));
    // The protocol's own function runs last and may therefore replace what was filled in here.
    if (inp->inp_table->inpt_describe)
        inp->inp_table->inpt_describe(inp, info);
}

int sysctl_inpcblist(const sysctl_request *request, const sysctlnode *node)
{
    if (request->namelen == 1 && request->name[0] == CTL_QUERY)
        return sysctl_query(request, node);
    if (request->namelen != 4 || (request->oldp && request->name[2] != sizeof(pcbinfo)))
        return EINVAL;

    auto *table = static_cast<inpcbtable *>(node->sysctl_data.low);
    const bool expose = get_expose_address(curproc()) != 0;
    // Counts whole records: room for two and a half gives 2. Without oldp it is 0, so nothing is
    // copied and the blocks are merely counted.
    std::size_t room = request->oldp ? *request->oldlenp / sizeof(pcbinfo) : 0;
    // A negative fourth number sets no limit of its own.
    if (request->name[3] >= 0)
        room = min(room, std::size_t(request->name[3]));
    std::size_t count = 0;
    int error = 0;

    const tree_unlocked open;
    auto *info = kmem_new<pcbinfo>();
    mutex_enter(softnet_lock);
    inpcb_walk(table, [&](const inpcb *inp) LETS_GO(softnet_lock) {
        // The callback returns nothing to the walk, so after a failed copy the remaining visits
        // end here.
        if (error || kauth_authorize_network(kauth_cred_get(), KAUTH_NETWORK_SOCKET,
                                             KAUTH_REQ_NETWORK_SOCKET_SEE, inp->inp_socket) != 0)
            return;
        // The place uses the count before it is raised. With room for 2, the first two blocks go
        // to places 0 and 1; the third makes count 3 and is not copied.
        const std::size_t place = count++ * sizeof(pcbinfo);
        if (count > room)
            return;
        /*
         * The program's memory may have to be brought in, and the network does not wait for that.
         */
        describe_inpcb(inp, expose, info);
        // From here until the lock is taken again inp may vanish, so the copy uses info alone.
        mutex_exit(softnet_lock);
        error = sysctl_copyout(request->l, info, request->oldp + place, sizeof(*info));
        preempt_point();
        mutex_enter(softnet_lock);
    });
    mutex_exit(softnet_lock);
    kmem_delete(info);
    *request->oldlenp = (count + (request->oldp ? 0 : SPARE)) * sizeof(pcbinfo);
    return error;
}
