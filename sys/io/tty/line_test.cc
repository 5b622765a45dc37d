/* What comes of what is typed: at the reader, and on the screen. */
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/pseudo_terminal.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/clock/timespec.h"
#include <initializer_list>

// Types characters into pseudo terminals and compares what a reader gets, and what the screen
// shows, with what is expected. A test sets the modes, feeds characters through type() or straight
// into ttyinput(), and then asks line() and screen(), which give what has come since they were
// last asked. Some tests look at the counts in the tty as well, and screen_row follows long lines
// to know where the cursor must be. A string that differs is printed with its control characters
// in octal, so that they do not act on the console that reports them.
static bool same(const char *what, const char *got, const char *wanted)
{
    if (strcmp(got, wanted) == 0)
        return true;
    printf("%s: got \"", what);
    for (; *got != '\0'; got++)
        printf(*got < ' ' || *got > '~' ? "\\%o" : "%c", *got & 0xff);
    printf("\"\n");
    return false;
}

// A case holds the exact output, backspaces included. In "erase a tab" the tab goes from column 2
// to column 8, so six backspaces take it back, and no spaces are needed because a tab has written
// nothing. A quoted tab is shown as ^I, and costs backspace, space, backspace for both of its
// columns.
KTEST(lines_are_edited)
{
    static constexpr struct {
        const char *name;
        const char *typed;
        const char *line;
        const char *screen;
        // Flags that a case leaves out are 0 and change nothing, so a case names just those by
        // which it differs from the modes that the terminal has.
        std::uint32_t set = 0, clear = 0; /* c_lflag */
        std::uint32_t iflag_set = 0, oflag_set = 0;
    } cases[] = {
        {"erase", "abc\177d\n", "abd\n", "abc\b \bd\r\n"},
        {"erase at the beginning", "\177a\n", "a\n", "a\r\n"},
        {"erase a control character", "a\026\001\177b\n", "ab\n", "a^\b^A\b \b\b \bb\r\n"},
        {"erase a tab", "ab\t\177c\n", "abc\n", "ab\t\b\b\b\b\b\bc\r\n"},
        {"erase tabs behind a tab", "a\t\t\177b\t\177\n", "a\tb\n",
         "a\t\t\b\b\b\b\b\b\b\bb\t\b\b\b\b\b\b\b\r\n"},
        {"erase a quoted tab", "a\026\t\177b\n", "ab\n", "a^\b^I\b \b\b \bb\r\n"},
        {"erase a character of two bytes", "a\303\244\177b\303\244\027\n", "\n",
         "a\303\244\b \bb\303\244\b \b\b \b\b \b\r\n"},
        {"erase on paper", "abc\177\177d\n", "ad\n", "abc\\cb/d\r\n", ECHOPRT, ECHOE},
        {"kill", "abc\025d\n", "d\n", "abc\b \b\b \b\b \bd\r\n"},
        {"kill and go on below", "abc\025d\n", "d\n", "abc^U\r\nd\r\n", ECHOK, ECHOKE},
        {"erase a word", "foo bar  \027x\n", "foo x\n", "foo bar  \b \b\b \b\b \b\b \b\b \bx\r\n"},
        {"erase the only word", " foo\027x\n", " x\n", " foo\b \b\b \b\b \bx\r\n"},
        {"erase a part of a word", "a.b\027x\n", "a.x\n", "a.b\b \bx\r\n", ALTWERASE},
        {"erase all of a word", "a.b\027x\n", "x\n", "a.b\b \b\b \b\b \bx\r\n"},
        {"literal next", "\026\003\026\177\n", "\003\177\n", "^\b^C^\b^?\r\n"},
        {"literal newline", "a\026\nb\n", "a\nb\n", "a^\b^Jb\r\n"},
        {"reprint", "ab\022c\n", "abc\n", "ab^R\r\nabc\r\n"},
        {"end of file", "ab\004", "ab", "ab^D\b\b"},
        {"no echo", "ab\177c\n", "ac\n", "", 0, ECHO},
        {"echo of newlines", "ab\n", "ab\n", "\r\n", ECHONL, ECHO},
        {"carriage return", "a\r", "a\n", "a\r\n"},
        {"newline to return", "a\nb\004", "a\rb", "a^Mb^D\b\b", 0, 0, INLCR},
        {"seven bits", "\341b\n", "ab\n", "ab\r\n", 0, 0, ISTRIP},
        {"tabs as spaces", "abc\td\n", "abc\td\n", "abc     d\r\n", 0, 0, 0, OXTABS},
        {"no extensions", "a\027\n", "a\027\n", "a^W\r\n", 0, IEXTEN},
    };
    for (const auto &c : cases) {
        pseudo_terminal pty;
        termios t = pty.modes();
        t.c_lflag = (t.c_lflag | c.set) & ~c.clear;
        t.c_iflag |= c.iflag_set;
        t.c_oflag |= c.oflag_set;
        // ICRNL is the opposite mapping. With it off, the return that comes of the newline stays
        // in the line as an ordinary character, echoed as ^M, and it takes the \004 to end the
        // line.
        if (c.iflag_set & INLCR)
            t.c_iflag &= ~ICRNL;
        KCHECK_EQ(pty.set_modes(t), 0);
        KCHECK_EQ(pty.type(c.typed), strlen(c.typed));
        KCHECK(same(c.name, pty.line(), c.line));
        KCHECK(same(c.name, pty.screen(), c.screen));
    }
}

/* The characters that are taken together come to the same as one by one. */
KTEST(pastes_are_like_typing)
{
    // Each of these flags is turned over with a chance of one in four. ICANON, ECHO and ECHOE
    // start out set and so are on in three rounds of four; the others are on in one of four.
    static constexpr std::uint32_t lflags[] = {ECHO,   ICANON,  ISIG,   IEXTEN, ECHOE,
                                               ECHOKE, ECHOCTL, ECHONL, NOFLSH, ECHOPRT};
    static constexpr std::uint32_t iflags[] = {ICRNL,   ISTRIP, IXON,   IXANY,
                                               IMAXBEL, INPCK,  PARMRK, IXOFF};
    // The letters are repeated to make runs that can be taken together; the control characters
    // break the runs at places where editing has to look at what came before.
    static constexpr char often[] = "aaaabcde f \t\n\177\027\025\004\022\026\003";
    // Both terminals live through all rounds. A line that one round leaves unfinished is still
    // there when the next round changes the modes, which tests that too.
    pseudo_terminal pasted(0), typed(1);
    char text[60], lines[400], screen[400];

    for (int round = 0; round < 300; round++) {
        termios t = typed.modes();
        t.c_lflag = ECHOE | ICANON | ECHO;
        t.c_iflag = 0;
        for (std::uint32_t flag : lflags)
            t.c_lflag ^= ktest_random() % 4 == 0 ? flag : 0;
        for (std::uint32_t flag : iflags)
            t.c_iflag ^= ktest_random() % 4 == 0 ? flag : 0;
        t.c_oflag = ktest_random() % 4 == 0 ? 0 : OPOST | ONLCR;
        KREQUIRE(typed.set_modes(t) == 0 && pasted.set_modes(t) == 0);

        // From 1 to 59: the remainder is at most 58, and the last of the 60 places is left for the
        // terminator.
        const unsigned length = ktest_random() % (sizeof(text) - 1) + 1;
        for (unsigned i = 0; i < length; i++) {
            // One character in 16 is any byte from 1 to 255. Zero is left out because it would end
            // the string that type() gets.
            const bool any = ktest_random() % 16 == 0;
            text[i] = any ? ktest_random() % 255 + 1 : often[ktest_random() % (sizeof(often) - 1)];
            char one[2] = {text[i], '\0'};
            KCHECK_EQ(typed.type(one), 1);
        }
        text[length] = '\0';
        // The same characters in a single call, which is what gives the terminal a chance to take
        // runs of them.
        KCHECK_EQ(pasted.type(text), length);

        strlcpy(lines, typed.line(), sizeof(lines));
        KCHECK(same("lines", pasted.line(), lines));
        strlcpy(screen, typed.screen(), sizeof(screen));
        KCHECK(same("screen", pasted.screen(), screen));
        // Lines and screens can agree while the terminals do not: a wrong column or echo count
        // would show only at some later erase. So the state behind them is compared in the same
        // round that changed it.
        const tty *a = typed.terminal(), *b = pasted.terminal();
        KREQUIRE(a->t_column == b->t_column && a->t_echocount == b->t_echocount &&
                 a->t_state == b->t_state && a->t_rawq.c_count == b->t_rawq.c_count);
    }
}

/* A tick had begun before. */
KTEST(reads_wait_as_long_as_they_should)
{
    pseudo_terminal pty;
    termios t = pty.modes();
    timespec start, end;
    char c;

    t.c_lflag = 0;
    // With VMIN 0 and VTIME 1 a read gives up after a tenth of a second and returns 0. At a hz of
    // 100, ticks_to_wait() makes that (100 + 9) / 10 + 1 = 11 ticks; without the one that is
    // added, a read that starts late in a tick would end before its time.
    t.c_cc[VMIN] = 0;
    t.c_cc[VTIME] = 1;
    KCHECK_EQ(pty.set_modes(t), 0);
    nanouptime(&start);
    KCHECK_EQ(pty.transfer(pty.slave, UIO_READ, &c, 1, 0), 0);
    nanouptime(&end);
    end = end - start;
    KCHECK(end.tv_sec == 0 && end.tv_nsec >= 100000000);
}

KTEST(bad_characters)
{
    // A framing error with a character of 0 is a break. PARMRK puts 0xff and 0 in front of a bad
    // character, and therefore a good 0xff is doubled, or the reader could take it for such a
    // mark. A parity error counts for nothing unless INPCK is set: then 'A' becomes 0, or is
    // marked.
    static constexpr struct {
        int received;
        std::uint32_t iflag;
        std::uint8_t wanted[4];
        int length;
    } cases[] = {
        {TTY_FE, 0, {0}, 1},
        {TTY_FE, IGNBRK, {}, 0},
        {TTY_FE, PARMRK, {0xff, 0, 0}, 3},
        {TTY_FE | 'A', IGNPAR, {}, 0},
        {TTY_PE | 'A', 0, {'A'}, 1},
        {TTY_PE | 'A', INPCK, {0}, 1},
        {TTY_PE | 'A', INPCK | PARMRK, {0xff, 0, 'A'}, 3},
        {0xff, INPCK | PARMRK, {0xff, 0xff}, 2},
        {0xff, 0, {0xff}, 1},
    };
    pseudo_terminal pty;
    termios t = pty.modes();
    t.c_lflag = 0;
    for (const auto &c : cases) {
        // Zeroed for each case, as are the places in `wanted` that a case does not fill. Comparing
        // all four bytes thus also shows that nothing was written behind the expected ones.
        std::uint8_t got[4] = {};
        t.c_iflag = c.iflag;
        KCHECK_EQ(pty.set_modes(t), 0);
        // The error flags lie outside the character and would not fit into the string that type()
        // takes.
        ttyinput(c.received, pty.terminal());
        int length = pty.transfer(pty.slave, UIO_READ, got, sizeof(got));
        // Where the character is dropped there is nothing to read, and the read may fail instead
        // of returning 0. Both count as no characters.
        KCHECK_EQ(length < 0 ? 0 : length, c.length);
        KCHECK(memcmp(got, c.wanted, sizeof(got)) == 0);
    }
}

KTEST(a_full_line_rings_or_is_flushed)
{
    pseudo_terminal pty;
    // One place is kept for the end of the line. With a queue of 1024, 1023 characters fit; the
    // next is refused with a bell, or flushes the line, and a newline still goes in and makes
    // 1024.
    const int size = pty.terminal()->t_qsize;

    for (bool rings : {true, false}) {
        termios t = pty.modes();
        t.c_iflag = rings ? t.c_iflag | IMAXBEL : t.c_iflag & ~IMAXBEL;
        // Without echo the bell is the only thing that can be on the screen.
        t.c_lflag &= ~ECHO;
        pty.set_modes(t);
        for (int i = 0; i < size - 1; i++)
            KCHECK_EQ(pty.type("x"), 1);
        KCHECK_EQ(pty.terminal()->t_rawq.c_count, size - 1);
        // A character that is dropped counts as taken, or whoever types would offer it again and
        // again.
        KCHECK_EQ(pty.type("x"), 1);
        KCHECK(same("bell", pty.screen(), rings ? "\a" : ""));
        KCHECK_EQ(pty.terminal()->t_rawq.c_count, rings ? size - 1 : 0);
        KCHECK_EQ(pty.type("\n"), 1);
        KCHECK_EQ(pty.terminal()->t_canq.c_count, rings ? size : 1);
        // Read until nothing is left, so that the second round fills an empty queue.
        while (*pty.line())
            continue;
    }
}

/* The terminal is asked to wait, and then somebody does for the rest of a line. */
KTEST(a_long_line_behind_others_comes_whole)
{
    pseudo_terminal pty;
    tty *tp = pty.terminal();
    termios t = pty.modes();

    t.c_iflag |= IXOFF;
    t.c_lflag &= ~ECHO;
    pty.set_modes(t);
    KCHECK_EQ(pty.type("first\n"), 6);
    // Half a queue on top of the six characters of the first line is enough for the terminal to
    // send its stop character.
    for (int i = 0; i < tp->t_qsize / 2; i++)
        KCHECK_EQ(pty.type("x"), 1);
    KCHECK(same("wait", pty.screen(), "\023"));
    KCHECK(same("line", pty.line(), "first\n"));
    // Reading the first line leaves the x's where they are, as their line has no end yet. Without
    // a start character here the reader would wait for the newline, and the sender for leave to
    // send it.
    KCHECK(same("go on", pty.screen(), "\021"));
}

/* Everybody waits meanwhile. */
KTEST(a_long_line_of_tabs_is_erased_soon)
{
    pseudo_terminal pty;
    tty *tp = pty.terminal();

    KCHECK_EQ(tty_set_qsize(tp, 16384), 0);
    // Kill and word erase both take the whole line, as it is one stretch of blanks. If the width
    // of each tab were found by going through the line from its beginning, 16000 tabs would cost
    // about 128 million steps, with tty_lock held.
    for (const char *erases : {"\025", "\027"}) {
        for (int i = 0; i < 16000; i++)
            ttyinput('\t', tp);
        KCHECK_EQ(tp->t_rawq.c_count, 16000);
        const unsigned start = getticks();
        KCHECK_EQ(pty.type(erases), 1);
        KCHECK(getticks() - start < unsigned(hz));
        KCHECK_EQ(tp->t_rawq.c_count, 0);
    }
    const mutex_spin_guard guard(tty_lock);
    tp->t_column = 0; /* for the next test */
}

namespace
{

/* The row that the cursor is in, on a screen that is as wide as you like. */
class screen_row
{
public:
    void follow(pseudo_terminal &pty)
    {
        // One call may not give everything, so it is asked until nothing more comes.
        for (const char *text = pty.screen(); *text != '\0'; text = pty.screen())
            for (; *text != '\0'; text++)
                put(*text);
    }

    /* What counts as shown of the line is there, and ends at the cursor. */
    bool agrees_with(tty *tp) const
    {
        const mutex_spin_guard guard(tty_lock);
        // The characters in front of the last `t_echocount` are not on this row. With 3000 in the
        // queue and 1000 echoed, 2000 are passed over, and the first one compared stands at column
        // `t_echocol`.
        int hidden = tp->t_rawq.c_count - tp->t_echocount, column = tp->t_echocol, c;
        for (std::uint8_t *p = firstc(&tp->t_rawq, &c); p; p = nextc(&tp->t_rawq, p, &c)) {
            if (hidden-- > 0)
                continue;
            // A tab is checked by its width alone, since it leaves the cells that it passes as
            // they were.
            if (c == '\t')
                column = (column + 8) & ~7;
            else if (text_[column++] != c)
                return false;
        }
        return column == column_;
    }

private:
    void put(char c)
    {
        // Clears the row but keeps the column, which is the carriage return's business.
        if (c == '\n')
            memset(text_, ' ', sizeof(text_));
        else if (c == '\r')
            column_ = 0;
        else if (c == '\b')
            column_ -= column_ > 0;
        else if (c == '\t')
            column_ = (column_ + 8) & ~7;
        else
            text_[column_++ % sizeof(text_)] = c;
    }

    char text_[32768];
    int column_;
};

} // namespace

// Static because its 32 KiB are too much for a kernel stack. The cells are zero and not blank
// until a newline comes, so each test that uses the row begins by sending one.
static constinit screen_row row = {};

/* Though a long line is not shown again from its beginning; and a program prints, too. */
KTEST(a_long_line_is_erased_where_it_is_seen)
{
    static constexpr char keys[] = "ab \t\t\177\177\177\027\022>";
    pseudo_terminal pty;
    tty *tp = pty.terminal();

    KCHECK_EQ(tty_set_qsize(tp, 4096), 0);
    KCHECK_EQ(pty.type("earlier\n"), 8);
    for (int step = 0; step < 200; step++) {
        const int length = step % 2 == 0 ? 3000 : 2049;
        // Refilled when erasing has made it short, with a space at every tenth place so that a
        // word erase takes a word and not the whole line. The reprint then puts the line on a
        // fresh row.
        if (tp->t_rawq.c_count < 2000) {
            while (tp->t_rawq.c_count < length)
                ttyinput(tp->t_rawq.c_count % 10 == 0 ? ' ' : 'x', tp);
            row.follow(pty);
            ttyinput('\022', tp);
            row.follow(pty);
        }
        const char key = keys[ktest_random() % (sizeof(keys) - 1)];
        for (int n = key == '\022' ? 1 : 1 + ktest_random() % 20; n > 0; n--) {
            if (key == '>')
                KCHECK_EQ(pty.print(">"), 1);
            else
                ttyinput(key, tp);
            row.follow(pty);
            // With an echo count of 0, nothing of the line counts as shown, and there is no place
            // to compare.
            KREQUIRE(tp->t_echocount == 0 || row.agrees_with(tp));
        }
    }
    KCHECK_EQ(pty.type("\025"), 1);
}

/* Everybody waits meanwhile. */
KTEST(pending_input_is_typed_soon)
{
    pseudo_terminal pty;
    tty *tp = pty.terminal();
    termios t = pty.modes();

    KCHECK_EQ(tty_set_qsize(tp, 65536), 0);
    KCHECK_EQ(pty.print("\n"), 1);
    t.c_lflag &= ~(ICANON | ECHO);
    KCHECK_EQ(pty.set_modes(t), 0);
    for (int i = 0; i < 3000; i++)
        ttyinput('x', tp);
    // Without ICANON these are plain characters, so that 3000 + 3 * 1000 = 6000 wait in the queue.
    // Typed again as a line, each group reprints it, adds a tab and erases that tab, which leaves
    // the 3000. Showing the whole line each time would echo three million characters.
    for (int i = 0; i < 1000; i++)
        KCHECK_EQ(pty.type("\022\t\177"), 3);
    t.c_lflag |= ICANON | ECHO;
    KCHECK_EQ(pty.set_modes(t), 0);
    // The clock starts before line(), because it is the read that has the waiting characters typed
    // again.
    const unsigned start = getticks();
    KCHECK(same("line", pty.line(), ""));
    KCHECK(getticks() - start < unsigned(hz));
    KCHECK_EQ(tp->t_rawq.c_count, 3000);
    row.follow(pty);
    KCHECK(row.agrees_with(tp) && tp->t_echocount > 1000);
    KCHECK_EQ(pty.type("\025"), 1);
}

KTEST(modes_change_with_input_waiting)
{
    pseudo_terminal pty;
    termios t = pty.modes();
    int count;

    /* Lines become characters, in their order. */
    KCHECK_EQ(pty.type("one\ntw"), 6);
    // "one\n" is already a finished line and "tw" is still being edited. A read without ICANON
    // must give both, the finished one first.
    t.c_lflag &= ~ICANON;
    KCHECK_EQ(pty.set_modes(t), 0);
    KCHECK(same("characters", pty.line(), "one\ntw"));

    /* Characters become lines, edited. */
    KCHECK_EQ(pty.type("on\177ne\nthr"), 9);
    t.c_lflag |= ICANON;
    KCHECK_EQ(pty.set_modes(t), 0);
    KCHECK(pty.control(pty.slave, FIONREAD, &count) == 0);
    // Just "one\n": the erase has been carried out, and "thr" does not count before its line has
    // an end.
    KCHECK_EQ(count, 4);
    KCHECK(same("line", pty.line(), "one\n"));
    KCHECK_EQ(pty.type("ee\n"), 3);
    KCHECK(same("rest", pty.line(), "three\n"));
}

KTEST(status_without_a_session)
{
    pseudo_terminal pty;

    KCHECK_EQ(pty.type("\024"), 1);
    // What is shown before the first 'n' is not compared.
    const char *text = strchr(pty.screen(), 'n');
    KCHECK(text && same("status", text, "not a controlling terminal\r\n\r\n"));
}

KTEST(exact_reads_do_not_see_an_end)
{
    pseudo_terminal pty;
    char text[3];

    KCHECK_EQ(pty.type("abc\004"), 4);
    // The three characters fill the buffer, and drop_end_of_line() takes away the \004 behind
    // them. The next read therefore finds nothing and would block; if the \004 had stayed, it
    // would return 0, as at the end of a file. A \004 alone does mean that.
    KCHECK_EQ(pty.transfer(pty.slave, UIO_READ, text, 3), 3);
    KCHECK_EQ(pty.transfer(pty.slave, UIO_READ, text, 3), -EWOULDBLOCK);
    KCHECK_EQ(pty.type("\004"), 1);
    KCHECK_EQ(pty.transfer(pty.slave, UIO_READ, text, 3), 0);
}
