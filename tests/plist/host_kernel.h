/* Memory for the library on the host: counted, and failing on request. */
#pragma once

long host_blocks_alive();

/* The allocation after that many more fails, once. Negative: none does. */
void host_fail_after(long allocations);
