/*
 * Input of protocols that want a thread for it: what IP hands over is queued, and a thread on the
 * same CPU calls the protocol's real function, with `softnet_lock` held.
 */
#pragma once

struct mbuf;
struct wqinput;

extern "C" {
/* For good. `name` also names the protocol's node in "net.wqinput". */
wqinput *wqinput_create(const char *name, void (*input)(mbuf *, int offset, int protocol));
void wqinput_input(wqinput *, mbuf *, int offset, int protocol); /* drops what is too much */
}
