/* What a mount was asked for, and what its server can do. */
#include "nfs/settings.h"
#include "kern/auth/cred.h"
#include "lib/libkern/minmax.h"
#include "nfs/node/attributes.h"
#include "nfs/node/ops.h"
#include "nfs/rpc/request.h"
#include "nfs/rpc/transport.h"
#include <bit>

static constexpr int unit = 512; /* of all transfers */

// The mask rounds down to a multiple of 512, which works because 512 is a power of two: 1000
// becomes 512. What is below one unit would become 0, so 300 gets 512 as well.
static constexpr int whole_units(int size)
{
    return max(size & -unit, unit);
}

/* In version 2 by the protocol, over datagrams by how long one can be. */
static int most_at_once(const nfsmnt *nmp)
{
    if (!nmp->version3())
        return 8192;
    return nmp->nm_socktype == SOCK_DGRAM ? 61440 : 65536;
}

/*
 * Files are read and written in blocks of that size, which is a power of two. Once there are files,
 * it stays: transfers and swap go by the numbers of blocks.
 */
static void choose_block_size(nfsmnt *nmp)
{
    // The smaller of the two, so that one block fits into a single transfer either way.
    const int size = min(nmp->nm_readsize, nmp->nm_writesize);

    if (nmp->nm_rootvp)
        return;
    // The lowest bit set gives the largest power of two that divides the size, so that transfers
    // are whole blocks: 61440 is 15 * 4096 and gives a shift of 12, 65536 gives 16. A block is
    // never smaller than one of the device.
    nmp->nm_vfsmount->mnt_fs_bshift =
        max(std::countr_zero(unsigned(size)), nmp->nm_vfsmount->mnt_dev_bshift);
}

static void set_times(nfsmnt *nmp, const nfs_args &args)
{
    const int second = nfs_ticks_a_second();

    // `timeo` is in tenths of a second and is rounded to the nearest tick: at 5 ticks a second, 33
    // becomes (165 + 5) / 10 = 17. The limit of 10000 comes before the multiplication, to keep it
    // from overflowing. The result is between a second and a minute.
    if (args.flags & NFSMNT_SETTIMEOUT && args.timeo > 0)
        nmp->nm_timeout = clamp((min(args.timeo, 10000) * second + 5) / 10, second, 60 * second);
    if (args.flags & NFSMNT_SETTRIES && args.retrans > 1)
        nmp->nm_maxtries = min(args.retrans, NFS_MAX_RESENDS);
    if (args.flags & NFSMNT_SETDEADAFTER && args.deadthresh >= 1 && args.deadthresh <= 9)
        nmp->nm_deadafter = args.deadthresh;
}

static void set_sizes(nfsmnt *nmp, const nfs_args &args)
{
    const int most = most_at_once(nmp);

    if (args.flags & NFSMNT_SETWSIZE && args.wsize > 0)
        nmp->nm_writesize = whole_units(args.wsize);
    if (args.flags & NFSMNT_SETRSIZE && args.rsize > 0)
        nmp->nm_readsize = whole_units(args.rsize);
    // These limits hold for sizes that were not given this time, too: a mount that changes to
    // datagrams must not keep 65536 from its stream.
    nmp->nm_writesize = min(nmp->nm_writesize, most);
    nmp->nm_readsize = min(nmp->nm_readsize, most);
    // Without a size of its own, a directory read follows the new read size, so this has to come
    // after that one has been limited.
    if (args.flags & NFSMNT_SETDIRSIZE && args.readdirsize > 0)
        nmp->nm_dirsize = min(whole_units(args.readdirsize), 8192);
    else if (args.flags & NFSMNT_SETRSIZE)
        nmp->nm_dirsize = nmp->nm_readsize;
    nmp->nm_dirsize = min(nmp->nm_dirsize, most);
    choose_block_size(nmp);
}

namespace
{
/* All that a socket is made for. */
struct connection {
    // Sizes count as well, since a socket's buffers depend on them. Of the flags, only these two
    // make a difference to the socket.
    explicit connection(const nfsmnt *nmp)
        : flags(nmp->nm_flag & (NFSMNT_NOCONNECT | NFSMNT_LOWPORT)), type(nmp->nm_socktype),
          protocol(nmp->nm_sockproto), read_size(nmp->nm_readsize), write_size(nmp->nm_writesize),
          directory_size(nmp->nm_dirsize)
    {
    }
    bool operator==(const connection &) const = default;

    int flags, type, protocol, read_size, write_size, directory_size;
};
} // namespace

void nfs_decode_args(nfsmnt *nmp, const nfs_args &args)
{
    // Taken before anything is stored, to be compared with the outcome at the end.
    const connection before(nmp);
    int flags = args.flags;

    if (args.sotype == SOCK_STREAM)
        flags &= ~NFSMNT_NOCONNECT;
    if (!(flags & NFSMNT_VERS3))
        flags &= ~NFSMNT_XLATECOOKIE;
    // The flags are replaced as a whole, while a number that is not given keeps its old value.
    // Flags and socket type must be stored before set_sizes(), which takes its limits from the
    // mount.
    nmp->nm_flag = flags;
    nmp->nm_socktype = args.sotype;
    nmp->nm_sockproto = args.proto;
    set_times(nmp, args);
    set_sizes(nmp, args);
    // As unsigned, a negative number is huge and fails the test, too.
    if (flags & NFSMNT_SETGROUPS && unsigned(args.maxgrouplist) <= NGROUPS)
        nmp->nm_maxgroups = args.maxgrouplist;
    if (flags & NFSMNT_SETRAHEAD && unsigned(args.readahead) <= 32)
        nmp->nm_rablocks = args.readahead;
    // Last, so that whoever connects again finds all of the new settings.
    if (!(connection(nmp) == before))
        nfs_safedisconnect(nmp);
}

// The new value is complete before it is assigned, so the address can be taken from the very
// structure that is overwritten. The timeout goes back to tenths of a second and may differ from
// what was given: at 5 ticks a second, 33 was stored as 17 ticks and is shown as 34.
void nfs_describe_args(const nfsmnt *nmp, nfs_args *args)
{
    *args = {.version = NFS_ARGS_VERSION,
             .addr = args->addr,
             .addrlen = args->addrlen,
             .sotype = nmp->nm_socktype,
             .proto = nmp->nm_sockproto,
             .flags = nmp->nm_flag,
             .wsize = nmp->nm_writesize,
             .rsize = nmp->nm_readsize,
             .readdirsize = nmp->nm_dirsize,
             .timeo = nmp->nm_timeout * 10 / nfs_ticks_a_second(),
             .retrans = nmp->nm_maxtries,
             .maxgrouplist = nmp->nm_maxgroups,
             .readahead = nmp->nm_rablocks,
             .deadthresh = nmp->nm_deadafter};
}

struct nfsv3_fsinfo {
    be32 rtmax;
    be32 rtpref;
    be32 rtmult;
    be32 wtmax;
    be32 wtpref;
    be32 wtmult;
    be32 dtpref;
    be64 maxfilesize;
    nfs_wire_time time_delta;
    be32 properties;
};
// 7 * 4 + 8 + 8 + 4: no padding may get in, although `maxfilesize` begins at byte 28.
static_assert(sizeof(nfsv3_fsinfo) == 48);

/* What the server likes best, unless somebody has chosen; and never more than it can take. */
static int adapt(int size, bool chosen, std::uint32_t preferred, std::uint32_t most)
{
    // Rounded up to a unit, and only ever to make the size smaller: with 32768 set, a preference
    // of 10000 gives 10240. Preferences below one unit are ignored.
    if (!chosen && preferred >= unit && preferred < unsigned(size))
        size = int((preferred + unit - 1) & -unit);
    // The limit is rounded down, as it must not be exceeded: 10000 gives 9728. One below 512 is
    // taken as it is, and 0 means that the server named none.
    if (most > 0 && most < unsigned(size))
        size = most < unit ? int(most) : int(most & -unit);
    return size;
}

int nfs_fsinfo(nfsmnt *nmp, vnode *vp, kauth_cred *cred, lwp *l)
{
    nfs_call call(VTONFS(vp), NFSPROC_FSINFO);
    nfs_reply reply;

    const int error = nfs_request(call, cred, l, &reply);
    // The attributes stand in front of the record, and come with a refusal as well, so they are
    // read before the error is looked at.
    if (reply)
        nfsm_postop_attributes(reply, vp, NAC_NOTRUNC);
    if (error)
        return error;
    const auto *info = reply.record<nfsv3_fsinfo>();
    if (!info)
        return reply.error();
    const int flags = nmp->nm_flag;
    nmp->nm_writesize =
        adapt(nmp->nm_writesize, flags & NFSMNT_SETWSIZE, info->wtpref, info->wtmax);
    nmp->nm_readsize = adapt(nmp->nm_readsize, flags & NFSMNT_SETRSIZE, info->rtpref, info->rtmax);
    // Here the server's preference counts even if a size was given with the mount.
    nmp->nm_dirsize = adapt(nmp->nm_dirsize, false, info->dtpref, info->rtmax);
    nmp->nm_maxfilesize = info->maxfilesize ? std::uint64_t{info->maxfilesize} : ~std::uint64_t{0};
    choose_block_size(nmp);
    // Set only after success, so that ask_for_space() tries again after a failure.
    mutex_guard guard(nmp->nm_lock);
    nmp->nm_state |= NMS_FSINFODONE;
    return 0;
}
