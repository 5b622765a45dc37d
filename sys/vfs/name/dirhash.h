/*
 * Where the names of a directory lie, for file systems whose directories are lists of records.
 *
 * The file system describes each record that it reads and each gap between them, and sets
 * DIRH_COMPLETE once it has read the whole directory. From then on it asks for the offsets at which
 * a name may lie, and compares the name itself. If it keeps account of the gaps in another way, the
 * size of all its records is 0. What directories hold that nobody uses goes first when all of them
 * together become too large.
 *
 * The directory's own lock guards its entries; `dirhashmutex` the references and the order of use.
 */
#pragma once

#include "lib/libkern/list.h"

struct dirhash_entry {
    std::uint32_t hashvalue; /* 0: a gap */
    std::int64_t offset;
    std::uint32_t d_namlen;
    std::uint32_t entry_size;
    list_link<dirhash_entry> next;
};
static_assert(sizeof(dirhash_entry) == 32);

enum : std::uint32_t {
    DIRH_PURGED = 0x1,   /* has lost its entries */
    DIRH_COMPLETE = 0x2, /* knows every record */
};

struct dirhash {
    using entry_list = list<dirhash_entry, &dirhash_entry::next>;

    std::uint32_t flags;
    std::uint32_t size; /* bytes of all that it holds */
    std::uint32_t refcnt;
    std::uint32_t num_files;
    entry_list entries[256];
    entry_list free_entries;
    void *other; /* what the file system keeps beside entries, or instead of them */
    std::uint32_t other_size;
    tailq_link<dirhash> next;
};

extern "C" {
extern std::uint32_t dirhashsize;    /* bytes of what all directories hold */
extern std::uint32_t maxdirhashsize; /* ... that unused ones may add to */

void dirhash_init();

/* With a reference; makes the object when there is none. */
void dirhash_get(dirhash **);
void dirhash_put(dirhash *);
/* The directory goes. */
void dirhash_purge(dirhash **);
void dirhash_purge_entries(dirhash *);

/* Zeroed memory that goes with the entries, once; null: more than there may be. */
void *dirhash_alloc(dirhash *, std::uint32_t size);

/* `is_new`: the record was just written, not read. */
void dirhash_enter(dirhash *, const char *name, std::size_t length, std::int64_t offset,
                   std::uint32_t entry_size, bool is_new);
void dirhash_enter_freed(dirhash *, std::int64_t offset, std::uint32_t entry_size);
void dirhash_remove(dirhash *, const char *name, std::size_t length, std::int64_t offset,
                    std::uint32_t entry_size);

/* The first candidate, or the one after *result; false: no more. */
bool dirhash_lookup(dirhash *, const char *name, std::size_t length, dirhash_entry **result);
bool dirhash_lookup_freed(dirhash *, std::uint32_t min_size, dirhash_entry **result);
bool dirhash_dir_isempty(const dirhash *);
}
