/*
 * The sysctl tree as programs see it: nodes are named by a path of numbers, and whole node
 * records cross the boundary when nodes are listed, created and destroyed.
 */
#pragma once

#include <cstddef>
#include <cstdint>

struct lwp;
struct sysctlnode;
struct sysctl_request;

inline constexpr unsigned CTL_MAXNAME = 12;
inline constexpr std::size_t SYSCTL_NAMELEN = 32;

/* Requests about a node's children stand as negative numbers at the end of its path. */
enum : int {
    CTL_QUERY = -2, /* list the children */
    CTL_CREATE = -3,
    CTL_CREATESYM = -4, /* the data is the name of a kernel symbol */
    CTL_DESTROY = -5,
    CTL_MMAP = -6,
    CTL_DESCRIBE = -7,
};

enum : std::uint32_t {
    CTLTYPE_NODE = 1,
    CTLTYPE_INT = 2,
    CTLTYPE_STRING = 3,
    CTLTYPE_QUAD = 4,
    CTLTYPE_STRUCT = 5,
    CTLTYPE_BOOL = 6,

    CTLFLAG_READONLY = 0,
    CTLFLAG_READWRITE = 0x70,
    CTLFLAG_ANYWRITE = 0x80, /* by everybody */
    CTLFLAG_PRIVATE = 0x100,
    CTLFLAG_PERMANENT = 0x200, /* on the root: set-up is over */
    CTLFLAG_OWNDATA = 0x400,   /* the value is freed with the node */
    CTLFLAG_IMMEDIATE = 0x800, /* the value is in the record */
    CTLFLAG_HEX = 0x1000,
    CTLFLAG_ROOT = 0x2000,
    CTLFLAG_ANYNUMBER = 0x4000, /* an only child that answers to every number */
    CTLFLAG_HIDDEN = 0x8000,
    CTLFLAG_ALIAS = 0x10000, /* stands for a sibling */
    CTLFLAG_MMAP = 0x20000,
    CTLFLAG_OWNDESC = 0x40000,
    CTLFLAG_UNSIGNED = 0x80000,

    SYSCTL_TYPEMASK = 0xf,
    SYSCTL_FLAGMASK = 0xfffff0,
    SYSCTL_USERFLAGS = 0x9df0, /* what a program may give a new node */
    SYSCTL_VERSMASK = 0xff000000,
    SYSCTL_VERSION = 0x01000000,
};

/* The top of the tree. */
enum : int {
    CTL_KERN = 1,
    CTL_VM = 2,
    CTL_VFS = 3,
    CTL_NET = 4,
    CTL_DEBUG = 5,
    CTL_HW = 6,
    CTL_MACHDEP = 7,
    CTL_USER = 8,
    CTL_DDB = 9,
    CTL_PROC = 10,
    CTL_VENDOR = 11,
    CTL_EMUL = 12,
    CTL_SECURITY = 13,
};

/* Answers a request for one node; see the kernel's own header. */
using sysctl_handler = int(const sysctl_request *, const sysctlnode *);

/* A word in a record that has room for 64 bits. */
template <class T>
struct alignas(8) sysctl_word {
    std::uint32_t high; /* zero */
    T low;

    operator T() const { return low; }
    T operator->() const { return low; }
    sysctl_word &operator=(T value)
    {
        high = 0;
        low = value;
        return *this;
    }
};

struct sysctlnode {
    std::uint32_t sysctl_flags; /* version, flags, type */
    std::int32_t sysctl_num;
    char sysctl_name[SYSCTL_NAMELEN];
    std::uint32_t sysctl_ver; /* a stamp that changes with everything below the node */
    std::uint32_t sysctl_reserved;
    union {
        struct {                        /* CTLTYPE_NODE */
            std::uint32_t sysctl_csize; /* slots in the array of children, and how many are used */
            std::uint32_t sysctl_clen;
            sysctl_word<sysctlnode *> sysctl_child;
        };
        struct {
            sysctl_word<void *> sysctl_data;
            std::uint64_t sysctl_offset;
        };
        std::int32_t sysctl_alias; /* the sibling's number */
        std::int32_t sysctl_idata;
        std::uint64_t sysctl_qdata;
        bool sysctl_bdata;
    };
    sysctl_word<std::size_t> sysctl_size;
    sysctl_word<sysctl_handler *> sysctl_func;
    sysctl_word<sysctlnode *> sysctl_parent;
    sysctl_word<const char *> sysctl_desc;
};

/* A description as it is listed; the next one follows at a multiple of four bytes. */
struct sysctldesc {
    std::int32_t descr_num;
    std::uint32_t descr_ver;
    std::uint32_t descr_len; /* with the terminator */
    char descr_str[];
};

static_assert(sizeof(void *) != 4 || (sizeof(sysctlnode) == 96 && sizeof(sysctldesc) == 12));
