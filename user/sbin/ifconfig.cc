/*
 * ifconfig: all network interfaces, or the one that is named; or change it by words:
 *
 *     up, down, mtu BYTES
 *     ADDRESS[/BITS] [PEER]     its address in place of the first one, and the other end's
 *     netmask MASK, broadcast ADDRESS
 *     alias                     add the address to those that are there
 *     delete                    take it away
 */
#include "numbers.h"
#include "options.h"
#include <arpa/inet.h>
#include <errno.h>
#include <net/if.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/ioctl.h>

static int network; /* the socket that all questions go through */

static void must(unsigned long command, void *request, const char *name)
{
    // Ends the program on failure, so callers can use the result without a check.
    if (ioctl(network, command, request) != 0)
        err(1, "%s", name);
}

static ifreq request_for(const char *name)
{
    ifreq request = {};

    // A name that was cut short could be that of another interface.
    if (strlen(name) >= sizeof(request.ifr_name))
        errx(1, "%s: no interface has such a name", name);
    strlcpy(request.ifr_name, name, sizeof(request.ifr_name));
    return request;
}

static void print_address(const char *what, const sockaddr_in &sin)
{
    char text[INET_ADDRSTRLEN];

    printf(" %s %s", what, inet_ntop(AF_INET, &sin.sin_addr, text, sizeof(text)));
}

static void show_address(const ifreq &entry, int flags)
{
    in_alias_request alias = {};

    // The list also has entries for addresses of other families, which have no netmask to show
    // here.
    if (entry.ifr_addr.sa_family != AF_INET)
        return;
    memcpy(alias.ifra_name, entry.ifr_name, sizeof(alias.ifra_name));
    memcpy(&alias.ifra_addr, &entry.ifr_addr, sizeof(alias.ifra_addr));
    // The name and the address select the entry; the kernel adds the mask and the other address.
    must(IFIOC_GETALIAS, &alias, entry.ifr_name);
    printf("   ");
    print_address("inet", alias.ifra_addr);
    print_address("netmask", alias.ifra_mask);
    // One field serves for both: the peer on a point-to-point link, otherwise the broadcast
    // address.
    if (alias.ifra_dstaddr.sin_family == AF_INET)
        print_address(flags & IFF_PTP ? "peer" : "broadcast", alias.ifra_dstaddr);
    printf("\n");
}

static int show_interface(const char *name)
{
    static constexpr struct {
        int flag;
        const char *name;
    } names[] = {{IFF_UP, "up"},
                 {IFF_BROADCAST, "broadcast"},
                 {IFF_LOOPBACK, "loopback"},
                 {IFF_PTP, "point-to-point"},
                 {IFF_RUNNING, "running"},
                 {IFF_MULTICAST, "multicast"}};
    ifreq request = request_for(name);
    if_data_request state = {};

    must(IFIOC_GETFLAGS, &request, name);
    // Kept now, because the request is used again for the MTU, which shares its place in the
    // record with the flags.
    const int flags = request.ifr_flags;
    strlcpy(state.ifdr_name, name, sizeof(state.ifdr_name));
    must(IFIOC_GETDATA, &state, name);
    must(IFIOC_GETMTU, &request, name);
    printf("%s: mtu %d", name, request.ifr_mtu);
    for (const auto &known : names) {
        if (flags & known.flag)
            printf(" %s", known.name);
    }
    if (state.ifdr_data.ifi_link_state == IF_LINK_DOWN)
        printf(", no link");
    printf("\n");
    // show() needs them for the addresses that follow.
    return flags;
}

/* All interfaces, or the one of that name. */
static void show(const char *wanted)
{
    ifconf list = {};
    const char *last = "";
    int flags = 0;

    // Asked twice: without a buffer for the length alone, then with one for the entries.
    must(IFIOC_GETCONF, &list, "the list of interfaces");
    auto *entries = static_cast<ifreq *>(malloc(list.ifc_len));
    // The field takes an address as a 32-bit number.
    list.ifc_buf = std::uint32_t(reinterpret_cast<std::uintptr_t>(entries));
    must(IFIOC_GETCONF, &list, "the list of interfaces");
    for (const ifreq *entry = entries; entry != entries + list.ifc_len / sizeof(ifreq); entry++) {
        if (wanted && strcmp(wanted, entry->ifr_name) != 0)
            continue;
        // An interface has an entry for each of its addresses, one after another, so its own line
        // is printed only when the name changes.
        if (strcmp(last, entry->ifr_name) != 0)
            flags = show_interface(entry->ifr_name);
        last = entry->ifr_name;
        show_address(*entry, flags);
    }
    // `last` is still empty if no entry had the wanted name.
    if (wanted && !*last)
        show_interface(wanted); /* which tells what is wrong */
    free(entries);
}

static int parse_number(const char *word, int least, int most)
{
    long long number;

    // Both limits are allowed values.
    if (!read_number(word, least, most, &number))
        errx(1, "%s: not a number from %d to %d", word, least, most);
    return int(number);
}

/* An address with or without the length of its network's prefix. */
static void parse_own_address(char *word, in_alias_request *alias)
{
    if (char *slash = strchr(word, '/')) {
        // Read before the slash is overwritten; after that the word ends where the address does.
        const int bits = parse_number(slash + 1, 0, 32);
        *slash = '\0';
        // Fills in the rest of the record, such as its length, by which carry_out() tells that a
        // mask was given.
        read_address("0.0.0.0", &alias->ifra_mask);
        // 24 bits give ~0u << 8, which is 255.255.255.0. 0 is a case of its own, since shifting 32
        // bits by 32 is undefined.
        alias->ifra_mask.sin_addr.s_addr = bits ? ~0u << (32 - bits) : 0;
    }
    if (!read_address(word, &alias->ifra_addr))
        errx(1, "%s: neither a word nor an address", word);
}

/* What the words ask for. */
struct changes {
    int flags = 0, no_flags = 0;
    // -1 means that the MTU stays as it is. In the same way, an address with sin_len 0 was not
    // given.
    int mtu = -1;
    bool add = false, remove = false;
    in_alias_request alias = {};
};

static void change_flags(const char *name, int set, int clear)
{
    ifreq request = request_for(name);

    // The present flags are read first, so that those not named here survive.
    must(IFIOC_GETFLAGS, &request, name);
    request.ifr_flags = std::int16_t((request.ifr_flags & ~clear) | set);
    must(IFIOC_SETFLAGS, &request, name);
}

/* The new address is there before the first one goes. */
static void replace_address(in_alias_request *alias)
{
    ifreq first = request_for(alias->ifra_name);
    // Fetched before the new address is added, so that it is surely the old one.
    const bool replaces = ioctl(network, IFIOC_GETADDR, &first) == 0;

    // Having no address yet is no failure; there is just nothing to take away later.
    if (!replaces && errno != EADDRNOTAVAIL)
        err(1, "%s", alias->ifra_name);
    must(IFIOC_ADDALIAS, alias, alias->ifra_name);
    const auto *old = reinterpret_cast<const sockaddr_in *>(&first.ifr_addr);
    // If the address is the same and only its mask or peer changes, deleting the old one would
    // take away what was just set.
    if (replaces && old->sin_addr.s_addr != alias->ifra_addr.sin_addr.s_addr)
        must(IFIOC_DELADDR, &first, alias->ifra_name);
}

/* Of the first address. */
static void change_part(const char *name, unsigned long command, const sockaddr_in &value)
{
    ifreq request = request_for(name);

    memcpy(&request.ifr_addr, &value, sizeof(value));
    must(command, &request, name);
}

static void carry_out(changes *wanted)
{
    in_alias_request *const alias = &wanted->alias;
    const char *const name = alias->ifra_name;

    // The order matters: the flags come last, so that `up` finds the MTU and the address already
    // set.
    if (wanted->mtu != -1) {
        ifreq request = request_for(name);
        request.ifr_mtu = wanted->mtu;
        must(IFIOC_SETMTU, &request, name);
    }
    // `delete` wins if `alias` is given, too.
    if (wanted->remove) {
        must(IFIOC_DELADDR, alias, name);
    } else if (wanted->add) {
        must(IFIOC_ADDALIAS, alias, name);
    } else if (alias->ifra_addr.sin_len != 0) {
        replace_address(alias);
    } else {
        // Without an address of its own, a mask or broadcast address changes the first one there;
        // in the cases above it is part of the alias request.
        if (alias->ifra_mask.sin_len != 0)
            change_part(name, IFIOC_SETNETMASK, alias->ifra_mask);
        if (alias->ifra_dstaddr.sin_len != 0)
            change_part(name, IFIOC_SETBRDADDR, alias->ifra_dstaddr);
    }
    if (wanted->flags != 0 || wanted->no_flags != 0)
        change_flags(name, wanted->flags, wanted->no_flags);
}

/* A word that another one has to follow. */
static const char *argument_of(char **&words)
{
    if (!words[1])
        errx(1, "%s: what?", *words);
    // Moves the caller's pointer too, so its loop goes on behind the argument, and *words in its
    // complaints is the argument itself.
    return *++words;
}

/* Nothing is done before all words are understood. */
static void change(const char *name, char **words)
{
    changes wanted;
    in_alias_request &alias = wanted.alias;

    // request_for() ends the program if the name is too long, so this copy is never cut.
    strlcpy(alias.ifra_name, request_for(name).ifr_name, sizeof(alias.ifra_name));
    for (; *words; words++) {
        if (strcmp(*words, "up") == 0) {
            // The last of `up` and `down` counts, so each undoes the other.
            wanted.flags = IFF_UP;
            wanted.no_flags = 0;
        } else if (strcmp(*words, "down") == 0) {
            wanted.flags = 0;
            wanted.no_flags = IFF_UP;
        } else if (strcmp(*words, "mtu") == 0) {
            wanted.mtu = parse_number(argument_of(words), 68, 65535);
        } else if (strcmp(*words, "alias") == 0) {
            wanted.add = true;
        } else if (strcmp(*words, "delete") == 0) {
            wanted.remove = true;
        } else if (strcmp(*words, "netmask") == 0) {
            if (!read_address(argument_of(words), &alias.ifra_mask))
                errx(1, "%s: not a mask", *words);
        } else if (strcmp(*words, "broadcast") == 0) {
            if (!read_address(argument_of(words), &alias.ifra_dstaddr))
                errx(1, "%s: not an address", *words);
        } else if (alias.ifra_addr.sin_len == 0) {
            parse_own_address(*words, &alias);
        } else if (!read_address(*words, &alias.ifra_dstaddr)) {
            errx(1, "%s: neither a word nor an address", *words);
        }
    }
    // Can be told only after the last word, because the address may follow `alias`.
    if (wanted.add && alias.ifra_addr.sin_len == 0)
        errx(1, "alias: which address?");
    carry_out(&wanted);
}

int main(int, char **words)
{
    const options none(words, "",
                       "ifconfig [INTERFACE [WORD]...], the words being up, down, mtu BYTES, "
                       "ADDRESS[/BITS] [PEER], netmask MASK, broadcast ADDRESS, alias, delete");
    // No data goes through it; ioctl() just needs a socket of this family.
    network = socket(AF_INET, SOCK_DGRAM, 0);
    if (network == -1)
        err(1, "a socket");
    // The program's name counts as well: `ifconfig lo0 up` has three words. With one word,
    // words[1] is null and show() lists all interfaces.
    if (count_words(words) > 2)
        change(words[1], words + 2);
    else
        show(words[1]);
    return 0;
}
