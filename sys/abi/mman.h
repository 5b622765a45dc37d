/* Memory mappings, as programs ask for them. */
#pragma once

/* mlockall(). */
enum : int {
    MCL_CURRENT = 0x1, /* what is mapped now */
    MCL_FUTURE = 0x2,  /* what will be */
};
