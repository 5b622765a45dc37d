/*
 * Checks what reaches the console and the log by putting a function of its own into v_putc while
 * something prints. One test compares what control characters in a message turn into; the other
 * goes through combinations of boot flags and, for each kind of report, looks for a mark on the
 * console and a move of the message buffer's write position.
 */
#include "kern/base/system.h"
#include "kern/print/kprintf.h"
#include "kern/print/msgbuf.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

static constinit int on_console = 0;

static void count_console(int c)
{
    // Counts only the mark, because a line's time and its newline come this way too.
    on_console += c == '!';
}

static constinit char seen[40] = {};

static void see(int c)
{
    if (const std::size_t length = strlen(seen); length < sizeof(seen) - 1)
        seen[length] = char(c);
}

KTEST(no_name_in_a_message_steers_the_console)
{
    static constexpr char shown[] = "a?[2J?|\xc3\xbc?? 2\tJ?\n";
    console_putc *console = v_putc;
    v_putc = see;
    printf("%s|%s\n", "a\33[2J\x7f", "\xc3\xbc\xc2\x9b 2\tJ\n");
    v_putc = console;
    KCHECK_EQ(strcmp(strchr(seen, 'a'), shown), 0); /* the time stands before it */
}

KTEST(boot_flags_choose_the_sinks)
{
    constexpr int NOWHERE = 0, LOG = KPR_LOG, CONS = KPR_CONS, BOTH = KPR_CONS | KPR_LOG;
    static constexpr struct {
        int howto;
        int normal, naive, verbose, debug;
    } cases[] = {
        {0, BOTH, NOWHERE, LOG, NOWHERE},
        {HOWTO_QUIET, LOG, CONS, LOG, NOWHERE},
        {HOWTO_SILENT, LOG, NOWHERE, LOG, NOWHERE},
        {HOWTO_VERBOSE, BOTH, NOWHERE, BOTH, NOWHERE},
        {HOWTO_VERBOSE | HOWTO_SILENT, BOTH, NOWHERE, BOTH, NOWHERE},
        {HOWTO_QUIET | HOWTO_SILENT, LOG, NOWHERE, LOG, NOWHERE},
        {HOWTO_DEBUG, BOTH, NOWHERE, LOG, BOTH},
    };
    int saved = boothowto;
    console_putc *console = v_putc;

    for (const auto &c : cases) {
        struct {
            void (*print)(const char *, ...);
            int sinks;
        } const kinds[] = {
            {aprint_normal, c.normal},   {aprint_error, c.normal}, {aprint_naive, c.naive},
            {aprint_verbose, c.verbose}, {aprint_debug, c.debug},
        };
        for (const auto &kind : kinds) {
            std::int32_t before = msgbufp->mb_write;
            on_console = 0;
            boothowto = c.howto;
            v_putc = count_console;
            kind.print("!\n");
            v_putc = console;
            boothowto = saved;
            KCHECK_EQ(on_console != 0, (kind.sinks & KPR_CONS) != 0);
            KCHECK_EQ(msgbufp->mb_write != before, (kind.sinks & KPR_LOG) != 0);
        }
    }
    // Each of the seven rows reports one error, counted even where the console stays silent;
    // errors from before the test may add to them.
    KCHECK(aprint_get_error_count() >= int(sizeof(cases) / sizeof(cases[0])));
    KCHECK_EQ(aprint_get_error_count(), 0);
}
