/*
 * Keeps a hash table for each mount that leads from a file handle to the data attached to that
 * file, so an entry is found by the file's identity and not by its vnode. A call composes the
 * handle, gets the table through table_of(), which also runs the one-time setup, and searches
 * under fileassoc_lock. Work that may sleep or call out stays outside that lock: fileassoc_add()
 * allocates before it and grows the table after it, while the removing calls unhook entries under
 * it and run the cleanups once it is released.
 */
#include "vfs/fileassoc/fileassoc.h"

#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/sync/mutex.h"
#include "kern/sync/once.h"
#include "lib/container/hash_table.h"
#include "lib/libkern/list.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "vfs/mount/handle.h"
#include "vfs/mount/specific.h"
#include <utility>

static constinit kmutex fileassoc_lock = {}; /* all tables and what is in them: a leaf */

struct fileassoc {
    const char *name;
    fileassoc_cleanup_t cleanup;
    // Goes up under fileassoc_lock when a datum is attached, but down in clean_up() without it,
    // hence the atomic operations. fileassoc_deregister() asserts that it is zero before it frees
    // the kind.
    unsigned uses; /* data of this kind */
};

namespace
{

struct attached {
    list_link<attached> link;
    fileassoc *kind;
    void *datum;
};
using attached_list = list<attached, &attached::link>;

struct fileassoc_file {
    list_link<fileassoc_file> link;
    fhandle *handle;
    attached_list data GUARDED_BY(fileassoc_lock); /* at most one of a kind */
};
using bucket = list<fileassoc_file, &fileassoc_file::link>;

struct fileassoc_table {
    bucket *buckets GUARDED_BY(fileassoc_lock);
    unsigned long mask GUARDED_BY(fileassoc_lock);
    std::size_t size GUARDED_BY(fileassoc_lock); /* with so many files it grows */
    std::size_t used GUARDED_BY(fileassoc_lock);

    bucket &bucket_of(const fhandle *) const REQUIRES(fileassoc_lock);
    fileassoc_file *find(const fhandle *) const REQUIRES(fileassoc_lock);
    template <class Function>
    void for_each(Function function) const REQUIRES(fileassoc_lock)
    {
        for (unsigned long i = 0; i <= mask; i++)
            for (fileassoc_file &file : buckets[i])
                function(&file);
    }
};

/* A file's handle, for a scope. */
class handle_guard
{
public:
    explicit handle_guard(vnode *vp)
    {
        if (vfs_composefh_alloc(vp, &handle_))
            handle_ = nullptr;
    }
    ~handle_guard()
    {
        if (handle_)
            vfs_freefh(handle_);
    }
    handle_guard(const handle_guard &) = delete;
    handle_guard &operator=(const handle_guard &) = delete;

    operator const fhandle *() const { return handle_; }
    fhandle *keep() { return std::exchange(handle_, nullptr); }

private:
    fhandle *handle_;
};

} // namespace

constinit unsigned fileassoc_files = 0;

static constinit kmutex new_table_lock = {}; /* held while a mount gets its table */
static constinit specificdata_key_t fileassoc_mountspecific_key = 0;
static constinit once_t control = {};

bucket &fileassoc_table::bucket_of(const fhandle *fh) const
{
    std::uint32_t hash = 5381;
    const auto *bytes = reinterpret_cast<const unsigned char *>(fh);
    for (std::size_t i = 0; i < FHANDLE_SIZE(fh); i++)
        hash = hash * 257 + bytes[i];
    // The multiplication comes before the mask, so the index lies between 0 and mask. It depends
    // on the mask, which is why a resize has to hash each entry again.
    return buckets[hash * 257 & mask];
}

fileassoc_file *fileassoc_table::find(const fhandle *fh) const
{
    // Only the file id is compared, not the file system id, since a table belongs to one mount.
    // Unequal lengths are ruled out before memcmp() runs over that many bytes of both.
    const std::size_t length = fh->fh_fid.fid_len;
    for (fileassoc_file &file : bucket_of(fh)) {
        const fid &id = file.handle->fh_fid;
        if (id.fid_len == length && memcmp(&id, &fh->fh_fid, length) == 0)
            return &file;
    }
    return nullptr;
}

static attached *find_datum(const fileassoc_file *file, const fileassoc *kind)
    REQUIRES(fileassoc_lock)
{
    for (attached &a : file->data)
        if (a.kind == kind)
            return &a;
    return nullptr;
}

/* What is on the list is no file's any more. */
static void clean_up(attached_list &data)
{
    while (attached *a = data.pop_front()) {
        if (a->kind->cleanup)
            a->kind->cleanup(a->datum);
        // The count drops only after the cleanup has returned, and the kind is not touched
        // afterwards, since it may then be deregistered and freed.
        atomic_dec_uint(&a->kind->uses);
        kmem_delete(a);
    }
}

/* The file is in no table any more. */
static void file_free(fileassoc_file *file) HAS_IT_ALONE
{
    clean_up(file->data);
    vfs_freefh(file->handle);
    kmem_delete(file);
}

/* Nobody else knows the table any more. */
static void table_dtor(void *data) HAS_IT_ALONE
{
    auto *table = static_cast<fileassoc_table *>(data);
    {
        // The global count drops by the whole table at once, as file_free() does not touch it. The
        // cleanups below run without the lock.
        mutex_guard guard(fileassoc_lock);
        fileassoc_files -= table->used;
    }
    for (unsigned long i = 0; i <= table->mask; i++)
        while (fileassoc_file *file = table->buckets[i].pop_front())
            file_free(file);
    hashdone(table->buckets, HASH_LIST, table->mask);
    kmem_delete(table);
}

static int fileassoc_init()
{
    mutex_init(&fileassoc_lock, MUTEX_DEFAULT, IPL_NONE);
    mutex_init(&new_table_lock, MUTEX_DEFAULT, IPL_NONE);
    return mount_specific_key_create(&fileassoc_mountspecific_key, table_dtor);
}

static fileassoc_table *table_of(mount *mp)
{
    if (RUN_ONCE(&control, fileassoc_init))
        return nullptr;
    return static_cast<fileassoc_table *>(mount_getspecific(mp, fileassoc_mountspecific_key));
}

static fileassoc_table *new_table() HAS_IT_ALONE
{
    constexpr unsigned initial_size = 128;
    auto *table = kmem_new<fileassoc_table>();
    table->size = initial_size;
    table->buckets = hashinit<bucket>(initial_size, HASH_LIST, true, &table->mask);
    return table;
}

static fileassoc_table *find_or_make_table(mount *mp)
{
    if (fileassoc_table *table = table_of(mp))
        return table;
    // The table_of() above has already initialised this mutex. The second look under it keeps two
    // threads from both installing a table, which would lose the entries of the first.
    mutex_guard guard(new_table_lock);
    if (fileassoc_table *table = table_of(mp)) /* another thread was faster */
        return table;
    fileassoc_table *table = new_table();
    mount_setspecific(mp, fileassoc_mountspecific_key, table);
    return table;
}

/* The memory comes first, and is given back if another thread has made the table grow by then. */
static void fileassoc_table_resize(fileassoc_table *table, std::size_t size)
{
    unsigned long mask;
    bucket *buckets = hashinit<bucket>(size, HASH_LIST, true, &mask);
    {
        mutex_guard guard(fileassoc_lock);
        // Two calls for the same size are possible: with 128 files, removing one and adding
        // another reaches 128 again before the first resize to 256 has the lock. The second call
        // then finds size 256, not below 256, and changes nothing.
        if (table->size < size) {
            // After the swap the locals hold the old array and its mask, which the loop empties
            // and hashdone() frees. Without a swap they still hold the unused new one.
            std::swap(table->buckets, buckets);
            std::swap(table->mask, mask);
            table->size = size;
            std::size_t moved = 0;
            for (unsigned long i = 0; i <= mask; i++)
                for (; fileassoc_file *file = buckets[i].pop_front(); moved++)
                    table->bucket_of(file->handle).push_front(file);
            if (moved != table->used)
                panic("fileassoc_table_resize: inconsistency detected! needed %zu entries, got %zu",
                      table->used, moved);
        }
    }
    hashdone(buckets, HASH_LIST, mask);
}

int fileassoc_register(const char *name, fileassoc_cleanup_t cleanup, fileassoc **kind)
{
    auto *made = kmem_new<fileassoc>();
    made->name = name;
    made->cleanup = cleanup;
    *kind = made;
    return 0;
}

int fileassoc_deregister(fileassoc *kind)
{
    KASSERT(kind->uses == 0);
    kmem_delete(kind);
    return 0;
}

void *fileassoc_lookup(vnode *vp, const fileassoc *kind)
{
    const fileassoc_table *table = table_of(vp->v_mount);
    if (!table)
        return nullptr;
    const handle_guard handle(vp);
    if (!handle)
        return nullptr;
    mutex_guard guard(fileassoc_lock);
    const fileassoc_file *file = table->find(handle);
    const attached *found = file ? find_datum(file, kind) : nullptr;
    // A file without an entry and an entry without this kind both give null, as does a datum that
    // is itself null.
    return found ? found->datum : nullptr;
}

int fileassoc_add(vnode *vp, fileassoc *kind, void *datum)
{
    handle_guard handle(vp);
    fileassoc_table *table = handle ? find_or_make_table(vp->v_mount) : nullptr;
    if (!table)
        return ENOTDIR;

    /* All memory that may be needed, before the lock is taken. */
    auto *new_file = kmem_new<fileassoc_file>();
    auto *new_datum = kmem_new<attached>();
    new_datum->kind = kind;
    new_datum->datum = datum;
    std::size_t full_size = 0;
    {
        mutex_guard guard(fileassoc_lock);
        fileassoc_file *file = table->find(handle);
        if (!file) {
            file = std::exchange(new_file, nullptr);
            // The entry takes over the handle, so the guard no longer frees it. From here on
            // handle is null, and only file->handle may be hashed.
            file->handle = handle.keep();
            table->bucket_of(file->handle).push_front(file);
            fileassoc_files++;
            // Growth is due when the count reaches the size: the 128th file in a new table sets
            // full_size to 128, and the table goes to 256 once the lock is released, because the
            // resize allocates and takes the lock itself.
            if (++table->used == table->size)
                full_size = table->size;
        }
        // An existing datum is left as it was. new_datum then stays set, which frees it below and
        // turns the result into EEXIST; no cleanup runs for the refused datum.
        if (!find_datum(file, kind)) {
            atomic_inc_uint(&kind->uses);
            file->data.push_front(std::exchange(new_datum, nullptr));
        }
    }
    if (full_size)
        fileassoc_table_resize(table, 2 * full_size);
    if (new_file)
        kmem_delete(new_file);
    if (new_datum)
        kmem_delete(new_datum);
    return new_datum ? EEXIST : 0;
}

static void detach_kind(const fileassoc_file *file, const fileassoc *kind, attached_list *detached)
    REQUIRES(fileassoc_lock)
{
    if (attached *a = find_datum(file, kind)) {
        attached_list::remove(a);
        detached->push_front(a);
    }
}

int fileassoc_clear(vnode *vp, const fileassoc *kind)
{
    const fileassoc_table *table = table_of(vp->v_mount);
    const handle_guard handle(vp);
    if (!table || !handle)
        return ENOENT;
    attached_list detached;
    {
        mutex_guard guard(fileassoc_lock);
        const fileassoc_file *file = table->find(handle);
        if (!file)
            return ENOENT;
        // A file with an entry but no datum of this kind also gives 0, and the entry stays even if
        // its list is now empty.
        detach_kind(file, kind, &detached);
    }
    clean_up(detached);
    return 0;
}

int fileassoc_file_delete(vnode *vp)
{
    fileassoc_table *table = table_of(vp->v_mount);
    const handle_guard handle(vp);
    if (!table || !handle)
        return ENOENT;
    fileassoc_file *file;
    {
        mutex_guard guard(fileassoc_lock);
        file = table->find(handle);
        if (!file)
            return ENOENT;
        bucket::remove(file);
        table->used--;
        fileassoc_files--;
    }
    file_free(file);
    return 0;
}

/* False: there is too little room. How much is needed is in `count` then. */
static bool collect_associated(const fileassoc_table *table, const fileassoc *kind, void **data,
                               std::size_t room, std::size_t *count)
{
    mutex_guard guard(fileassoc_lock);
    *count = table->used;
    // Room is asked for each file in the table, as if all had a datum of this kind, so the loop
    // below cannot overrun the array.
    if (room < table->used)
        return false;
    *count = 0;
    table->for_each([=](const fileassoc_file *file) REQUIRES(fileassoc_lock) {
        if (const attached *a = find_datum(file, kind))
            data[(*count)++] = a->datum;
    });
    return true;
}

int fileassoc_table_run(mount *mp, const fileassoc *kind, fileassoc_cb_t function, void *cookie)
{
    const fileassoc_table *table = table_of(mp);
    if (!table)
        return EEXIST;
    void **data = nullptr;
    std::size_t room = 0, count;
    // Starts with no room, which is enough only for an empty table. With 10 files the first pass
    // fails with count 10, and the second succeeds unless files were added in between; then it
    // goes round again with a larger array.
    while (!collect_associated(table, kind, data, room, &count)) {
        if (data)
            kmem_free_array(data, room);
        room = count;
        data = kmem_alloc_array<void *>(room);
    }
    // Works on the collected pointers without the lock, so the function may itself call into this
    // code. Files added meanwhile are not visited.
    for (std::size_t i = 0; i < count; i++)
        function(data[i], cookie);
    if (data)
        kmem_free_array(data, room);
    return 0;
}

int fileassoc_table_clear(mount *mp, const fileassoc *kind)
{
    const fileassoc_table *table = table_of(mp);
    if (!table)
        return EEXIST;
    attached_list detached;
    {
        mutex_guard guard(fileassoc_lock);
        table->for_each([&](const fileassoc_file *file)
                            REQUIRES(fileassoc_lock) { detach_kind(file, kind, &detached); });
    }
    clean_up(detached);
    return 0;
}

int fileassoc_table_delete(mount *mp)
{
    fileassoc_table *table = table_of(mp);
    if (!table)
        return EEXIST;
    // Cleared first, so that the mount does not hand the freed table to table_dtor() again when it
    // goes.
    mount_setspecific(mp, fileassoc_mountspecific_key, nullptr);
    table_dtor(table);
    return 0;
}
