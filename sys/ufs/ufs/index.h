/*
 * Where the names of a long directory lie, and which of its chunks have room: a search reads one
 * chunk then instead of all.
 *
 * A directory gets an index when it has been read several times over in search of names. Every
 * change of its entries is told to the index before it is written; after an error the directory
 * goes on without one. The directory's lock guards it, which all who search or change have
 * exclusively.
 *
 * The places of all names take many times the memory of the directory's chunks. Where that is more
 * than there may be, each chunk has marks instead, a few for every name in it: a search reads those
 * chunks that have all marks of a name.
 */
#pragma once

#include "ufs/ufs/dir.h"
#include "ufs/ufs/inode.h"
#include "vfs/name/dirhash.h"

std::uint32_t ufs_hash_name(const char *name, std::size_t length);

struct chunk_marks {
    std::uint8_t bytes[64];

    void add(const direct *);
    bool have(std::uint32_t hash) const;
};

struct directory_index {
    dirhash *names;     /* none in it if there are marks */
    chunk_marks *marks; /* or null */
    std::uint8_t *room; /* free bytes of each chunk, divided by 4 */
    unsigned chunks;    /* that find a place there */
    unsigned full;      /* so many at the start have less room than `full_for` */
    unsigned full_for;

    void enter(const direct *, std::int32_t offset);
    void remove(const direct *, std::int32_t offset);
    void count_room(std::int32_t offset, const char *chunk); /* of the chunk at an offset */
    /*
     * Of directories that end at `end`: a chunk with so much room, or -1; where the last name ends.
     */
    std::int32_t find_room(std::int32_t end, int size);
    std::int32_t useful_end(std::int32_t end) const;
};

/* Short directories never have one. */
constexpr unsigned UFS_LONG_DIRECTORY = 4 * UFS_DIRBLKSIZ;

/* Whether a long directory is worth one by now, and has got it. */
bool ufs_make_index(inode *);
void ufs_drop_index(inode *);

inline bool ufs_has_index(inode *dp)
{
    return dp->i_index || (dp->i_din.size >= UFS_LONG_DIRECTORY && ufs_make_index(dp));
}

/* A directory's index, if it has one, while it is used. */
class index_guard
{
public:
    explicit index_guard(inode *dp) : dp_(dp), index_(dp->i_index)
    {
        if (index_)
            hold();
    }
    ~index_guard()
    {
        if (index_)
            dirhash_put(index_->names);
    }
    index_guard(const index_guard &) = delete;
    index_guard &operator=(const index_guard &) = delete;

    operator directory_index *() const { return index_; }
    directory_index *operator->() const { return index_; }
    void drop();

private:
    void hold();

    inode *const dp_;
    directory_index *index_;
};
