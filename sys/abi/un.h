/* Local sockets: their addresses are names in the file system. */
#pragma once

#include "abi/socket.h"

/* The name ends with the address, or with a zero before that. */
struct sockaddr_un {
    std::uint8_t sun_len;
    sa_family_t sun_family;
    char sun_path[104];
};
static_assert(sizeof(sockaddr_un) == 106);

/* Options of the level SOL_LOCAL. */
inline constexpr int SOL_LOCAL = 0;

enum : int {
    LOCAL_OLDCREDS = 1,
    LOCAL_WAITACCEPT = 2, /* connect() waits until the connection is accepted */
    LOCAL_PEERIDS = 3,    /* a `local_peer`; cannot be set */
    LOCAL_SENDCREDS = 4,  /* whoever sends here sends a `sockcred` along */
};

/* Who connected, or who had begun to listen. */
struct local_peer {
    pid_t unp_pid;
    uid_t unp_euid;
    gid_t unp_egid;
};

struct sockcred {
    pid_t sc_pid;
    uid_t sc_uid;
    uid_t sc_euid;
    gid_t sc_gid;
    gid_t sc_egid;
    std::int32_t sc_ngroups;
    gid_t sc_groups[]; /* as many as `sc_ngroups` */
};
static_assert(sizeof(sockcred) == 24);
