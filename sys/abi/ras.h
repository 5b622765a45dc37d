/* What is asked of rasctl. */
#pragma once

enum : int {
    RAS_INSTALL = 0,
    RAS_PURGE = 1,
    RAS_PURGE_ALL = 2,
};
