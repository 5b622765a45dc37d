/* Memory mappings, as programs ask for them. */
#pragma once

/* Whose changes of a mapped file one sees: those of all who share it, or only one's own. */
enum : int {
    MAP_SHARED = 0x1,
    MAP_PRIVATE = 0x2,
};

/* mlockall(). */
enum : int {
    MCL_CURRENT = 0x1, /* what is mapped now */
    MCL_FUTURE = 0x2,  /* what will be */
};
