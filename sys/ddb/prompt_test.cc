/* What a person types at the debugger's prompt, and what the screen shows then. */
#include "ddb/access.h"
#include "ddb/input.h"
#include "ddb/output.h"
#include "ddb/show/show.h"
#include "dev/switch/cons.h"
#include "kern/test/ktest.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/thread.h"
#include <utility>

// The editor keeps two places of the buffer for the newline and the NUL, so this is 118.
static constexpr int LONGEST = DB_LINE_SIZE - 2; /* line without its end */
static constexpr int PROMPT = 4;

/* The line with the cursor, and all that was sent. */
static struct {
    // Wide enough for the prompt and the longest line, 4 + 118 characters, so nothing has to wrap.
    char line[200];
    int column;
    int lines;
    char text[2000];
    std::size_t length;
} screen;

static void show(dev_t, int c)
{
    // The last byte stays 0 from the memset() in `typing`, so the text can be searched as a
    // string; what does not fit is dropped.
    if (screen.length < sizeof(screen.text) - 1)
        screen.text[screen.length++] = static_cast<char>(c);
    if (c == '\b') {
        screen.column--;
    } else if (c == '\n') {
        // The column stays, as on a terminal; it is the '\r' that takes it back to 0.
        screen.lines++;
        memset(screen.line, ' ', sizeof(screen.line));
    } else if (c == '\r') {
        // The comparison below is unsigned, so a column that fell under 0 writes nothing either.
        screen.column = 0;
    } else if (c >= ' ' && unsigned(screen.column) < sizeof(screen.line)) {
        screen.line[screen.column++] = static_cast<char>(c);
    }
}

/* Takes the place of the console while a person types. */
class typing
{
public:
    // The old table is saved before cn_tab changes, and the destructor puts it back. Objects of
    // this class must therefore end in the reverse order of their creation.
    explicit typing(int (*next_key)(dev_t))
        : own_{.cn_getc = next_key, .cn_putc = show}, old_(cn_tab)
    {
        memset(&screen, 0, sizeof(screen));
        memset(screen.line, ' ', sizeof(screen.line));
        cn_tab = &own_;
        // Lines printed earlier would otherwise count, and a page prompt could take one of the
        // keys.
        db_new_page();
    }
    ~typing() { cn_tab = old_; }

private:
    consdev own_;
    consdev *const old_;
};

/* The same line as a plain text, which every key changes in the plainest way. */
static struct {
    char text[LONGEST + 1];
    int length, cursor;
    int keys_left, mistakes;

    void insert(char c)
    {
        if (length == LONGEST)
            return;
        // Moves the characters from the cursor on, counted with the old length, and then makes the
        // text one longer.
        memmove(text + cursor + 1, text + cursor, length++ - cursor);
        text[cursor++] = c;
    }
    void remove(int from, int to)
    {
        memmove(text + from, text + to, length - to);
        length -= to - from;
        cursor = from;
    }
    void swap()
    {
        // The same rule as in the editor: at the end of the line the last two characters change
        // places, in the middle those around the cursor.
        if (cursor == length && length >= 2)
            cursor--;
        if (cursor == 0 || cursor == length)
            return;
        const char before = text[cursor - 1];
        text[cursor - 1] = text[cursor];
        text[cursor++] = before;
    }
    bool is_shown() const
    {
        // The places behind the text must be blank, which finds characters that a deletion left on
        // the screen.
        for (int i = length; i < LONGEST; i++)
            if (screen.line[PROMPT + i] != ' ')
                return false;
        return screen.column == PROMPT + cursor && memcmp(screen.line + PROMPT, text, length) == 0;
    }
    void press(char key)
    {
        switch (key) {
        // The lower five bits of a letter are the code of its control key: 'a' is 0x61, CTRL_A is
        // 1.
        case 'a' & 31:
            cursor = 0;
            break;
        case 'b' & 31:
            // The comparison counts as 1 or 0, so the cursor stops at the start.
            cursor -= cursor > 0;
            break;
        case 'd' & 31:
            if (cursor < length)
                remove(cursor, cursor + 1);
            break;
        case 'e' & 31:
            cursor = length;
            break;
        case 'f' & 31:
            cursor += cursor < length;
            break;
        case '\b':
            if (cursor > 0)
                remove(cursor - 1, cursor);
            break;
        case 'k' & 31:
            length = cursor;
            break;
        case 't' & 31:
            swap();
            break;
        case 'u' & 31:
            length = cursor = 0;
            break;
        default:
            insert(key);
        }
    }
} model;

// The editor asks for a key only when it is done with the one before, so this is the moment to
// compare screen and model. The model then takes the new key before the editor sees it. After 600
// keys the 601st call compares once more and ends the line.
static int press_at_random(dev_t)
{
    static constexpr char common[] = "\x01\x02\x02\x02\x04\x05\x06\x08\x08\x14",
                          rare[] = "\x0b\x15";

    model.mistakes += !model.is_shown();
    if (model.keys_left-- == 0)
        return '\r';
    // Of 400 choices, 2 clear much of the line, 118 move, delete or swap, and 280 type a
    // character. So the line grows long enough to reach its limit. The history keys are left out,
    // as the model has no history.
    const unsigned choice = ktest_random() % 400;
    const char key = choice < 2     ? rare[choice]
                     : choice < 120 ? common[choice % (sizeof(common) - 1)]
                                    : static_cast<char>(' ' + choice % 95);
    model.press(key);
    return key;
}

KTEST(the_screen_shows_the_line)
{
    for (int line = 0; line < 20; line++) {
        model = {.keys_left = 600};
        int length;
        {
            // The inner braces give the console back before the checks; until then all output goes
            // to show().
            const typing person(press_at_random);
            length = db_read_line();
        }
        KCHECK_EQ(model.mistakes, 0);
        // The returned length includes the '\r', which the model does not store.
        KCHECK(length == model.length + 1 && memcmp(db_line, model.text, model.length) == 0);
        KCHECK(db_line[length - 1] == '\r' && db_line[length] == '\0');
    }
    db_flush_lex();
}

static const char *keys;

static int press_next(dev_t)
{
    // When the keys run out, 'q' ends a listing that waits at a full page instead of leaving the
    // test stuck.
    return *keys != '\0' ? *keys++ : 'q';
}

KTEST(lines_are_remembered)
{
    // The rows build on each other's history, so their order matters. \x10 is CTRL_P and \x0e is
    // CTRL_N. In the sixth row the history holds first, second, third, second: four steps back
    // reach "first", and one forward gives "second".
    static constexpr struct {
        const char *keys, *line;
    } cases[] = {
        {"first\r", "first\r"},
        {"second\r", "second\r"},
        {"third\r", "third\r"},
        {"\x10\r", "third\r"},
        {"\x10\x10\r", "second\r"}, /* the same line again was not added */
        {"\x10\x10\x10\x10\x0e\r", "second\r"},
        {"\x10\x10\x0e\x0e!\r", "!\r"},
        {"\x10\x10\x10\x10\x10\x10\x10\x10\x10\x10\r", "\r"},
        /* Of two long lines only the newer one has room. */
        {"a line that takes more than half of the room that there is\r",
         "a line that takes more than half of the room that there is\r"},
        {"and another one, which can only be there in its place\r",
         "and another one, which can only be there in its place\r"},
        {"\x10\x10?\r", "?\r"},
        {"\x10\x10\x10\x0e\r", "and another one, which can only be there in its place\r"},
    };

    for (const auto &c : cases) {
        {
            const typing person(press_next);
            // Set before the line is read, as press_next() takes its keys from here.
            keys = c.keys;
            db_read_line();
        }
        KCHECK(strcmp(db_line, c.line) == 0);
    }
    db_flush_lex();
}

static int shown_before_key[8], asked;

static int turn_page(dev_t)
{
    // Notes how many lines had appeared when the output stopped, and then answers like
    // press_next().
    shown_before_key[asked++] = screen.lines;
    return press_next(0);
}

/* Until the person has enough of it. */
[[gnu::noinline]] static void print_pages()
{
    label_t here, *volatile outer = db_recover;

    // The 'q' key ends in db_error(), which jumps to the place that db_recover names. Without this
    // the jump would leave the whole test.
    db_recover = &here;
    // The first return is 0 and starts the loop; the jump returns here with another value and
    // skips it.
    if (setjmp(&here) == 0)
        for (int line = 0; line < 100; line++)
            db_printf("line %d   \n", line);
    // Reached both ways. `here` dies with this function, so db_recover must not go on pointing to
    // it.
    db_recover = outer;
}

KTEST(output_comes_in_pages)
{
    const int height = db_max_line;

    asked = 0;
    // A page of 6 lines stops after 5, as the prompt needs the last one.
    db_max_line = 6;
    db_new_page();
    {
        const typing person(turn_page);
        keys = " \r\r q";
        print_pages();
    }
    db_max_line = height;
    db_new_page();
    static constexpr int expected[] = {5, 10, 11, 12, 17};
    KCHECK_EQ(asked, 5);
    for (int i = 0; i < 5; i++)
        KCHECK_EQ(shown_before_key[i], expected[i]);
    KCHECK(!strstr(screen.text, "0 ") &&
           strstr(screen.text, "line 16\r\n")); /* no blanks at ends */
}

/* The text behind the address, without the blanks of its columns. */
static const char *examined(const void *memory, std::uint32_t count, const char *format)
{
    {
        const typing person(press_next);
        db_examine_cmd(std::uint32_t(memory), true, count, format);
        // Ends a line that is still open, so that each expected text can end with a newline.
        if (db_print_position() != 0)
            db_printf("\n");
        db_new_page();
    }
    const char *from = strstr(screen.text, ": ");
    // The text is packed in place, which works because `to` never gets ahead of `from`. A run of
    // blanks shrinks to one, and those at the start vanish. The result lives in `screen` and lasts
    // until the next `typing`.
    char *to = screen.text;
    for (from = from ? from + 1 : screen.text; *from != '\0'; from++)
        if (*from != '\r' && !(*from == ' ' && (to == screen.text || to[-1] == ' ')))
            *to++ = *from;
    *to = '\0';
    return screen.text;
}

// The expected words have the first byte as the highest, as on a big-endian processor: ff fe 41 42
// is fffe4142, and as signed halves -2 and 16706.
alignas(8) static constexpr unsigned char memory[] = {
    0xff, 0xfe, 0x41, 0x42, 0x00, 0x00, 0x01, 0x00, 'a', '\n', 'z', 0, 1, 2, 3, 4};

KTEST(memory_in_all_formats)
{
    static constexpr struct {
        const char *format;
        int offset, count;
        const char *shown;
    } cases[] = {
        {"x", 0, 1, "fffe4142\n"},
        {"xb", 0, 1, "fffe4142\n"}, /* the size comes first */
        {"bx", 0, 3, "ff fe 41\n"},
        {"hd", 0, 2, "-2 16706\n"},
        {"bu", 0, 2, "255 254\n"},
        {"lo", 4, 1, "400\n"},
        {"qx", 0, 1, "fffe414200000100\n"},
        {"bz", 1, 1, "-2\n"},
        {"s", 8, 1, "a\\012z\n"},
        {"c", 2, 2, "AB\n"},
        {"lm", 0, 4, "fffe4142 00000100 610a7a00 01020304 ..AB....a.z.....\n"},
    };

    for (const auto &c : cases) {
        const char *shown = examined(memory + c.offset, c.count, c.format);
        if (strcmp(shown, c.shown) != 0)
            printf("%s: \"%s\" instead of \"%s\"\n", c.format, shown, c.shown);
        KCHECK(strcmp(shown, c.shown) == 0);
    }
    // Belongs to the last row, which shows four words of 4 bytes from the start; db_next is then
    // the address behind them.
    KCHECK_EQ(std::uint32_t(db_next), std::uint32_t(memory + 16));
}

/* A program names its threads, but rings no bell and writes no lines here. */
KTEST(threads_are_shown_in_their_line)
{
    static char strange[] = "a\n\a[b";
    // The thread that runs the test lends its own name, which has to be back before anything else
    // looks at it.
    char *const name = std::exchange(curlwp->l_name, strange);
    {
        const typing person(press_next);
        keys = "";
        db_show_proc(reinterpret_cast<std::uint32_t>(curlwp), true, 0, "a");
    }
    curlwp->l_name = name;
    // The newline and the bell each became a '?', while the bracket inside the name stayed.
    KCHECK(strstr(screen.text, " [a??[b] "));
}
