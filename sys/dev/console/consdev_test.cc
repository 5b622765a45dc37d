/*
 * Opens both console minors and follows output as pseudo-terminals take over the console and lose
 * it again. Where text went is judged by the terminal's screen, and the state of the redirection
 * by constty.
 */
#include "abi/errno.h"
#include "kern/print/kprintf.h"
#include "kern/test/ktest.h"
#include "kern/test/pseudo_terminal.h"

KTEST(a_terminal_takes_the_consoles_output)
{
    constexpr dev_t console = makedev(0, 0), real = makedev(0, 1);
    int on = 1, off = 0;
    char c;

    KCHECK_EQ(cdev_open(makedev(0, 2), FWRITE, 0, curlwp), ENODEV);
    KREQUIRE(cdev_open(console, FREAD | FWRITE, 0, curlwp) == 0);
    KCHECK_EQ(cdev_open(real, FREAD | FWRITE, 0, curlwp), 0);
    {
        pseudo_terminal pty(0), other(1);
        KCHECK_EQ(pty.control(pty.slave, TIOCCONS, &on), 0);
        // Only one terminal can hold the console at a time.
        KCHECK_EQ(other.control(other.slave, TIOCCONS, &on), EBUSY);
        KCHECK_EQ(pty.write(console, "redirected"), 10);
        KCHECK(strcmp(pty.screen(), "redirected") == 0);
        KCHECK_EQ(pty.write(real, "(to the console)\n"), 17);
        // The screen is empty although "redirected" was there before: screen() gives only what has
        // come since it was last asked.
        KCHECK(strcmp(pty.screen(), "") == 0);
        // A read of the redirected minor ends at once with 0 bytes and does not wait for input.
        KCHECK_EQ(pty.transfer(console, UIO_READ, &c, 1), 0);
        printf_nostamp("kernel\n");
        KCHECK(strcmp(pty.screen(), "kernel\r\n") == 0);

        // The request comes through the console itself, so another terminal than the holder can
        // end the redirection.
        KCHECK_EQ(other.control(console, TIOCCONS, &off), 0);
        KCHECK(constty == nullptr);
        // It is redirected again so that leaving the block closes a terminal that still is the
        // console.
        KCHECK_EQ(pty.control(pty.slave, TIOCCONS, &on), 0);
    }
    KCHECK(constty == nullptr); /* the terminal is closed */
    KCHECK_EQ(pseudo_terminal::write(console, "(and again)\n"), 12);
    {
        /* It can be closed while it is made the console. */
        pseudo_terminal pty(0);
        pty.close_slave();
        KCHECK_EQ(pty.control(pty.master, TIOCCONS, &on), 0);
        // The write finds the terminal closed, clears constty and goes to the real console, where
        // all 27 characters are counted.
        KCHECK_EQ(pty.write(console, "(not to a closed terminal)\n"), 27);
        KCHECK(constty == nullptr);
    }
    KCHECK_EQ(cdev_close(real, FREAD | FWRITE, 0, curlwp), 0);
    KCHECK_EQ(cdev_close(console, FREAD | FWRITE, 0, curlwp), 0);
}
