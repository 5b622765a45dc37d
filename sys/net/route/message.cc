/* How a message is put together: a header, and then the addresses that there are. */
#include "io/mbuf/mbuf.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "net/route/rtsock_impl.h"

/* What all headers begin with. */
struct rt_common {
    std::uint16_t length;
    std::uint8_t version;
    std::uint8_t type;
};

// Bit i stands for entry i: with only entries 0 and 2 present the result is 1 | 4 = 5.
int rt_addrs(const rt_addrinfo &info)
{
    int addrs = 0;

    for (int i = 0; i < RTAX_MAX; i++) {
        if (info.rti_info[i])
            addrs |= 1 << i;
    }
    return addrs;
}

// Counts with padding. A header of 76 bytes and addresses of 16 and 5 bytes at multiples of 4 make
// 76 + 16 + 8 = 100.
static std::size_t message_length(const rtsock_layout &layout, std::size_t header,
                                  const rt_addrinfo &info)
{
    for (const sockaddr *address : info.rti_info) {
        if (address)
            header += layout.room(address->sa_len);
    }
    return header;
}

/* The pieces go to store(offset, bytes, length), each behind the one before. */
template <class Store>
static void compose(const rtsock_layout &layout, rt_header header, const rt_addrinfo &info,
                    Store store)
{
    constexpr std::uint8_t padding[8] = {};
    std::size_t at = header.size();
    // The length stands at the very front, so it has to be worked out before the first piece is
    // stored.
    rt_common common = {
        .length = std::uint16_t(message_length(layout, at, info)),
        .version = layout.version,
        .type = header[offsetof(rt_common, type)],
    };

    store(0, &common, sizeof(common));
    // The first four bytes of the caller's header are replaced by common. Of these only the type
    // is taken over, so callers need not fill in length and version.
    store(sizeof(common), &header[sizeof(common)], at - sizeof(common));
    for (const sockaddr *address : info.rti_info) {
        if (!address)
            continue;
        store(at, address, address->sa_len);
        // Zeroes up to the next multiple: 3 bytes behind an address of 5 in a place of 8. An
        // address of length 0 still takes a place, made of padding alone.
        store(at + address->sa_len, padding, layout.room(address->sa_len) - address->sa_len);
        at += layout.room(address->sa_len);
    }
}

mbuf *rt_msg1(const rtsock_layout &layout, rt_header header, const rt_addrinfo &info)
{
    mbuf *m = m_gethdr(M_NOSLEEP, MT_DATA);
    if (!m)
        return nullptr;

    compose(layout, header, info, [m](std::size_t at, const void *piece, std::size_t length) {
        m_copyback(m, int(at), int(length), piece);
    });
    // m_copyback does not tell when it runs out of mbufs. The packet is then shorter than it
    // should be, which is the sign to drop it.
    if (std::size_t(m->m_pkthdr.len) == message_length(layout, header.size(), info))
        return m;
    m_freem(m);
    return nullptr;
}

mbuf *rt_msg1(const rtsock_layout &layout, const rt_msghdr &rtm, const rt_addrinfo &info)
{
    std::uint8_t header[sizeof(rt_msghdr)];

    // The layout turns the general header into its own form, which must fit into sizeof(rt_msghdr)
    // bytes.
    layout.write_header(&rtm, header);
    return rt_msg1(layout, {header, layout.header}, info);
}

// Appends a message to what the walk has gathered. w_needed grows even when nothing is stored, so
// in the end it tells how much room the whole walk would have taken.
void rt_msg2(walkarg *w, rt_header header, const rt_addrinfo &info)
{
    const rtsock_layout &layout = w->w_info->ri_layout;
    std::size_t length = message_length(layout, header.size(), info);

    /* Once a message found no room, later ones are left out as well, even if they are shorter. */
    w->w_needed += length;
    if (w->w_needed > w->w_room)
        return;
    // With 100 bytes needed before and a message of 152, w_needed is 252 and the message starts at
    // 100. In a room of 300, another one of 100 makes 352 and is left out.
    const std::size_t start = w->w_needed - length;
    bool stored = true;
    compose(layout, header, info, [&](std::size_t at, const void *piece, std::size_t size) {
        // The walk fills either a kernel buffer or user memory. Only the copy to user memory can
        // fail, and after a failure the remaining pieces are skipped.
        if (w->w_buffer)
            memcpy(w->w_buffer + start + at, piece, size);
        else
            stored = stored && copyout_now(piece, w->w_user + start + at, size) == 0;
    });
    // w_written moves on only behind a whole message. Without room, later messages are counted but
    // not stored, so no gap can arise.
    if (stored)
        w->w_written = w->w_needed;
    else
        w->w_room = 0;
}

void rt_msg2(walkarg *w, const rt_msghdr &rtm, const rt_addrinfo &info)
{
    std::uint8_t header[sizeof(rt_msghdr)];
    const rtsock_layout &layout = w->w_info->ri_layout;

    layout.write_header(&rtm, header);
    rt_msg2(w, {header, layout.header}, info);
}
