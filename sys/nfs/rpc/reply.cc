/* Replies, as they are read from the chains in which they came. */
#include "abi/errno.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "nfs/rpc/message.h"
#include "uvm/uio.h"
#include <span>

/* Up to `most` more bytes, and none at the end of the chain. */
static std::span<char> next_piece(nfsm_position *place, std::size_t most)
{
    // Steps over empty mbufs too, such as those nfsm_disct() puts in. At the end of the chain the
    // position stays on the last mbuf, so asking again is harmless.
    while (place->left() == 0) {
        if (!place->m->m_next)
            return {};
        place->m = place->m->m_next;
        place->at = place->m->m_data;
    }
    const std::span piece(place->at, min(most, std::size_t(place->left())));
    place->at += piece.size();
    return piece;
}

static int copy_bytes(nfsm_position *place, char *to, std::uint32_t count)
{
    while (count > 0) {
        const auto piece = next_piece(place, count);
        if (piece.empty())
            return EBADRPC;
        memcpy(to, piece.data(), piece.size());
        to += piece.size();
        count -= piece.size();
    }
    return 0;
}

int nfs_adv(nfsm_position *place, std::uint32_t count)
{
    while (count > 0) {
        const auto piece = next_piece(place, count);
        if (piece.empty())
            return EBADRPC;
        count -= piece.size();
    }
    return 0;
}

// Gives a pointer to `size` bytes in one piece, aligned for reading words. They stay in place if
// this mbuf holds them all; otherwise they are gathered in a new one, which is why `size` may not
// exceed MLEN.
int nfsm_disct(nfsm_position *place, int size, char **bytes)
{
    const bool aligned = reinterpret_cast<std::uintptr_t>(place->at) % 4 == 0;
    KASSERT(size <= MLEN);

    if (place->left() >= size && aligned) {
        *bytes = place->at;
        place->at += size;
        return 0;
    }

    /*
     * The bytes get an mbuf of their own, which goes when the chain does. As it has no length, the
     * chain still holds what it held.
     */
    mbuf *copy = m_get(M_MAYSLEEP, MT_DATA);
    // Linked in before the copying, so that it is freed with the chain even if that fails. With 20
    // of 32 bytes left here, copy_bytes() takes 20, passes over this empty mbuf and takes 12 from
    // the next.
    copy->m_next = place->m->m_next;
    place->m->m_next = copy;
    *bytes = copy->m_data;
    return copy_bytes(place, copy->m_data, size);
}

int nfsm_mbuftouio(nfsm_position *place, uio *uio, std::uint32_t length)
{
    // Tested before anything moves, so the position is still at the data.
    if (length > uio->uio_resid)
        return EFBIG;
    for (std::uint32_t left = length; left > 0;) {
        const auto piece = next_piece(place, left);
        if (piece.empty())
            return EBADRPC;
        if (int error = uiomove_under_lock(piece.data(), piece.size(), uio))
            return error;
        left -= piece.size();
    }
    // The data is followed by its padding: after 5 bytes, 3 more are passed over.
    return nfs_adv(place, xdr_rounded(length) - length);
}

int nfs_reply::fail(int error)
{
    // The first error stays, whatever later reads run into.
    if (error_ == 0)
        error_ = error;
    return error_;
}

template <class Number>
Number nfs_reply::number()
{
    Number value;

    // After a failure each further read gives 0 and leaves the chain alone, so a caller may read
    // several fields and look at the error once.
    if (error_ || !chain_ || copy_bytes(&place_, reinterpret_cast<char *>(&value), sizeof(value))) {
        fail(EBADRPC);
        return 0;
    }
    return value;
}

std::uint32_t nfs_reply::word()
{
    return number<be32>();
}

std::uint64_t nfs_reply::wide()
{
    return number<be64>();
}

std::uint32_t nfs_reply::length(std::uint32_t most)
{
    const std::uint32_t length = word();

    if (length <= most)
        return length;
    // The 0 keeps a caller from using a length beyond its limit.
    fail(EBADRPC);
    return 0;
}

const void *nfs_reply::bytes(std::uint32_t length)
{
    char *bytes;

    // The pointer is good only until clear() frees the chain.
    if (error_ || !chain_ || nfsm_disct(&place_, xdr_rounded(length), &bytes)) {
        fail(EBADRPC);
        return nullptr;
    }
    return bytes;
}

void nfs_reply::skip(std::uint32_t length)
{
    if (error_ || !chain_ || nfs_adv(&place_, xdr_rounded(length)))
        fail(EBADRPC);
}

int nfs_reply::copy(uio *uio, std::uint32_t length)
{
    if (error_ || !chain_)
        return fail(EBADRPC);
    const int error = nfsm_mbuftouio(&place_, uio, length);
    return error ? fail(error) : 0;
}

rpc_verdict nfs_reply::verdict()
{
    constexpr std::uint32_t longest_verifier = 400;
    const std::uint32_t answer = word();

    if (answer != rpc_msgaccepted && answer != rpc_msgdenied)
        fail(EBADRPC);
    if (answer == rpc_msgaccepted) {
        word(); /* the verifier's kind */
        skip(length(longest_verifier));
    }
    // Either the status of an accepted call or the reason for a denial. A reply cut short gives
    // zeroes, which look like success, so error() must be asked too.
    return {answer == rpc_msgdenied, word()};
}

const void *nfs_reply::handle(bool version3, int *size)
{
    *size = version3 ? length(NFS_MAX_HANDLE) : NFS_V2_HANDLE;
    if (*size == 0)
        fail(EBADRPC);
    return bytes(*size);
}

void nfs_reply::begin(mbuf *chain)
{
    // Frees the previous chain; the new one now belongs to this object.
    clear();
    chain_ = chain;
    place_ = {chain, chain->m_data};
}

void nfs_reply::clear()
{
    chain_ = m_freem(chain_);
    // Lets the same object take the next reply, as when call_as() tries again.
    error_ = 0;
}
