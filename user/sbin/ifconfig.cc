/*
 * ifconfig: all network interfaces, or the one that is named; or change it by words:
 *
 *     up, down, mtu BYTES
 *     ADDRESS[/BITS] [PEER]     its address in place of the first one, and the other end's
 *     netmask MASK, broadcast ADDRESS
 *     alias                     add the address to those that are there
 *     delete                    take it away
 */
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
    if (ioctl(network, command, request) != 0)
        err(1, "%s", name);
}

static ifreq request_for(const char *name)
{
    ifreq request = {};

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

    if (entry.ifr_addr.sa_family != AF_INET)
        return;
    memcpy(alias.ifra_name, entry.ifr_name, sizeof(alias.ifra_name));
    memcpy(&alias.ifra_addr, &entry.ifr_addr, sizeof(alias.ifra_addr));
    must(IFIOC_GETALIAS, &alias, entry.ifr_name);
    printf("   ");
    print_address("inet", alias.ifra_addr);
    print_address("netmask", alias.ifra_mask);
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

    must(IFIOC_GETFLAGS, &request, name);
    const int flags = request.ifr_flags;
    must(IFIOC_GETMTU, &request, name);
    printf("%s: mtu %d", name, request.ifr_mtu);
    for (const auto &known : names) {
        if (flags & known.flag)
            printf(" %s", known.name);
    }
    printf("\n");
    return flags;
}

/* All interfaces, or the one of that name. */
static void show(const char *wanted)
{
    ifconf list = {};
    const char *last = "";
    int flags = 0;

    must(IFIOC_GETCONF, &list, "the list of interfaces");
    auto *entries = static_cast<ifreq *>(malloc(list.ifc_len));
    list.ifc_buf = std::uint32_t(reinterpret_cast<std::uintptr_t>(entries));
    must(IFIOC_GETCONF, &list, "the list of interfaces");
    for (const ifreq *entry = entries; entry != entries + list.ifc_len / sizeof(ifreq); entry++) {
        if (wanted && strcmp(wanted, entry->ifr_name) != 0)
            continue;
        if (strcmp(last, entry->ifr_name) != 0)
            flags = show_interface(entry->ifr_name);
        last = entry->ifr_name;
        show_address(*entry, flags);
    }
    if (wanted && !*last)
        show_interface(wanted); /* which tells what is wrong */
    free(entries);
}

static bool parse_address(const char *word, sockaddr_in *sin)
{
    *sin = {.sin_len = sizeof(*sin), .sin_family = AF_INET};
    return inet_pton(AF_INET, word, &sin->sin_addr) == 1;
}

static int parse_number(const char *word, int most)
{
    int number = 0;

    for (const char *at = word; *at || at == word; at++) {
        if (*at < '0' || *at > '9' || (number = 10 * number + (*at - '0')) > most)
            errx(2, "%s: not a number up to %d", word, most);
    }
    return number;
}

/* An address with or without the length of its network's prefix. */
static void parse_own_address(char *word, in_alias_request *alias)
{
    if (char *slash = strchr(word, '/')) {
        const int bits = parse_number(slash + 1, 32);
        *slash = '\0';
        parse_address("0.0.0.0", &alias->ifra_mask);
        alias->ifra_mask.sin_addr.s_addr = bits ? ~0u << (32 - bits) : 0;
    }
    if (!parse_address(word, &alias->ifra_addr))
        errx(2, "%s: neither a word nor an address", word);
}

static void change_flags(const char *name, int set, int clear)
{
    ifreq request = request_for(name);

    must(IFIOC_GETFLAGS, &request, name);
    request.ifr_flags = std::int16_t((request.ifr_flags & ~clear) | set);
    must(IFIOC_SETFLAGS, &request, name);
}

static void change_address(in_alias_request *alias, bool add, bool remove)
{
    if (remove) {
        must(IFIOC_DELADDR, alias, alias->ifra_name);
        return;
    }
    if (!add) {
        ifreq first = request_for(alias->ifra_name);
        if (ioctl(network, IFIOC_DELADDR, &first) != 0 && errno != EADDRNOTAVAIL)
            err(1, "%s", alias->ifra_name);
    }
    must(IFIOC_ADDALIAS, alias, alias->ifra_name);
}

/* A word that another one has to follow. */
static const char *argument_of(char **&words)
{
    if (!words[1])
        errx(2, "%s: what?", *words);
    return *++words;
}

static void change(const char *name, char **words)
{
    in_alias_request alias = {};
    bool add = false, remove = false;

    strlcpy(alias.ifra_name, request_for(name).ifr_name, sizeof(alias.ifra_name));
    for (; *words; words++) {
        if (strcmp(*words, "up") == 0) {
            change_flags(name, IFF_UP, 0);
        } else if (strcmp(*words, "down") == 0) {
            change_flags(name, 0, IFF_UP);
        } else if (strcmp(*words, "mtu") == 0) {
            ifreq request = request_for(name);
            request.ifr_mtu = parse_number(argument_of(words), 65535);
            must(IFIOC_SETMTU, &request, name);
        } else if (strcmp(*words, "alias") == 0) {
            add = true;
        } else if (strcmp(*words, "delete") == 0) {
            remove = true;
        } else if (strcmp(*words, "netmask") == 0) {
            if (!parse_address(argument_of(words), &alias.ifra_mask))
                errx(2, "%s: not a mask", *words);
        } else if (strcmp(*words, "broadcast") == 0) {
            if (!parse_address(argument_of(words), &alias.ifra_dstaddr))
                errx(2, "%s: not an address", *words);
        } else if (alias.ifra_addr.sin_len == 0) {
            parse_own_address(*words, &alias);
        } else if (!parse_address(*words, &alias.ifra_dstaddr)) {
            errx(2, "%s: neither a word nor an address", *words);
        }
    }
    if (alias.ifra_addr.sin_len != 0 || remove)
        change_address(&alias, add, remove);
}

int main(int, char **words)
{
    const options none(words, "", "ifconfig [INTERFACE [WORD]...]");
    network = socket(AF_INET, SOCK_DGRAM, 0);
    if (network == -1)
        err(1, "a socket");
    if (count_words(words) > 2)
        change(words[1], words + 2);
    else
        show(words[1]);
    return 0;
}
