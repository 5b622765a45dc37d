/* A directory's entries as getdents() gives them: one after another, each as long as it says. */
#pragma once

#include "abi/types.h"

struct dirent {
    ino_t d_fileno;
    std::uint16_t d_reclen; /* a multiple of 8 */
    std::uint16_t d_namlen; /* without the NUL */
    std::uint8_t d_type;
    char d_name[512];
};

inline constexpr std::size_t DIRENT_NAME_OFFSET = 13;
static_assert(offsetof(dirent, d_name) == DIRENT_NAME_OFFSET);

constexpr std::size_t DIRENT_SIZE(std::size_t name_length)
{
    return (DIRENT_NAME_OFFSET + name_length + 1 + 7) & ~std::size_t{7};
}

enum : std::uint8_t {
    DT_UNKNOWN = 0,
    DT_FIFO = 1,
    DT_CHR = 2,
    DT_DIR = 4,
    DT_BLK = 6,
    DT_REG = 8,
    DT_LNK = 10,
    DT_SOCK = 12,
    DT_WHT = 14,
};
