/* The symbol device. Each open of it is a file of its own, with the symbols as they were then. */
#include "dev/ksyms.h"
#include "abi/fcntl.h"
#include "abi/ksyms.h"
#include "abi/stat.h"
#include "io/descriptor/filedesc.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/ksyms/ksyms.h"
#include "kern/ksyms/snapshot.h"
#include "kern/thread/head.h"
#include "lib/libkern/minmax.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include "uvm/object/aobj.h"
#include "uvm/pager/ubc.h"
#include "uvm/uio.h"
#include "vfs/file/move.h"

// Gives programs the kernel's symbol table as a read-only file. ksymsopen() attaches a snapshot to
// a new file, and ksyms_fileops then serves reads, seeks, status and mappings from it, so size and
// contents stay the same until ksymsclose() releases it. Lookups by name do not search the
// snapshot: they go to ksyms_getval_unlocked() and take just the name length from it. The file's
// f_lock guards the offset.
static ksyms_snapshot *snapshot_of(const file *fp)
{
    return static_cast<ksyms_snapshot *>(fp->f_data);
}

/* The lock is not held while the program's memory is written to. */
static int ksymsread(file *fp, off_t *offset, uio *uio, kauth_cred *, int flags)
{
    const ksyms_snapshot *ks = snapshot_of(fp);

    mutex_enter(&fp->f_lock);
    const off_t begin = *offset;
    mutex_exit(&fp->f_lock);
    if (begin < 0)
        return EINVAL;
    // At or past the end is end of file, not an error. It also keeps the subtraction below from
    // wrapping around.
    if (std::uint64_t(begin) >= ks->ks_size)
        return 0;

    const std::size_t before = uio->uio_resid;
    uio->uio_offset = begin;
    const int error = vn_move(uio, in_parts::yes, [ks](::uio *part) {
        // Cuts each part off at the end of the symbols: with a size of 100000 and an offset of
        // 99000, a request for 4096 bytes moves 1000.
        const std::size_t left = ks->ks_size - std::size_t(part->uio_offset);
        return ubc_uiomove(ks->ks_object, part, min(left, part->uio_resid), UVM_ADVICE_SEQUENTIAL,
                           UBC_READ | UBC_STOPONERR);
    });
    // The offset advances by what was really moved, even if an error ended the read halfway.
    if (flags & FOF_UPDATE_OFFSET) {
        mutex_guard guard(fp->f_lock);
        *offset = begin + off_t(before - uio->uio_resid);
    }
    return error;
}

static int ksymsseek(file *fp, off_t delta, int whence, off_t *newoffset, int flags)
{
    // Held throughout, so that a SEEK_CUR reads the old offset and stores the new one in one step.
    mutex_guard guard(fp->f_lock);
    off_t base, sum;

    switch (whence) {
    case SEEK_SET:
        base = 0;
        break;
    case SEEK_CUR:
        base = fp->f_offset;
        break;
    case SEEK_END:
        base = off_t(snapshot_of(fp)->ks_size);
        break;
    default:
        return EINVAL;
    }
    // A sum that overflows or is negative is refused before anything is stored. Past the end is
    // allowed, and a read there returns nothing.
    if (base < 0 || __builtin_add_overflow(base, delta, &sum) || sum < 0)
        return EINVAL;
    if (newoffset)
        *newoffset = sum;
    if (flags & FOF_UPDATE_OFFSET)
        fp->f_offset = sum;
    return 0;
}

static int ksymsstat(file *fp, struct stat *st)
{
    const ksyms_snapshot *ks = snapshot_of(fp);

    *st = {.st_dev = NODEV,
           .st_mode = S_IFCHR,
           .st_nlink = 1,
           .st_uid = kauth_cred_geteuid(fp->f_cred),
           .st_gid = kauth_cred_getegid(fp->f_cred),
           .st_rdev = ks->ks_dev,
           .st_size = off_t(ks->ks_size),
           .st_blksize = 65536,
           .st_gen = std::uint32_t(ks->ks_gen)};
    return 0;
}

// Hands out the snapshot's own memory object, so a mapping shows the same bytes as a read.
static int ksymsmmap(file *fp, off_t *offset, std::size_t length, int protection, int *,
                     int *advice, uvm_object **object, int *maxprot)
{
    const ksyms_snapshot *ks = snapshot_of(fp);
    // Mappings work in whole pages: with 4096-byte pages, a size of 10000 allows 12288 bytes.
    const off_t size = round_page(off_t(ks->ks_size));

    KASSERT(*offset == round_page(*offset));
    KASSERT(length == round_page(length));
    KASSERT(length > 0);
    // The length is compared first, so the subtraction cannot go below 0. With 12288 bytes, offset
    // 8192 and length 4096 fit, but length 8192 does not.
    if (*offset < 0 || off_t(length) > size || *offset > size - off_t(length))
        return EINVAL;
    // The mapping gets a reference of its own, since it may outlive the open file.
    uao_reference(ks->ks_object);
    *object = ks->ks_object;
    *advice = UVM_ADVICE_SEQUENTIAL;
    *maxprot = protection & VM_PROT_READ;
    return 0;
}

/* A symbol by the name that a program gives. */
static int find_symbol(const file *fp, user_ptr<const char> from, int flags, elf32_symbol *symbol)
{
    // The longest name in the snapshot sets the buffer size; a longer one makes copyinstr() fail,
    // and no lookup is made. The buffer is freed on either path.
    const std::size_t room = snapshot_of(fp)->ks_maxlen;
    auto name = kmem_alloc_array<char>(room);
    unsigned long value;
    int error = copyinstr(from, name, room, nullptr);

    if (error == 0)
        error = ksyms_getval_unlocked(nullptr, name, symbol, &value, flags);
    kmem_free_array(name, room);
    return error;
}

// The two old requests carry a pointer to where the result goes, so it is copied out here. The
// newer ones return it inside the request itself. Asking for a value finds global symbols only,
// asking for a symbol finds any type.
static int ksymsioctl(file *fp, unsigned long command, void *data)
{
    elf32_symbol symbol;

    switch (command) {
    case KSYMS_GETSYMBOL_OLD: {
        const auto request = static_cast<const ksyms_ogsymbol *>(data);
        if (int error = find_symbol(fp, request->kg_name, KSYMS_ANYTYPE, &symbol))
            return error;
        return copyout(symbol, request->kg_result.as<elf32_symbol>());
    }
    case KSYMS_GETVALUE_OLD: {
        const auto request = static_cast<const ksyms_ogsymbol *>(data);
        if (int error = find_symbol(fp, request->kg_name, KSYMS_GLOBAL, &symbol))
            return error;
        return copyout(symbol.st_value, request->kg_result.as<vaddr_t>());
    }
    case KSYMS_GETSIZE:
        *static_cast<std::int32_t *>(data) = std::int32_t(snapshot_of(fp)->ks_size);
        return 0;
    case KSYMS_GETVALUE: {
        auto request = static_cast<ksyms_gvalue *>(data);
        if (int error = find_symbol(fp, request->kv_name, KSYMS_GLOBAL, &symbol))
            return error;
        request->kv_value = symbol.st_value;
        return 0;
    }
    case KSYMS_GETSYMBOL: {
        auto request = static_cast<ksyms_gsymbol *>(data);
        return find_symbol(fp, request->kg_name, KSYMS_ANYTYPE, &request->kg_sym);
    }
    default:
        return ENOTTY;
    }
}

static int ksymsclose(file *fp)
{
    // Mappings hold their own references to the object and are not disturbed.
    ksyms_snapshot_release(snapshot_of(fp));
    return 0;
}

static constinit const fileops ksyms_fileops = {
    .fo_name = "ksyms",
    .fo_read = ksymsread,
    .fo_write = fbadop_write,
    .fo_ioctl = ksymsioctl,
    .fo_fcntl = fnullop_fcntl,
    .fo_poll = fnullop_poll,
    .fo_stat = ksymsstat,
    .fo_close = ksymsclose,
    .fo_kqfilter = fnullop_kqfilter,
    .fo_restart = fnullop_restart,
    .fo_mmap = ksymsmmap,
    .fo_seek = ksymsseek,
};

static int ksymsopen(dev_t dev, int flags, int, lwp *)
{
    if (minor(dev) != 0 || !ksyms_available())
        return ENXIO;
    file *fp;
    int fd;
    if (int error = fd_allocfile(&fp, &fd))
        return error;
    ksyms_snapshot *ks;
    if (int error = ksyms_snapshot_get(dev, &ks)) {
        // The descriptor and file were reserved first, so they must be given back if there is no
        // snapshot.
        fd_abort(curproc(), fp, fd);
        return error;
    }
    // The file now owns the snapshot, and ksymsclose() releases it.
    return fd_clone(fp, fd, flags, &ksyms_fileops, ks);
}

// Needs no more than an open routine, since later calls go through the file's own operations.
constinit const cdevsw ksyms_cdevsw = cloning_cdevsw(ksymsopen, D_MPSAFE);
