/*
 * What a mount's journal does for the buffer cache and for vnodes. A mount without one has null
 * in `mnt_wapbl`, and then in `mnt_wapbl_replay` unless it is being read back.
 */
#pragma once

#include "vfs/mount/mount.h"
#include "vfs/vnode/spec.h"

struct wapbl_ops {
    void (*wo_wapbl_discard)(wapbl *);
    bool (*wo_wapbl_replay_isopen)(wapbl_replay *);
    bool (*wo_wapbl_replay_can_read)(wapbl_replay *, daddr_t, long length);
    bool (*wo_wapbl_replay_has_all)(wapbl_replay *, daddr_t, long length);
    int (*wo_wapbl_replay_read)(wapbl_replay *, void *, daddr_t, long length);
    void (*wo_wapbl_add_buf)(wapbl *, buf *);
    void (*wo_wapbl_remove_buf)(wapbl *, buf *);
    void (*wo_wapbl_resize_buf)(wapbl *, buf *, long old_size, long old_count);
    int (*wo_wapbl_begin)(wapbl *, const char *file, int line);
    void (*wo_wapbl_end)(wapbl *);
    void (*wo_wapbl_junlock_assert)(wapbl *);
    void (*wo_wapbl_biodone)(buf *);
    /* With `wait`, all that changed is also where it belongs. Not within a transaction. */
    int (*wo_wapbl_flush)(wapbl *, bool wait);
    /*
     * What changed until now outlives a power cut, and so does what the disk was given past the
     * journal.
     */
    int (*wo_wapbl_settle)(wapbl *);
    /*
     * Space of the volume that the transaction gives up, in a device's blocks and in bytes. Until
     * that is on the disk nobody else may have it, or a crash would show one file's data in
     * another. False: it belongs to the run that was released before.
     */
    bool (*wo_wapbl_release)(wapbl *, daddr_t, long length);
    /* A file that is in use without a name. After a crash nobody else knows that it has to go. */
    void (*wo_wapbl_register_inode)(wapbl *, ino_t, mode_t);
    void (*wo_wapbl_unregister_inode)(wapbl *, ino_t);
    /* Whether there may be more of them. Those that go always find room for that. */
    bool (*wo_wapbl_has_room_for_inode)(const wapbl *, bool privileged);
    bool (*wo_wapbl_has_failed)(wapbl *); /* then nothing on the volume may change any more */
};

extern const wapbl_ops wapbl_journal_ops;

/* The file system that a vnode's blocks belong to: of a block device, the one mounted from it. */
inline mount *mount_of_blocks(vnode *vp)
{
    return vp->v_type == VBLK ? spec_node_getmountedfs(vp) : vp->v_mount;
}

/* Null: its blocks go to the disk without a journal. */
inline mount *journalled_mount(vnode *vp)
{
    mount *mp = vp ? mount_of_blocks(vp) : nullptr;
    return mp && mp->mnt_wapbl ? mp : nullptr;
}

/* What waits in the journal for the vnode's file system is lost. */
inline void journal_discard(vnode *vp)
{
    if (mount *mp = journalled_mount(vp))
        mp->mnt_wapbl_op->wo_wapbl_discard(mp->mnt_wapbl);
}

inline int journal_flush(const mount *mp, bool wait)
{
    return mp->mnt_wapbl ? mp->mnt_wapbl_op->wo_wapbl_flush(mp->mnt_wapbl, wait) : 0;
}

/*
 * A change of a file system's metadata, which reaches the disk whole or not at all. Without a
 * journal it is only a scope.
 */
class journal_transaction
{
public:
    journal_transaction() = default;
    explicit journal_transaction(mount *mp, const char *file = __builtin_FILE(),
                                 int line = __builtin_LINE())
    {
        begin(mp, file, line);
    }
    ~journal_transaction() { end(); }
    journal_transaction(const journal_transaction &) = delete;
    journal_transaction &operator=(const journal_transaction &) = delete;

    int error() const { return error_; } /* of beginning it */

    int begin(mount *mp, const char *file = __builtin_FILE(), int line = __builtin_LINE())
    {
        if (!mp->mnt_wapbl)
            return 0;
        error_ = mp->mnt_wapbl_op->wo_wapbl_begin(mp->mnt_wapbl, file, line);
        mount_ = error_ ? nullptr : mp;
        return error_;
    }

    /* Between two steps of a long change, each of which may stand alone: no journal is endless. */
    int begin_next(const char *file = __builtin_FILE(), int line = __builtin_LINE())
    {
        mount *mp = mount_;
        end();
        return mp ? begin(mp, file, line) : error_;
    }

    void end()
    {
        if (mount_)
            mount_->mnt_wapbl_op->wo_wapbl_end(mount_->mnt_wapbl);
        mount_ = nullptr;
    }

private:
    mount *mount_ = nullptr;
    int error_ = 0;
};
