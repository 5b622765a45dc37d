/*
 * The messages of NFS. A call's arguments are written straight into a chain of mbufs, and a reply
 * is read where it arrived. Both are sequences of words of 32 bits, the most significant byte
 * first; zeroes follow bytes up to the next whole word.
 *
 *     nfs_call call(np, NFSPROC_LOOKUP);
 *     call.opaque(name, length);
 *
 *     nfs_reply reply;
 *     if (int error = nfs_request(call, cred, curlwp, &reply))
 *         return error;
 *     const void *handle = reply.handle(version3, &size);
 *     if (reply.error())
 *         return reply.error();
 *
 * What a server sends may be anything. Whoever reads a length says how much it can be, and a reply
 * that is too short or says nonsense has the error EBADRPC from then on: every further word is 0,
 * every further piece null. So it is enough to ask for the error before the values are used.
 */
#pragma once

#include "abi/types.h"
#include "io/mbuf/mbuf.h"
#include "nfs/rpc/protocol.h"

struct kauth_cred;
struct nfsnode;
struct uio;

/* A call and its arguments. They begin with the node's handle. */
class nfs_call
{
public:
    /* With room for some `size` bytes of arguments; more may follow. It is counted. */
    nfs_call(nfsnode *, nfs_procedure, int size = MLEN);
    ~nfs_call() { m_freem(first_); }
    nfs_call(const nfs_call &) = delete;
    nfs_call &operator=(const nfs_call &) = delete;

    void word(std::uint32_t value) { *reinterpret_cast<aligned_be32 *>(room(4)) = value; }
    void wide(std::uint64_t value);
    void opaque(const void *bytes, int length); /* with the length in front: names, handles */
    void fixed(const void *bytes, int length);
    void handle(const nfsnode *); /* as the version of the node's mount has it */
    /* If it is longer than that, the call fails with ENAMETOOLONG, and is not sent. */
    void name(const char *, std::size_t length, std::size_t most = NFS_MAX_NAME);
    int data(uio *, int length);     /* without the length. The error of copying */
    void append(mbuf *, int length); /* ready data, without the length */

    nfsnode *node() const { return node_; }
    nfs_procedure procedure() const { return procedure_; }
    int error() const { return error_; }
    unsigned settings() const { return settings_; } /* those that it was made with */
    mbuf *take_arguments();                         /* they are the caller's now */

private:
    char *room(int size); /* in one piece, and part of the message */

    nfsnode *node_;
    nfs_procedure procedure_;
    mbuf *first_;
    mbuf *last_;
    unsigned settings_;
    int error_ = 0;
};

/* A place in a chain, between the start and the end of the mbuf's data. */
struct nfsm_position {
    mbuf *m;
    char *at;

    int left() const { return int(m->m_data + m->m_len - at); }
};

/* How a server took a call. Only if it was not denied and the status is 0, results follow. */
struct rpc_verdict {
    bool denied;
    std::uint32_t status;
};

/* A reply, while it is read. The pieces that it gives stay where they are as long as it lives. */
class nfs_reply
{
public:
    nfs_reply() = default;
    ~nfs_reply() { m_freem(chain_); }
    nfs_reply(const nfs_reply &) = delete;
    nfs_reply &operator=(const nfs_reply &) = delete;

    /*
     * Did the server answer? In version 3 a call that failed has a reply as well, which tells of
     * attributes.
     */
    explicit operator bool() const { return chain_ != nullptr; }
    int error() const { return error_; } /* EBADRPC */
    int fail(int error);                 /* what was read makes no sense. The first one stays */

    std::uint32_t word();
    std::uint64_t wide();
    bool flag() { return word() == nfs_true; }
    std::uint32_t length(std::uint32_t most); /* of what follows */
    const void *bytes(std::uint32_t length);  /* up to MLEN of them */
    void skip(std::uint32_t length);
    int copy(uio *, std::uint32_t length); /* also EFBIG, and errors of copying */

    /* A record of words: null, unless all of it is there. */
    template <class T>
    const T *record()
    {
        static_assert(sizeof(T) % 4 == 0 && sizeof(T) <= MLEN);
        return static_cast<const T *>(bytes(sizeof(T)));
    }

    /* What comes first, after the transaction and the type of the message. */
    rpc_verdict verdict();

    /* A file handle: null, unless there is a good one. */
    const void *handle(bool version3, int *size);

    /* For who receives: read this chain from now on, which is the reply's. */
    void begin(mbuf *chain);
    void clear();

    /* Was the request sent more than once? Then the server may have carried it out twice. */
    bool repeated = false;
    timespec asked = {}; /* when it was sent first, by the time since start */

private:
    template <class Number>
    Number number();

    mbuf *chain_ = nullptr;
    nfsm_position place_ = {};
    int error_ = 0;
};

/* Who calls: what the server is told, and believes. */
struct nfs_identity {
    uid_t uid;
    gid_t gid;
    const kauth_cred *groups; /* whose further groups, or null */
    int group_count;
};

struct nfsm_header {
    nfs_identity who;
    bool version3;
    nfs_procedure procedure;
};

extern "C" {
extern int nfs_ticks; /* clock ticks from one run of the retransmit timer to the next */

std::uint32_t nfs_getxid(); /* never 0 */

mbuf *nfsm_reqh(int size); /* empty, with room for so much */
/* The arguments with the header in front, a packet. */
mbuf *nfsm_rpchead(const nfsm_header &, mbuf *arguments, std::uint32_t *xid);

/* Behind `*last`, which moves on: a string with its length, or data of a program. */
void nfsm_strtmbuf(mbuf **last, const void *bytes, int length);
int nfsm_uiotombuf(uio *, mbuf **last, int length);
void nfs_zeropad(mbuf *, int cut, int zeros); /* at the end of the chain */

/*
 * Read on. EBADRPC: the chain ends before that. nfsm_disct() gives `size` bytes in one piece, at
 * an address for words; up to MLEN of them.
 */
int nfsm_disct(nfsm_position *, int size, char **bytes);
int nfs_adv(nfsm_position *, std::uint32_t count);
int nfsm_mbuftouio(nfsm_position *, uio *, std::uint32_t length);

/* What all mounts share. Each nfs_init() needs its nfs_fini(). */
void nfs_init();
void nfs_fini();
}
