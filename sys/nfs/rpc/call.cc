/* Calls: their arguments, and the header that comes in front. */
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/entropy/cprng.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "nfs/nfsmount.h"
#include "nfs/node/nfsnode.h"
#include "nfs/rpc/request.h"
#include "uvm/uio.h"

// Arguments grow at the tail of an mbuf chain: the writers take a pointer to the last mbuf and
// move it on when a new one is linked. Bulk bytes may be split over several mbufs, while a word
// needs a place in one piece. An nfs_call owns its chain until take_arguments() hands it over;
// nfsm_rpchead() then puts the RPC header with the caller's identity in front and works out the
// length of the packet. Until then only the m_len of the single mbufs is kept.
constinit nfs_statistics nfsstats = {};
static constinit volatile unsigned nfs_xid = 0; /* the last one; 0: none yet */

/* The numbers that version 2 has for the procedures. It has no use for 3 any more. */
static constexpr std::uint8_t nfsv2_procid[NFS_NPROCS] = {
    0, 1, 2, 4, 3, 5, 6, 8, 9, 14, 13, 9, 10, 15, 11, 12, 16, 3, 17, 3, 3, 3, 3};

std::uint32_t nfs_getxid()
{
    if (nfs_xid == 0)
        nfs_xid = cprng_fast32();
    unsigned id;
    // 0 stands for no number yet, so it is passed over when the counter wraps: 1 comes after
    // 0xffffffff.
    do
        id = atomic_inc_uint_nv(&nfs_xid);
    while (id == 0);
    return id;
}

mbuf *nfsm_reqh(int size)
{
    return m_getfor(size, M_MAYSLEEP, MT_DATA);
}

/* Room for some of `wanted` more bytes behind the last mbuf, which moves on when it is full. */
static int make_room(mbuf **last, int wanted)
{
    if (M_TRAILINGSPACE(*last) == 0)
        *last = (*last)->m_next = nfsm_reqh(wanted);
    // This may be less than what was wanted, so the callers loop until nothing is left.
    return min(wanted, M_TRAILINGSPACE(*last));
}

static char *end_of(mbuf *m)
{
    return m->m_data + m->m_len;
}

static void append_zeros(mbuf **last, int count)
{
    while (count > 0) {
        const int length = make_room(last, count);
        memset(end_of(*last), 0, length);
        (*last)->m_len += length;
        count -= length;
    }
}

static void append_bytes(mbuf **last, const void *bytes, int count)
{
    auto from = static_cast<const char *>(bytes);

    for (int length, left = count; left > 0; from += length, left -= length) {
        length = make_room(last, left);
        memcpy(end_of(*last), from, length);
        (*last)->m_len += length;
    }
    append_zeros(last, xdr_rounded(count) - count);
}

static char *append_in_one_piece(mbuf **last, int size)
{
    if (M_TRAILINGSPACE(*last) < size)
        *last = (*last)->m_next = nfsm_reqh(size);
    // Taken before m_len grows, since end_of() would then point behind the new piece.
    char *place = end_of(*last);
    (*last)->m_len += size;
    return place;
}

void nfsm_strtmbuf(mbuf **last, const void *bytes, int length)
{
    *reinterpret_cast<aligned_be32 *>(append_in_one_piece(last, 4)) = length;
    append_bytes(last, bytes, length);
}

int nfsm_uiotombuf(uio *uio, mbuf **last, int count)
{
    if (uio->uio_iovcnt != 1)
        panic("nfsm_uiotombuf: iovcnt != 1");
    for (int length, left = count; left > 0; left -= length) {
        length = make_room(last, left);
        // A piece that fails is not counted in m_len, but those copied before it stay in the
        // chain.
        if (int error = uiomove_under_lock(end_of(*last), length, uio))
            return error;
        (*last)->m_len += length;
    }
    append_zeros(last, xdr_rounded(count) - count);
    return 0;
}

void nfs_zeropad(mbuf *chain, int cut, int zeros)
{
    // The bytes that stay; `cut` must not exceed what the chain holds. With mbufs of 100, 100 and
    // 50 bytes and a cut of 60, 190 stay: the walk ends in the second mbuf, which keeps 90, and
    // the third is freed.
    int length = m_length(chain) - cut;

    while (length > chain->m_len) {
        length -= chain->m_len;
        chain = chain->m_next;
    }
    if (cut > 0) {
        chain->m_len = length;
        chain->m_next = m_freem(chain->m_next);
    }
    mbuf *last = m_last(chain);
    append_zeros(&last, zeros);
}

mbuf *nfsm_rpchead(const nfsm_header &header, mbuf *arguments, std::uint32_t *xid)
{
    const nfs_identity &who = header.who;
    // Stamp, empty name, uid, gid and group count are five words, and each group adds one: 32
    // bytes for three groups. Ten words stand outside the credential, which makes 72 bytes in all.
    const int credential = 4 * (5 + who.group_count);
    const int length = 40 + credential;
    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);

    // The header is written through one pointer, so the groups must be few enough for a single
    // mbuf.
    KASSERT(length <= MHLEN - 4); /* a stream needs a word in front */
    m_align(m, length);
    auto word = mtod<aligned_be32>(m);
    *xid = nfs_getxid();
    *word++ = *xid;
    *word++ = rpc_call;
    *word++ = rpc_vers;
    *word++ = nfs_prog;
    *word++ = header.version3 ? 3 : 2;
    *word++ = header.version3 ? std::uint32_t(header.procedure) : nfsv2_procid[header.procedure];

    *word++ = rpc_auth_unix;
    *word++ = credential;
    *word++ = 0; /* a stamp, and the machine's name: empty */
    *word++ = 0;
    *word++ = who.uid;
    *word++ = who.gid;
    *word++ = who.group_count;
    for (int i = 0; i < who.group_count; i++)
        *word++ = kauth_cred_group(who.groups, i);

    *word++ = rpc_auth_null; /* the verifier, which is empty */
    *word++ = 0;

    m->m_len = length;
    m->m_pkthdr.len = length + m_length(arguments);
    m->m_next = arguments;
    return m;
}

nfs_call::nfs_call(nfsnode *np, nfs_procedure procedure, int size)
    : node_(np), procedure_(procedure), first_(nfsm_reqh(size)), last_(first_),
      settings_(VFSTONFS(NFSTOV(np)->v_mount)->nm_settings)
{
    nfsstats.calls[procedure]++;
    if (procedure != NFSPROC_NULL)
        handle(np);
}

char *nfs_call::room(int size)
{
    return append_in_one_piece(&last_, size);
}

void nfs_call::wide(std::uint64_t value)
{
    word(std::uint32_t(value >> 32));
    word(std::uint32_t(value));
}

void nfs_call::opaque(const void *bytes, int length)
{
    nfsm_strtmbuf(&last_, bytes, length);
}

void nfs_call::fixed(const void *bytes, int length)
{
    append_bytes(&last_, bytes, length);
}

void nfs_call::handle(const nfsnode *np)
{
    // Handles of version 3 vary in size and carry their length; those of version 2 have a fixed
    // size and no length.
    if (VFSTONFS(NFSTOV(np)->v_mount)->version3())
        opaque(np->n_fhp, np->n_fhsize);
    else
        fixed(np->n_fhp, NFS_V2_HANDLE);
}

void nfs_call::name(const char *name, std::size_t length, std::size_t most)
{
    if (length > most)
        error_ = ENAMETOOLONG;
    else
        opaque(name, int(length));
}

int nfs_call::data(uio *uio, int length)
{
    return nfsm_uiotombuf(uio, &last_, length);
}

void nfs_call::append(mbuf *chain, int length)
{
    // Free space in the old last mbuf is given up. `length` must match the chain, because the
    // padding is worked out from it alone.
    last_->m_next = chain;
    last_ = m_last(chain);
    append_zeros(&last_, xdr_rounded(length) - length);
}

mbuf *nfs_call::take_arguments()
{
    mbuf *arguments = first_;

    // The destructor now frees nothing, and nothing more may be appended, as there is no last
    // mbuf.
    first_ = last_ = nullptr;
    return arguments;
}
