/*
 * Keeps a whole file system in kernel memory and mounts it as the root for the tests. Names are
 * entries in a directory node and point to nodes; vnodes are made for nodes on demand, through the
 * vnode cache and memfs_loadvnode, with the file id as key. A node outlives its vnode while its
 * link count is above 0, and memfs_reclaim frees it otherwise. Mapped pages are copies of a node's
 * data, so a write has to throw them away. mount_test_root builds the first tree from the
 * programs, an empty tmp and the devices.
 */
#include "kern/test/memfs.h"
#include "abi/dirent.h"
#include "abi/errno.h"
#include "abi/stat.h"
#include "dev/pty/ptm.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/test/programs.h"
#include "kern/thread/head.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/pmap_md.h"
#include "miscfs/genfs/genfs.h"
#include "miscfs/genfs/node.h"
#include "miscfs/genfs/pages.h"
#include "miscfs/specfs/specops.h"
#include "uvm/page/page.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uio.h"
#include "vfs/file/access.h"
#include "vfs/file/advlock.h"
#include "vfs/file/pages.h"
#include "vfs/mount/handle.h"
#include "vfs/mount/root.h"
#include "vfs/mount/walk.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/spec.h"
#include <utility>

namespace
{

struct memfs_node;

// One name in one directory. Several entries may point to the same node, which counts them in
// va_nlink.
struct memfs_entry {
    list_link<memfs_entry> link;
    memfs_node *node;
    std::uint32_t serial; /* directories are read in this order, and go on behind one */
    // The name is stored without a terminator, so comparing and copying go by this length.
    std::uint8_t length;
    char name[KERNEL_NAME_MAX];
};

// What a vnode's v_data points to. genfs finds its own part through the same pointer, which is why
// genfs_node is the base.
struct memfs_node : genfs_node {
    list_link<memfs_node> link; /* of the mount */
    // Handed out as they are by memfs_getattr. Two of them steer the code as well: va_size says
    // how much of `data` counts, and va_nlink whether the node outlives its vnode.
    vattr attributes;
    /* A file: its contents, in memory of its own unless `capacity` is 0. A link: its text. */
    char *data;
    // Bytes allocated for `data`. With 0 the contents belong to someone else and are not freed
    // with the node.
    std::size_t capacity;
    /* A directory. */
    memfs_node *parent;
    list<memfs_entry, &memfs_entry::link> entries; /* the newest first */
    // Goes up with each entry added and is not lowered when one is removed, so that a reader's
    // place in the directory keeps its meaning.
    std::uint32_t next_serial;
};

struct memfs_mount {
    list<memfs_node, &memfs_node::link> nodes;
    memfs_node *root;
    // The id given out last: make_node raises it before use.
    std::uint64_t next_fileid;
};

} // namespace

static constinit kmutex memfs_lock = {}; /* all directories, and the lists of nodes */
// make_node adds and free_node subtracts, so a node that lost its last name still counts until its
// vnode is reclaimed.
static constinit unsigned nodes_in_all = 0;
// These three tables are filled in through memfs_opv_descs; memfs_loadvnode picks one by the type
// of the node.
static constinit vnodeop_t *memfs_vnodeop_p = nullptr;
static constinit vnodeop_t *memfs_specop_p = nullptr;
static constinit vnodeop_t *memfs_fifoop_p = nullptr;

static memfs_node *node_of(vnode *vp)
{
    return static_cast<memfs_node *>(vp->v_data);
}

static memfs_mount *mount_of(mount *mp)
{
    return static_cast<memfs_mount *>(mp->mnt_data);
}

unsigned memfs_node_count()
{
    return nodes_in_all;
}

// The new node is on the mount's list but in no directory yet; add_entry does that. The link count
// starts at 1, and for a directory the caller must set it to 2.
static memfs_node *make_node(mount *mp, vtype type, mode_t mode, kauth_cred *cred)
{
    auto *node = kmem_new<memfs_node>();
    vattr &va = node->attributes;
    va.va_type = type;
    va.va_mode = mode;
    va.va_uid = cred == NOCRED ? 0 : kauth_cred_geteuid(cred);
    va.va_nlink = 1;
    va.va_fsid = mp->mnt_stat.f_fsid;
    va.va_blocksize = 512;
    va.va_rdev = NODEV;
    vfs_timestamp(&va.va_birthtime);
    va.va_atime = va.va_mtime = va.va_ctime = va.va_birthtime;
    memfs_mount *mfs = mount_of(mp);
    // The id is how memfs_loadvnode finds the node, so drawing it and joining the list happen
    // under one hold of the lock.
    mutex_guard guard(memfs_lock);
    va.va_fileid = ++mfs->next_fileid;
    mfs->nodes.push_front(node);
    nodes_in_all++;
    return node;
}

// A directory must have no entries left, as they are not released here: memfs_rmdir and move_entry
// refuse full ones, and memfs_unmount empties them first.
static void free_node(memfs_node *node)
{
    if (node->capacity > 0)
        kmem_free_array(node->data, node->capacity);
    {
        mutex_guard guard(memfs_lock);
        list<memfs_node, &memfs_node::link>::remove(node);
        nodes_in_all--;
    }
    kmem_delete(node);
}

// Makes room without changing va_size. Capacity doubles while it is small: with 4096 bytes, a
// request for 4097 gives 8192. From 256 KB on it gains 256 KB at a time, so 1048576 becomes
// 1310720, unless the request itself is larger.
static int grow(memfs_node *node, std::size_t size)
{
    if (size <= node->capacity)
        return 0;
    if (size > 16 * 1024 * 1024)
        return EFBIG;
    /* Large files get little room to grow: the kernel's address space is for all of them. */
    const std::size_t capacity = max(size, node->capacity + min(node->capacity, 256u * 1024));
    // The memory has to be zeroed: set_size may raise va_size over bytes that nobody wrote, and
    // they must read as 0.
    char *data = kmem_zalloc_array<char>(capacity);
    if (node->attributes.va_size > 0)
        memcpy(data, node->data, node->attributes.va_size);
    if (node->capacity > 0)
        kmem_free_array(node->data, node->capacity);
    node->data = data;
    node->capacity = capacity;
    return 0;
}

/* Pages are copies of the contents, and only read. New contents get new ones. */
static int memfs_getpages(vop_getpages_args *ap)
{
    vnode *vp = ap->a_vp;
    memfs_node *node = node_of(vp);
    unsigned count = *ap->a_count;
    // With PGO_LOCKED the caller keeps the object's lock and must not be made to sleep. Only pages
    // already present are offered, and the lock is not released on this way out. Write access is
    // turned away with EBUSY so that the fault comes back without the flag and gets its EACCES
    // below.
    if (ap->a_flags & PGO_LOCKED) {
        if (ap->a_access_type & VM_PROT_WRITE) {
            *ap->a_count = 0;
            return EBUSY;
        }
        uvn_findpages(&vp->v_uobj, ap->a_offset, &count, ap->a_m, nullptr,
                      UFP_NOWAIT | UFP_NOALLOC | UFP_NOBUSY);
        // Neighbours are welcome but not needed: the page in the centre decides.
        return ap->a_m[ap->a_centeridx] ? 0 : EBUSY;
    }
    const off_t size = off_t(node->attributes.va_size);
    // Bytes from the first page asked for to the end of the file. With 4096 byte pages, 5000 bytes
    // and offset 0, centre page 1 is still inside, while page 2 starts at 8192 and gives EINVAL.
    const off_t rest = size - ap->a_offset;
    int error = 0;
    if (ap->a_access_type & VM_PROT_WRITE)
        error = EACCES;
    else if (rest <= off_t{ap->a_centeridx} * PAGE_SIZE)
        error = EINVAL;
    else if (ap->a_flags & PGO_SYNCIO) {
        // Cuts the request to pages that hold some of the file: 5000 bytes from offset 0 give
        // (5000 + 4095) / 4096, or 2 pages.
        count = unsigned(min(off_t{count}, (rest + PAGE_MASK) / PAGE_SIZE));
        const unsigned wanted = count;
        // Too few pages fail the whole request, and those already gathered have to be given back.
        if (unsigned(uvn_findpages(&vp->v_uobj, ap->a_offset, &count, ap->a_m, nullptr, 0)) <
            wanted) {
            genfs_rel_pages(ap->a_m, wanted);
            error = ENOMEM;
        }
    } else {
        count = 0; /* ahead of time there is nothing to gain */
    }
    for (unsigned i = 0; error == 0 && i < count; i++) {
        vm_page *pg = ap->a_m[i];
        // Only pages fresh from the allocator are marked fake. The others were filled earlier, and
        // memfs_write drops them when it changes what they show.
        if (!(pg->flags & PG_FAKE))
            continue;
        char *page = reinterpret_cast<char *>(pmap_md_pool_phystov(uvm_vm_page_to_phys(pg)));
        // The last page is seldom full: of 5000 bytes the page at 4096 takes 904, and the other
        // 3192 are cleared, so that nothing left over in the page can be read.
        const std::size_t length = std::size_t(min(size - pg->offset, off_t{PAGE_SIZE}));
        memcpy(page, node->data + pg->offset, length);
        memset(page + length, 0, PAGE_SIZE - length);
        pg->flags &= ~PG_FAKE;
    }
    // The lock was taken by the caller, but without PGO_LOCKED it is released here, on failure
    // too.
    rw_exit(vp->v_uobj.vmobjlock);
    return error;
}

// Drops the page copies that touch a range, so that the next fault copies the new contents. The
// range is widened to whole pages: 5000 to 5100 becomes 4096 to 8192.
static void forget_pages(vnode *vp, off_t start, off_t end)
{
    if (vp->v_uobj.uo_npages == 0)
        return;
    // There is no matching exit, because VOP_PUTPAGES releases this lock itself.
    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    VOP_PUTPAGES(vp, trunc_page(start), round_page(end), PGO_FREE | PGO_SYNCIO);
}

static int set_size(vnode *vp, std::size_t size)
{
    memfs_node *node = node_of(vp);
    if (int error = grow(node, max(size, std::size_t{1})))
        return error;
    const std::size_t old = node->attributes.va_size;
    // The part cut off is cleared, since the memory stays allocated. A file cut from 100 to 10
    // bytes and set to 100 again must show zeros from 10 on.
    if (size < old)
        memset(node->data + size, 0, old - size);
    node->attributes.va_size = size;
    uvm_vnp_setsize(vp, size);
    return 0;
}

/* With memfs_lock. */
static memfs_entry *find_entry(memfs_node *directory, const char *name, std::size_t length)
{
    for (memfs_entry &entry : directory->entries)
        if (entry.length == length && memcmp(entry.name, name, length) == 0)
            return &entry;
    return nullptr;
}

// Does not look for an entry of the same name, and leaves the link count of the node to the
// caller. A directory put here also gets its parent, and adds one to the parent's count for its
// "..".
static void add_entry(memfs_node *directory, const char *name, std::size_t length, memfs_node *node)
{
    auto *entry = kmem_new<memfs_entry>();
    entry->node = node;
    entry->length = length;
    memcpy(entry->name, name, length);
    mutex_guard guard(memfs_lock);
    // Rising serials put in at the front keep the list in falling order, which entry_from relies
    // on. Both steps therefore share one hold of the lock.
    entry->serial = directory->next_serial++;
    directory->entries.push_front(entry);
    if (node->attributes.va_type == VDIR) {
        node->parent = directory;
        directory->attributes.va_nlink++;
    }
    vfs_timestamp(&directory->attributes.va_mtime);
}

// The counterpart of add_entry: it takes back the parent's link for a subdirectory, but the count
// of the node that loses its name is again the caller's business.
static void drop_entry(memfs_node *directory, const componentname *cnp)
{
    memfs_entry *entry;
    {
        mutex_guard guard(memfs_lock);
        entry = find_entry(directory, cnp->cn_nameptr, cnp->cn_namelen);
        // Callers have looked the name up before, so it must be there.
        KASSERT(entry);
        directory->entries.remove(entry);
        if (entry->node->attributes.va_type == VDIR)
            directory->attributes.va_nlink--;
        vfs_timestamp(&directory->attributes.va_mtime);
    }
    kmem_delete(entry);
}

// The cache calls memfs_loadvnode when the id has no vnode yet. As that takes memfs_lock, it must
// not be held here.
static int vnode_for(mount *mp, memfs_node *node, vnode **vpp)
{
    return vcache_get(mp, &node->attributes.va_fileid, sizeof(node->attributes.va_fileid), vpp);
}

static int memfs_access(vop_access_args *ap)
{
    const vattr &va = node_of(ap->a_vp)->attributes;
    constexpr std::uint32_t fixed = UF_IMMUTABLE | SF_IMMUTABLE;
    // Comes before kauth is asked, so that these flags stop the superuser too.
    if (ap->a_accmode & VWRITE && va.va_flags & fixed)
        return EPERM;
    return kauth_authorize_vnode(ap->a_cred, kauth_accmode_to_action(ap->a_accmode), ap->a_vp,
                                 nullptr,
                                 genfs_can_access(ap->a_vp, ap->a_cred, va.va_uid, va.va_gid,
                                                  va.va_mode, nullptr, ap->a_accmode));
}

static int find_child(vnode *dvp, const componentname *cnp, memfs_node **child)
{
    mutex_guard guard(memfs_lock);
    memfs_node *directory = node_of(dvp);
    // ".." is not stored as an entry. The root is its own parent, so the answer is not null there
    // either.
    if (cnp->cn_flags & ISDOTDOT) {
        *child = directory->parent;
        return 0;
    }
    memfs_entry *entry = find_entry(directory, cnp->cn_nameptr, cnp->cn_namelen);
    *child = entry ? entry->node : nullptr;
    return entry ? 0 : ENOENT;
}

// Looks in the name cache first and in the directory after that. EJUSTRETURN means that the name
// is free and that the caller may create it here.
static int memfs_lookup(vop_lookup_args *ap)
{
    vnode *dvp = ap->a_dvp;
    componentname *cnp = ap->a_cnp;
    const bool last = cnp->cn_flags & ISLASTCN;
    *ap->a_vpp = nullptr;
    if (int error = VOP_ACCESS(dvp, VEXEC, cnp->cn_cred))
        return error;
    // Only the last part of a path is created, deleted or renamed; the directories before it are
    // merely passed through.
    const bool changes = last && cnp->cn_nameiop != LOOKUP;
    // Creating is let through for now, because the name may exist already and then nothing is
    // written. A missing one gets its EROFS further down.
    if (changes && dvp->v_mount->mnt_flag & MNT_RDONLY && cnp->cn_nameiop != CREATE)
        return EROFS;
    // A hit without a vnode is a remembered miss, hence ENOENT.
    if (cache_lookup(dvp, cnp->cn_nameptr, cnp->cn_namelen, cnp->cn_nameiop, cnp->cn_flags, nullptr,
                     ap->a_vpp))
        return *ap->a_vpp ? 0 : ENOENT;
    // The directory itself with one more reference. Removing functions can therefore meet the same
    // vnode as parent and as child.
    if (cnp->cn_namelen == 1 && cnp->cn_nameptr[0] == '.') {
        vref(dvp);
        *ap->a_vpp = dvp;
        return 0;
    }

    if (node_of(dvp)->attributes.va_nlink == 0) /* removed: nothing comes into it any more */
        return ENOENT;
    memfs_node *child;
    if (find_child(dvp, cnp, &child) != 0) {
        // Left here are creating and the target of a rename, which both add a name and so need
        // write access to the directory.
        if (changes && cnp->cn_nameiop != DELETE) {
            if (dvp->v_mount->mnt_flag & MNT_RDONLY)
                return EROFS;
            const int error = VOP_ACCESS(dvp, VWRITE, cnp->cn_cred);
            return error ? error : EJUSTRETURN;
        }
        // Remembers the miss. Whoever adds the name later must replace or purge this, as
        // make_entry, memfs_link and move_entry do, or it would stay hidden.
        cache_enter(dvp, nullptr, cnp->cn_nameptr, cnp->cn_namelen, cnp->cn_flags);
        return ENOENT;
    }
    // Deleting or renaming an existing name writes to the directory. Creating one that exists does
    // not, so it needs no such right.
    if (changes && cnp->cn_nameiop != CREATE)
        if (int error = VOP_ACCESS(dvp, VWRITE, cnp->cn_cred))
            return error;
    if (int error = vnode_for(dvp->v_mount, child, ap->a_vpp))
        return error;
    cache_enter(dvp, *ap->a_vpp, cnp->cn_nameptr, cnp->cn_namelen, cnp->cn_flags);
    return 0;
}

// The common work for new files, devices, directories and links. The owner comes from the caller's
// credentials and the group from the directory.
static int make_entry(vnode *dvp, vnode **vpp, componentname *cnp, vattr *vap,
                      const char *target = nullptr)
{
    memfs_node *node = make_node(dvp->v_mount, vap->va_type, vap->va_mode, cnp->cn_cred);
    node->attributes.va_gid = node_of(dvp)->attributes.va_gid;
    if (vap->va_type == VBLK || vap->va_type == VCHR)
        node->attributes.va_rdev = vap->va_rdev;
    // One for its name and one for its own ".". A first directory made in an empty one thus has 2
    // links, and its parent goes from 2 to 3 in add_entry.
    if (vap->va_type == VDIR)
        node->attributes.va_nlink = 2;
    // The text of a link is kept without a terminator, and its size is the length. An empty one
    // needs no memory.
    if (target) {
        const std::size_t length = strlen(target);
        grow(node, length);
        if (length > 0)
            memcpy(node->data, target, length);
        node->attributes.va_size = length;
    }
    add_entry(node_of(dvp), cnp->cn_nameptr, cnp->cn_namelen, node);
    // memfs_loadvnode takes type, device number and size from the attributes, so they have to be
    // complete by now.
    const int error = vnode_for(dvp->v_mount, node, vpp);
    if (error == 0)
        cache_enter(dvp, *vpp, cnp->cn_nameptr, cnp->cn_namelen, cnp->cn_flags);
    return error;
}

static int memfs_create(vop_create_args *ap)
{
    return make_entry(ap->a_dvp, ap->a_vpp, ap->a_cnp, ap->a_vap);
}

static int memfs_mknod(vop_mknod_args *ap)
{
    return make_entry(ap->a_dvp, ap->a_vpp, ap->a_cnp, ap->a_vap);
}

static int memfs_mkdir(vop_mkdir_args *ap)
{
    return make_entry(ap->a_dvp, ap->a_vpp, ap->a_cnp, ap->a_vap);
}

static int memfs_symlink(vop_symlink_args *ap)
{
    return make_entry(ap->a_dvp, ap->a_vpp, ap->a_cnp, ap->a_vap, ap->a_target);
}

static int memfs_open(vop_open_args *)
{
    return 0;
}

static int memfs_getattr(vop_getattr_args *ap)
{
    *ap->a_vap = node_of(ap->a_vp)->attributes;
    ap->a_vap->va_bytes = ap->a_vap->va_size;
    return 0;
}

/* Everything may be changed by the owner. */
static int memfs_setattr(vop_setattr_args *ap)
{
    const vattr &wanted = *ap->a_vap;
    vattr &va = node_of(ap->a_vp)->attributes;
    if (ap->a_vp->v_mount->mnt_flag & MNT_RDONLY)
        return EROFS;
    // VNOVAL marks a field to be left alone. It is converted to the type of the field first, as -1
    // in an unsigned field compares equal only in that width.
    auto is_set = [](auto value) { return value != decltype(value)(VNOVAL); };
    if (is_set(wanted.va_size)) {
        // For devices, fifos and links a size is ignored without an error.
        if (ap->a_vp->v_type == VDIR)
            return EISDIR;
        if (ap->a_vp->v_type == VREG)
            if (int error = set_size(ap->a_vp, wanted.va_size))
                return error;
    }
    if (is_set(wanted.va_mode) || is_set(wanted.va_uid) || is_set(wanted.va_gid) ||
        is_set(wanted.va_flags))
        if (int error = VOP_ACCESS(ap->a_vp, VADMIN, ap->a_cred))
            return error;
    if (is_set(wanted.va_mode))
        va.va_mode = wanted.va_mode;
    if (is_set(wanted.va_uid))
        va.va_uid = wanted.va_uid;
    if (is_set(wanted.va_gid))
        va.va_gid = wanted.va_gid;
    if (is_set(wanted.va_flags))
        va.va_flags = wanted.va_flags;
    if (is_set(wanted.va_atime.tv_nsec))
        va.va_atime = wanted.va_atime;
    if (is_set(wanted.va_mtime.tv_nsec))
        va.va_mtime = wanted.va_mtime;
    vfs_timestamp(&va.va_ctime);
    // The name cache has its own copy of mode and owners, which lookups check without asking the
    // file system. Without this they would go on using the old rights.
    cache_enter_id(ap->a_vp, va.va_mode, va.va_uid, va.va_gid, true);
    return 0;
}

static int memfs_read(vop_read_args *ap)
{
    if (ap->a_vp->v_type != VREG)
        return EISDIR;
    memfs_node *node = node_of(ap->a_vp);
    uio *uio = ap->a_uio;
    const std::uint64_t size = node->attributes.va_size;
    if (uio->uio_offset < 0)
        return EINVAL;
    // Reading at the end or behind it is no error, it just moves no bytes.
    if (std::uint64_t(uio->uio_offset) >= size)
        return 0;
    vfs_timestamp(&node->attributes.va_atime);
    // Stops at the end of the file: with 100 bytes, offset 90 and room for 50, it moves 10.
    return uiomove_under_lock(
        node->data + uio->uio_offset,
        std::size_t(min(size - uio->uio_offset, std::uint64_t{uio->uio_resid})), uio);
}

// The file is made large enough first, then filled, and cut back if the copy fails half way.
static int memfs_write(vop_write_args *ap)
{
    vnode *vp = ap->a_vp;
    memfs_node *node = node_of(vp);
    uio *uio = ap->a_uio;
    if (vp->v_type != VREG)
        return EISDIR;
    // Has to come before `end` is worked out, which depends on the offset.
    if (ap->a_ioflag & IO_APPEND)
        uio->uio_offset = node->attributes.va_size;
    if (uio->uio_offset < 0)
        return EINVAL;
    if (uio->uio_resid == 0)
        return 0;
    const std::uint64_t end = uio->uio_offset + uio->uio_resid, old = node->attributes.va_size;
    if (end > 64 * 1024 * 1024)
        return EFBIG;
    // A gap left by the offset reads as zeros: 5 bytes written at 20 to a file of 10 make it 25
    // long, with 10 to 19 cleared.
    if (end > old)
        if (int error = set_size(vp, end))
            return error;
    const off_t start = uio->uio_offset;
    // The copy moves uio_offset along, so the start was saved for forget_pages.
    const int error = uiomove_under_lock(node->data + uio->uio_offset, uio->uio_resid, uio);
    // Done after a failed copy too, since part of the range may have changed.
    forget_pages(vp, start, off_t(end));
    // Keeps only what arrived: if 100 bytes are added to a file of 10 and the copy stops after 40,
    // the size becomes 50, not 110. It does not go below the old size.
    if (error && std::uint64_t(uio->uio_offset) < end && end > old)
        set_size(vp, max(old, std::uint64_t(uio->uio_offset)));
    vfs_timestamp(&node->attributes.va_mtime);
    return error;
}

/* One name less for a node. It is freed with its vnode when there is none left. */
static int drop_link(memfs_node *node)
{
    vfs_timestamp(&node->attributes.va_ctime);
    return --node->attributes.va_nlink;
}

static bool is_immutable(vnode *vp)
{
    return node_of(vp)->attributes.va_flags & (UF_IMMUTABLE | SF_IMMUTABLE);
}

static int memfs_remove(vop_remove_args *ap)
{
    int error = ap->a_vp->v_type == VDIR || is_immutable(ap->a_vp) ? EPERM : 0;
    if (error == 0) {
        drop_entry(node_of(ap->a_dvp), ap->a_cnp);
        // The caller learns from a_nlink how many names are left.
        ap->a_nlink = drop_link(node_of(ap->a_vp));
        cache_purge1(ap->a_dvp, ap->a_cnp->cn_nameptr, ap->a_cnp->cn_namelen, 0);
    }
    // The reference to the vnode is given up on failure as well. If it is the directory itself,
    // its lock belongs to a_dvp and stays with the caller, so only the reference may go.
    if (ap->a_vp == ap->a_dvp)
        vrele(ap->a_vp);
    else
        vput(ap->a_vp);
    return error;
}

static int memfs_rmdir(vop_rmdir_args *ap)
{
    memfs_node *node = node_of(ap->a_vp);
    // The first case is a directory asked to remove itself as ".".
    int error = ap->a_dvp == ap->a_vp ? EINVAL : !node->entries.empty() ? ENOTEMPTY : 0;
    if (error == 0) {
        drop_entry(node_of(ap->a_dvp), ap->a_cnp);
        // The name and "." go together, so the count drops from 2 to 0 at once. From then on
        // memfs_lookup finds nothing new in it, and memfs_inactive lets it go.
        node->attributes.va_nlink = 0;
        cache_purge(ap->a_vp);
    }
    if (ap->a_dvp == ap->a_vp)
        vrele(ap->a_vp);
    else
        vput(ap->a_vp);
    return error;
}

static int memfs_link(vop_link_args *ap)
{
    if (ap->a_vp->v_type == VDIR)
        return EPERM;
    // The file comes in unlocked, unlike the directory, and its count must not change without the
    // lock.
    vn_lock(ap->a_vp, LK_EXCLUSIVE | LK_RETRY);
    memfs_node *node = node_of(ap->a_vp);
    node->attributes.va_nlink++;
    add_entry(node_of(ap->a_dvp), ap->a_cnp->cn_nameptr, ap->a_cnp->cn_namelen, node);
    VOP_UNLOCK(ap->a_vp);
    // An earlier lookup may have left a remembered miss for this name.
    cache_purge1(ap->a_dvp, ap->a_cnp->cn_nameptr, ap->a_cnp->cn_namelen, 0);
    return 0;
}

/* With the mount's lock for renames, which the caller has. */
static int move_entry(vop_rename_args *ap)
{
    memfs_node *moved = node_of(ap->a_fvp), *to = node_of(ap->a_tdvp), *named;
    const bool is_directory = ap->a_fvp->v_type == VDIR;
    /* Since it was looked up, the file may have lost its name. */
    if (find_child(ap->a_fdvp, ap->a_fcnp, &named) != 0 || named != moved)
        return ENOENT;
    // Climbs from the target directory to the root, and refuses if the moved directory is on the
    // way: moving /a to /a/b/c meets b, then a, and gives EINVAL. Only a rename changes the parent
    // of an existing directory, so the rename lock keeps the path still. For other files the loop
    // does not run.
    for (const memfs_node *above = to; is_directory; above = above->parent) {
        if (above == moved)
            return EINVAL;
        if (above->parent == above)
            break;
    }
    if (vnode *tvp = ap->a_tvp) {
        // Both names are links to one file. Then nothing is to be done, and both stay.
        if (tvp == ap->a_fvp)
            return 0;
        if ((tvp->v_type == VDIR) != is_directory)
            return is_directory ? ENOTDIR : EISDIR;
        if (is_directory && !node_of(tvp)->entries.empty())
            return ENOTEMPTY;
        if (is_immutable(tvp))
            return EPERM;
        // The old target must leave before the new entry comes, because add_entry would put a
        // second one of the same name beside it.
        drop_entry(to, ap->a_tcnp);
        // A directory's 2 links are set to 1 so that drop_link reaches 0. A file loses just one
        // and lives on under its other names.
        node_of(tvp)->attributes.va_nlink = is_directory ? 1 : node_of(tvp)->attributes.va_nlink;
        drop_link(node_of(tvp));
        cache_purge(tvp);
    }
    // The moved node keeps its link count, as one name goes and another comes. For a directory
    // these two calls also carry the ".." link from the old parent to the new one and set the
    // parent.
    drop_entry(node_of(ap->a_fdvp), ap->a_fcnp);
    add_entry(to, ap->a_tcnp->cn_nameptr, ap->a_tcnp->cn_namelen, moved);
    cache_purge(ap->a_fvp);
    cache_purge1(ap->a_tdvp, ap->a_tcnp->cn_nameptr, ap->a_tcnp->cn_namelen, 0);
    return 0;
}

static int memfs_rename(vop_rename_args *ap)
{
    const int error = ap->a_fvp->v_mount == ap->a_tdvp->v_mount ? move_entry(ap) : EXDEV;
    // The target and its directory come in locked, the source and its directory only referenced.
    // They are released here whatever the result.
    if (ap->a_tvp)
        vput(ap->a_tvp);
    vput(ap->a_tdvp);
    vrele(ap->a_fdvp);
    vrele(ap->a_fvp);
    return error;
}

static int tell_entry(uio *uio, const memfs_node *node, const char *name, std::size_t length)
{
    dirent *entry = kmem_new<dirent>();
    entry->d_fileno = node->attributes.va_fileid;
    entry->d_reclen = DIRENT_SIZE(length);
    entry->d_namlen = length;
    entry->d_type = vtype2dt(node->attributes.va_type);
    memcpy(entry->d_name, name, length);
    // EJUSTRETURN tells memfs_readdir that the buffer is full, which ends the reading without
    // being an error.
    const int error = entry->d_reclen > uio->uio_resid
                          ? EJUSTRETURN
                          : uiomove_under_lock(entry, entry->d_reclen, uio);
    kmem_delete(entry);
    return error;
}

/* The entry with that serial, or the next one after it. With memfs_lock. */
static memfs_entry *entry_from(memfs_node *directory, std::uint32_t serial)
{
    memfs_entry *next = nullptr;
    // Serials fall along the list, so the last entry seen before a smaller serial is the closest
    // one. With 7, 5 and 2 in the list, a request for 3 passes 7 and 5, stops at 2 and returns 5.
    for (memfs_entry &entry : directory->entries) {
        if (entry.serial < serial)
            break;
        next = &entry;
    }
    return next;
}

// The offset is a place in the order of entries, not a count of bytes: 0 is ".", 1 is "..", and
// from 2 on it is a serial plus 2. Removing entries between two calls therefore neither repeats
// nor skips the others.
static int memfs_readdir(vop_readdir_args *ap)
{
    memfs_node *directory = node_of(ap->a_vp);
    uio *uio = ap->a_uio;
    off_t at = uio->uio_offset;
    int error = 0;
    if (at < 0)
        return EINVAL;
    if (at == 0 && (error = tell_entry(uio, directory, ".", 1)) == 0)
        at = 1;
    if (error == 0 && at == 1 && (error = tell_entry(uio, directory->parent, "..", 2)) == 0)
        at = 2;
    bool eof = false;
    while (error == 0) {
        // Held while the entry is copied out, so that it cannot be removed meanwhile, and taken
        // anew for the next one.
        mutex_guard guard(memfs_lock);
        memfs_entry *entry = entry_from(directory, std::uint32_t(at - 2));
        if (!entry) {
            eof = true;
            break;
        }
        // The next place is one behind this entry: after serial 5 it is 8, which asks for serial 6
        // or later. If the entry did not fit, the place stays and the next call begins with it.
        if ((error = tell_entry(uio, entry->node, entry->name, entry->length)) == 0)
            at = off_t{entry->serial} + 3;
    }
    // Replaces the offset that copying has moved on by bytes.
    uio->uio_offset = at;
    if (ap->a_eofflag)
        *ap->a_eofflag = eof;
    return error == EJUSTRETURN ? 0 : error;
}

static int memfs_readlink(vop_readlink_args *ap)
{
    memfs_node *node = node_of(ap->a_vp);
    // Text longer than the buffer is cut, and no terminator is added.
    return uiomove_under_lock(
        node->data, min(std::size_t(node->attributes.va_size), ap->a_uio->uio_resid), ap->a_uio);
}

// Asks for the vnode of a node without names to be recycled now, which leads to memfs_reclaim and
// frees the memory.
static int memfs_inactive(vop_inactive_args *ap)
{
    *ap->a_recycle = node_of(ap->a_vp)->attributes.va_nlink == 0;
    return 0;
}

static int memfs_reclaim(vop_reclaim_args *ap)
{
    vnode *vp = ap->a_vp;
    memfs_node *node = std::exchange(*reinterpret_cast<memfs_node **>(&vp->v_data), nullptr);
    // The vnode arrives locked and has to be left unlocked.
    VOP_UNLOCK(vp);
    // A node that still has a name stays on the mount's list, and the next lookup gets it a new
    // vnode.
    if (node->attributes.va_nlink == 0)
        free_node(node);
    return 0;
}

// What devices and fifos share with plain files: attributes, rights, locks and the life of the
// node. Their input and output come from the tables these are joined with.
static constexpr vnodeopv_entry_desc common_entries[] = {
    vop<memfs_access>,
    vop<genfs_accessx>,
    vop<memfs_getattr>,
    vop<memfs_setattr>,
    vop<memfs_inactive>,
    vop<memfs_reclaim>,
    vop<genfs_lock>,
    vop<genfs_unlock>,
    vop<genfs_islocked>,
    vop<vn_advlock>,
    {},
};
static constinit const vnodeopv_entry_desc memfs_vnodeop_entries[] = {
    vop_default<vn_default_error>,
    vop<genfs_parsepath>,
    vop<memfs_lookup>,
    vop<memfs_create>,
    vop<memfs_mknod>,
    vop<memfs_open>,
    vop_with<vop_close_args, genfs_nullop>,
    vop<memfs_access>,
    vop<genfs_accessx>,
    vop<memfs_getattr>,
    vop<memfs_setattr>,
    vop<memfs_read>,
    vop<memfs_write>,
    vop<genfs_fcntl>,
    vop_with<vop_ioctl_args, genfs_enoioctl>,
    vop<genfs_poll>,
    vop<genfs_kqfilter>,
    vop<genfs_revoke>,
    vop<genfs_mmap>,
    vop_with<vop_fsync_args, genfs_nullop>,
    vop<genfs_seek>,
    vop<memfs_remove>,
    vop<memfs_link>,
    vop<memfs_rename>,
    vop<memfs_mkdir>,
    vop<memfs_rmdir>,
    vop<memfs_symlink>,
    vop<memfs_readdir>,
    vop<memfs_readlink>,
    vop<genfs_abortop>,
    vop<memfs_inactive>,
    vop<memfs_reclaim>,
    vop<genfs_lock>,
    vop<genfs_unlock>,
    vop_with<vop_print_args, genfs_nullop>,
    vop<genfs_islocked>,
    vop<genfs_pathconf>,
    vop<vn_advlock>,
    vop_with<vop_bwrite_args, vn_bwrite>,
    vop<memfs_getpages>,
    vop<genfs_putpages>,
    {},
};
static constinit const auto memfs_specop_entries = vop_join(specop_entries, common_entries);
static constexpr vnodeopv_entry_desc fifo_entries[] = {vop_default<vn_fifo_bypass>, {}};
static constinit const auto memfs_fifoop_entries = vop_join(fifo_entries, common_entries);
static constinit const vnodeopv_desc memfs_vnodeop_opv_desc = {&memfs_vnodeop_p,
                                                               memfs_vnodeop_entries};
static constinit const vnodeopv_desc memfs_specop_opv_desc = {&memfs_specop_p,
                                                              memfs_specop_entries.list};
static constinit const vnodeopv_desc memfs_fifoop_opv_desc = {&memfs_fifoop_p,
                                                              memfs_fifoop_entries.list};
// The null ends the list for the code that sets up the tables.
static constinit const vnodeopv_desc *const memfs_opv_descs[] = {
    &memfs_vnodeop_opv_desc, &memfs_specop_opv_desc, &memfs_fifoop_opv_desc, nullptr};

// Ties a new vnode to the node with the id in `key`, which is what vnode_for passed. The key
// handed back points into the node, because it must last as long as the vnode and the caller's
// copy may not.
static int memfs_loadvnode(mount *mp, vnode *vp, const void *key, std::size_t, const void **new_key)
{
    std::uint64_t fileid;
    memcpy(&fileid, key, sizeof(fileid));
    memfs_node *node;
    {
        mutex_guard guard(memfs_lock);
        for (node = mount_of(mp)->nodes.first(); node; node = mount_of(mp)->nodes.next(node))
            if (node->attributes.va_fileid == fileid)
                break;
    }
    if (!node)
        return ENOENT;
    const vattr &va = node->attributes;
    vp->v_tag = VT_MFS;
    vp->v_type = va.va_type;
    vp->v_op = memfs_vnodeop_p;
    vp->v_data = node;
    if (node == mount_of(mp)->root)
        vp->v_vflag |= VV_ROOT;
    // Devices and fifos leave the plain table for their own, and a device also needs its number
    // attached to the vnode.
    if (va.va_type == VBLK || va.va_type == VCHR) {
        vp->v_op = memfs_specop_p;
        spec_node_init(vp, va.va_rdev);
    } else if (va.va_type == VFIFO) {
        vp->v_op = memfs_fifoop_p;
    }
    uvm_vnp_setsize(vp, va.va_size);
    cache_enter_id(vp, va.va_mode, va.va_uid, va.va_gid, true);
    *new_key = &va.va_fileid;
    return 0;
}

// Used by an ordinary mount and by mount_test_root. The order matters: make_node reads mnt_data
// and copies the file system id, so both must be set before the root is made.
static void set_up(mount *mp)
{
    auto *mfs = kmem_new<memfs_mount>();
    mp->mnt_data = mfs;
    vfs_getnewfsid(mp);
    // Lookups straight from the name cache depend on the cache_enter_id calls in memfs_loadvnode
    // and memfs_setattr.
    mp->mnt_iflag |= IMNT_MPSAFE | IMNT_NCLOOKUP | IMNT_SHRLOOKUP | IMNT_DTYPE;
    mp->mnt_flag |= MNT_LOCAL;
    mp->mnt_stat.f_namemax = KERNEL_NAME_MAX;
    // A shift of 9 means blocks of 512 bytes, the same as va_blocksize in make_node.
    mp->mnt_fs_bshift = mp->mnt_dev_bshift = 9;
    mfs->root = make_node(mp, VDIR, 0755, NOCRED);
    mfs->root->attributes.va_nlink = 2;
    // Ends the climb in move_entry and makes ".." of the root the root itself.
    mfs->root->parent = mfs->root;
}

static int memfs_mount_op(mount *mp, user_ptr<const char> path, void *, std::size_t *)
{
    set_up(mp);
    return set_statvfs_info(path.pointer(), UIO_USERSPACE, "memfs", UIO_SYSSPACE, "memfs", mp,
                            curlwp);
}

static int memfs_unmount(mount *mp, int flags)
{
    // Vnodes point to nodes, so they have to go first. If one is still in use, the mount stays
    // with its nodes.
    if (int error = vflush(mp, nullptr, flags & MNT_FORCE ? int{FORCECLOSE} : 0))
        return error;
    memfs_mount *mfs = mount_of(mp);
    // free_node takes the node off the list, which is what brings the loop forward. The entries go
    // before it, since it does not release them.
    while (memfs_node *node = mfs->nodes.first()) {
        while (memfs_entry *entry = node->entries.pop_front())
            kmem_delete(entry);
        free_node(node);
    }
    kmem_delete(mfs);
    mp->mnt_data = nullptr;
    return 0;
}

static int memfs_root(mount *mp, int lktype, vnode **vpp)
{
    if (int error = vnode_for(mp, mount_of(mp)->root, vpp))
        return error;
    if (lktype != LK_NONE)
        vn_lock(*vpp, lktype | LK_RETRY);
    return 0;
}

static int memfs_vptofh(vnode *vp, fid *id, std::size_t *size)
{
    const std::size_t room = *size;
    const std::uint32_t fileid = std::uint32_t(node_of(vp)->attributes.va_fileid);
    *size = sizeof(fid) + sizeof(fileid);
    if (room < *size)
        return E2BIG;
    id->fid_len = std::uint16_t(*size);
    memcpy(id->fid_data, &fileid, sizeof(fileid));
    return 0;
}

// Takes arguments of any number and type, so one function fits slots with different signatures.
static constexpr auto unsupported = [](auto...) -> int { return EOPNOTSUPP; };

constinit vfsops memfs_vfsops = {
    .vfs_name = "memfs",
    .vfs_mount = memfs_mount_op,
    .vfs_start = [](mount *, int) { return 0; },
    .vfs_unmount = memfs_unmount,
    .vfs_root = memfs_root,
    .vfs_quotactl = unsupported,
    .vfs_statvfs = genfs_statvfs,
    .vfs_sync = [](mount *, int, kauth_cred *) { return 0; },
    .vfs_vget = unsupported,
    .vfs_loadvnode = memfs_loadvnode,
    .vfs_fhtovp = unsupported,
    .vfs_vptofh = memfs_vptofh,
    .vfs_init = [] {},
    .vfs_done = [] {},
    .vfs_snapshot = unsupported,
    .vfs_extattrctl = vfs_stdextattrctl,
    .vfs_suspendctl = genfs_suspendctl,
    .vfs_renamelock_enter = genfs_renamelock_enter,
    .vfs_renamelock_exit = genfs_renamelock_exit,
    .vfs_fsync = unsupported,
    .vfs_opv_descs = memfs_opv_descs,
};

// Unlike make_entry this makes no vnode, so it can fill a mount that is not in use yet.
static memfs_node *add(mount *mp, memfs_node *directory, const char *name, vtype type, mode_t mode)
{
    memfs_node *node = make_node(mp, type, mode, NOCRED);
    node->attributes.va_nlink = type == VDIR ? 2 : 1;
    add_entry(directory, name, strlen(name), node);
    return node;
}

// Borrows the memory instead of copying it. As capacity stays 0 the node does not free it, and it
// must last as long as the node uses it.
static void fix_contents(memfs_node *node, const void *contents, std::size_t size)
{
    node->data = static_cast<char *>(const_cast<void *>(contents));
    node->attributes.va_size = size;
}

static void add_devices(mount *mp, memfs_node *directory)
{
    static constexpr struct {
        const char *name;
        unsigned major, minor;
    } devices[] = {
        {"console", 0, 0}, {"null", 2, 2}, {"tty", 1, 0}, {"ptmx", 165, 0}, {"ptm", 165, 1},
    };
    for (const auto &d : devices)
        add(mp, directory, d.name, VCHR, 0666)->attributes.va_rdev = makedev(d.major, d.minor);
    // 128 pairs with two sides each make 256 devices.
    for (int pair = 0; pair < 128; pair++)
        for (const char side : {'p', 't'}) {
            // pty_makename writes a full path, while the entry needs only the part behind the 5
            // characters of "/dev/".
            constexpr std::size_t FOLDER = sizeof("/dev/") - 1;
            char path[16];
            const dev_t dev = pty_makedev(side, pair);
            pty_makename(mp, curlwp, path, sizeof(path), dev, side);
            add(mp, directory, path + FOLDER, VCHR, 0666)->attributes.va_rdev = dev;
        }
}

void mount_test_root()
{
    mount *mp;
    // The file system has to be attached before a root mount can be made of it by name, and ||
    // keeps this order.
    if (vfs_attach(&memfs_vfsops) || vfs_rootmountalloc("memfs", "memory", &mp))
        panic("no root for the tests");
    // A root mount starts out read-only, but the tests want to write.
    mp->mnt_flag &= ~MNT_RDONLY;
    set_up(mp);
    memfs_node *root = mount_of(mp)->root;
    memfs_node *bin = add(mp, root, "bin", VDIR, 0755);
    for (const program &p : all_programs())
        fix_contents(add(mp, bin, p.name, VREG, 0555), p.contents, p.size);
    add(mp, root, "tmp", VDIR, 01777);
    add_devices(mp, add(mp, root, "dev", VDIR, 0755));
    // The mount joins the list only when its tree is complete. It was busy since it was allocated,
    // and is let go before the root is entered.
    mountlist_append(mp);
    vfs_unbusy(mp);
    vfs_enter_root();
}

// Makes a file that is in no directory, so only the returned vnode leads to it. When its last
// reference goes, memfs_inactive and memfs_reclaim free the node; until then the caller must leave
// `contents` in place, as they are not copied.
vnode *memfs_file(const void *contents, std::size_t size)
{
    vnode *vp;
    mount *mp = rootvnode->v_mount;
    memfs_node *node = make_node(mp, VREG, 0555, NOCRED);
    fix_contents(node, contents, size);
    if (vnode_for(mp, node, &vp))
        panic("memfs_file");
    node->attributes.va_nlink = 0; /* it goes with its vnode */
    return vp;
}
