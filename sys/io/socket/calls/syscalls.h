/* The system calls for sockets. */
#pragma once

#include "io/socket/message.h"

struct lwp;
struct sigset_t;
struct timespec;

struct sys___socket30_args {
    std::int32_t domain;
    std::int32_t type;
    std::int32_t protocol;
};

struct sys_socketpair_args {
    std::int32_t domain;
    std::int32_t type;
    std::int32_t protocol;
    user_ptr<int> rsv;
};

struct sys_bind_args {
    std::int32_t s;
    user_ptr<const sockaddr> name;
    socklen_t namelen;
};
using sys_connect_args = sys_bind_args;

struct sys_listen_args {
    std::int32_t s;
    std::int32_t backlog;
};

struct sys_shutdown_args {
    std::int32_t s;
    std::int32_t how;
};

struct sys_accept_args {
    std::int32_t s;
    user_ptr<sockaddr> name;
    user_ptr<socklen_t> anamelen;
};
using sys_getsockname_args = sys_accept_args;
using sys_getpeername_args = sys_accept_args;

struct sys_paccept_args {
    std::int32_t s;
    user_ptr<sockaddr> name;
    user_ptr<socklen_t> anamelen;
    user_ptr<const sigset_t> sigmask;
    std::int32_t flags;
};

struct sys_sendto_args {
    std::int32_t s;
    user_ptr<const void> buf;
    std::uint32_t len;
    std::int32_t flags;
    user_ptr<const sockaddr> to;
    socklen_t tolen;
};

struct sys_sendmsg_args {
    std::int32_t s;
    user_ptr<const msghdr> msg;
    std::int32_t flags;
};

struct sys_sendmmsg_args {
    std::int32_t s;
    user_ptr<multimsghdr> mmsg;
    std::uint32_t vlen;
    std::uint32_t flags;
};

struct sys_recvfrom_args {
    std::int32_t s;
    user_ptr<void> buf;
    std::uint32_t len;
    std::int32_t flags;
    user_ptr<sockaddr> from;
    user_ptr<socklen_t> fromlenaddr;
};

struct sys_recvmsg_args {
    std::int32_t s;
    user_ptr<msghdr> msg;
    std::int32_t flags;
};

struct sys_recvmmsg_args {
    std::int32_t s;
    user_ptr<multimsghdr> mmsg;
    std::uint32_t vlen;
    std::uint32_t flags;
    user_ptr<const timespec> timeout;
};

struct sys_setsockopt_args {
    std::int32_t s;
    std::int32_t level;
    std::int32_t name;
    user_ptr<const void> val;
    std::uint32_t valsize;
};

struct sys_getsockopt_args {
    std::int32_t s;
    std::int32_t level;
    std::int32_t name;
    user_ptr<void> val;
    user_ptr<std::uint32_t> avalsize;
};
using sys_getsockopt2_args = sys_getsockopt_args;

extern "C" {
int sys___socket30(lwp *, const sys___socket30_args *, register_t *);
int sys_socketpair(lwp *, const sys_socketpair_args *, register_t *);
int sys_bind(lwp *, const sys_bind_args *, register_t *);
int sys_connect(lwp *, const sys_connect_args *, register_t *);
int sys_listen(lwp *, const sys_listen_args *, register_t *);
int sys_shutdown(lwp *, const sys_shutdown_args *, register_t *);
int sys_accept(lwp *, const sys_accept_args *, register_t *);
int sys_paccept(lwp *, const sys_paccept_args *, register_t *);
int sys_getsockname(lwp *, const sys_getsockname_args *, register_t *);
int sys_getpeername(lwp *, const sys_getpeername_args *, register_t *);
int sys_sendto(lwp *, const sys_sendto_args *, register_t *);
int sys_sendmsg(lwp *, const sys_sendmsg_args *, register_t *);
int sys_sendmmsg(lwp *, const sys_sendmmsg_args *, register_t *);
int sys_recvfrom(lwp *, const sys_recvfrom_args *, register_t *);
int sys_recvmsg(lwp *, const sys_recvmsg_args *, register_t *);
int sys_recvmmsg(lwp *, const sys_recvmmsg_args *, register_t *);
int sys_setsockopt(lwp *, const sys_setsockopt_args *, register_t *);
int sys_getsockopt(lwp *, const sys_getsockopt_args *, register_t *);
int sys_getsockopt2(lwp *, const sys_getsockopt2_args *, register_t *);
}
