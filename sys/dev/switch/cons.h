/*
 * The console: whatever device start-up made the current one. These primitives poll it, so
 * they work from the first messages on and inside a panic.
 */
#pragma once

#include "abi/types.h"

struct consdev {
    void (*cn_probe)(consdev *);
    void (*cn_init)(consdev *);
    int (*cn_getc)(dev_t); /* negative: nothing there */
    void (*cn_putc)(dev_t, int c);
    void (*cn_pollc)(dev_t, int on);
    void (*cn_bell)(dev_t, unsigned pitch, unsigned period, unsigned volume);
    void (*cn_halt)(dev_t);
    void (*cn_flush)(dev_t);
    dev_t cn_dev;
    int cn_pri;
};

enum {
    CN_EARLY = 0,
    CN_NORMAL = 2,
    CN_REMOTE = 4,
};

extern "C" {
extern consdev *cn_tab;  /* null: no console */
extern bool cn_attended; /* it is polled, and somebody is there who types */

void cn_set_tab(consdev *);
int cngetc(); /* waits for a character */
/* While others run. False: nobody has typed anything for cngetc() in that time. */
bool cnwait(int seconds);
void cnputc(int c);
void cnpollc(int on); /* nests */
/* Reads a line with echo and editing into `size` bytes, terminated. Returns its length. */
int cngetsn(char *line, int size);
void cnbell(unsigned pitch, unsigned period, unsigned volume);
void cnflush();
void cnhalt();
void nullcnpollc(dev_t, int on);
}
