/*
 * Remembers where the names and gaps of a directory are, so that they can be found without reading
 * it through. A file system holds a hash between dirhash_get and dirhash_put, and enters, looks up
 * and removes entries meanwhile. All hashes share one budget of bytes: when dirhashsize would pass
 * maxdirhashsize, those that nobody holds are emptied, beginning with the one unused for longest.
 * An emptied hash keeps its place in the queue and is marked DIRH_PURGED, and its names have to be
 * entered again.
 */
#include "vfs/name/dirhash.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "kern/sync/mutex.h"
#include "kern/sysctl/sysctl.h"
#include "machine/atomic.h"
#include "vfs/name/namei.h"
#include <utility>

constinit std::uint32_t dirhashsize = 0;
constinit std::uint32_t maxdirhashsize = 1024 * 1024;

static constinit pool_of<dirhash> dirhash_pool = {};
static constinit pool_of<dirhash_entry> dirhash_entry_pool = {};
static constinit kmutex dirhashmutex = {};
static constinit tailq<dirhash, &dirhash::next> dirhash_queue; /* used last comes first */

static std::uint32_t hash_name(const char *name, std::size_t length)
{
    const char *end = name + length;
    return namei_hash(name, &end);
}

static dirhash::entry_list &line_of(dirhash *dirh, std::uint32_t hash)
{
    // Different hashes can fall on one line, so searches compare the whole hashvalue as well.
    return dirh->entries[hash % std::size(dirh->entries)];
}

/* Directories grow and shrink under locks of their own. */
static void count_bytes(dirhash *dirh, int bytes)
{
    dirh->size += bytes;
    // A negative count works by wrapping round: 100 plus -40 as an unsigned 32-bit number is 60.
    atomic_add_32(&dirhashsize, bytes);
}

static void drop_entry(dirhash *dirh, dirhash_entry *entry)
{
    dirhash::entry_list::remove(entry);
    pool_put(&dirhash_entry_pool, entry);
    count_bytes(dirh, -int(sizeof(dirhash_entry)));
}

static void drop_all(dirhash *dirh, dirhash::entry_list &line)
{
    for (dirhash_entry &entry : line)
        drop_entry(dirh, &entry);
}

static void add_entry(dirhash *dirh, dirhash::entry_list &to, dirhash_entry values)
{
    dirhash_entry *entry = pool_get(&dirhash_entry_pool, PR_WAITOK);
    *entry = values;
    to.push_front(entry);
    count_bytes(dirh, sizeof(dirhash_entry));
}

static void evict_unused(const dirhash *filling, std::uint32_t needed)
{
    mutex_enter(&dirhashmutex);
    dirhash *dirh = dirhash_queue.last();
    KASSERT_TEXT(dirh, "del_dirh");
    // From the back, which was used longest ago, up to the hash being filled, which is not
    // touched. With a limit of 1000, 900 in use and 200 needed, it goes on until 800 or less are
    // left. The limit is soft: if too many hashes are held, the caller allocates all the same.
    while (dirh && dirh != filling && dirhashsize + needed > maxdirhashsize) {
        if (dirh->refcnt == 0)
            dirhash_purge_entries(dirh);
        dirh = dirhash_queue.prev(dirh);
    }
    mutex_exit(&dirhashmutex);
}

void dirhash_init()
{
    static constinit sysctllog *log = nullptr;
    pool_init(&dirhash_pool, {.name = "dirhpl"});
    pool_init(&dirhash_entry_pool, {.name = "dirhepl"});
    pool_sethiwat(&dirhash_entry_pool, int(maxdirhashsize / sizeof(dirhash_entry)));
    mutex_init(&dirhashmutex, MUTEX_DEFAULT, IPL_NONE);
    static constexpr sysctl_item items[] = {
        {.number = CTL_CREATE, .name = "memused", .type = CTLTYPE_INT, .data = &dirhashsize},
        {.number = CTL_CREATE,
         .name = "maxmem",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_READWRITE,
         .data = &maxdirhashsize},
    };
    sysctl_create_group({.log = &log, .path = {CTL_VFS, 0, CTL_CREATE}, .name = "dirhash"}, items);
}

void dirhash_get(dirhash **dirhp)
{
    const bool made = !*dirhp;
    if (made) {
        *dirhp = pool_get(&dirhash_pool, PR_WAITOK);
        **dirhp = {};
    }
    mutex_enter(&dirhashmutex);
    // Moving it to the front keeps the queue in order of use. A new one is not on the queue yet,
    // and must not be removed from it.
    if (!made)
        dirhash_queue.remove(*dirhp);
    dirhash_queue.push_front(*dirhp);
    (*dirhp)->refcnt++;
    mutex_exit(&dirhashmutex);
}

void dirhash_put(dirhash *dirh)
{
    mutex_enter(&dirhashmutex);
    // At 0 the hash may be emptied by evict_unused, but it is not freed, and its entries serve the
    // next dirhash_get.
    dirh->refcnt--;
    mutex_exit(&dirhashmutex);
}

void dirhash_purge(dirhash **dirhp)
{
    dirhash *dirh = std::exchange(*dirhp, nullptr);
    if (!dirh)
        return;
    /* Off the queue first: nobody else evicts it then. */
    mutex_enter(&dirhashmutex);
    dirhash_queue.remove(dirh);
    mutex_exit(&dirhashmutex);
    for (auto &line : dirh->entries)
        if (!line.empty()) {
            drop_all(dirh, line);
            // No mutex is held here, so others may run between the lines of a large directory.
            // dirhash_purge_entries cannot offer that, because evict_unused calls it with
            // dirhashmutex held.
            preempt_point();
        }
    dirhash_purge_entries(dirh);
    pool_put(&dirhash_pool, dirh);
}

void dirhash_purge_entries(dirhash *dirh)
{
    // The size covers names, gaps and `other`, so 0 means that there is nothing to free. The flags
    // stay as they are then: the hash has lost nothing.
    if (dirh->size == 0)
        return;
    for (auto &line : dirh->entries)
        drop_all(dirh, line);
    drop_all(dirh, dirh->free_entries);
    if (dirh->other) {
        kmem_free(std::exchange(dirh->other, nullptr), dirh->other_size);
        count_bytes(dirh, -int(dirh->other_size));
    }
    dirh->num_files = 0;
    // DIRH_COMPLETE has to go, or dirhash_enter would ignore the names when the directory is read
    // again.
    dirh->flags = (dirh->flags | DIRH_PURGED) & ~DIRH_COMPLETE;
}

void *dirhash_alloc(dirhash *dirh, std::uint32_t size)
{
    KASSERT(!dirh->other);
    // More than the whole budget can never fit, so nobody is evicted for it. The caller has to
    // cope with null.
    if (size > maxdirhashsize)
        return nullptr;
    if (dirhashsize + size > maxdirhashsize)
        evict_unused(dirh, size);
    dirh->other = kmem_zalloc(size, KM_SLEEP);
    dirh->other_size = size;
    count_bytes(dirh, int(size));
    return dirh->other;
}

static dirhash_entry *find_dirhash_entry(dirhash *dirh, std::uint32_t hash, std::size_t length,
                                         std::int64_t offset, std::uint32_t entry_size)
{
    for (dirhash_entry &entry : line_of(dirh, hash)) {
        const dirhash_entry *dirh_e = &entry;
        // The name itself is not stored. Hash, length and offset together identify an entry.
        if (dirh_e->hashvalue != hash || dirh_e->offset != offset || dirh_e->d_namlen != length)
            continue;
        KASSERT(dirh_e->entry_size == entry_size);
        return &entry;
    }
    return nullptr;
}

void dirhash_enter(dirhash *dirh, const char *name, std::size_t length, std::int64_t offset,
                   std::uint32_t entry_size, bool is_new)
{
    KASSERT(dirh);
    KASSERT(dirh->refcnt > 0);
    // A complete hash already has what a reading of the directory would enter; only new files are
    // added to it.
    if (!is_new && dirh->flags & DIRH_COMPLETE)
        return;
    const std::uint32_t hash = hash_name(name, length);
    if (find_dirhash_entry(dirh, hash, length, offset, entry_size))
        return;
    // The name now occupies this place, so the gap there goes as a whole. If 24 bytes of a gap of
    // 64 are used, the other 40 are not entered here.
    for (dirhash_entry &gap : dirh->free_entries)
        if (gap.offset == offset) {
            drop_entry(dirh, &gap);
            break;
        }
    if (dirhashsize + sizeof(dirhash_entry) > maxdirhashsize)
        evict_unused(dirh, sizeof(dirhash_entry));
    add_entry(dirh, line_of(dirh, hash), {hash, offset, std::uint32_t(length), entry_size, {}});
    dirh->num_files++;
}

void dirhash_enter_freed(dirhash *dirh, std::int64_t offset, std::uint32_t entry_size)
{
    KASSERT(dirh);
    KASSERT(dirh->refcnt > 0);
    for (const dirhash_entry &gap : dirh->free_entries) {
        const dirhash_entry *dirh_e = &gap;
        // One gap for each offset, since dirhash_enter drops just the first that it finds.
        KASSERT(dirh_e->offset != offset);
    }
    add_entry(dirh, dirh->free_entries, {0, offset, 0, entry_size, {}});
}

void dirhash_remove(dirhash *dirh, const char *name, std::size_t length, std::int64_t offset,
                    std::uint32_t entry_size)
{
    KASSERT(dirh);
    KASSERT(dirh->refcnt > 0);
    dirhash_entry *entry =
        find_dirhash_entry(dirh, hash_name(name, length), length, offset, entry_size);
    // The name must have been entered with this same offset. In a hash that was emptied and not
    // filled again, it is not found either.
    if (!entry)
        panic("dirhash_remove couldn't find entry in hash table\n");
    KASSERT(dirh->num_files > 0);
    drop_entry(dirh, entry);
    dirh->num_files--;
    // An entry size of 0 says that no gap is to be recorded.
    if (entry_size > 0)
        dirhash_enter_freed(dirh, offset, entry_size);
}

bool dirhash_lookup(dirhash *dirh, const char *name, std::size_t length, dirhash_entry **result)
{
    KASSERT(dirh);
    KASSERT(dirh->refcnt > 0);
    // Start with a null `*result`, then pass back what came out to get the next candidate. Hash
    // and length match, but the name may differ, so the caller has to compare it. The entry passed
    // back must still be in the hash, as the search goes on from its link.
    const std::uint32_t hash = *result ? (*result)->hashvalue : hash_name(name, length);
    dirhash_entry *entry =
        *result ? dirhash::entry_list::next(*result) : line_of(dirh, hash).first();
    while (entry && (entry->hashvalue != hash || entry->d_namlen != length))
        entry = dirhash::entry_list::next(entry);
    *result = entry;
    return entry;
}

bool dirhash_lookup_freed(dirhash *dirh, std::uint32_t min_size, dirhash_entry **result)
{
    KASSERT(dirh);
    KASSERT(dirh->refcnt > 0);
    dirhash_entry *entry =
        *result ? dirhash::entry_list::next(*result) : dirh->free_entries.first();
    // Gaps come in list order, not by best fit: of 16, 40 and 24 bytes, a request for 20 gives 40,
    // then 24, then null.
    while (entry && entry->entry_size < min_size)
        entry = dirhash::entry_list::next(entry);
    *result = entry;
    return entry;
}

bool dirhash_dir_isempty(const dirhash *dirh)
{
    // A hash that is not complete may lack names, and its count would prove nothing.
    KASSERT(dirh->flags & DIRH_COMPLETE);
    // One entered name still counts as empty.
    return dirh->num_files <= 1;
}
