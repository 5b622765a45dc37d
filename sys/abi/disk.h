/* Requests to disks, and what their partitions and wedges say of themselves. */
#pragma once

#include "abi/types.h"

struct disk_partinfo {
    std::uint64_t pi_offset; /* in sectors, like the next */
    std::uint64_t pi_size;
    std::uint32_t pi_secsize;
    std::uint32_t pi_bsize; /* of the file system's blocks, and of its fragments */
    std::uint8_t pi_fstype;
    std::uint8_t pi_frag;
    std::uint16_t pi_cpg;
    std::uint32_t pi_fsize;
};
static_assert(sizeof(disk_partinfo) == 32);

/* A wedge: a part of a disk that is a device of its own. */
struct dkwedge_info {
    char dkw_devname[16];
    char dkw_wname[128];
    char dkw_parent[16];
    std::int64_t dkw_offset; /* in the disk's sectors, like the next */
    std::uint64_t dkw_size;
    char dkw_ptype[32];
};
static_assert(sizeof(dkwedge_info) == 208);

struct dkwedge_list {
    vaddr_t dkwl_buf; /* a program's array of records */
    std::uint32_t dkwl_bufsize;
    std::uint32_t dkwl_nwedges; /* all that there are */
    std::uint32_t dkwl_ncopied;
};

enum : std::uint32_t {
    DIO_GETLABEL = 0x41986465,
    DIO_GETPARTINFO = 0x80206468,
    DIO_ADDWEDGE = 0xc0d06479,
    DIO_GETWEDGEINFO = 0x40d0647a,
    DIO_DELWEDGE = 0x80d0647b,
    DIO_LISTWEDGES = 0xc010647c,
    DIO_GETDISKINFO = 0x4008647f,
    DIO_MAKEWEDGES = 0x40046483,
    DIO_GETMEDIASIZE = 0x40086484,
    DIO_GETSECTORSIZE = 0x40046485,
    DIO_DELIDLEWEDGES = 0x40046486,
};
