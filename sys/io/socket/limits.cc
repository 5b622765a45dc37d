/* How large socket buffers may be. */
#include "kern/process/limits/limits.h"
#include "abi/errno.h"
#include "abi/resource.h"
#include "io/mbuf/mbuf.h"
#include "io/mbuf/memory.h"
#include "io/socket/loan.h"
#include "io/socket/sockbuf.h"
#include "io/socket/socket.h"
#include "kern/base/system.h"
#include "kern/base/vm_param.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/proc.h"
#include "lib/libkern/minmax.h"
#include "machine/ipl.h"

/* Data in clusters takes an mbuf for each, too. */
static constexpr unsigned long adjusted(unsigned long maximum)
{
    return std::uint64_t{maximum} * MCLBYTES / (msize + MCLBYTES);
}

constinit unsigned long sb_max = 256 * 1024;
constinit unsigned long sb_max_adj = adjusted(256 * 1024);

int sb_max_set(unsigned long maximum)
{
    if (maximum < 16 * 1024)
        return EINVAL;
    spl_guard guard(IPL_SOFTNET);
    sb_max = maximum;
    sb_max_adj = adjusted(maximum);
    return 0;
}

/* The system's own sockets serve all, whichever process happens to need one now. */
static bool is_systems(const socket *so)
{
    constexpr pid_t SYSTEM = 0;
    return so->so_creatorpid == SYSTEM;
}

static std::uint64_t limit_for(const socket *so)
{
    return is_systems(so) ? RLIM_INFINITY : curproc()->p_limit->pl_rlimit[RLIMIT_SBSIZE].rlim_cur;
}

/*
 * Of what packets may have, a user may have three times as much as he leaves for all others.
 * Whatever others fill, that does not bother who has little, nor the system's own sockets: pages
 * may have to go through them to come free.
 */
bool so_takes_too_much(const socket *so)
{
    const long little = long(physmem * PAGE_SIZE / 128);

    return !is_systems(so) && long(so->so_uinfo->ui_packetsize) > max(3 * m_left(), little);
}

/* So much that data flows. Small pieces take much more than there is in them. */
long sbroom_of_little(const sockbuf *sb)
{
    const sockbuf *holder = sbholder(sb);
    /* Programs write to themselves what a pair takes by default, and read it afterwards. */
    const long little = max(long(sb->sb_peer ? 4 * MCLBYTES : 2 * MCLBYTES), long(sb->sb_lowwater));

    return clamp(little - long(max(holder->sb_cc, holder->sb_storage / 2)), 0l, sbfreespace(sb));
}

int sbreserve(sockbuf *sb, unsigned long size, socket *so)
{
    KASSERT_TEXT(!so->so_pcb || solocked(so), "so->so_pcb == NULL || solocked(so)");
    KASSERT(sb->sb_so == so);
    KASSERT(sb_max_adj != 0);
    if (size == 0 || size > sb_max_adj)
        return 0;

    if (!chgsbsize(so->so_uinfo, &sb->sb_highwater, size, limit_for(so)))
        return 0;
    sb->sb_storagemax = min(size * 2, sb_max);
    sb->sb_lowwater = min(sb->sb_lowwater, sb->sb_highwater);
    return 1;
}

void sbrelease(sockbuf *sb, socket *so)
{
    KASSERT(sb->sb_so == so);
    sbflush(sb);
    chgsbsize(so->so_uinfo, &sb->sb_highwater, 0, RLIM_INFINITY);
    sb->sb_storagemax = 0;
}

int soreserve(socket *so, unsigned long send, unsigned long receive)
{
    const unsigned long lowat = max(sock_loan_thresh, MCLBYTES);

    KASSERT_TEXT(!so->so_pcb || solocked(so), "so->so_pcb == NULL || solocked(so)");
    if (!sbreserve(&so->so_snd, max(send, lowat + 512), so))
        return ENOBUFS;
    if (!sbreserve(&so->so_rcv, receive, so)) {
        sbrelease(&so->so_snd, so);
        return ENOBUFS;
    }
    if (so->so_rcv.sb_lowwater == 0)
        so->so_rcv.sb_lowwater = 1;
    if (so->so_snd.sb_lowwater == 0)
        so->so_snd.sb_lowwater = lowat;
    so->so_snd.sb_lowwater = min(so->so_snd.sb_lowwater, so->so_snd.sb_highwater);
    return 0;
}

int soreserve_initial(socket *so, unsigned long send, unsigned long receive)
{
    if (so->so_snd.sb_highwater != 0 && so->so_rcv.sb_highwater != 0)
        return 0;
    return soreserve(so, min(send, sb_max_adj), min(receive, sb_max_adj));
}
