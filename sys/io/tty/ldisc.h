/*
 * Line disciplines: what stands between a terminal's driver and those who read and write it. They
 * are known by name, and by a number for older programs. Who uses one that is not built in has a
 * reference to it.
 */
#pragma once

#include "io/tty/tty.h"

inline constexpr std::size_t TTLINEDNAMELEN = 32;

struct ttyldisc {
    const char *l_name;
    list_link<ttyldisc> l_list;
    unsigned l_refcnt;
    int l_no;
    int (*l_open)(dev_t, tty *);
    int (*l_close)(tty *, int flags);
    int (*l_read)(tty *, uio *, int flags);
    int (*l_write)(tty *, uio *, int flags);
    int (*l_ioctl)(tty *, unsigned long command, void *data, int flags, lwp *); /* EPASSTHROUGH */
    int (*l_rint)(int c, tty *);                                                /* a character */
    int (*l_start)(tty *); /* there is room for output; with tty_lock held */
    int (*l_modem)(tty *, int carrier);
    int (*l_poll)(tty *, int events, lwp *);
    int (*l_rint_run)(tty *, const std::uint8_t *, int count); /* as ttyinput_run(); or null */
};

extern "C" {
void ttyldisc_init();
int ttyldisc_attach(ttyldisc *); /* ENAMETOOLONG, EEXIST */
int ttyldisc_detach(ttyldisc *); /* EBUSY */
ttyldisc *ttyldisc_lookup(const char *name);
ttyldisc *ttyldisc_lookup_bynum(int number);
ttyldisc *ttyldisc_default();
void ttyldisc_release(ttyldisc *);

int ttynullioctl(tty *, unsigned long, void *, int, lwp *); /* has no commands of its own */
int ttyerrpoll(tty *, int, lwp *);
}

/* Hand over characters without errors. Returns how many it took before it refused one. */
int ttyldisc_input(tty *, const std::uint8_t *, int count);
