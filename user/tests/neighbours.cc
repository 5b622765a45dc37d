/* Programs of another system talk to this one over an Ethernet: arping, ping and ucarp. */
#include "abi/if_carp.h"
#include "wire.h"

static carp_vhreq ask(int network, unsigned long command, carp_vhreq host = {})
{
    ifreq request = {};
    strcpy(request.ifr_name, "carp0");
    request.ifr_data = reinterpret_cast<unsigned long>(&host);
    CHECK(ioctl(network, command, &request) == 0);
    return host;
}

/* Wait until the virtual host is in this state, some seconds at most. */
static bool becomes(int network, carp_state state)
{
    for (int i = 0; i < 80; i++) {
        if (ask(network, IFIOC_GETVH).carpr_state == state)
            return true;
        poll(nullptr, 0, 100);
    }
    return false;
}

static void change_interface(int network, unsigned long command, const char *name)
{
    ifreq request = {};
    strcpy(request.ifr_name, name);
    CHECK(ioctl(network, command, &request) == 0);
}

/* Both machines have 10.0.0.10, and one of them answers. */
static void share_an_address(int network)
{
    carp_vhreq host = {.carpr_carpdev = "wire0",
                       .carpr_vhid = 7,
                       .carpr_advskew = 100,
                       .carpr_advbase = 1,
                       .carpr_key = {'s', 'e', 'c', 'r', 'e', 't'}};
    in_alias_request alias = {.ifra_name = "carp0"};
    alias.ifra_addr = address(0, 10);
    alias.ifra_mask = address(0, 0);
    alias.ifra_mask.sin_addr.s_addr = 0xffffff00;

    change_interface(network, IFIOC_CLONE_CREATE, "carp0");
    ask(network, IFIOC_SETVH, host);
    CHECK(ioctl(network, IFIOC_ADDALIAS, &alias) == 0);
    CHECK(becomes(network, CARP_MASTER));
    CHECK(command("run ping -q -c 2 -i 0.2 10.0.0.10") == 0);

    /* The other one speaks more often. When it is gone, this one takes over again. */
    command("start ucarp -i wire0 -s 10.0.0.2 -v 7 -p secret -a 10.0.0.10 -k 50 -b 1 -P "
            "-u /bin/true -d /bin/true");
    CHECK(becomes(network, CARP_BACKUP));
    poll(nullptr, 0, 5000);
    CHECK(becomes(network, CARP_BACKUP));
    command("stop");
    CHECK(becomes(network, CARP_MASTER));
    CHECK(command("run ping -q -c 2 -i 0.2 10.0.0.10") == 0);

    /* One with another pass phrase does not count. */
    command("start ucarp -i wire0 -s 10.0.0.2 -v 7 -p other -a 10.0.0.10 -k 50 -b 1 -P "
            "-u /bin/true -d /bin/true");
    CHECK(!becomes(network, CARP_BACKUP));
    command("stop");
    change_interface(network, IFIOC_CLONE_DESTROY, "carp0");
}

int main()
{
    const both_wires wires;

    CHECK(command("run arping -q -c 2 -i wire0 10.0.0.1") == 0);
    CHECK(command("run arping -q -c 2 -i wire0 10.0.0.9") == 1);
    CHECK(command("run ping -q -c 3 -i 0.2 10.0.0.1") == 0);

    /* Somebody claims an address of this host: it defends it, but only once. */
    command("run arping -q -c 1 -S 10.0.1.1 -i wire1 10.0.1.1");
    CHECK(wires.address_flags(1) == 0);
    command("run arping -q -c 1 -S 10.0.1.1 -i wire1 10.0.1.1");
    CHECK(wires.address_flags(1) == IN_ADDRF_DUPLICATED);
    share_an_address(wires.network());
    return failed_checks;
}
