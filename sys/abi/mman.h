/* Memory mappings, as programs ask for them. */
#pragma once

/* What may be done with the memory. Shifted by PROT_MAX_SHIFT: what mprotect() may allow later. */
enum : int {
    PROT_NONE = 0x0,
    PROT_READ = 0x1,
    PROT_WRITE = 0x2,
    PROT_EXEC = 0x4,
};
inline constexpr int PROT_MAX_SHIFT = 3;

enum : int {
    /* Whose changes of a mapped file one sees: those of all who share it, or only one's own. */
    MAP_SHARED = 0x1,
    MAP_PRIVATE = 0x2,
    MAP_DUPLICATE = 0x4, /* mremap(): leave the old mapping where it is */
    MAP_FIXED = 0x10,    /* exactly there, whatever was mapped before */
    MAP_HINTONLY = 0x400,
    MAP_PINNED = 0x800, /* keep it in memory */
    MAP_ANON = 0x1000,  /* zeroes, and no file */
};
inline constexpr int MAP_ALIGNMENT_SHIFT = 24; /* above it: the alignment, as a power of two */

/* msync(). */
enum : int {
    MS_ASYNC = 0x1,
    MS_INVALIDATE = 0x2,
    MS_SYNC = 0x4,
};

/* madvise(). */
enum : int {
    POSIX_MADV_NORMAL = 0,
    POSIX_MADV_RANDOM = 1,
    POSIX_MADV_SEQUENTIAL = 2,
    POSIX_MADV_WILLNEED = 3,
    POSIX_MADV_DONTNEED = 4,
    MADV_DISCARD = 6, /* the contents are of no use any more */
};

/* mlockall(). */
enum : int {
    MCL_CURRENT = 0x1, /* what is mapped now */
    MCL_FUTURE = 0x2,  /* what will be */
};
