/* What a socket wants to hear of. */
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "io/socket/sockopt.h"
#include "kern/alloc/kern_malloc.h"
#include "kern/base/assert.h"
#include "lib/libkern/string.h"
#include "net/route/rtsock_impl.h"

/* Does the filter have the address that a miss is about? */
static int filter_miss(const mbuf *m, const routecb *rp)
{
    // The length byte of the missed address comes out of the message itself, so it is checked
    // against the buffer and against what is left behind the header before the whole address is
    // copied.
    const rtsock_layout &layout = rp->rocb_info->ri_layout;
    int left = m->m_pkthdr.len - layout.header;
    sockaddr_buffer missed;

    if (left < 2)
        return EINVAL;
    // Two bytes are enough to learn the length. The second copy starts at the same place again and
    // brings the address in full.
    m_copydata(m, layout.header, 2, &missed);
    int length = missed.sa.sa_len;
    if (length < 2 || length > int(sizeof(missed)) || length > left)
        return EINVAL;
    m_copydata(m, layout.header, length, &missed);

    const char *end = rp->rocb_missfilter + rp->rocb_missfilterlen;
    for (const char *wanted = rp->rocb_missfilter; wanted < end;) {
        // The length bytes are compared first, so memcmp sees two addresses of the same size.
        if (std::uint8_t(*wanted) == length && memcmp(wanted, &missed, length) == 0)
            return 0;
        // This steps just as check_addresses did when the filter was set. That check makes the
        // walk end exactly at end and keeps the step above zero.
        wanted += layout.room(std::uint8_t(*wanted));
    }
    return EEXIST;
}

int route_filter(mbuf *m, const sockproto *, rawcb *block)
{
    auto *rp = static_cast<const routecb *>(block);

    if (!rp->rocb_msgfilter && !rp->rocb_missfilter)
        return 0;
    // The type is the fourth byte and is read straight from the first mbuf, which therefore has to
    // hold four bytes.
    if (m->m_len < 4)
        return EINVAL;
    unsigned type = std::uint8_t(m->m_data[3]);
    // The filter has 32 bits, and a shift by 32 or more would be undefined.
    if (type >= 32)
        return EINVAL;
    // With types 1 and 4 wanted the filter is 0x12. Type 4 gives 0x10 and passes, type 2 gives
    // 0x04 and ends in EEXIST.
    if (rp->rocb_msgfilter && !(rp->rocb_msgfilter & 1u << type))
        return EEXIST;
    return rp->rocb_missfilter && type == RTM_MISS ? filter_miss(m, rp) : 0;
}

// The bits are gathered in a local variable, so a type out of range leaves the old filter in
// force. An empty value gives 0, which route_filter takes as no filter.
static int set_msgfilter(routecb *rp, const sockopt *option)
{
    auto *types = static_cast<const std::uint8_t *>(option->opt_data);
    std::uint32_t filter = 0;

    for (std::size_t i = 0; i < option->opt_size; i++) {
        if (types[i] >= 32)
            return EOVERFLOW;
        filter |= 1u << types[i];
    }
    rp->rocb_msgfilter = filter;
    return 0;
}

/* The addresses follow each other as in a message, up to the very end. */
static int check_addresses(const rtsock_layout &layout, const sockopt *option)
{
    auto *value = static_cast<const std::uint8_t *>(option->opt_data);
    std::size_t at = 0;

    for (unsigned count = 0; at < option->opt_size; count++) {
        // Tested before an entry is read: RO_FILTSA_MAX addresses pass, one more does not.
        if (count == RO_FILTSA_MAX)
            return ENOBUFS;
        if (value[at] < 2 || value[at] > sizeof(sockaddr_buffer))
            return EINVAL;
        at += layout.room(value[at]);
    }
    // The last address needs its padding too. At multiples of 4, a single address of 5 bytes moves
    // at to 8, so a value of 5 bytes is refused and one of 8 is taken.
    return at == option->opt_size ? 0 : EINVAL;
}

static int set_missfilter(routecb *rp, const sockopt *option)
{
    // Checked before the old filter is freed, so a refused value changes nothing.
    if (int error = check_addresses(rp->rocb_info->ri_layout, option))
        return error;

    if (rp->rocb_missfilter)
        kern_free(rp->rocb_missfilter);
    // Cleared at once, because an empty value and a failed allocation both return with no filter
    // set. filter_miss is not called while the pointer is null, whatever the length says.
    rp->rocb_missfilter = nullptr;
    rp->rocb_missfilterlen = option->opt_size;
    if (option->opt_size == 0)
        return 0;
    rp->rocb_missfilter = kern_malloc_array<char>(option->opt_size, MALLOC_NOWAIT);
    if (!rp->rocb_missfilter)
        return ENOBUFS;
    memcpy(rp->rocb_missfilter, option->opt_data, option->opt_size);
    return 0;
}

int route_ctloutput(int operation, socket *so, sockopt *option)
{
    auto *rp = static_cast<routecb *>(static_cast<rawcb *>(so->so_pcb));

    KASSERT(solocked(so));
    if (option->opt_level != AF_ROUTE)
        return ENOPROTOOPT;
    switch (option->opt_name) {
    case RO_MSGFILTER:
        return operation == PRCO_GETOPT ? ENOTSUP : set_msgfilter(rp, option);
    case RO_MISSFILTER:
        return operation == PRCO_GETOPT ? ENOPROTOOPT : set_missfilter(rp, option);
    }
    return ENOPROTOOPT;
}
