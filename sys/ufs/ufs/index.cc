#include "ufs/ufs/index.h"

#include "kern/alloc/kmem.h"
#include "kern/sched/switch.h"
#include "lib/libkern/minmax.h"
#include "libc/hash/murmurhash.h"
#include "ufs/ufs/directory.h"
#include <utility>

static constexpr unsigned SEARCHES = 4; /* that an index is worth */
static constexpr unsigned WORD = 4;     /* entries are so many bytes, or several times as many */

/* A name has three marks, each of which is nine bits of its hash. */
void chunk_marks::add(const direct *entry)
{
    std::uint32_t hash = ufs_hash_name(entry->name, entry->namlen);
    for (unsigned i = 0; i < 3; i++, hash >>= 9)
        bytes[hash % 512 / 8] |= std::uint8_t(1 << hash % 8);
}

bool chunk_marks::have(std::uint32_t hash) const
{
    for (unsigned i = 0; i < 3; i++, hash >>= 9)
        if (!(bytes[hash % 512 / 8] & 1 << hash % 8))
            return false;
    return true;
}

std::uint32_t ufs_hash_name(const char *name, std::size_t length)
{
    return murmurhash2(name, length, 0);
}

void directory_index::enter(const direct *entry, std::int32_t offset)
{
    if (marks)
        return marks[offset / UFS_DIRBLKSIZ].add(entry);
    dirhash_enter(names, entry->name, entry->namlen, offset, 0, true);
}

/*
 * A disk may have other entries than when it was read for the index, which then is worth nothing.
 */
void directory_index::remove(const direct *entry, std::int32_t offset)
{
    if (marks)
        return; /* count_room() sets those of all names that are left */
    dirhash_entry *known = nullptr;
    while (dirhash_lookup(names, entry->name, entry->namlen, &known))
        if (known->offset == offset)
            return dirhash_remove(names, entry->name, entry->namlen, offset, 0);
    names->flags &= ~DIRH_COMPLETE;
}

static unsigned room_of(const direct *entry)
{
    return entry->ino ? entry->reclen - ufs_dirsiz(entry->namlen) : unsigned{entry->reclen};
}

void directory_index::count_room(std::int32_t offset, const char *chunk)
{
    const unsigned i = offset / UFS_DIRBLKSIZ;
    unsigned free = 0;
    if (marks)
        marks[i] = {};
    for (unsigned at = 0; at < UFS_DIRBLKSIZ;) {
        const auto *entry = reinterpret_cast<const direct *>(chunk + at);
        if (ufs_dirbadentry(entry, int(at))) {
            names->flags &= ~DIRH_COMPLETE;
            return;
        }
        free += room_of(entry);
        if (marks && entry->ino)
            marks[i].add(entry);
        at += entry->reclen;
    }
    room[i] = std::uint8_t(free / WORD);
    if (room[i] >= full_for && i < full)
        full = i;
}

std::int32_t directory_index::find_room(std::int32_t end, int size)
{
    const unsigned count = end / UFS_DIRBLKSIZ, wanted = size / WORD;
    unsigned i = wanted >= full_for ? full : 0;
    while (i < count && room[i] < wanted)
        i++;
    full = i;
    full_for = wanted;
    return i < count ? std::int32_t(i) * UFS_DIRBLKSIZ : -1;
}

std::int32_t directory_index::useful_end(std::int32_t end) const
{
    while (end > 0 && room[end / UFS_DIRBLKSIZ - 1] == UFS_DIRBLKSIZ / WORD)
        end -= UFS_DIRBLKSIZ;
    return end;
}

/* False: some of the directory cannot be read. */
static bool fill_index(inode *dp, directory_index *index)
{
    return ufs_each_entry(dp, 0, [index](const direct &entry, off_t offset) {
               if (offset % UFS_DIRBLKSIZ == 0)
                   preempt_point();
               if (entry.ino)
                   index->enter(&entry, std::int32_t(offset));
               index->room[offset / UFS_DIRBLKSIZ] += std::uint8_t(room_of(&entry) / WORD);
               return true;
           }) == 0;
}

/* Whether the places of all names fit into the memory that directories may have for them. */
static bool names_fit(inode *dp)
{
    constexpr unsigned least = sizeof(dirhash_entry) / 2; /* most entries are longer */
    const unsigned most = maxdirhashsize / sizeof(dirhash_entry);
    if (dp->i_din.size / least <= most)
        return true;
    unsigned names = 0;
    const int error = ufs_each_entry(dp, 0, [&](const direct &entry, off_t offset) {
        if (offset % UFS_DIRBLKSIZ == 0)
            preempt_point();
        names += entry.ino != 0;
        return names <= most;
    });
    return error == 0 && names <= most;
}

bool ufs_make_index(inode *dp)
{
    const std::uint64_t size = dp->i_din.size;
    if (dp->i_searched < SEARCHES * size)
        return false;
    dp->i_searched = 0;
    auto *index = dp->i_index = kmem_new<directory_index>();
    const unsigned chunks = unsigned(size / UFS_DIRBLKSIZ);
    const unsigned most_marked = maxdirhashsize / unsigned(sizeof(chunk_marks));
    bool done = names_fit(dp);
    /* So that it may grow; with marks, as far as there is memory. */
    index->chunks = done ? 2 * chunks : max(chunks + 1, min(2 * chunks, most_marked));
    index->room = kmem_zalloc_array<std::uint8_t>(index->chunks);
    dirhash_get(&index->names);
    if (!done) {
        index->marks = static_cast<chunk_marks *>(
            dirhash_alloc(index->names, index->chunks * sizeof(chunk_marks)));
        done = index->marks;
    }
    done = done && fill_index(dp, index);
    if (done)
        index->names->flags |= DIRH_COMPLETE;
    dirhash_put(index->names);
    if (!done)
        ufs_drop_index(dp);
    return done;
}

void ufs_drop_index(inode *dp)
{
    directory_index *index = std::exchange(dp->i_index, nullptr);
    if (!index)
        return;
    dirhash_purge(&index->names);
    kmem_free_array(index->room, index->chunks);
    kmem_delete(index);
}

void index_guard::hold()
{
    dirhash_get(&index_->names);
    /* Others have needed the memory, or the directory has outgrown it. */
    if (!(index_->names->flags & DIRH_COMPLETE) ||
        dp_->i_din.size / UFS_DIRBLKSIZ >= index_->chunks)
        drop();
}

void index_guard::drop()
{
    if (!std::exchange(index_, nullptr))
        return;
    dirhash_put(dp_->i_index->names);
    ufs_drop_index(dp_);
}
