/* What programs ask of disks by ioctl(), and the records that go with it. */
#pragma once

#include "abi/disklabel.h"

enum : std::uint32_t {
    /* For every disk, wedges too. */
    DIO_GETDISKINFO = 0x4008647f,   /* prop_xml_ref */
    DIO_GETMEDIASIZE = 0x40086484,  /* 64 bits: bytes */
    DIO_GETSECTORSIZE = 0x40046485, /* 32 bits */

    /* Labels. */
    DIO_GETLABEL = 0x41986465,
    DIO_SETLABEL = 0x81986466,      /* in the kernel's copy, */
    DIO_WRITELABEL = 0x81986467,    /* and on the disk */
    DIO_GETPARTINFO = 0x80206468,   /* disk_partinfo; only the kernel gets an answer */
    DIO_LABELWRITABLE = 0x8004646d, /* int: may writes hit the label? */
    DIO_GETDEFLABEL = 0x41986472,   /* as if the disk had none */
    DIO_KEEPLABEL = 0x80046477,     /* int: not to be read again after the last close */

    /* Wedges. */
    DIO_ADDWEDGE = 0xc0d06479,      /* dkwedge_info */
    DIO_GETWEDGEINFO = 0x40d0647a,  /* of the wedge that is asked */
    DIO_DELWEDGE = 0x80d0647b,      /* the one named */
    DIO_LISTWEDGES = 0xc010647c,    /* dkwedge_listbuf */
    DIO_MAKEWEDGES = 0x40046483,    /* look for them on the disk */
    DIO_DELIDLEWEDGES = 0x40046486, /* those that are not open */

    /* The drive. */
    DIO_EJECT = 0x80046470, /* int: even if others use it */
    DIO_OLD_EJECT = 0x20006470,
    DIO_LOCK = 0x80046471,     /* int: keep the medium in, or let it go */
    DIO_GETCACHE = 0x40046474, /* DISK_CACHE_* */
    DIO_SETCACHE = 0x80046475,
    DIO_SYNCCACHE = 0x80046476, /* int: even if nothing was written */
    DIO_GETSTRATEGY = 0x4028647d,
    DIO_SETSTRATEGY = 0x8028647e, /* disk_strategy */
    DIO_GETSECTORALIGN = 0x40086487,
};

enum : std::uint32_t {
    DISK_CACHE_READ = 0x1,
    DISK_CACHE_WRITE = 0x2,
    DISK_CACHE_RCHANGE = 0x100, /* can be switched */
    DISK_CACHE_WCHANGE = 0x200,
    DISK_CACHE_SAVE = 0x10000, /* the settings outlast power */
    DISK_CACHE_FUA = 0x20000,
    DISK_CACHE_DPO = 0x40000,
};

/* A partition, in sectors of its disk. */
struct disk_partinfo {
    std::uint64_t pi_offset;
    std::uint64_t pi_size;
    std::uint32_t pi_secsize;
    std::uint32_t pi_bsize; /* of a block of its file system */
    std::uint8_t pi_fstype;
    std::uint8_t pi_frag;
    std::uint16_t pi_cpg;
    std::uint32_t pi_fsize;
};
static_assert(sizeof(disk_partinfo) == 32);

/* In which order transfers reach the disk. */
struct disk_strategy {
    char name[32];
    std::uint32_t args; /* a pointer; none are known */
    std::uint32_t argslen;
};
static_assert(sizeof(disk_strategy) == 40);

struct disk_sectoralign {
    std::uint32_t firstaligned;
    std::uint32_t alignment;
};

struct dkwedge_info {
    char devname[16];
    char wname[128];
    char parent[16];
    std::int64_t offset; /* on the parent, in its sectors */
    std::uint64_t size;
    char ptype[32];
};
static_assert(sizeof(dkwedge_info) == 208);

struct dkwedge_listbuf {
    std::uint32_t buf;     /* where an array of dkwedge_info goes */
    std::uint32_t bufsize; /* in bytes */
    std::uint32_t nwedges; /* of the disk */
    std::uint32_t ncopied; /* of these, as many as there was room for */
};
static_assert(sizeof(dkwedge_listbuf) == 16);
