/*
 * A request for a socket's option: which one, and its value, which goes in or comes out. Small
 * values stand in the record itself.
 *
 *     sockopt option(SOL_SOCKET, SO_TYPE, sizeof(int));
 *     error = sogetopt(so, &option);
 *
 * A request without a size gets one from the first value that is stored.
 */
#pragma once

#include <cstddef>

struct lwp;
struct mbuf;
struct socket;
struct sockopt;

extern "C" {
/* For whoever answers with a value; what does not fit is cut off. ENOMEM. */
int sockopt_set(sockopt *, const void *value, std::size_t size);
int sockopt_setint(sockopt *, int);
int sockopt_setmbuf(sockopt *, mbuf *value); /* which is freed, unless that fails */

/* For whoever wants the value, which must have exactly this size. EINVAL. */
int sockopt_get(const sockopt *, void *value, std::size_t size);
int sockopt_getint(const sockopt *, int *);
mbuf *sockopt_getmbuf(const sockopt *);

void sockopt_init(sockopt *, int level, int name, std::size_t size);
void sockopt_destroy(sockopt *);
}

struct sockopt {
    int opt_level;
    int opt_name;
    std::size_t opt_size;
    std::size_t opt_retsize; /* of the value that was stored last */
    void *opt_data;
    alignas(int) char opt_inline[4];

    sockopt(int level, int name, std::size_t size) { sockopt_init(this, level, name, size); }
    ~sockopt() { sockopt_destroy(this); }
    sockopt(const sockopt &) = delete;
    sockopt &operator=(const sockopt &) = delete;
};

extern "C" {
/* With the socket unlocked. What the socket layer does not know goes to the protocol. */
int sosetopt(socket *, sockopt *);
int sogetopt(socket *, sockopt *);

/* For callers inside the kernel. */
int so_setsockopt(lwp *, socket *, int level, int name, const void *value, std::size_t size);
}
