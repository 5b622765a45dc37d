/* Programs make network interfaces, configure them, list them and destroy them. */
#include "as_user.h"
#include "check.h"
#include <net/if.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

static int network;

static ifreq request_for(const char *name)
{
    ifreq request = {};
    memcpy(request.ifr_name, name, strlen(name));
    return request;
}

/* 0, or an error number. */
static int ask(unsigned long command, void *argument)
{
    return ioctl(network, command, argument) == 0 ? 0 : errno;
}

static int ask(unsigned long command, const char *name, int value = 0)
{
    ifreq request = request_for(name);
    request.ifr_mtu = value;
    return ask(command, &request);
}

static unsigned address_of(const void *p)
{
    return reinterpret_cast<unsigned long>(p);
}

/* How many entries there are with this name. */
static int listed(const char *name)
{
    static ifreq entries[20];
    ifconf all = {sizeof(entries), address_of(entries)};
    int found = 0;

    CHECK(ask(IFIOC_GETCONF, &all) == 0);
    for (int i = 0; i < all.ifc_len / int(sizeof(ifreq)); i++)
        found += strcmp(entries[i].ifr_name, name) == 0;
    return found;
}

static void list()
{
    static ifreq entries[20];
    ifconf whole = {0, 0}, little = {200, address_of(entries)}, wrong = {-1, address_of(entries)};
    ifconf nowhere = {144, 8};

    CHECK(ask(IFIOC_GETCONF, &whole) == 0);
    CHECK(whole.ifc_len > 0 && whole.ifc_len % sizeof(ifreq) == 0);
    CHECK(ask(IFIOC_GETCONF, &little) == 0 && little.ifc_len == sizeof(ifreq));
    CHECK(strcmp(entries[0].ifr_name, "lo0") == 0 && entries[1].ifr_name[0] == '\0');
    CHECK(entries[0].ifr_addr.sa_family == AF_LINK);
    CHECK(ask(IFIOC_GETCONF, &wrong) == EINVAL);
    CHECK(ask(IFIOC_GETCONF, &nowhere) == EFAULT);

    char kinds[8][IFNAMSIZ] = {};
    if_cloners_request cloners = {0, 8, address_of(kinds)};
    CHECK(ask(IFIOC_CLONE_LIST, &cloners) == 0 && cloners.ifcl_total >= 1);
    int found = 0;
    for (const auto &kind : kinds)
        found += strcmp(kind, "lo") == 0;
    CHECK(found == 1);
}

static void make_and_destroy()
{
    CHECK(ask(IFIOC_CLONE_CREATE, "lo0") == EEXIST);
    CHECK(ask(IFIOC_CLONE_DESTROY, "lo0") == EPERM);
    CHECK(ask(IFIOC_GETFLAGS, "lo0") == 0);
    CHECK(ask(IFIOC_CLONE_CREATE, "lo07") == EINVAL);
    CHECK(ask(IFIOC_CLONE_CREATE, "lo") == EINVAL);
    CHECK(ask(IFIOC_CLONE_CREATE, "nothing0") == EINVAL);
    CHECK(ask(IFIOC_CLONE_CREATE, "abcdefghijklmno1") == EINVAL); /* without a NUL */
    CHECK(ask(IFIOC_CLONE_DESTROY, "lo7") == ENXIO);

    for (int i = 0; i < 3; i++) {
        CHECK(ask(IFIOC_CLONE_CREATE, "lo7") == 0);
        CHECK(listed("lo7") == 1);
        CHECK(ask(IFIOC_CLONE_DESTROY, "lo7") == 0);
        CHECK(listed("lo7") == 0);
    }
}

static void configure()
{
    CHECK(ask(IFIOC_CLONE_CREATE, "lo7") == 0);
    ifreq request = request_for("lo7");

    /* What it is and whether it runs is not for programs to say. */
    constexpr int kind = IFF_LOOPBACK | IFF_RUNNING | IFF_MULTICAST;
    static constexpr int states[] = {IFF_UP, 0};
    for (int state : states) {
        request.ifr_flags = IFF_LOOPBACK | IFF_BROADCAST | state;
        CHECK(ask(IFIOC_SETFLAGS, &request) == 0 && ask(IFIOC_GETFLAGS, &request) == 0);
        CHECK(std::uint16_t(request.ifr_flags) == (kind | state));
    }

    CHECK(ask(IFIOC_SETMTU, "lo7", 65928) == 0);
    CHECK(ask(IFIOC_SETMTU, "lo7", 65929) == EINVAL);
    CHECK(ask(IFIOC_SETMTU, "lo7", -1) == EINVAL);
    CHECK(ask(IFIOC_GETMTU, &request) == 0 && request.ifr_mtu == 65928);
    CHECK(ask(IFIOC_SETMETRIC, "lo7", -3) == 0);
    CHECK(ask(IFIOC_GETMETRIC, &request) == 0 && request.ifr_metric == -3);

    if_capabilities_request capabilities = {};
    strcpy(capabilities.ifcr_name, "lo7");
    capabilities.ifcr_capenable = IFCAP_IP4CSUM_RX;
    CHECK(ask(IFIOC_SETCAPS, &capabilities) == EINVAL);
    if_data_request data = {};
    strcpy(data.ifdr_name, "lo7");
    CHECK(ask(IFIOC_ZERODATA, &data) == 0 && data.ifdr_data.ifi_mtu == 65928);
    CHECK(ask(IFIOC_INITADDR, "lo7") == EPERM);
    CHECK(ask(IFIOC_GETFLAGS, "lo8") == ENXIO);
    CHECK(ask(0x4090697e /* no name comes in */, "lo7") == EINVAL);
    CHECK(ask(IFIOC_CLONE_DESTROY, "lo7") == 0);
}

static void describe()
{
    char text[IFDESCRSIZE] = "to the cellar, and further", back[IFDESCRSIZE];
    ifreq set = request_for("lo0"), get = set;
    set.ifr_buf = address_of(text);
    get.ifr_buf = address_of(back);
    get.ifr_buflen = sizeof(back);

    CHECK(ask(IFIOC_GETDESCR, &get) == ENOMSG);
    set.ifr_buflen = 13;
    CHECK(ask(IFIOC_SETDESCR, &set) == 0 && ask(IFIOC_GETDESCR, &get) == 0);
    CHECK(strcmp(back, "to the cellar") == 0);
    memset(text, 'x', sizeof(text));
    set.ifr_buflen = sizeof(text);
    CHECK(ask(IFIOC_SETDESCR, &set) == 0 && ask(IFIOC_GETDESCR, &get) == 0);
    CHECK(strlen(back) == IFDESCRSIZE - 1);
    get.ifr_buflen--;
    CHECK(ask(IFIOC_GETDESCR, &get) == EINVAL);
    set.ifr_buflen = sizeof(text) + 1;
    CHECK(ask(IFIOC_SETDESCR, &set) == ENAMETOOLONG);
    set.ifr_buflen = 0;
    CHECK(ask(IFIOC_SETDESCR, &set) == 0);
    CHECK(ask(IFIOC_GETDESCR, &get) == ENOMSG);
}

static int ask_as_user(unsigned long command)
{
    ifreq request = request_for("lo0");
    return ioctl(network, command, &request);
}

/* Everybody may look. */
static void refuse_others()
{
    expect_error(1000, "flags", [] { return ask_as_user(IFIOC_GETFLAGS); }, 0);
    expect_error(1000, "new flags", [] { return ask_as_user(IFIOC_SETFLAGS); }, EPERM);
    expect_error(1000, "mtu", [] { return ask_as_user(IFIOC_SETMTU); }, EPERM);
    expect_error(1000, "description", [] { return ask_as_user(IFIOC_SETDESCR); }, EPERM);
    expect_error(1000, "destroy", [] { return ask_as_user(IFIOC_CLONE_DESTROY); }, EPERM);
    expect_error(1000, "create", [] { return ask_as_user(IFIOC_CLONE_CREATE); }, EPERM);
}

int main()
{
    network = socket(AF_LOCAL, SOCK_DGRAM, 0);
    CHECK(network >= 0);
    list();
    make_and_destroy();
    configure();
    describe();
    refuse_others();
    return failed_checks;
}
