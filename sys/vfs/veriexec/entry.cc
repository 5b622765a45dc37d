/*
 * Remembers whether a file matched its fingerprint, and tells by counters whether that still
 * holds. A reset raises a counter of the entry or of its mount and leaves the stored status alone;
 * the status is known as long as the sum of both is the one it was found at. veriexec_fp_status()
 * reads the file without veriexec_op_lock, so it notes that sum and the state of the file
 * beforehand and stores its result only if neither has moved. References keep an entry alive over
 * such a read.
 */
#include "vfs/veriexec/entry.h"

#include "abi/veriexec.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timespec.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "vfs/fileassoc/fileassoc.h"
#include "vfs/veriexec/settings.h"
#include "vfs/vnode/vnode.h"

constinit kmutex veriexec_op_lock = {};
constinit fileassoc *veriexec_hook = nullptr;
constinit unsigned veriexec_mount_resets = 0;

veriexec_entry_ref::veriexec_entry_ref(vnode *vp)
{
    /* An entry that is found here is not released before the lock is: see veriexec_file_free(). */
    mutex_guard guard(veriexec_op_lock);
    entry_ = vp ? static_cast<veriexec_file_entry *>(fileassoc_lookup(vp, veriexec_hook)) : nullptr;
    if (entry_)
        atomic_inc_uint(&entry_->refs);
}

static void free_if_unused(veriexec_table_entry *table) REQUIRES(veriexec_op_lock)
{
    // Either condition may come true last: a mount can go while entries are still in use, and a
    // table whose entries are all deleted stays with its mount for the next load.
    if (table->abandoned && table->users == 0)
        kmem_delete(table);
}

void veriexec_table_abandon(veriexec_table_entry *table)
{
    mutex_guard guard(veriexec_op_lock);
    table->abandoned = true;
    free_if_unused(table);
}

void veriexec_entry_release(veriexec_file_entry *entry)
{
    // The association has a reference of its own, so at zero the entry hangs on no file and nobody
    // can find it any more.
    if (atomic_dec_uint_nv(&entry->refs) != 0)
        return;
    // An entry whose loading failed before watch_file() gave it a table was not counted in
    // `users`, so there is nothing to take back.
    if (veriexec_table_entry *table = entry->table) {
        mutex_guard guard(veriexec_op_lock);
        table->users--;
        free_if_unused(table);
    }
    if (entry->filename)
        kmem_free_array(entry->filename, entry->filename_len);
    kmem_delete(entry);
}

static unsigned resets_so_far(const veriexec_file_entry *entry) REQUIRES(veriexec_op_lock)
{
    // Without a table the counter of all mounts stands in, so a reset of any mount makes the
    // status of such an entry unknown. watch_file() converts `found_at` when the table is set.
    return entry->resets + (entry->table ? entry->table->resets : veriexec_mount_resets);
}

void veriexec_reset(veriexec_file_entry *entry)
{
    mutex_guard guard(veriexec_op_lock);
    entry->resets++;
}

std::uint8_t veriexec_known_status(const veriexec_file_entry *entry)
{
    // If the status was found at 5, one veriexec_reset() makes the sum 6 and the answer
    // FINGERPRINT_NOTEVAL.
    return entry->found_at == resets_so_far(entry) ? entry->status
                                                   : std::uint8_t{FINGERPRINT_NOTEVAL};
}

namespace
{

class vnode_lock_if
{
public:
    vnode_lock_if(vnode *vp, bool condition) : vp_(condition ? vp : nullptr)
    {
        if (vp_)
            vn_lock(vp_, LK_SHARED | LK_RETRY);
    }
    ~vnode_lock_if()
    {
        if (vp_)
            VOP_UNLOCK(vp_);
    }
    vnode_lock_if(const vnode_lock_if &) = delete;
    vnode_lock_if &operator=(const vnode_lock_if &) = delete;

private:
    vnode *vp_;
};

} // namespace

[[gnu::noinline]] int file_state::observe(lwp *l, vnode *vp)
{
    vattr va;
    if (int error = VOP_GETATTR(vp, &va, l->l_cred))
        return error;
    // The vnode lock does not cover the write count and the flag; the interlock does. A writable
    // mapping counts as a writer, since it can change the file without a call to write.
    mutex_guard guard(*vp->v_interlock);
    *this = {vp->v_writecount != 0 || vp->v_iflag & VI_WRMAP, va.va_filerev, va.va_size,
             va.va_mtime, va.va_ctime};
    return 0;
}

bool file_state::is_still(const file_state &before) const
{
    // A writer at either end is enough for false, even if size and times are equal.
    return !has_writers && !before.has_writers && revision == before.revision &&
           size == before.size && is_zero(mtime - before.mtime) && is_zero(ctime - before.ctime);
}

int veriexec_reset_if_changed(lwp *l, vnode *vp, veriexec_file_entry *entry)
{
    file_state now;
    if (int error = now.observe(l, vp))
        return error;
    // A needless reset does no harm: it only makes the next use read the file again.
    mutex_guard guard(veriexec_op_lock);
    if (!now.is_still(entry->seen))
        entry->resets++;
    return 0;
}

static void print_fingerprint(const char *label, const std::uint8_t *fingerprint,
                              std::size_t length)
{
    printf("%s", label);
    for (std::size_t i = 0; i < length; i++)
        printf("%02x", fingerprint[i]);
    printf("\n");
}

static bool matches_fingerprint(const veriexec_file_entry *entry, const std::uint8_t *found)
{
    const std::size_t length = entry->ops->length;
    if (veriexec_verbose > 1) {
        printf("comparing hashes...\n");
        print_fingerprint("fp1: ", entry->fp, length);
        print_fingerprint("fp2: ", found, length);
    }
    // Only the first `length` bytes of `found` are filled, 32 of 64 for SHA256, so the whole array
    // must not be compared.
    return memcmp(entry->fp, found, length) == 0;
}

int veriexec_fp_status(lwp *l, vnode *vp, bool locked, veriexec_file_entry *entry,
                       std::uint8_t *status, bool *steady)
{
    *steady = true;
    // An entry with this flag skips the stored status, so its file is read at each call.
    if (!(entry->type & VERIEXEC_UNTRUSTED)) {
        mutex_guard guard(veriexec_op_lock);
        if ((*status = veriexec_known_status(entry)) != FINGERPRINT_NOTEVAL)
            return 0;
    }

    file_state before, after;
    unsigned started_at;
    {
        // The lock is dropped at the end of this block, and veriexec_fingerprint() gets the vnode
        // as the caller left it.
        const vnode_lock_if lock(vp, !locked);
        if (int error = before.observe(l, vp))
            return error;
        mutex_guard guard(veriexec_op_lock);
        started_at = resets_so_far(entry);
    }

    std::uint8_t found[FINGERPRINT_MAX];
    // The size is the one seen before reading. If the file grows meanwhile, the rest is not read,
    // but is_still() then finds another size.
    if (int error = veriexec_fingerprint(l, vp, locked, before.size, entry->ops, found))
        return error;
    *status = matches_fingerprint(entry, found) ? FINGERPRINT_VALID : FINGERPRINT_NOMATCH;

    /* Whoever is going to write has the vnode locked until that can be seen, and resets first. */
    const vnode_lock_if lock(vp, !locked);
    if (int error = after.observe(l, vp))
        return error;
    *steady = after.is_still(before);
    if (*steady) {
        mutex_guard guard(veriexec_op_lock);
        // If the sum was 5 at the start and a reset made it 6, the caller still gets the status,
        // but it is not stored, and the next call reads the file again.
        if (resets_so_far(entry) == started_at) {
            entry->status = *status;
            entry->found_at = started_at;
            entry->seen = after;
        }
    }
    return 0;
}
