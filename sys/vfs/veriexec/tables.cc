/*
 * Loads fingerprints from dictionaries, hangs them on files, and deletes and lists them again.
 * veriexec_file_add() builds an entry that nobody else sees yet, may evaluate it, and then under
 * tables_lock either drops it in favour of one that is there or hands it to the file association.
 * From then on the association has the reference and gives it back through veriexec_file_free().
 * The table of a mount is made at the first load and counts its entries. Where both locks are
 * needed, tables_lock is taken before veriexec_op_lock.
 */
#include "vfs/veriexec/tables.h"

#include "abi/errno.h"
#include "abi/veriexec.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/sync/mutex.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "libprop/prop.h"
#include "vfs/fileassoc/fileassoc.h"
#include "vfs/mount/specific.h"
#include "vfs/mount/walk.h"
#include "vfs/veriexec/entry.h"
#include "vfs/veriexec/settings.h"
#include "vfs/vnode/vnode_lock.h"

/* Held while anything is loaded or deleted, but not when a file loses its last name. */
static constinit kmutex tables_lock = {};
static constinit specificdata_key_t veriexec_mountspecific_key = 0;

static veriexec_table_entry *table_of(mount *mp)
{
    return static_cast<veriexec_table_entry *>(mount_getspecific(mp, veriexec_mountspecific_key));
}

/* The mount has forgotten the table. */
static void veriexec_mountspecific_dtor(void *data)
{
    auto *table = static_cast<veriexec_table_entry *>(data);
    // The nodes point into the table, so they have to go before veriexec_table_abandon() can free
    // it.
    sysctl_teardown(&table->nodes);
    veriexec_table_abandon(table);
}

/* The entry has left its file. */
static void veriexec_file_free(void *datum)
{
    auto *entry = static_cast<veriexec_file_entry *>(datum);
    {
        /* By now whoever has still found the entry has a reference. */
        mutex_guard guard(veriexec_op_lock);
        KASSERT(entry->table->vte_count > 0);
        // The table is still there, since the entry counts among its users until it is freed.
        entry->table->vte_count--;
    }
    // Outside the block above, because the release of the last reference takes veriexec_op_lock
    // itself.
    veriexec_entry_release(entry);
}

void veriexec_tables_init()
{
    mutex_init(&tables_lock, MUTEX_DEFAULT, IPL_NONE);
    mutex_init(&veriexec_op_lock, MUTEX_DEFAULT, IPL_NONE);
    if (int error = fileassoc_register("veriexec", veriexec_file_free, &veriexec_hook))
        panic("Veriexec: Can't register fileassoc: error=%d", error);
    if (mount_specific_key_create(&veriexec_mountspecific_key, veriexec_mountspecific_dtor))
        panic("Veriexec: Can't create mountspecific key");
}

static void show_table(veriexec_table_entry *table, mount *mp)
{
    // Protected by tables_lock, which the caller has. A mount that loses its table and gets
    // another shows up under a new number.
    static constinit unsigned serial = 0;
    char name[SYSCTL_NAMELEN];
    snprintf(name, sizeof(name), "table%u", serial++);

    // The nodes refer to the live fields of mount and table, not to copies, so `nentries` follows
    // the count by itself.
    const sysctl_item values[] = {
        {.number = CTL_CREATE,
         .name = "mntpt",
         .type = CTLTYPE_STRING,
         .data = mp->mnt_stat.f_mntonname,
         .size = sizeof(mp->mnt_stat.f_mntonname)},
        {.number = CTL_CREATE,
         .name = "fstype",
         .type = CTLTYPE_STRING,
         .data = mp->mnt_stat.f_fstypename,
         .size = sizeof(mp->mnt_stat.f_fstypename)},
        {.number = CTL_CREATE, .name = "nentries", .type = CTLTYPE_QUAD, .data = &table->vte_count},
    };
    sysctl_create_group({.log = &table->nodes,
                         .path = {CTL_KERN, veriexec_node, veriexec_count_node, CTL_CREATE},
                         .name = name},
                        values);
}

// Without tables_lock two loads could each make a table for the same mount, and the second would
// displace the first. A new table stays even if the load then fails.
static veriexec_table_entry *find_or_make_table(mount *mp) REQUIRES(tables_lock)
{
    if (veriexec_table_entry *table = table_of(mp))
        return table;
    auto *table = kmem_new<veriexec_table_entry>();
    show_table(table, mp);
    mount_setspecific(mp, veriexec_mountspecific_key, table);
    return table;
}

static int read_type(prop_dictionary *dictionary, const char *file, std::uint8_t *type)
{
    constexpr unsigned uses = VERIEXEC_DIRECT | VERIEXEC_INDIRECT | VERIEXEC_FILE;
    *type = VERIEXEC_DIRECT;
    if (!prop_dictionary_get(dictionary, "entry-type"))
        return 0;
    // A missing key means VERIEXEC_DIRECT, but one that is there and cannot be read as 8 bits is
    // an error.
    if (!prop_dictionary_get_uint8(dictionary, "entry-type", type))
        return EINVAL;
    if (const unsigned unknown = *type & ~(uses | VERIEXEC_UNTRUSTED)) {
        log(LOG_NOTICE, "Veriexec: Contaminated flags `0x%x' for `%s', skipping.\n", unknown, file);
        return EINVAL;
    }
    // VERIEXEC_UNTRUSTED alone names no use, so it becomes VERIEXEC_UNTRUSTED | VERIEXEC_DIRECT.
    if (!(*type & uses))
        *type |= VERIEXEC_DIRECT;
    return 0;
}

static int read_fingerprint(prop_dictionary *dictionary, const char *file,
                            veriexec_file_entry *entry)
{
    const char *type = "";
    prop_dictionary_get_string(dictionary, "fp-type", &type);
    if (!(entry->ops = veriexec_fpops_lookup(type))) {
        log(LOG_ERR, "Veriexec: Invalid or unknown fingerprint type `%s' for file `%s'.\n", type,
            file);
        return EOPNOTSUPP;
    }
    const void *bytes;
    std::size_t length;
    // The length has to be exact, which also keeps the copy within `fp`: 32 bytes offered as
    // SHA512 give EINVAL.
    if (!prop_dictionary_get_data(dictionary, "fp", &bytes, &length) ||
        length != entry->ops->length) {
        log(LOG_ERR, "Veriexec: Bad fingerprint length for `%s'.\n", file);
        return EINVAL;
    }
    memcpy(entry->fp, bytes, length);
    return 0;
}

// A key that is missing or is not a boolean counts as false.
static bool is_set(prop_dictionary *dictionary, const char *key)
{
    bool value = false;
    return prop_dictionary_get_bool(dictionary, key, &value) && value;
}

static int read_entry(lwp *l, vnode *vp, const char *file, prop_dictionary *dictionary,
                      veriexec_file_entry *entry)
{
    // Has to come first, as an evaluation below needs the algorithm and the expected bytes. After
    // an error the entry may be half filled; the caller releases it.
    if (int error = read_fingerprint(dictionary, file, entry))
        return error;
    if (int error = read_type(dictionary, file, &entry->type))
        return error;
    // Only entries that keep their name are listed by veriexec_dump().
    if (is_set(dictionary, "keep-filename")) {
        entry->filename_len = strlen(file) + 1;
        entry->filename = kmem_alloc_array<char>(entry->filename_len);
        memcpy(entry->filename, file, entry->filename_len);
    }
    if (!is_set(dictionary, "eval-on-load") && !(entry->type & VERIEXEC_UNTRUSTED))
        return 0;
    std::uint8_t status;
    bool steady;
    // The status is not looked at: a file that does not match is loaded all the same, and only one
    // that cannot be read makes the load fail. The vnode must not be locked here.
    return veriexec_fp_status(l, vp, false, entry, &status, &steady);
}

static bool is_same(const veriexec_file_entry *a, const veriexec_file_entry *b)
{
    mutex_guard guard(veriexec_op_lock);
    // There is one row for each algorithm, so comparing pointers is enough, and one length then
    // fits both. The status counts too: the same fingerprint loaded again is not the same entry if
    // only one of the two has been evaluated.
    return a->type == b->type && a->ops == b->ops && memcmp(a->fp, b->fp, a->ops->length) == 0 &&
           veriexec_known_status(a) == veriexec_known_status(b);
}

/* Takes the caller's reference to the entry if that succeeds. */
static int watch_file(lwp *l, vnode *vp, veriexec_file_entry *entry) REQUIRES(tables_lock)
{
    veriexec_table_entry *table = find_or_make_table(vp->v_mount);
    {
        mutex_guard guard(veriexec_op_lock);
        entry->table = table;
        // Converts from the counter of all mounts to that of this one. Found at 7 with the
        // counters at 7 and 2, it becomes 2, which equals the new sum, and the status stays known.
        // If some mount was reset since, the counters are 8 and 2, it becomes 1, and the status is
        // unknown. Unsigned wrapping does no harm.
        entry->found_at += table->resets - veriexec_mount_resets;
        table->users++;
        // Counted before the entry hangs on the file, because veriexec_file_free() may run as soon
        // as it does and expects to find it counted.
        table->vte_count++;
    }
    int error;
    {
        /* Whoever takes the last name away comes either before or after this. */
        vnode_lock_guard guard(vp);
        vattr va;
        error = VOP_GETATTR(vp, &va, l->l_cred);
        if (error == 0 && va.va_nlink == 0)
            error = ENOENT;
        // Until now nobody could find the entry to reset it, so a change since the evaluation has
        // to be detected here, under the same vnode lock that covers the adding.
        if (error == 0)
            error = veriexec_reset_if_changed(l, vp, entry);
        if (error == 0) {
            // While this is set, veriexec_purge() returns without looking for an entry, so
            // clearing it after the adding would leave a gap.
            veriexec_bypass = false; /* whoever writes from now on has to reset the entry */
            error = fileassoc_add(vp, veriexec_hook, entry);
        }
    }
    if (error) {
        mutex_guard guard(veriexec_op_lock);
        // veriexec_file_free() will not see this entry, so its count is taken back here. `users`
        // is left to the caller's veriexec_entry_release().
        table->vte_count--;
    }
    return error;
}

int veriexec_file_add(lwp *l, vnode *vp, const char *file, prop_dictionary *dictionary)
{
    if (vp->v_type != VREG) {
        log(LOG_ERR, "Veriexec: Not adding `%s': Not a regular file.\n", file);
        return EBADF;
    }
    auto *entry = kmem_new<veriexec_file_entry>();
    entry->refs = 1;
    // Done before tables_lock is taken, so reading a large file does not hold up other loads.
    int error = read_entry(l, vp, file, dictionary, entry);
    if (error == 0) {
        mutex_guard guard(tables_lock);
        // The search and the adding share one hold of tables_lock, so two loads of one file cannot
        // both find it free. EJUSTRETURN stands for an equal entry: the new one is dropped, and
        // the caller gets 0.
        if (const veriexec_entry_ref existing(vp); existing)
            error = is_same(existing, entry) ? EJUSTRETURN : EEXIST;
        else
            error = watch_file(l, vp, entry);
    }
    if (error) {
        veriexec_entry_release(entry);
        return error == EJUSTRETURN ? 0 : error;
    }
    if (veriexec_verbose > 1)
        log(LOG_NOTICE, "Veriexec: %s [%s]\n", "New entry.", file);
    return 0;
}

int veriexec_file_delete(vnode *vp)
{
    mutex_guard guard(tables_lock);
    {
        // Only tells whether there is an entry. The reference ends with the block and so does not
        // outlast the clearing.
        const veriexec_entry_ref entry(vp);
        if (!entry)
            return ENOENT;
    }
    return fileassoc_clear(vp, veriexec_hook);
}

int veriexec_table_delete(mount *mp)
{
    mutex_guard guard(tables_lock);
    veriexec_table_entry *table = table_of(mp);
    if (!table)
        return ENOENT;
    mount_setspecific(mp, veriexec_mountspecific_key, nullptr);
    // Setting the value to null does not run the destructor, so it is called by hand. It may free
    // the table at once if it has no users; otherwise the last entry released does, so `table`
    // must not be used after this.
    veriexec_mountspecific_dtor(table);
    fileassoc_table_clear(mp, veriexec_hook);
    return 0;
}

int veriexec_flush()
{
    int result = 0;
    mount_walk walk;
    // A mount without a table is no failure. The walk goes on after an error, and the last one is
    // returned.
    while (mount *mp = walk.next())
        if (const int error = veriexec_table_delete(mp); error && error != ENOENT)
            result = error;
    return result;
}

static bool describe_fingerprint(const veriexec_file_entry *entry, prop_dictionary *to)
    REQUIRES(veriexec_op_lock)
{
    // After a rename the kept name is no longer that of the file, so it is left out and the rest
    // is still described.
    if (entry->filename && !entry->renamed &&
        !prop_dictionary_set_string(to, "file", entry->filename))
        return false;
    return prop_dictionary_set_uint8(to, "entry-type", entry->type) &&
           prop_dictionary_set_uint8(to, "status", veriexec_known_status(entry)) &&
           prop_dictionary_set_string(to, "fp-type", entry->ops->name) &&
           prop_dictionary_set_data(to, "fp", entry->fp, entry->ops->length);
}

int veriexec_convert(vnode *vp, prop_dictionary *to)
{
    const veriexec_entry_ref entry(vp);
    if (!entry)
        return ENOENT;
    mutex_guard guard(veriexec_op_lock);
    return describe_fingerprint(entry, to) ? 0 : ENOMEM;
}

namespace
{
struct dump {
    prop_array *to;
    bool complete;
};
} // namespace

static void dump_entry(void *datum, void *cookie) REQUIRES(veriexec_op_lock)
{
    const auto *entry = static_cast<const veriexec_file_entry *>(datum);
    auto *d = static_cast<dump *>(cookie);
    if (!entry->filename || entry->renamed)
        return;
    prop_dictionary *description = prop_dictionary_create();
    // One failure makes the whole dump incomplete, but later entries are still tried. The array
    // keeps its own reference to what was added, so this one is released in either case.
    d->complete &= description && describe_fingerprint(entry, description) &&
                   prop_array_add(d->to, description);
    if (description)
        prop_object_release(description);
}

int veriexec_dump(prop_array *to)
{
    dump d = {to, true};
    mount_walk walk;
    while (mount *mp = walk.next()) {
        mutex_guard guard(veriexec_op_lock); /* none of them is released meanwhile */
        fileassoc_table_run(mp, veriexec_hook, dump_entry, &d);
    }
    return d.complete ? 0 : ENOMEM;
}

bool veriexec_reset_mount(mount *mp)
{
    mutex_guard guard(veriexec_op_lock);
    // Raised even if this mount has no table: an entry that is still being loaded is measured
    // against this counter.
    veriexec_mount_resets++;
    // veriexec_table_delete() detaches the table before it takes this lock to abandon it, so a
    // table found here is not freed while the lock is held.
    veriexec_table_entry *table = table_of(mp);
    if (!table)
        return false;
    table->resets++;
    return true;
}
