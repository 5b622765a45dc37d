/* NFS as programs see it: what mount() is given, and what the client counts. */
#pragma once

#include "abi/socket.h"
#include "kern/base/user_ptr.h"

inline constexpr int NFS_ARGS_VERSION = 3;
inline constexpr int NFS_MAX_HANDLE = 64; /* bytes of a file handle */

struct nfs_args {
    std::int32_t version;    /* NFS_ARGS_VERSION */
    user_ptr<sockaddr> addr; /* the server's */
    std::int32_t addrlen;
    std::int32_t sotype;
    std::int32_t proto;      /* 0: the usual one of the type */
    user_ptr<const void> fh; /* of the directory to mount */
    std::int32_t fhsize;
    std::int32_t flags; /* NFSMNT_ ones: which of the numbers below count, too */
    std::int32_t wsize;
    std::int32_t rsize;
    std::int32_t readdirsize;
    std::int32_t timeo;   /* in tenths of a second */
    std::int32_t retrans; /* before a soft mount gives up */
    std::int32_t maxgrouplist;
    std::int32_t readahead;
    std::int32_t leaseterm;        /* not used */
    std::int32_t deadthresh;       /* time-outs until the server is said not to respond */
    user_ptr<const char> hostname; /* HOST:PATH, for people */
};
static_assert(sizeof(nfs_args) == 72);

/* `flags` */
enum : int {
    NFSMNT_SOFTMNT = 0x1, /* calls fail after some time */
    NFSMNT_SETWSIZE = 0x2,
    NFSMNT_SETRSIZE = 0x4,
    NFSMNT_SETTIMEOUT = 0x8,
    NFSMNT_SETTRIES = 0x10,
    NFSMNT_SETGROUPS = 0x20,
    NFSMNT_INTR = 0x40,      /* signals end the wait for the server */
    NFSMNT_NOCONNECT = 0x80, /* answers may come from another address */
    NFSMNT_LEASES = 0x100,   /* refused */
    NFSMNT_VERS3 = 0x200,
    NFSMNT_KERBAUTH = 0x400, /* refused */
    NFSMNT_FIXEDRTO = 0x800, /* do not learn how fast the server is */
    NFSMNT_SETRAHEAD = 0x2000,
    NFSMNT_SETDEADAFTER = 0x4000,
    NFSMNT_LOWPORT = 0x8000, /* call from a port of the superuser's */
    NFSMNT_DIRPLUS = 0x10000,
    NFSMNT_SETDIRSIZE = 0x20000,
    NFSMNT_XLATECOOKIE = 0x40000, /* programs see positions in directories as 32 bits */
    NFSMNT_NOATTRCACHE = 0x80000,
};

/* The setting vfs.nfs.nfsstats. A cache is asked, and then either knows or does not. */
struct nfs_statistics {
    std::uint32_t attributes_known;
    std::uint32_t attributes_missed;
    std::uint32_t names_known;
    std::uint32_t names_missed;
    std::uint32_t directory_ends_known;
    std::uint32_t directory_ends_missed;
    std::uint32_t reads;          /* by programs */
    std::uint32_t read_transfers; /* reads that went to the server */
    std::uint32_t read_uncached;  /* reads that went past the cache */
    std::uint32_t writes;
    std::uint32_t write_transfers;
    std::uint32_t write_uncached;
    std::uint32_t readlinks;
    std::uint32_t readlink_transfers;
    std::uint32_t readdirs;
    std::uint32_t readdir_transfers;
    std::uint32_t calls[26]; /* by procedure */
    std::uint32_t retransmissions;
    std::uint32_t unused1[28];
    std::uint32_t requests;
    std::uint32_t timeouts;
    std::uint32_t unexpected_replies; /* nobody waits for them */
    std::uint32_t invalid_replies;
    std::uint32_t unused2[8];
};
static_assert(sizeof(nfs_statistics) == 332);
static_assert(offsetof(nfs_statistics, retransmissions) == 42 * 4);
static_assert(offsetof(nfs_statistics, requests) == 71 * 4);
