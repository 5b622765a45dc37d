/*
 * Records of calls as earlier releases had them, with the number of the last release that used them
 * in their names. Programs from then still do. Addresses are numbers here.
 */
#pragma once

#include "abi/types.h"

/* Seconds end in 2038. */
struct timeval50 {
    std::int32_t tv_sec;
    std::int32_t tv_usec;
};

struct timespec50 {
    std::int32_t tv_sec;
    std::int32_t tv_nsec;
};

struct itimerval50 {
    timeval50 it_interval;
    timeval50 it_value;
};

struct itimerspec50 {
    timespec50 it_interval;
    timespec50 it_value;
};

struct ntptimeval50 {
    timespec50 time;
    std::int32_t maxerror;
    std::int32_t esterror;
    std::int32_t tai;
    std::int32_t time_state;
};
static_assert(sizeof(ntptimeval50) == 24);

struct rusage50 {
    timeval50 ru_utime;
    timeval50 ru_stime;
    std::int32_t ru_counts[14]; /* as in today's record */
};
static_assert(sizeof(rusage50) == 72);

struct stat50 {
    std::uint32_t st_dev;
    mode_t st_mode;
    ino_t st_ino;
    nlink_t st_nlink;
    uid_t st_uid;
    gid_t st_gid;
    std::uint32_t st_rdev;
    timespec50 st_atim;
    timespec50 st_mtim;
    timespec50 st_ctim;
    timespec50 st_birthtim;
    off_t st_size;
    std::int64_t st_blocks;
    std::int32_t st_blksize;
    std::uint32_t st_flags;
    std::uint32_t st_gen;
    std::uint32_t st_spare[3];
};
static_assert(sizeof(stat50) == 104);

struct stat43 {
    std::uint16_t st_dev;
    std::uint16_t st_spare1;
    std::uint32_t st_ino;
    std::uint16_t st_mode;
    std::uint16_t st_nlink;
    std::uint16_t st_uid;
    std::uint16_t st_gid;
    std::uint16_t st_rdev;
    std::uint16_t st_spare2;
    std::int32_t st_size; /* -2: 4 GiB or more */
    timespec50 st_atim;   /* the last second of 2038 stands for all later ones */
    timespec50 st_mtim;
    timespec50 st_ctim;
    std::int32_t st_blksize;
    std::int32_t st_blocks;
    std::uint32_t st_flags;
    std::uint32_t st_gen;
};
static_assert(sizeof(stat43) == 64);

struct rlimit43 { /* 0x7fffffff: there is none, or a higher one */
    std::int32_t rlim_cur;
    std::int32_t rlim_max;
};

struct sigvec43 {
    vaddr_t sv_handler;
    std::uint32_t sv_mask;
    std::int32_t sv_flags;
};

inline constexpr int SV_INTERRUPT = 0x2; /* where SA_RESTART is today, and says the opposite */

struct sigstack43 {
    vaddr_t ss_sp;
    std::int32_t ss_onstack;
};

/* An address whose first two bytes are its family. */
struct sockaddr43 {
    std::uint16_t sa_family;
    char sa_data[14];
};

struct msghdr43 {
    vaddr_t msg_name;
    std::int32_t msg_namelen;
    vaddr_t msg_iov;
    std::int32_t msg_iovlen;
    vaddr_t msg_accrights; /* descriptors */
    std::int32_t msg_accrightslen;
};
static_assert(sizeof(msghdr43) == 24);

struct dirent43 {
    std::uint32_t d_fileno;
    std::uint16_t d_reclen; /* a multiple of 4 */
    std::uint16_t d_namlen;
    char d_name[256];
};

/* What getkerninfo() tells of the system. Texts are distances from the record's beginning. */
struct sysinfo43 {
    std::int32_t machine;
    std::int32_t model;
    std::int32_t ncpu;
    std::int32_t cpuspeed;
    std::int32_t hwflags;
    std::uint32_t physmem;
    std::uint32_t usermem;
    std::int32_t pagesize;
    std::int32_t ostype;
    std::int32_t osrelease;
    std::int32_t osrevision;
    std::int32_t posix1_version;
    std::int32_t version;
    std::int32_t hz;
    std::int32_t profhz;
    std::int32_t ngroups;
    std::int32_t arg_max;
    std::int32_t open_max;
    std::int32_t child_max;
    timeval50 boottime;
    std::int32_t hostname;
};
static_assert(sizeof(sysinfo43) == 88);

struct statvfs90 {
    char f_numbers[132]; /* as in today's record */
    std::uint32_t f_spare[4];
    char f_fstypename[32];
    char f_mntonname[1024];
    char f_mntfromname[1024];
    std::uint32_t f_spare2;
};
static_assert(sizeof(statvfs90) == 2232 && offsetof(statvfs90, f_fstypename) == 148);

struct swapent50 {
    std::uint32_t se_dev;
    std::int32_t se_numbers[4]; /* as in today's record */
    char se_path[1025];
};
static_assert(sizeof(swapent50) == 1048);

/* Today's record up to the counters, and then the time. */
struct if_data50 {
    char ifi_numbers[120];
    timeval50 ifi_lastchange;
};

struct if_data_request50 {
    char ifdr_name[16];
    if_data50 ifdr_data;
};
static_assert(sizeof(if_data_request50) == 144);

struct rnd_user_source50 {
    char name[16];
    std::uint32_t spare[3];
    std::uint32_t numbers[3]; /* as in today's record */
    std::uint32_t spare2;
};
static_assert(sizeof(rnd_user_source50) == 44);

/* Messages of routing sockets, whose addresses take multiples of 4 bytes. */
inline constexpr std::uint8_t RTM_VERSION50 = 3;

struct rt_msghdr50 {
    std::uint16_t rtm_msglen;
    std::uint8_t rtm_version;
    std::uint8_t rtm_type;
    std::uint16_t rtm_index;
    std::uint16_t rtm_zero;
    std::int32_t rtm_flags;
    std::int32_t rtm_addrs;
    std::int32_t rtm_pid;
    std::int32_t rtm_seq;
    std::int32_t rtm_errno;
    std::int32_t rtm_use;
    std::uint32_t rtm_inits;
    struct {
        std::uint32_t rmx_locks;
        std::uint32_t rmx_mtu;
        std::uint32_t rmx_hopcount;
        std::uint32_t rmx_expire;
        std::uint32_t rmx_recvpipe;
        std::uint32_t rmx_sendpipe;
        std::uint32_t rmx_ssthresh;
        std::uint32_t rmx_rtt;
        std::uint32_t rmx_rttvar;
        std::uint32_t rmx_pksent;
    } rtm_rmx;
};
static_assert(sizeof(rt_msghdr50) == 76);

struct if_msghdr50 { /* RTM_OIFINFO */
    std::uint16_t ifm_msglen;
    std::uint8_t ifm_version;
    std::uint8_t ifm_type;
    std::int32_t ifm_addrs;
    std::int32_t ifm_flags;
    std::uint16_t ifm_index;
    std::uint16_t ifm_zero;
    if_data50 ifm_data;
};
static_assert(sizeof(if_msghdr50) == 144);

/* RTM_ONEWADDR, RTM_ODELADDR, RTM_OCHGADDR: on the sockets of 5.0 and on those of today. */
struct ifa_msghdr50 {
    std::uint16_t ifam_msglen;
    std::uint8_t ifam_version;
    std::uint8_t ifam_type;
    std::int32_t ifam_addrs;
    std::int32_t ifam_flags;
    std::uint16_t ifam_index;
    std::uint16_t ifam_zero;
    std::int32_t ifam_metric;
};
static_assert(sizeof(ifa_msghdr50) == 20);

struct ifa_msghdr70 {
    std::uint16_t ifam_msglen;
    std::uint8_t ifam_version;
    std::uint8_t ifam_type;
    std::int32_t ifam_addrs;
    std::int32_t ifam_flags;
    std::int32_t ifam_metric;
    std::uint16_t ifam_index;
    std::uint16_t ifam_zero[3];
};
static_assert(sizeof(ifa_msghdr70) == 24);

/* SCM_OCREDS: who sent a message. Where there are no groups, there is room for one. */
struct sockcred70 {
    uid_t sc_uid;
    uid_t sc_euid;
    gid_t sc_gid;
    gid_t sc_egid;
    std::int32_t sc_ngroups;
    gid_t sc_groups[1];
};

struct ptmget60 {
    std::int32_t cfd;
    std::int32_t sfd;
    char cn[16];
    char sn[16];
};
static_assert(sizeof(ptmget60) == 40);

struct modstat80 {
    char ms_name[32];
    char ms_required[320];
    std::uint64_t ms_addr;
    std::int32_t ms_refcnt;
    std::int32_t ms_class;
    std::uint32_t ms_size;
    std::int32_t ms_source;
    std::uint32_t ms_flags;
    std::uint32_t ms_spare[3];
};
static_assert(sizeof(modstat80) == 392);

/* The modes of a terminal as up to 4.3, in three records. */
struct sgttyb43 {
    std::uint8_t sg_ispeed; /* codes */
    std::uint8_t sg_ospeed;
    std::uint8_t sg_erase;
    std::uint8_t sg_kill;
    std::uint16_t sg_flags;
};
static_assert(sizeof(sgttyb43) == 6);
