/* "carp0": an address that several machines share. */
#pragma once

#include "abi/if_carp.h"
#include "wire.h"

/* Keeps the interface carp0 in existence for the lifetime of an object and lets a test wait until
   it reaches a state. The constructor creates it, hands the kernel the parameters in wanted, and
   then adds the address; a test that edits wanted later must call set() again. The descriptor is
   borrowed and has to stay open until the destructor has used it. */
class virtual_host
{
public:
    /* On a wire, with the address 10.0.WIRE.10. */
    virtual_host(int network, unsigned wire) : network_(network)
    {
        create_or_destroy(IFIOC_CLONE_CREATE);
        strcpy(wanted.carpr_carpdev, wire ? "wire1" : "wire0");
        set();

        in_alias_request alias = {.ifra_name = "carp0"};
        alias.ifra_addr = address(wire, 10);
        alias.ifra_mask = address(0, 0);
        alias.ifra_mask.sin_addr.s_addr = 0xffffff00;
        CHECK(ioctl(network, IFIOC_ADDALIAS, &alias) == 0);
    }
    ~virtual_host() { create_or_destroy(IFIOC_CLONE_DESTROY); }
    virtual_host(const virtual_host &) = delete;
    virtual_host &operator=(const virtual_host &) = delete;

    carp_vhreq wanted = {.carpr_vhid = 7,
                         .carpr_advskew = 100,
                         .carpr_advbase = 1,
                         .carpr_key = {'s', 'e', 'c', 'r', 'e', 't'}};

    void set() { CHECK(ask(IFIOC_SETVH, wanted) == 0); }
    int state() const
    {
        carp_vhreq now = {};
        CHECK(ask(IFIOC_GETVH, now) == 0);
        return now.carpr_state;
    }
    /* Within some seconds. */
    bool becomes(carp_state wanted_state) const
    {
        /* At most 80 looks with 100 ms after each, so about 8 seconds before it gives up. */
        for (int i = 0; i < 80; i++) {
            if (state() == wanted_state)
                return true;
            poll(nullptr, 0, 100);
        }
        return false;
    }

private:
    int ask(unsigned long command, carp_vhreq &host) const
    {
        ifreq request = {};
        strcpy(request.ifr_name, "carp0");
        request.ifr_data = reinterpret_cast<unsigned long>(&host);
        return ioctl(network_, command, &request);
    }
    void create_or_destroy(unsigned long command) const
    {
        ifreq request = {};
        strcpy(request.ifr_name, "carp0");
        CHECK(ioctl(network_, command, &request) == 0);
    }

    int network_;
};
