/*
 * route: where packets go.
 *
 *     route                              all routes and neighbours
 *     route get ADDRESS                  the one that packets to this address take
 *     route add DESTINATION GATEWAY      the gateway is a router's address, or an interface
 *     route change DESTINATION GATEWAY
 *     route delete DESTINATION
 *     route watch [COUNT]                changes of routes, interfaces and addresses
 *
 * A destination is an address, a network as in 10.0.0.0/8, or `default`.
 */
#include "numbers.h"
#include "options.h"
#include <arpa/inet.h>
#include <climits>
#include <err.h>
#include <errno.h>
#include <net/if.h>
#include <net/route.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/sysctl.h>
#include <unistd.h>

/* The kernel leaves out the zeroes at a netmask's end. */
static in_addr address_of(const sockaddr *sa)
{
    sockaddr_in sin = {};

    memcpy(&sin, sa, sa->sa_len < sizeof(sin) ? sa->sa_len : sizeof(sin));
    return sin.sin_addr;
}

static void print_address(const sockaddr *sa, const sockaddr *mask)
{
    char text[32] = "";

    if (sa->sa_family == AF_LINK) {
        auto *dl = reinterpret_cast<const sockaddr_dl *>(sa);
        int length = snprintf(text, sizeof(text), "link#%d", dl->sdl_index);
        // The name comes first in sdl_data, without an end mark, and the hardware address behind
        // it. A byte takes three characters, so the last one may start at 28 at most: 28 + 3 and
        // the final zero fill the 32.
        for (int i = 0; i < dl->sdl_alen && length < int(sizeof(text)) - 3; i++) {
            const unsigned byte = std::uint8_t(dl->sdl_data[dl->sdl_nlen + i]);
            length += snprintf(text + length, sizeof(text) - length, "%c%02x", i ? ':' : ' ', byte);
        }
    } else {
        const in_addr address = address_of(sa);
        inet_ntop(AF_INET, &address, text, INET_ADDRSTRLEN);
    }
    if (mask)
        snprintf(text + strlen(text), 4, "/%d", __builtin_popcount(address_of(mask).s_addr));
    printf(" %-18s", text);
}

static void print_route(const rt_msghdr *message)
{
    static constexpr struct {
        int flag;
        char letter;
    } letters[] = {
        {RTF_UP, 'U'},      {RTF_GATEWAY, 'G'},  {RTF_HOST, 'H'},      {RTF_REJECT, 'R'},
        {RTF_DYNAMIC, 'D'}, {RTF_MODIFIED, 'M'}, {RTF_STATIC, 'S'},    {RTF_LLINFO, 'L'},
        {RTF_LOCAL, 'l'},   {RTF_ANNOUNCE, 'p'}, {RTF_BLACKHOLE, 'B'},
    };
    // One place for each row above and one for the end, so a new row needs no change here.
    char flags[sizeof(letters) / sizeof(*letters) + 1], *end = flags;

    for (const auto &known : letters) {
        if (message->rtm_flags & known.flag)
            *end++ = known.letter;
    }
    *end = '\0';
    // What the message does not carry is left out. A route without a netmask is shown without a
    // slash.
    if (const sockaddr *destination = route_address(message, RTAX_DST))
        print_address(destination, route_address(message, RTAX_NETMASK));
    if (const sockaddr *gateway = route_address(message, RTAX_GATEWAY))
        print_address(gateway, nullptr);
    printf(" %s", flags);
    // The interface's name has no zero at its end, so its length limits what is printed.
    if (auto *dl = reinterpret_cast<const sockaddr_dl *>(route_address(message, RTAX_IFP)))
        printf(" %.*s", dl->sdl_nlen, dl->sdl_data);
}

static void print_own_address(const rt_msghdr *message)
{
    if (const sockaddr *address = route_address(message, RTAX_IFA))
        print_address(address, route_address(message, RTAX_NETMASK));
}

static void show()
{
    const int path[] = {CTL_NET, AF_ROUTE, 0, 0, NET_RT_DUMP, 0};
    std::size_t size = 0;
    // The messages lie one behind the other in one block, which has to be freed here after the
    // last is printed.
    auto *list = static_cast<char *>(read_setting(path, 6, &size));

    if (!list)
        err(1, "the list of routes");

    for (const char *at = list; at < list + size;) {
        auto *message = reinterpret_cast<const rt_msghdr *>(at);
        print_route(message);
        printf("\n");
        // Messages differ in length, as the addresses behind the header do.
        at += message->rtm_msglen;
    }
    free(list);
}

// Ends the program for anything but 0 to 32, so add_destination() can shift by the result.
static unsigned parse_bits(const char *word)
{
    long long bits;

    if (!read_number(word, 0, 32, &bits))
        errx(1, "%s: a network has up to 32 bits", word);
    return unsigned(bits);
}

// Cuts `word` off at its slash, in place, and leaves the netmask to the caller, who has to put the
// gateway before it.
static void add_destination(route_message *message, char *word, sockaddr_in *mask)
{
    char *slash = strchr(word, '/');
    sockaddr_in destination;

    read_address("0.0.0.0", mask);
    if (slash) {
        const unsigned bits = parse_bits(slash + 1);
        // A shift by all 32 bits is undefined, so /0 has a case of its own. For /8 the ones move
        // up by 24: 0xff000000.
        mask->sin_addr.s_addr = bits ? ~0u << (32 - bits) : 0;
        *slash = '\0';
    }
    if (!read_address(strcmp(word, "default") == 0 ? "0.0.0.0" : word, &destination))
        errx(1, "%s: not an address", word);
    // A bare address means one host. With a slash it stays a network, even with /32, and ask()
    // then sends the netmask along.
    if (!slash && strcmp(word, "default") != 0)
        message->rtm.rtm_flags |= RTF_HOST;
    message->add(RTAX_DST, &destination, sizeof(destination));
}

// An address is tried first; what cannot be read as one has to be the name of an interface.
static void add_gateway(route_message *message, const char *word)
{
    sockaddr_in router;

    if (read_address(word, &router)) {
        message->rtm.rtm_flags |= RTF_GATEWAY;
        message->add(RTAX_GATEWAY, &router, sizeof(router));
        return;
    }
    ifreq interface = {};
    strlcpy(interface.ifr_name, word, sizeof(interface.ifr_name));
    const int network = socket(AF_INET, SOCK_DGRAM, 0);
    // The socket serves for this question alone; its kind has nothing to do with the route.
    if (ioctl(network, IFIOC_GETINDEX, &interface) != 0)
        err(1, "%s", word);
    close(network);
    // The index is enough to name the interface. Without RTF_GATEWAY the destination counts as
    // directly reachable there.
    const sockaddr_dl dl = {.sdl_len = sizeof(dl),
                            .sdl_family = AF_LINK,
                            .sdl_index = std::uint16_t(interface.ifr_index)};
    message->add(RTAX_GATEWAY, &dl, sizeof(dl));
}

static int open_routing()
{
    // Callers need not check the result, as a failure ends the program.
    const int routing = socket(AF_ROUTE, SOCK_RAW, 0);

    if (routing == -1)
        err(1, "a routing socket");
    return routing;
}

/* `words` are the destination and, where one is needed, the gateway. */
static void ask(int type, char **words)
{
    const int routing = open_routing();
    const bool get = type == RTM_GET;
    route_message message(type);
    sockaddr_in mask;

    message.rtm.rtm_flags = RTF_UP | RTF_STATIC;
    // The addresses in a routing message follow the order of their RTAX numbers: destination,
    // gateway, netmask. That is why the mask waits until the gateway is in.
    add_destination(&message, words[0], &mask);
    if (words[1])
        add_gateway(&message, words[1]);
    if (!get && !(message.rtm.rtm_flags & RTF_HOST))
        message.add(RTAX_NETMASK, &mask, sizeof(mask));
    // Asks for the interface in the answer, where print_route() finds its name.
    if (get)
        message.rtm.rtm_addrs |= RTA_IFP;
    // The kernel refuses a request by letting this call fail, as when no route fits. So the loop
    // below does not wait for an answer to a refused question.
    if (write(routing, &message, message.rtm.rtm_msglen) == -1)
        err(1, "%s", words[0]);
    if (!get)
        return;
    /* Others' messages come, too. */
    do {
        // The answer overwrites the request, which is not needed any more.
        if (read(routing, &message, sizeof(message)) == -1)
            err(1, "the answer");
    } while (message.rtm.rtm_type != RTM_GET || message.rtm.rtm_pid != getpid());
    print_route(&message.rtm);
    printf("\n");
}

static void print_interface(const rt_msghdr *message)
{
    // Two views of the same bytes, of which the type tells the right one. These headers have
    // length, version and type at the same places, so the type can be read before that is decided.
    auto *announced = reinterpret_cast<const if_announcemsghdr *>(message);
    auto *state = reinterpret_cast<const if_msghdr *>(message);

    if (message->rtm_type == RTM_IFANNOUNCE)
        printf(" %s %s", announced->ifan_name,
               announced->ifan_what == IFAN_ARRIVAL ? "came" : "went");
    else
        printf(" link#%d %s%s", state->ifm_index, state->ifm_flags & IFF_UP ? "up" : "down",
               state->ifm_data.ifi_link_state == IF_LINK_DOWN ? ", no link" : "");
}

/* False: that was none. */
static bool print_change(const rt_msghdr *message)
{
    // Rows without %s ignore the argument that printf() gets for it.
    static constexpr struct {
        int type;
        const char *words; /* with a place for "not " */
        void (*print)(const rt_msghdr *);
    } kinds[] = {
        {RTM_ADD, "route %sadded:", print_route},
        {RTM_DELETE, "route %sdeleted:", print_route},
        {RTM_CHANGE, "route %schanged:", print_route},
        {RTM_GET, "route asked for:", print_route},
        {RTM_LOSING, "route suspected:", print_route},
        {RTM_REDIRECT, "redirect:", print_route},
        {RTM_MISS, "no route:", print_route},
        {RTM_LOCK, "route %slocked:", print_route},
        {RTM_IFANNOUNCE, "interface", print_interface},
        {RTM_IFINFO, "interface", print_interface},
        {RTM_NEWADDR, "address added:", print_own_address},
        {RTM_DELADDR, "address deleted:", print_own_address},
        {RTM_CHGADDR, "address changed:", print_own_address},
    };

    for (const auto &kind : kinds) {
        if (kind.type != message->rtm_type)
            continue;
        // The other messages have no error field at this place. An addition that failed with
        // EEXIST gives "route not added:", the route, and the error's text.
        const int error = kind.print == print_route ? message->rtm_errno : 0;
        printf(kind.words, error ? "not " : "");
        kind.print(message);
        if (error)
            printf(": %s", strerror(error));
        printf("\n");
        return true;
    }
    return false;
}

/* For ever, if no number is given. */
static void watch(const char *count)
{
    // Counting down from -1 moves away from 0, so the loop goes on. A given 0 ends before anything
    // is read.
    long long left = -1;
    if (count && !read_number(count, 0, INT_MAX, &left))
        errx(1, "%s: not a number", count);
    const int routing = open_routing();
    route_message message;

    while (left != 0) {
        if (read(routing, &message, sizeof(message)) == -1)
            err(1, "changes");
        // Takes away 1 for what was printed and 0 for a message of an unknown kind, so COUNT is
        // the number of lines shown.
        left -= print_change(&message.rtm);
    }
}

int main(int count, char **words)
{
    static constexpr struct {
        const char *name;
        int type;
        int words; /* behind the name */
    } requests[] = {
        {"get", RTM_GET, 1},
        {"add", RTM_ADD, 2},
        {"change", RTM_CHANGE, 2},
        {"delete", RTM_DELETE, 1},
    };

    if (count == 1) {
        show();
        return 0;
    }
    // Without a COUNT, words[2] is the null that ends the arguments, and watch() takes it for
    // none.
    if (strcmp(words[1], "watch") == 0 && count <= 3) {
        watch(words[2]);
        return 0;
    }
    for (const auto &known : requests) {
        // The program and the request's name are counted, too: "add" with its two words needs 4.
        // With another number the usage is shown, so ask() can rely on its words.
        if (strcmp(words[1], known.name) == 0 && count == known.words + 2) {
            ask(known.type, words + 2);
            return 0;
        }
    }
    errx(1, "usage: route [get ADDRESS | add DESTINATION GATEWAY | change DESTINATION GATEWAY | "
            "delete DESTINATION | watch [COUNT]]");
}
