/*
 * What the parts of the Fast File System offer each other. Addresses on the volume are counted in
 * fragments; 0 is none.
 */
#pragma once

#include "ufs/ufs/inode.h"

struct kauth_cred;
struct uio;
struct vnode_resident_ops;

/*
 * Space. Whoever allocates gets it at `preferred` or, failing that, as near as there is any;
 * ENOSPC is also told to the user. `size` is in bytes, whole fragments of one block.
 */
int ffs_alloc(inode *, std::int64_t preferred, int size, int flags, kauth_cred *, std::int64_t *);
/*
 * A block's last fragments become more: where they are, or elsewhere. Then the caller releases the
 * old ones.
 */
int ffs_realloccg(inode *, std::int64_t old_address, std::int64_t preferred, int old_size, int size,
                  int flags, kauth_cred *, std::int64_t *);
/* The best place for a block that follows `previous` in its inode or indirect block. */
std::int64_t ffs_blkpref(inode *, daddr_t lbn, int index, std::int64_t previous, int flags);
int ffs_blkalloc(ufsmount *, std::int64_t address, int size); /* exactly these. EBUSY */
/* EIO: it cannot be a block in use. */
int ffs_blkfree(ufsmount *, std::int64_t address, int size, ino_t owner);
/* The same for a file's block: it is free once the change that gives it up is on the disk. */
int ffs_release(inode *, std::int64_t address, int size);
int ffs_release_blocks(inode *, std::int64_t address, int count); /* that lie together */
/*
 * What the journal was told of then, in its terms, one run for blocks that lie together. It belongs
 * to the transaction that gives the blocks up, and nobody may begin another before that is written.
 */
void ffs_free_released(mount *, daddr_t block, std::int64_t length);
/* Free fragments without the reserve: fewer than 0 when some of that is in use. */
std::int64_t ffs_free_for_users(const ufsmount *);
bool ffs_may_use_reserve(kauth_cred *);
/* Nearly full: a transaction may find no space, though others have just given some up. */
bool ffs_is_short_of_space(const ufsmount *);

/*
 * A part of a file has new blocks, with old data in them until ffs_write_fresh() has written the
 * file's own. Or it is a line that was added to blocks that the file had already.
 */
void ffs_add_fresh(inode *, off_t from, off_t length, bool is_line = false);
bool ffs_is_fresh(inode *, off_t from, off_t to); /* some of it */
/* What the disk refuses once is tried again. */
int ffs_write_fresh(ufsmount *);
/*
 * Everybody waits for a commit, which is to find little of this. So whoever may add some calls
 * ffs_limit_fresh() before his transaction; and where a file grows by another whole transfer, he
 * waits for room before he locks it.
 */
void ffs_limit_fresh(ufsmount *);
void ffs_wait_for_room(vnode *, off_t from, std::size_t length);
void ffs_forget_fresh(inode *);

int ffs_valloc(vnode *directory, mode_t, kauth_cred *, ino_t *);
int ffs_vfree(ufsmount *, ino_t, mode_t);

/*
 * The log gets to know that the volume is full: not each time, since anybody can try again. True:
 * this time, and the user's terminal may, too.
 */
bool ffs_fserr(ufsmount *, kauth_cred *, const char *message);
/* Until it has been checked, the volume is not clean, and the next sync tells the disk. */
void ffs_want_check(ufsmount *);
/* Something on the disk cannot be. Says so; the answer is EIO. */
int ffs_damaged(ufsmount *, const char *format, ...) __attribute__((format(printf, 2, 3)));

/* Files' blocks. */
int ffs_balloc(vnode *, off_t, int size, kauth_cred *, int flags, buf **);
int ffs_read_indirect(inode *, daddr_t lbn, std::int64_t address, int flags, buf **);
int ffs_getblk(vnode *, daddr_t lbn, std::int64_t address, int size, bool clear, buf **);
int ffs_truncate(vnode *, std::uint64_t length, int ioflag, kauth_cred *);
/* A journal has limits: how short the file can become in one transaction, on its way there. */
std::uint64_t ffs_next_cut(vnode *, std::uint64_t length);
/*
 * A cut that failed, or a system that stopped, can leave blocks behind a file's end. They go before
 * the file grows over them: what is in them must not be seen again.
 */
int ffs_clean_end(vnode *);
/*
 * What was added before something failed goes again. If not even that is possible, a check of the
 * volume finds its blocks.
 */
void ffs_take_back(vnode *, std::uint64_t size, int ioflag, kauth_cred *);

void ffs_itimes(inode *, const timespec *access, const timespec *modification);
void ffs_stamp(inode *, const timespec &now, const timespec *access, const timespec *modification);
int ffs_update(vnode *, const timespec *access, const timespec *modification, int flags);
/* Only on a mount with a journal, and when more has changed than times that can wait. */
inline int ffs_log_update(vnode *vp, int flags)
{
    return vp->v_mount->mnt_wapbl && VTOI(vp)->i_state & (IN_CHANGED | IN_DIRTY)
               ? ffs_update(vp, nullptr, nullptr, flags)
               : 0;
}
/* The journal lists the files that are in use without a name. */
void ffs_list_unnamed(inode *);

/* Contents: of regular files, and of directories and symbolic links, which are in buffers. */
int ffs_read(vop_read_args *);
int ffs_write(vop_write_args *);
int ffs_bufrd(vnode *, uio *);
int ffs_bufwr(vnode *, uio *, int ioflag, kauth_cred *);
int ufs_balloc_range(vnode *, off_t, off_t length, kauth_cred *, int flags);
/*
 * How far a file that grows needs storage first, from its old end on: fragments cannot stay in its
 * middle, nor can its last page, which programs may be writing to already, get a hole.
 */
off_t ffs_complete_end(const fs *, off_t size, off_t new_size);
/* Changed pages go to the disk, within a transaction of the caller. */
int ffs_write_pages(vnode *, off_t from, off_t to, int flags);
/* Until none of those from there on is on its way to the disk. */
void ffs_wait_for_pages(vnode *, off_t from);
extern const genfs_ops ffs_genfsops;
extern const vnode_resident_ops ffs_resident_ops;

/* Extended attributes: all of a file's, as its area has them. Or it has those that it had. */
int ffs_replace_attributes(inode *, const char *area, std::uint32_t size, kauth_cred *);
int ffs_openextattr(vop_openextattr_args *);
int ffs_closeextattr(vop_closeextattr_args *);
int ffs_getextattr(vop_getextattr_args *);
int ffs_setextattr(vop_setextattr_args *);
int ffs_listextattr(vop_listextattr_args *);
int ffs_deleteextattr(vop_deleteextattr_args *);
int ffsext_strategy(vop_strategy_args *); /* of FIFOs */

/* The superblock and the summary. */
bool ffs_superblock_validate(const fs *);
void ffs_oldfscompat_read(fs *, ufsmount *, std::int64_t location);
int ffs_sbupdate(ufsmount *, int waitfor);
int ffs_cgupdate(ufsmount *, int waitfor);
/*
 * Before anything is written that leads to new blocks: a disk that kept it and lost their data
 * would show what others had there. That goes for all of the file: others may have added to it
 * since its pages were written. A journal keeps the order by itself.
 */
int ffs_settle_data(vnode *);
/* False: the disk has the inode's record already, or the journal has it, but for its times. */
bool ffs_names_more_than_disk(const inode *);

/* Free blocks that the disk is told of, in runs. */
discard_state *ffs_discard_init(ufsmount *);
void ffs_discard_finish(ufsmount *);
void ffs_discard(ufsmount *, std::int64_t address, int size);
int ffs_blkfree_cg(ufsmount *, std::int64_t address, int size);

extern vnodeop_t *ffs_vnodeop_p, *ffs_specop_p, *ffs_fifoop_p;
extern const vnodeopv_desc *const ffs_vnodeopv_descs[];
extern int ffs_log_changeopt;
