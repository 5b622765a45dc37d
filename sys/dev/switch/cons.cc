/*
 * Passes console input and output to the device in cn_tab by polling. A key that cnwait() sees is
 * left in `awaited`, where cngetc() looks before it asks the device. `polling` counts nested
 * cnpollc() calls; cn_attended is set when a key is read during polling and cleared with the last
 * switch off. cngetsn() builds a line editor on top of these.
 */
#include "dev/switch/cons.h"
#include "kern/base/printf.h"
#include "kern/hook/hooks.h"
#include "kern/sched/switch.h"
#include "kern/time/clock/timecounter.h"
#include "machine/ipl.h"
#include <utility>

constinit consdev *cn_tab = nullptr;
constinit bool cn_attended = false;

static constinit int polling = 0;
static constinit int awaited = -1; /* the key that cnwait() has seen */

void cn_set_tab(consdev *device)
{
    cn_tab = device;
}

int cngetc()
{
    if (!cn_tab)
        return 0;
    spl_guard guard(IPL_HIGH);
    // Emptied as it is read, so that a key from cnwait() is delivered once.
    int c = std::exchange(awaited, -1);
    while (c < 0 && (c = cn_tab->cn_getc(cn_tab->cn_dev)) < 0)
        docritpollhooks();
    cn_attended = polling > 0;
    return c;
}

bool cnwait(int seconds)
{
    const time_t end = time_uptime + seconds;
    cnpollc(1);
    // A key still left from an earlier call ends the wait at once.
    while (awaited < 0 && time_uptime < end) {
        if (cn_tab)
            awaited = cn_tab->cn_getc(cn_tab->cn_dev);
        yield();
    }
    cnpollc(0);
    return awaited >= 0;
}

void cnputc(int c)
{
    if (!cn_tab || c == '\0')
        return;
    if (c == '\n') {
        cn_tab->cn_putc(cn_tab->cn_dev, '\r');
        docritpollhooks();
    }
    cn_tab->cn_putc(cn_tab->cn_dev, c);
}

void cnpollc(int on)
{
    if (!cn_tab)
        return;
    /* The device hears only of the first switch on and of the last one off. */
    int others = on ? polling++ : --polling;
    if (others == 0 && cn_tab->cn_pollc)
        cn_tab->cn_pollc(cn_tab->cn_dev, on);
    if (polling == 0)
        cn_attended = false;
}

static void cons_ring_bell()
{
    printf_nostamp("\a");
}

// `size` must be at least 1, as the terminator is written even for an empty line.
int cngetsn(char *line, int size)
{
    int length = 0;

    cnpollc(1);
    for (;;) {
        while (!cn_tab)
            cons_ring_bell();
        int c = cngetc();
        switch (c) {
        case '\n':
        case '\r':
            printf_nostamp("\n");
            line[length] = '\0';
            cnpollc(0);
            return length;
        case '\b':
        case '#':
        case 0x7f:
            if (length > 0) {
                printf_nostamp("\b \b");
                length--;
            }
            break;
        case '@':
        case 'U' & 0x1f:
            printf_nostamp("\n");
            length = 0;
            break;
        default:
            // One byte is kept for the terminator: with a size of 4, the fourth character only
            // rings the bell. Control characters without a case above are refused as well.
            if (length + 1 >= size || c < ' ') {
                cons_ring_bell();
                break;
            }
            printf_nostamp("%c", c);
            line[length++] = static_cast<char>(c);
        }
    }
}

void cnbell(unsigned pitch, unsigned period, unsigned volume)
{
    if (cn_tab && cn_tab->cn_bell)
        cn_tab->cn_bell(cn_tab->cn_dev, pitch, period, volume);
}

void cnflush()
{
    if (cn_tab && cn_tab->cn_flush)
        cn_tab->cn_flush(cn_tab->cn_dev);
}

void cnhalt()
{
    if (cn_tab && cn_tab->cn_halt)
        cn_tab->cn_halt(cn_tab->cn_dev);
}

void nullcnpollc(dev_t, int) {}
