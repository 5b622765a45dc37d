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
#include <climits>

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
 * All buffers together may have an eighth of the memory, and somewhat more for the superuser's
 * sake. The nearer they are to that, the less may be in each, but so much always that data flows.
 * Whatever others fill, that does not bother a user with few buffers, nor the system's own sockets:
 * pages may have to go through them to come free.
 */
static long share_of(const sockbuf *sb, unsigned long least) REQUIRES(lock_of(sb))
{
    const unsigned long sixteenth = physmem * PAGE_SIZE / 16;
    const uidinfo *user = sb->sb_so->so_uinfo;

    if (is_systems(sb->sb_so) || user->ui_sbsize <= sixteenth / 8)
        return LONG_MAX;
    const unsigned long all = sixteenth * (user->ui_uid == 0 ? 3 : 2);
    const unsigned long used = m_memory();

    return long(max(used < all ? (all - used) / 16 : 0, least));
}

long sbroom_of_share(const sockbuf *sb)
{
    const sockbuf *holder = sb->sb_peer ? sb->sb_peer : sb;
    /* Programs write to themselves what a pair takes by default, and read it afterwards. */
    const unsigned long least = sb->sb_peer ? 4 * MCLBYTES : 2 * MCLBYTES;
    const long share = max(share_of(sb, least), long(sb->sb_lowwater));

    if (sb->sb_peer && long(holder->sb_storage / 2) >= share)
        return 0; /* small messages take much more than there is in them */
    return clamp(share - long(holder->sb_cc), 0l, sbfreespace(sb));
}

/* What has come is not refused lightly: it would have to come again. */
bool sbhas_share(const sockbuf *sb, unsigned long elsewhere)
{
    return long(sb->sb_storage + elsewhere) >= share_of(sb, 8 * MCLBYTES);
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
