/*
 * Extended attributes: small named values that a file has besides its contents.
 *
 * All of a file's attributes change at once. The new ones are written to blocks of their own, then
 * the inode points there, and only then are the old blocks free: whatever fails meanwhile, the file
 * has either the old attributes or the new ones.
 *
 * Several changes may belong together, between an open and a close. When one of them fails, those
 * that follow fail, too, and so does the close.
 */
#include "ufs/ffs/extattr.h"

#include "abi/errno.h"
#include "abi/extattr.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/base/assert.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ufs/lifecycle.h"
#include "ufs/ufs/vnops.h"
#include "uvm/uio.h"
#include "vfs/file/extattr.h"
#include "vfs/journal/journal.h"

/* An area's blocks are in the buffer cache, too, under numbers that no data can have. */
static constexpr daddr_t lbn_of_block(int i)
{
    return -1 - i;
}

static std::size_t largest_area(const fs *fs)
{
    return std::size_t(UFS_NXADDR) << fs->fs_bshift;
}

namespace
{

/* A copy of a file's area, or room for a new one. */
class attribute_area
{
public:
    explicit attribute_area(std::size_t size)
        : size_(size), bytes_(static_cast<char *>(kmem_zalloc(size + 1, KM_SLEEP)))
    {
    }
    ~attribute_area() { kmem_free(bytes_, size_ + 1); } /* an empty one has an address, too */
    attribute_area(const attribute_area &) = delete;
    attribute_area &operator=(const attribute_area &) = delete;

    char *bytes() const { return bytes_; }
    std::size_t size() const { return size_; }

    const extattr *begin() const { return reinterpret_cast<const extattr *>(bytes_); }
    const extattr *end() const { return reinterpret_cast<const extattr *>(bytes_ + size_); }
    const extattr *find(int space, const char *name) const
    {
        const std::size_t length = strlen(name);
        for (const extattr *record = begin(); record != end(); record = record->next())
            if (record->ea_namespace == space && record->ea_namelength == length &&
                memcmp(record->ea_name, name, length) == 0)
                return record;
        return nullptr;
    }

private:
    std::size_t size_;
    char *bytes_;
};

/* The attributes that a file has now; sound ones, or an error. */
class current_attributes : public attribute_area
{
public:
    explicit current_attributes(inode *ip) : attribute_area(size_of(ip)), error_(read(ip)) {}
    int error() const { return error_; }

private:
    static std::size_t size_of(const inode *ip)
    {
        const std::size_t size = std::uint32_t(ip->i_din.extsize);
        return size <= largest_area(ip->fs()) ? size : 0;
    }

    int read(inode *ip)
    {
        const fs *fs = ip->fs();
        if (size() != std::uint32_t(ip->i_din.extsize))
            return EFBIG;
        for (std::size_t at = 0; at < size(); at += fs->fs_bsize) {
            const int i = int(at >> fs->fs_bshift), block = ffs_blksize(fs, size(), i);
            buf_guard bp;
            if (int error = bread(ITOV(ip), lbn_of_block(i), block, 0, bp.out()))
                return error;
            memcpy(bytes() + at, bp->b_data, min(size() - at, std::size_t(block)));
        }
        if (!ffs_has_sound_attributes(bytes(), size()))
            return ffs_damaged(ip->i_ump, "attributes of inode %llu", ip->i_number);
        return 0;
    }

    int error_;
};

} // namespace

static void release_blocks(inode *ip, const disk_i64 *blocks, std::uint32_t size)
{
    const fs *fs = ip->fs();
    for (int i = 0; i < UFS_NXADDR; i++)
        if (blocks[i] && size > std::uint32_t(i) << fs->fs_bshift)
            ffs_release(ip, blocks[i], ffs_blksize(fs, size, i));
}

/* What is in memory of an area's blocks, which are about to be others, of other sizes. */
static void forget_buffers(vnode *vp)
{
    for (int i = 0; i < UFS_NXADDR; i++)
        binvalbuf(vp, lbn_of_block(i));
}

/* Blocks for a new area. The file has what it had; its contents do not change either. */
static int find_blocks(inode *ip, std::uint32_t size, kauth_cred *cred, disk_i64 *blocks)
{
    const fs *fs = ip->fs();
    const std::uint64_t held = ip->i_din.blocks;
    std::int64_t address = 0;
    int error = 0;
    for (int i = 0; error == 0 && i < UFS_NXADDR && size > std::uint32_t(i) << fs->fs_bshift; i++) {
        error = ffs_alloc(ip, ffs_blkpref(ip, i, i, address, 0), ffs_blksize(fs, size, i), 0, cred,
                          &address);
        blocks[i] = address;
    }
    ip->i_din.blocks = held;
    ip->i_state &= ~IN_CHANGED;
    if (error)
        release_blocks(ip, blocks, size);
    return error;
}

static int write_area(inode *ip, const char *bytes, std::uint32_t size, const disk_i64 *blocks)
{
    const fs *fs = ip->fs();
    for (int i = 0; i < UFS_NXADDR && blocks[i]; i++) {
        const std::uint32_t at = std::uint32_t(i) << fs->fs_bshift;
        const int block = ffs_blksize(fs, size, i);
        buf *bp;
        if (int error = ffs_getblk(ITOV(ip), lbn_of_block(i), blocks[i], block, true, &bp))
            return error;
        memcpy(bp->b_data, bytes + at, min(size - at, std::uint32_t(block)));
        if (int error = bwrite(bp))
            return error;
    }
    return 0;
}

/* From here on the file has the new attributes, if its inode can be written. */
static int point_to_area(inode *ip, std::uint32_t size, const disk_i64 *blocks)
{
    ufs2_dinode &din = ip->i_din;
    din.blocks = din.blocks - ffs_units_of_attributes(ip->fs(), din.extsize) +
                 ffs_units_of_attributes(ip->fs(), size);
    din.extsize = std::int32_t(size);
    for (int i = 0; i < UFS_NXADDR; i++)
        din.extblk[i] = blocks[i];
    if (size > 0)
        din.mode = din.mode & ~(S_ISUID | S_ISGID);
    ip->i_state |= IN_CTIME_DUE;
    return ffs_update(ITOV(ip), nullptr, nullptr, UPD_WAIT);
}

int ffs_replace_attributes(inode *ip, const char *bytes, std::uint32_t size, kauth_cred *cred)
{
    vnode *vp = ITOV(ip);
    genfs_node_wrlock(vp);            /* a mapped file may get blocks at any time */
    ffs_itimes(ip, nullptr, nullptr); /* those of earlier changes stay, whatever fails here */
    const ufs2_dinode old = ip->i_din;
    disk_i64 blocks[UFS_NXADDR] = {};
    int error = find_blocks(ip, size, cred, blocks);
    if (error == 0) {
        forget_buffers(vp);
        error = write_area(ip, bytes, size, blocks);
        if (error == 0)
            error = point_to_area(ip, size, blocks);
        if (error) {
            ip->i_din = old;
            ip->i_state |= IN_DIRTY;
            forget_buffers(vp);
            release_blocks(ip, blocks, size);
        } else {
            release_blocks(ip, old.extblk, old.extsize);
        }
    }
    genfs_node_unlock(vp);
    return error;
}

/* Whether the file can have attributes, and the caller may read or change those of a space. */
static int authorize_extattr(vnode *vp, int space, kauth_cred *cred, int accmode)
{
    if (!VTOI(vp)->i_ump->um_ea)
        return EOPNOTSUPP;
    if (space != EXTATTR_NAMESPACE_USER && space != EXTATTR_NAMESPACE_SYSTEM)
        return EPERM;
    /* Whoever asks, but for the kernel itself: a change takes the set-id bits along, too. */
    if (accmode == VWRITE && cred != NOCRED && VTOI(vp)->i_din.flags & (IMMUTABLE | APPEND))
        return EPERM;
    return extattr_check_cred(vp, space, cred, accmode);
}

/* A change has failed, and with it those that belong together with it. */
static int remember_failure(vnode *vp, int error)
{
    inode *ip = VTOI(vp);
    if (ip->i_ea_opens > 0 && ip->i_ea_error == 0)
        ip->i_ea_error = error;
    return error;
}

/* A new record, with zeros where it will have nothing. */
static int fill_record(extattr *record, std::size_t length, int space, const char *name, uio *value)
{
    const std::size_t name_length = strlen(name), value_length = value->uio_resid;
    record->ea_length = std::uint32_t(length);
    record->ea_namespace = std::uint8_t(space);
    record->ea_namelength = std::uint8_t(name_length);
    record->ea_contentpadlen =
        std::uint8_t(length - extattr::content_offset(name_length) - value_length);
    char *text = reinterpret_cast<char *>(record) + offsetof(extattr, ea_name);
    memcpy(text, name, name_length);
    return uiomove_under_lock(const_cast<char *>(record->content()), value_length, value);
}

/* An attribute gets a value, in its old place if there is one; or, with none, it goes. */
static int change_attribute(vnode *vp, int space, const char *name, uio *value, kauth_cred *cred)
{
    inode *ip = VTOI(vp);
    if (int error = authorize_extattr(vp, space, cred, VWRITE))
        return remember_failure(vp, error);
    const current_attributes old(ip);
    if (old.error())
        return old.error();
    const extattr *had = old.find(space, name);
    if (!value && !had)
        return ENOATTR;
    const std::size_t length =
        value ? extattr::content_offset(strlen(name)) + extattr::round(value->uio_resid) : 0;
    const std::size_t before = had ? reinterpret_cast<const char *>(had) - old.bytes() : old.size();
    const std::size_t behind = before + (had ? std::uint32_t{had->ea_length} : 0);
    const std::size_t size = before + length + (old.size() - behind);
    if (size > largest_area(ip->fs()))
        return remember_failure(vp, ENOSPC);

    const attribute_area fresh(size);
    memcpy(fresh.bytes(), old.bytes(), before);
    memcpy(fresh.bytes() + before + length, old.bytes() + behind, old.size() - behind);
    if (value)
        if (int error = fill_record(reinterpret_cast<extattr *>(fresh.bytes() + before), length,
                                    space, name, value))
            return value->uio_missing ? error : remember_failure(vp, error);
    if (ip->i_ea_error)
        return ip->i_ea_error;
    /* While the old blocks are still there, even who only gives space back needs some. */
    if (size <= old.size() || cred == NOCRED)
        cred = lwp0.l_cred;
    const journal_transaction transaction(vp->v_mount);
    const int error = transaction.error()
                          ? transaction.error()
                          : ffs_replace_attributes(ip, fresh.bytes(), std::uint32_t(size), cred);
    ufs_enter_id(vp);
    return error;
}

int ffs_setextattr(vop_setextattr_args *ap)
{
    vnode *vp = ap->a_vp;
    inode *ip = VTOI(vp);
    if (!ip->i_ump->um_ea)
        return EOPNOTSUPP;
    if (ap->a_name[0] == '\0')
        return EINVAL;
    if (!ap->a_uio)
        return EOPNOTSUPP;
    if (vp->v_mount->mnt_flag & MNT_RDONLY)
        return EROFS;
    if (ap->a_uio->uio_resid > largest_area(ip->fs()) || strlen(ap->a_name) > UINT8_MAX)
        return EINVAL;
    return change_attribute(vp, ap->a_attrnamespace, ap->a_name, ap->a_uio, ap->a_cred);
}

int ffs_deleteextattr(vop_deleteextattr_args *ap)
{
    vnode *vp = ap->a_vp;
    if (!VTOI(vp)->i_ump->um_ea)
        return EOPNOTSUPP;
    if (ap->a_name[0] == '\0')
        return EINVAL;
    if (vp->v_mount->mnt_flag & MNT_RDONLY)
        return EROFS;
    return change_attribute(vp, ap->a_attrnamespace, ap->a_name, nullptr, ap->a_cred);
}

int ffs_getextattr(vop_getextattr_args *ap)
{
    if (int error = authorize_extattr(ap->a_vp, ap->a_attrnamespace, ap->a_cred, VREAD))
        return error;
    const current_attributes attributes(VTOI(ap->a_vp));
    if (attributes.error())
        return attributes.error();
    const extattr *found = attributes.find(ap->a_attrnamespace, ap->a_name);
    if (!found)
        return ENOATTR;
    if (ap->a_size)
        *ap->a_size = found->content_length();
    else if (ap->a_uio)
        return uiomove_under_lock(const_cast<char *>(found->content()), found->content_length(),
                                  ap->a_uio);
    return 0;
}

/* A name behind its length, as it stands in the record, or before a 0. Returns where it ends. */
static char *put_name(const extattr *record, int flag, char *to)
{
    const std::size_t length = record->ea_namelength;
    if (flag & EXTATTR_LIST_LENPREFIX) {
        memcpy(to, &record->ea_namelength, 1 + length);
    } else {
        memcpy(to, record->ea_name, length);
        to[length] = '\0';
    }
    return to + 1 + length;
}

int ffs_listextattr(vop_listextattr_args *ap)
{
    if (int error = authorize_extattr(ap->a_vp, ap->a_attrnamespace, ap->a_cred, VREAD))
        return error;
    const current_attributes attributes(VTOI(ap->a_vp));
    if (attributes.error())
        return attributes.error();
    const attribute_area names(attributes.size()); /* a record is longer than its name */
    char *end = names.bytes();
    for (const extattr *record = attributes.begin(); record != attributes.end();
         record = record->next())
        if (record->ea_namespace == ap->a_attrnamespace)
            end = put_name(record, ap->a_flag, end);
    const std::size_t size = end - names.bytes();
    if (ap->a_size)
        *ap->a_size = size;
    else if (ap->a_uio)
        return uiomove_under_lock(names.bytes(), size, ap->a_uio);
    return 0;
}

int ffs_openextattr(vop_openextattr_args *ap)
{
    inode *ip = VTOI(ap->a_vp);
    if (!ip->i_ump->um_ea)
        return EOPNOTSUPP;
    const current_attributes attributes(ip);
    if (attributes.error())
        return attributes.error();
    genfs_node_wrlock(ap->a_vp);
    ip->i_ea_opens++;
    genfs_node_unlock(ap->a_vp);
    return 0;
}

/* Each change is on the disk already, unless one has failed. */
int ffs_closeextattr(vop_closeextattr_args *ap)
{
    vnode *vp = ap->a_vp;
    inode *ip = VTOI(vp);
    if (!ip->i_ump->um_ea)
        return EOPNOTSUPP;
    if (ap->a_commit && vp->v_mount->mnt_flag & MNT_RDONLY)
        return EROFS;
    genfs_node_wrlock(vp);
    const int error = ip->i_ea_opens > 0 ? ip->i_ea_error : EINVAL;
    if (ip->i_ea_opens > 0 && --ip->i_ea_opens == 0)
        ip->i_ea_error = 0;
    genfs_node_unlock(vp);
    return error;
}

/* A FIFO has nothing on the disk but its attributes. */
int ffsext_strategy(vop_strategy_args *ap)
{
    KASSERT_TEXT(ap->a_vp->v_type == VFIFO, "spec nodes went here");
    const daddr_t lbn = ap->a_bp->b_lblkno;
    return lbn < 0 && lbn >= -UFS_NXADDR ? ufs_strategy(ap) : vn_fifo_bypass(ap);
}
