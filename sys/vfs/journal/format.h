/*
 * A file system's journal on its device, shared with the host's tools.
 *
 * It is a run of log blocks, as large as the device's sectors. The first two hold headers, which
 * take turns: the one with the higher generation counts. The others are a ring of records, and
 * the header says which part of it is needed. A transaction writes the new contents of blocks, then
 * which blocks were freed and must not get older contents from the log, then which files are in
 * use without a name, and at last the header that makes all of this count.
 *
 * Offsets are in bytes from the journal's start; records begin and end with a log block. The homes
 * of blocks are in units of 512 bytes.
 */
#pragma once

#include <cstddef>

#include "lib/libkern/disk_number.h"

enum : std::uint32_t {
    WAPBL_WC_HEADER = 0x5741424c,      /* WABL */
    WAPBL_WC_BLOCKS = 0x5741424f,      /* WABO */
    WAPBL_WC_REVOCATIONS = 0x5741424e, /* WABN */
    WAPBL_WC_INODES = 0x5741424d,      /* WABM */
};

struct journal_header {
    disk_u32 wc_type;
    disk_i32 wc_len;
    disk_u32 wc_checksum; /* always 0 */
    disk_u32 wc_generation;
    disk_i32 wc_fsid[2];
    disk_u64 wc_time;
    disk_u32 wc_timensec;
    disk_u32 wc_version;
    disk_u32 wc_log_dev_bshift;
    disk_u32 wc_fs_dev_bshift; /* the unit in which blocks are logged; the same */
    disk_i64 wc_head;          /* where the next record goes */
    disk_i64 wc_tail;          /* the oldest one that is needed; both are 0 if there is none */
    disk_i64 wc_circ_off;      /* of the ring */
    disk_i64 wc_circ_size;
};

/* The blocks' contents follow the log block with the list, in the same order. */
struct journal_blocks {
    disk_u32 wc_type; /* or a list of revocations, which has no contents */
    disk_i32 wc_len;  /* of the whole record */
    disk_i32 wc_blkcount;
    std::uint8_t wc_unused[4];
    struct {
        disk_i64 wc_daddr;
        std::uint8_t wc_unused[4];
        disk_i32 wc_dlen;
    } wc_blocks[];
};

struct journal_inodes {
    disk_u32 wc_type;
    disk_i32 wc_len;
    disk_i32 wc_inocnt;
    disk_i32 wc_clear; /* earlier lists no longer count */
    struct {
        disk_u32 wc_inumber;
        disk_u32 wc_imode;
    } wc_inodes[];
};

static_assert(sizeof(journal_header) == 80 && offsetof(journal_header, wc_time) == 24);
static_assert(offsetof(journal_header, wc_log_dev_bshift) == 40);
static_assert(offsetof(journal_header, wc_head) == 48);
static_assert(sizeof(journal_blocks) == 16 && sizeof(*journal_blocks::wc_blocks) == 16);
static_assert(sizeof(journal_inodes) == 16 && sizeof(*journal_inodes::wc_inodes) == 8);

/* How many entries a log block has room for. */
constexpr int journal_blocks_in(int block_size)
{
    return (block_size - int{sizeof(journal_blocks)}) / int{sizeof(*journal_blocks::wc_blocks)};
}
constexpr int journal_inodes_in(int block_size)
{
    return (block_size - int{sizeof(journal_inodes)}) / int{sizeof(*journal_inodes::wc_inodes)};
}

/* Round the ring. The first record of an empty log stands at the ring's start. */
constexpr std::int64_t wapbl_advance(std::int64_t circ_size, std::int64_t circ_off,
                                     std::int64_t offset, std::int64_t delta)
{
    if (delta == 0)
        return offset;
    offset = (offset == 0 ? circ_off : offset) + delta;
    return offset >= circ_off + circ_size ? offset - circ_size : offset;
}

constexpr std::int64_t wapbl_space_used(std::int64_t circ_size, std::int64_t head,
                                        std::int64_t tail)
{
    return tail == 0 ? 0 : (head + circ_size - 1 - tail) % circ_size + 1;
}
constexpr std::int64_t wapbl_space_free(std::int64_t circ_size, std::int64_t head,
                                        std::int64_t tail)
{
    return circ_size - wapbl_space_used(circ_size, head, tail);
}
