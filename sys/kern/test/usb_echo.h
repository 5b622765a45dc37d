/*
 * For tests of isochronous transfers with the board's echo: each packet that an endpoint gets comes
 * back from its twin, in the same order. It has endpoints of several rhythms.
 */
#pragma once

#include "dev/usb/device/device.h"

inline constexpr unsigned ECHO_PAIRS = 3;
inline constexpr unsigned ECHO_PACKETS = 24; /* of a transfer */
inline constexpr unsigned ECHO_AHEAD = 3;    /* transfers that the controller has */

struct uecho_softc {
    usbd_device *dev;
    usbd_interface *iface;
};

extern uecho_softc *echo; /* while it is plugged in */

bool wait_for_echo();

/* One way between the echo and us. */
struct echo_stream {
    struct transfer {
        usbd_xfer *xfer;
        std::uint16_t lengths[ECHO_PACKETS];
        bool with_controller;
    };

    usbd_pipe *pipe;
    unsigned most; /* bytes of a packet */
    bool in;
    transfer transfers[ECHO_AHEAD];
    unsigned number; /* of the next packet */
    unsigned end;    /* nothing is sent, or asked for, from this one on */
    unsigned empty;
    unsigned wrong;
    usbd_status status; /* the last one that was not good */

    void open(unsigned endpoint, bool in, unsigned most);
    void close();
    bool start(transfer &);
    void run(unsigned count);
    bool is_idle() const;
    void write(transfer &);
    void read(const transfer &);
};

struct echo_conversation {
    echo_stream out, in;

    /* Long packets keep the processor busy. */
    void open(unsigned endpoint, unsigned most = 40);
    void close();
    void expect_all(unsigned count); /* that are sent, to come back */
};
