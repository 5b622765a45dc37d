/*
 * Keeps the attributes that servers send with their replies, and decides how long they are
 * believed. A record of either protocol version becomes a vattr, and replaces the node's own under
 * `v_interlock` if it is newer, judged by when the call was sent. If that changes the size of a
 * regular file, its pages are reloaded, at once or later by nfs_delayedtruncate. nfs_getattrcache
 * hands out the copy until nfs_attrtimeo or an invalidation ends it. After changes made by this
 * client, nfsm_wcc_data compares the state before them with what was known, so that its own
 * changes do not spoil its caches.
 */
#include "nfs/node/attributes.h"
#include "abi/errno.h"
#include "abi/stat.h"
#include "kern/base/printf.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include "lib/libkern/minmax.h"
#include "nfs/node/ops.h"
#include "nfs/rpc/request.h"
#include "vfs/file/pages.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/spec.h"

static timespec time_of(const nfs_wire_time &time)
{
    // The seconds are unsigned on the wire, so a time is never before 1970.
    return {std::uint32_t{time.seconds}, std::int32_t(std::uint32_t{time.fraction})};
}

static timespec time_of_version2(const nfs_wire_time &time)
{
    const std::uint32_t microseconds = time.fraction;

    // Version 2 counts microseconds: 250000 become 250000000 nanoseconds. All ones stand for no
    // fraction and become 0, since multiplied they would be no valid time.
    return {std::uint32_t{time.seconds},
            microseconds == nfs_xdrneg1 ? 0 : std::int32_t(microseconds * 1000)};
}

static std::int32_t block_size(const vnode *vp, vtype type, std::int32_t of_files)
{
    switch (type) {
    case VDIR:
        return 512;
    case VBLK:
        return 2048;
    case VCHR:
        return 65536;
    default:
        // Version 3 tells no block size and passes 0, so files get the transfer size of the mount.
        return of_files > 0 ? of_files : std::int32_t(vp->v_mount->mnt_stat.f_iosize);
    }
}

/* What stands in both records at the same place, and what no server tells. */
template <class Record>
static vattr common_attributes(const vnode *vp, const Record &from)
{
    vattr va = {};

    // Version 2 has the file type in the same word: of 0100644 only 0644 stays.
    va.va_mode = from.mode & ALLPERMS;
    va.va_nlink = from.nlink;
    va.va_uid = from.uid;
    va.va_gid = from.gid;
    va.va_fsid = std::uint32_t(vp->v_mount->mnt_stat.f_fsidx.val[0]);
    va.va_birthtime = {VNOVAL, VNOVAL};
    return va;
}

/* The first attributes of a node say what it is. */
static void settle(vnode *vp, const vattr &va)
{
    nfsnode *np = VTONFS(vp);

    // This runs only while the type is VNON, so a node keeps the type and the operations that it
    // gets here.
    vp->v_type = va.va_type;
    np->n_mtime = va.va_mtime;
    switch (vp->v_type) {
    case VREG:
        // Only regular files have this lock, so nobody may take it for another type.
        mutex_init(&np->n_commitlock, MUTEX_DEFAULT, IPL_NONE);
        break;
    case VFIFO:
        vp->v_op = fifo_nfsv2nodeop_p;
        break;
    case VBLK:
    case VCHR:
        // From now on calls go to the device on this machine, not to the server.
        vp->v_op = spec_nfsv2nodeop_p;
        spec_node_init(vp, va.va_rdev);
        break;
    default:
        break;
    }
}

/* The file's end has moved on the server: its pages are read again. */
static void reload_pages(vnode *vp)
{
    // The node's lock comes before that of the pages, which VOP_PUTPAGES releases. The node stays
    // locked until the new size is set, so that no one works with the old end in between.
    genfs_node_wrlock(vp);
    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    // Dirty pages are written and waited for before all are freed, so nothing that was written
    // here gets lost.
    VOP_PUTPAGES(vp, 0, 0, PGO_CLEANIT | PGO_SYNCIO | PGO_FREE);
    uvm_vnp_setsize(vp, off_t(VTONFS(vp)->n_size));
    genfs_node_unlock(vp);
}

void nfs_delayedtruncate(vnode *vp)
{
    nfsnode *np = VTONFS(vp);

    if (!(np->n_flag & NTRUNCDELAYED))
        return;
    // Cleared before the pages are reloaded: if the size changes again meanwhile, the flag that is
    // set then survives.
    np->n_flag &= ~NTRUNCDELAYED;
    reload_pages(vp);
}

/* A device or FIFO is used here, and the server hears of it later. */
static void copy_out(const nfsnode *np, vattr *vap)
{
    *vap = *np->n_vattr;
    // The node's own size counts, as writes here may have moved the end already.
    vap->va_size = np->n_size;
    if (!(np->n_flag & NCHG))
        return;
    // Times of use on this machine take the place of the server's until it is told.
    if (np->n_flag & NACC)
        vap->va_atime = np->n_atim;
    if (np->n_flag & NUPD)
        vap->va_mtime = np->n_mtim;
}

static bool same_rights(const vattr &a, const vattr &b)
{
    // The change time counts too: rights can change on the server without any trace in owner or
    // mode.
    return a.va_uid == b.va_uid && a.va_gid == b.va_gid && a.va_mode == b.va_mode &&
           nfs_same_time(a.va_ctime, b.va_ctime);
}

static bool is_newer(const nfsnode *np, const vattr &va, const timespec &asked)
{
    const vattr &known = *np->n_vattr;

    // What is known came before this question was sent, so the answer is later. Known since second
    // 10, asked at 12: newer. Asked at 8, the two calls overlapped, and the change time must tell.
    if (np->n_attrcame < asked)
        return true;
    if (!nfs_same_time(known.va_ctime, va.va_ctime))
        return known.va_ctime < va.va_ctime;
    // With equal change times, an answer asked before the last change or invalidation is refused,
    // and so is one with a smaller size, which may be from before a write.
    return np->n_attrsince < asked && va.va_size >= known.va_size;
}

/* Replace what is known, if it is older. Has the file another size than it had here? */
static bool replace(vnode *vp, const vattr &va, const timespec &asked, int flags)
{
    nfsnode *np = VTONFS(vp);

    // A reply to a change made here is taken in any case.
    if (!(flags & NAC_CHANGED) && !is_newer(np, va, asked))
        return false;
    nanouptime(&np->n_attrcame);
    // Other rights make the remembered answer of the server worthless.
    if (!same_rights(*np->n_vattr, va))
        np->n_accstamp = -1;
    *np->n_vattr = va;
    /* What was written here may still be on its way. */
    const bool ahead = np->n_flag & NMODIFIED && va.va_size < np->n_size;
    // Written here up to 8192, and the server says 4096: its size is ignored and 8192 stays. If it
    // says 12288, somebody else has extended the file, and its pages must be read again.
    const bool resized = !ahead && va.va_size != np->n_size;
    np->n_resized += resized;
    np->n_grown += va.va_size > np->n_size;
    if (ahead)
        np->n_vattr->va_size = np->n_size;
    else
        np->n_size = va.va_size;
    // Answers to questions sent before this moment can no longer renew the stamp.
    if (flags & NAC_CHANGED)
        np->n_attrsince = np->n_attrcame;
    // An answer asked before the last invalidation may be stored, but does not make the cache
    // valid again.
    if (flags & NAC_CHANGED || np->n_attrsince < asked)
        np->n_attrstamp = time_second;
    return resized;
}

static int load_attributes(vnode *vp, const vattr &va, const timespec &asked, vattr *vap, int flags)
{
    /* Whoever reads ahead may reach beyond the end, and that is an offset as well. */
    constexpr std::uint64_t longest = 0x7fffffff00000000;

    // Checked before anything is touched, so a bad size leaves the node as it was. The limit stays
    // 4 GiB below the largest offset.
    if (va.va_size > min(VFSTONFS(vp->v_mount)->nm_maxfilesize, longest))
        return EFBIG;
    if (vp->v_type == VNON)
        settle(vp, va);
    bool resized;
    {
        // The lock covers only the replacement and the copy. Reloading pages sleeps, so it waits
        // until the lock is released.
        mutex_guard guard(*vp->v_interlock);
        resized = replace(vp, va, asked, flags);
        if (vap)
            copy_out(VTONFS(vp), vap);
    }
    if (!resized || vp->v_type != VREG)
        return 0;
    // For a caller that cannot have the pages reloaded now: nfs_delayedtruncate does it later.
    if (flags & NAC_NOTRUNC)
        VTONFS(vp)->n_flag |= NTRUNCDELAYED;
    else
        reload_pages(vp);
    return 0;
}

int nfs_loadattrcache(vnode *vp, const nfsv3_fattr *from, const timespec &asked, vattr *vap,
                      int flags)
{
    const std::uint32_t major = from->rdev_major, minor = from->rdev_minor;
    vattr va = common_attributes(vp, *from);

    va.va_type = vtype(from->type & 7); /* the numbers are the same */
    // The major number goes to bits 8 to 19, the minor's low 8 bits stay at the bottom, and its
    // upper ones go to bit 20 and above. Major 4 and minor 300 (0x12c) give 0x10042c.
    va.va_rdev =
        std::int32_t((major << 8 & 0x000fff00) | (minor << 12 & 0xfff00000) | (minor & 0xff));
    va.va_blocksize = block_size(vp, va.va_type, 0);
    va.va_size = from->size;
    va.va_bytes = from->used;
    va.va_fileid = from->fileid;
    va.va_atime = time_of(from->atime);
    va.va_mtime = time_of(from->mtime);
    va.va_ctime = time_of(from->ctime);
    return load_attributes(vp, va, asked, vap, flags);
}

int nfs_loadattrcache(vnode *vp, const nfsv2_fattr *from, const timespec &asked, vattr *vap,
                      int flags)
{
    static constexpr vtype types[] = {VNON, VREG, VDIR, VBLK, VCHR, VLNK, VNON, VNON};
    const auto device = std::int32_t(std::uint32_t{from->rdev});
    vattr va = common_attributes(vp, *from);

    // The mask keeps the index within the eight entries, whatever the server sends.
    va.va_type = types[from->type & 7];
    // Version 2 has no type for sockets, for example. The type bits of the mode know more: 0140755
    // is one.
    if (va.va_type == VNON || va.va_type == VREG)
        va.va_type = IFTOVT(from->mode);
    // Nor has it one for FIFOs: they come as character devices with the number -1.
    if (va.va_type == VCHR && device == -1)
        va.va_type = VFIFO;
    va.va_rdev = device;
    va.va_blocksize = block_size(vp, va.va_type, std::int32_t(std::uint32_t{from->blocksize}));
    va.va_size = from->size;
    // Blocks are of 512 bytes here, whatever the block size says: 8 blocks are 4096 bytes.
    va.va_bytes = std::int32_t(from->blocks * 512u);
    va.va_fileid = std::int32_t(std::uint32_t{from->fileid});
    va.va_atime = time_of_version2(from->atime);
    va.va_mtime = time_of_version2(from->mtime);
    /* What would be the rest of this time tells apart the files that had the same handle. */
    va.va_ctime = {std::uint32_t{from->ctime.seconds}};
    va.va_gen = from->ctime.fraction;
    return load_attributes(vp, va, asked, vap, flags);
}

template <class Record>
static void load_next(nfs_reply &reply, vnode *vp, vattr *vap, int flags)
{
    const auto *record = reply.record<Record>();

    // The reply was too short, and the node stays as it is.
    if (!record)
        return;
    // The error is put into the reply, where callers look for it after they have read everything.
    if (int error = nfs_loadattrcache(vp, record, reply.asked, vap, flags))
        reply.fail(error);
}

void nfsm_loadattrcache(nfs_reply &reply, vnode *vp, vattr *vap, int flags)
{
    if (VFSTONFS(vp->v_mount)->version3())
        load_next<nfsv3_fattr>(reply, vp, vap, flags);
    else
        load_next<nfsv2_fattr>(reply, vp, vap, flags);
}

bool nfsm_postop_attributes(nfs_reply &reply, vnode *vp, int flags)
{
    // Version 3 says first whether attributes follow. False means that none came or that they were
    // refused, so the caller cannot count on new ones.
    if (!reply.flag())
        return false;
    nfsm_loadattrcache(reply, vp, nullptr, flags);
    return reply.error() == 0;
}

void nfs_invalidate_attributes(nfsnode *np)
{
    mutex_guard guard(*NFSTOV(np)->v_interlock);
    // Replies still on their way were asked before this moment. They may be stored, but replace()
    // leaves the stamp at 0, so the next one who wants attributes asks again.
    nanouptime(&np->n_attrsince);
    np->n_attrstamp = 0;
}

int nfs_attrtimeo(const nfsmnt *nmp, const nfsnode *np)
{
    constexpr time_t shortest = 5, longest = 60;

    // With 0 no age is young enough, so the cache never answers.
    if (nmp->nm_flag & NFSMNT_NOATTRCACHE)
        return 0;
    if (np->n_flag & NMODIFIED)
        return shortest;
    /* A file from the future was just changed: the clock here is behind. */
    const time_t age = time_second - np->n_mtime.tv_sec;
    return int(clamp(age / 10, shortest, longest));
}

static bool has_attributes(const vnode *vp)
{
    const nfsnode *np = VTONFS(vp);
    // Two clocks have to agree: the stamp is in the time of day, the arrival in uptime. A stamp
    // from the future gives a negative difference, which unsigned is huge and thus too old.
    const int limit = nfs_attrtimeo(VFSTONFS(vp->v_mount), np);

    /* When the clock was set back, they count as old ones, also once it gets there again. */
    return np->n_attrstamp != 0 && std::uint64_t(time_second - np->n_attrstamp) < unsigned(limit) &&
           time_uptime - np->n_attrcame.tv_sec <= limit;
}

int nfs_getattrcache(vnode *vp, vattr *vap)
{
    if (!has_attributes(vp)) {
        nfsstats.attributes_missed++;
        // No file is missing: this tells the caller to ask the server.
        return ENOENT;
    }
    nfsstats.attributes_known++;
    mutex_guard guard(*vp->v_interlock);
    copy_out(VTONFS(vp), vap);
    return 0;
}

/* For how long a server that talked nonsense is not believed. */
static constexpr time_t distrust = 86400;

static bool is_distrusted(const nfsmnt *nmp)
{
    // The flag stays set when the day is over. It is nfs_check_wccdata that clears it then.
    return nmp->nm_state & NMS_WCCOFF && time_uptime - time_t{nmp->nm_wccofftime} < distrust;
}

static int begin_distrust(nfsmnt *nmp, const char *why, const vattr &after, const timespec &ctime,
                          const timespec &mtime)
{
    mutex_guard guard(nmp->nm_lock);

    // Only the first nonsense is reported. What follows within the day just makes it last longer.
    if (!is_distrusted(nmp))
        printf("%s: inaccurate wcc data (%s) detected, disabling wcc "
               "(ctime %u.%09u %u.%09u, mtime %u.%09u %u.%09u)\n",
               nmp->from_name(), why, unsigned(after.va_ctime.tv_sec),
               unsigned(after.va_ctime.tv_nsec), unsigned(ctime.tv_sec), unsigned(ctime.tv_nsec),
               unsigned(after.va_mtime.tv_sec), unsigned(after.va_mtime.tv_nsec),
               unsigned(mtime.tv_sec), unsigned(mtime.tv_nsec));
    nmp->nm_state |= NMS_WCCOFF;
    nmp->nm_wccofftime = std::uint32_t(time_uptime);
    return EINVAL;
}

int nfs_check_wccdata(nfsnode *np, const timespec &ctime, const timespec &mtime, bool check)
{
    const vnode *vp = NFSTOV(np);
    nfsmnt *nmp = VFSTONFS(vp->v_mount);
    const vattr &after = *np->n_vattr;

    if (!check)
        return 0;
    // The cached attributes are by now those from after the change, and the times passed in are
    // from before it. A change must move them forward, so an equal time is nonsense too.
    if (vp->v_type == VDIR && after.va_ctime <= ctime)
        return begin_distrust(nmp, "ctime", after, ctime, mtime);
    if (after.va_mtime <= mtime)
        return begin_distrust(nmp, "mtime", after, ctime, mtime);
    if (!(nmp->nm_state & NMS_WCCOFF))
        return 0;
    // Looked at again under the lock: another thread may have begun a new day of distrust, or
    // cleared the flag already.
    mutex_guard guard(nmp->nm_lock);
    if (is_distrusted(nmp))
        return EPERM;
    if (nmp->nm_state & NMS_WCCOFF)
        printf("%s: re-enabling wcc\n", nmp->from_name());
    nmp->nm_state &= ~NMS_WCCOFF;
    return 0;
}

bool nfsm_wcc_data(nfs_reply &reply, vnode *vp, int flags, bool check)
{
    nfsnode *np = VTONFS(vp);
    // The parts of the reply are read in the order in which they were sent: first the state before
    // the change, then the one after it.
    const auto *before = reply.flag() ? reply.record<nfsv3_wcc_attr>() : nullptr;

    if (!before) {
        // The file was changed, so if the new attributes are missing, the old ones must not be
        // used any longer.
        if (!nfsm_postop_attributes(reply, vp, flags))
            nfs_invalidate_attributes(np);
        return false;
    }
    const timespec ctime = time_of(before->ctime), mtime = time_of(before->mtime);
    // If the time before the change is the one remembered, nobody else has written to the file
    // meanwhile.
    const bool expected = nfs_same_time(np->n_mtime, mtime);
    const bool names_known = vp->v_type == VDIR && nfs_same_time(np->n_nctime, ctime);
    const bool known = np->n_ctime == ctime.tv_sec;
    if (!nfsm_postop_attributes(reply, vp, flags)) {
        nfs_invalidate_attributes(np);
        return expected;
    }
    // False makes the caller act as if somebody else had changed the file, which at worst costs a
    // new reading.
    if (nfs_check_wccdata(np, ctime, mtime, check))
        return false;
    /* It is this client that has changed it: what is cached stays good. */
    if (known)
        np->n_ctime = np->n_vattr->va_ctime.tv_sec;
    if (names_known)
        np->n_nctime = np->n_vattr->va_ctime;
    return expected;
}

void nfs_cache_enter(vnode *dvp, vnode *vp, const componentname *cnp)
{
    nfsnode *dnp = VTONFS(dvp);

    // The lookup decides whether its result may be cached at all.
    if (!(cnp->cn_flags & MAKEENTRY))
        return;
    // Remembered to tell later whether the file has changed since its name was entered. A null
    // `vp` enters that the name does not exist, and has no node to mark.
    if (vp)
        VTONFS(vp)->n_ctime = VTONFS(vp)->n_vattr->va_ctime.tv_sec;
    if (dnp->n_nctime.tv_sec == 0 && dnp->n_nctime.tv_nsec == 0)
        dnp->n_nctime = dnp->n_vattr->va_mtime;
    cache_enter(dvp, vp, cnp->cn_nameptr, cnp->cn_namelen, cnp->cn_flags);
}
