/* Reading replies of BOOTP servers, which may be anything that was sent to the port. */
#include "io/mbuf/mbuf.h"
#include "kern/base/printf.h"
#include "kern/sysctl/base.h"
#include "lib/libkern/string.h"
#include "netinet/ip/in.h"
#include "nfs/boot/boot.h"
#include "nfs/boot/bootp.h"

// Both bounds in bootpcheck matter: from 300 bytes on, the fixed fields and the start of the
// options come from this datagram and not from an earlier one in the same buffer.
static constexpr int shortest_reply = 300;
static constexpr int longest_root_path = 80;

namespace
{
// The value points into the reply itself and has no terminating zero, so an option is usable only
// as long as the message is, and only up to its length.
struct bootp_option {
    std::uint8_t tag, length;
    const std::uint8_t *value;

    // The caller checks first that there are four bytes, as take_address does. They are copied
    // because an option may start at an odd address; 0a 00 00 03 becomes the number 0x0a000003.
    in_addr address() const
    {
        be32 number;
        memcpy(&number, value, sizeof(number));
        return {std::uint32_t(number)};
    }
};

/* Goes through the options of a reply. */
class option_walk
{
public:
    // The length counts from the start of the message, not from the options, and must not be more
    // than was received.
    option_walk(const bootp_message &reply, int length)
        : at_(reply.options), end_(reinterpret_cast<const std::uint8_t *>(&reply) + length)
    {
    }

    /* False at the end, or at one that does not end where the reply does. */
    bool next(bootp_option *option)
    {
        // Padding is a lone tag byte, without a length behind it.
        while (at_ < end_ && *at_ == BOOTP_PAD)
            at_++;
        // Running out of bytes without an end mark is a normal end, and too_long stays false.
        if (at_ >= end_ || *at_ == BOOTP_END)
            return false;
        // The tag is stored before the length is tested, so that is_sound can name the option that
        // it complains of.
        option->tag = at_[0];
        // The first comparison keeps at_[1] from being read when only a tag is left. With 55 bytes
        // left, a length of 53 just fits and 54 is too long.
        too_long = end_ - at_ < 2 || end_ - at_ - 2 < at_[1];
        if (too_long)
            return false;
        option->length = at_[1];
        option->value = at_ + 2;
        at_ += 2 + at_[1];
        return true;
    }

    bool too_long = false;

private:
    const std::uint8_t *at_;
    const std::uint8_t *const end_;
};

struct address_text {
    char text[16];

    explicit address_text(in_addr address) { in_print(text, sizeof(text), &address); }
};

/* What the reply said, as far as it matters. */
struct bootp_answer {
    in_addr netmask, gateway, server;
    const char *root_path = nullptr;
    int root_path_length = 0;
    int mtu = 0;
};
} // namespace

static bool is_for_us(const bootp_exchange &exchange)
{
    const bootp_message &reply = exchange.reply;

    // The length is compared with our own before memcmp uses it, so a large hlen from the wire
    // cannot make it read past either address.
    return reply.op == BOOTP_REPLY && reply.xid == exchange.xid &&
           reply.hlen == exchange.link_address_length &&
           memcmp(reply.chaddr, exchange.link_address, reply.hlen) == 0;
}

/* Complain of what a server sent. */
static bool is_sound(const bootp_exchange &exchange)
{
    const bootp_message &reply = exchange.reply;
    option_walk walk(reply, exchange.length);
    bootp_option option;

    if (reply.yiaddr.s_addr == INADDR_ANY || reply.yiaddr.s_addr == INADDR_BROADCAST) {
        printf("nfs_boot: wrong IP addr %s", address_text(reply.yiaddr).text);
    } else if (memcmp(reply.magic, BOOTP_MAGIC, sizeof(BOOTP_MAGIC)) != 0) {
        printf("nfs_boot: reply missing options");
    } else {
        // All options are walked once before any is used. Therefore bootp_take_reply can walk them
        // again without looking at too_long.
        while (walk.next(&option))
            ;
        if (!walk.too_long)
            return true;
        printf("nfs_boot: option %d too long", option.tag);
    }
    printf(" (bad reply from %s)\n", address_text(reply.siaddr).text);
    return false;
}

// Zero takes the datagram and -1 refuses it, the convention of await_reply. The datagram stays
// with the caller. Its bytes are copied before they are judged, so exchange->reply means something
// only after a result of 0.
int bootpcheck(mbuf **datagram, void *context)
{
    auto exchange = static_cast<bootp_exchange *>(context);
    const int length = (*datagram)->m_pkthdr.len;

    if (length < shortest_reply || length > int(sizeof(exchange->reply)))
        return -1;
    m_copydata(*datagram, 0, length, &exchange->reply);
    exchange->length = length;
    return is_for_us(*exchange) && is_sound(*exchange) ? 0 : -1;
}

// Copies up to the first zero byte or the end of the option, so that *length is always
// strlen(name). An option can have 255 characters, for which the name needs 256 bytes.
static void set_name(const bootp_option &option, char *name, std::size_t *length, const char *what)
{
    *length = strnlen(reinterpret_cast<const char *>(option.value), option.length);
    memcpy(name, option.value, *length);
    name[*length] = '\0';
    printf("nfs_boot: %s=%s\n", what, name);
}

/* An address, unless the option has no room for one. */
static void take_address(const bootp_option &option, const char *what, in_addr *address)
{
    // More than four bytes are fine: from a list of routers the first is taken.
    if (option.length >= sizeof(*address))
        *address = option.address();
    else
        printf("nfs_boot: %s < 4 bytes\n", what);
}

// Unknown tags are passed over. When an option is repeated, the last usable one counts.
static void take_option(const bootp_option &option, bootp_answer *answer)
{
    switch (option.tag) {
    case BOOTP_SUBNET_MASK:
        return take_address(option, "subnet mask", &answer->netmask);
    case BOOTP_ROUTERS:
        return take_address(option, "routers", &answer->gateway);
    case BOOTP_SWAP_SERVER:
        return take_address(option, "swap server", &answer->server);
    case BOOTP_HOST_NAME:
        return set_name(option, hostname, &hostnamelen, "my_name");
    case BOOTP_DOMAIN_NAME:
        return set_name(option, domainname, &domainnamelen, "my_domain");
    case BOOTP_ROOT_PATH:
        if (option.length >= longest_root_path) {
            printf("nfs_boot: rootpath >= %d bytes\n", longest_root_path);
            return;
        }
        answer->root_path = reinterpret_cast<const char *>(option.value);
        answer->root_path_length = option.length;
        return;
    case BOOTP_INTERFACE_MTU:
        // The high byte comes first: 05 dc gives 5 * 256 + 220 = 1500.
        if (option.length == 2)
            answer->mtu = option.value[0] << 8 | option.value[1];
        else
            printf("nfs_boot: interface-mtu len != 2 (%d)", option.length);
        return;
    }
}

/* HOST:PATH. False: there is no path, or it does not fit. */
static bool name_root(const bootp_message &reply, const bootp_answer &answer, char *name,
                      std::size_t size)
{
    // The name in the reply belongs to the host at siaddr. If a swap server option chose another
    // host, its address is printed instead. The precision stops at the field's end, since the
    // sender need not have terminated it.
    if (reply.sname[0] && answer.server == reply.siaddr)
        snprintf(name, size, "%.*s", int(sizeof(reply.sname)) - 1, reply.sname);
    else
        in_print(name, size, &answer.server);

    const std::size_t length = strlen(name);
    // Counts the host, the colon, the path and the final zero. An empty path is still a path, and
    // gives "host:".
    if (!answer.root_path || length + 1 + answer.root_path_length + 1 > size)
        return false;
    snprintf(name + length, size - length, ":%.*s", answer.root_path_length, answer.root_path);
    return true;
}

// Needs an exchange that bootpcheck has just accepted. Even when the result is false, the
// addresses in info are filled in, and the host name may have been changed.
bool bootp_take_reply(const bootp_exchange &exchange, nfs_bootinfo *info)
{
    const bootp_message &reply = exchange.reply;
    option_walk walk(reply, exchange.length);
    // The members not named here start as zero, so an absent netmask or gateway is stored as 0.
    // The server is siaddr unless an option replaces it.
    bootp_answer answer = {.server = reply.siaddr};
    bootp_option option;

    printf("nfs_boot: BOOTP next-server: %s\n", address_text(reply.siaddr).text);
    while (walk.next(&option))
        take_option(option, &answer);

    info->bi_myaddr = reply.yiaddr;
    info->bi_netmask = answer.netmask;
    info->bi_gateway = answer.gateway;
    printf("nfs_boot: my_addr=%s\n", address_text(info->bi_myaddr).text);
    printf("nfs_boot: my_mask=%s\n", address_text(info->bi_netmask).text);
    printf("nfs_boot: gateway=%s\n", address_text(info->bi_gateway).text);
    // An absent MTU is 0 and fails this test like one that is too small; bi_mtu then keeps what it
    // had.
    if (answer.mtu >= NFS_BOOT_MIN_MTU) {
        info->bi_mtu = answer.mtu;
        printf("nfs_boot: mtu=%d\n", answer.mtu);
    }
    info->bi_root.bm_srvaddr = in_sockaddr(answer.server);
    return name_root(reply, answer, info->bi_root.bm_host, sizeof(info->bi_root.bm_host));
}
