/*
 * The editor writes to the console itself, so that what is typed counts as no output; only the end
 * of the line does.
 */
#include "ddb/input.h"
#include "ddb/lex.h"
#include "ddb/output.h"
#include "dev/switch/cons.h"

static constexpr int CTRL_A = 1, CTRL_B = 2, CTRL_D = 4, CTRL_E = 5, CTRL_F = 6, CTRL_K = 11,
                     CTRL_N = 14, CTRL_P = 16, CTRL_R = 18, CTRL_T = 20, CTRL_U = 21, DELETE = 127;

// While a line is edited, db_lbuf_start <= db_lc <= db_le <= db_lbuf_end, and the console's cursor
// stands where db_lc does. Whatever moves one must move the other.
static constinit char *db_lbuf_start = nullptr;
static constinit char *db_lbuf_end = nullptr; /* where no character fits any more */
static constinit char *db_lc = nullptr;       /* the cursor */
static constinit char *db_le = nullptr;       /* the end of the text */

/* Lines that were typed, each with a NUL behind it; the oldest are overwritten. */
static constexpr int DDB_HISTORY_SIZE = 100;
static constinit char db_history[DDB_HISTORY_SIZE] = {};
static constinit int db_history_last = 0;  /* where the next line goes */
static constinit int db_history_curr = 0;  /* the one that is shown */
static constinit int db_history_prev = -1; /* the newest one; -1: there is none */

static void repeat(char c, int count)
{
    while (count-- > 0)
        cnputc(c);
}

static void echo(const char *from, const char *to)
{
    while (from < to)
        cnputc(*from++);
}

// Going backward, the cursor first steps over the characters, and then both directions remove what
// is at the cursor. In "abcd" with the cursor behind b, a backspace prints "\b", "cd", one blank
// over the old d, and three more "\b" to return.
static void delete_characters(int count, bool forward)
{
    if (!forward) {
        repeat('\b', count);
        db_lc -= count;
    }
    db_le -= count;
    for (char *c = db_lc; c < db_le; c++)
        *c = c[count];
    echo(db_lc, db_le);
    repeat(' ', count);
    repeat('\b', db_le - db_lc + count);
}

static void delete_line()
{
    // The part behind the cursor goes first, so the second call has no tail to move and print
    // again.
    delete_characters(db_le - db_lc, true);
    delete_characters(db_lc - db_lbuf_start, false);
}

static void insert_character(int c)
{
    if (db_le >= db_lbuf_end) {
        cnputc('\a');
        return;
    }
    // From the end down, so that no character is overwritten before it has moved.
    for (char *at = db_le; at > db_lc; at--)
        *at = at[-1];
    *db_lc = c;
    db_le++;
    echo(db_lc, db_le);
    db_lc++;
    repeat('\b', db_le - db_lc);
}

// Swaps the characters before and under the cursor and steps past them. At the end of the line
// nothing is under the cursor, so it steps back first: "ab" becomes "ba". At the start, or with a
// single character, nothing happens.
static void transpose()
{
    if (db_lc == db_le && db_lc - db_lbuf_start >= 2)
        repeat('\b', 1), db_lc--;
    else if (db_lc == db_le || db_lc == db_lbuf_start)
        return;
    const char before = db_lc[-1];
    db_lc[-1] = db_lc[0];
    db_lc[0] = before;
    cnputc('\b');
    echo(db_lc - 1, db_lc + 1);
    db_lc++;
}

static int step_in_history(int place, int by)
{
    // The size is added because % keeps the sign: one step back from 0 is 99, not -1.
    return (place + by + DDB_HISTORY_SIZE) % DDB_HISTORY_SIZE;
}

// After "first" and "second", db_history_last is 13. The place goes from there to the NUL at 12
// and on to 6, where "second" starts, as a NUL stands at 5.
static void older_line()
{
    /* Over the NUL in front of the line, then back to the next one. */
    int place = db_history_curr;
    if (step_in_history(place, -1) != db_history_last &&
        db_history[step_in_history(place, -1)] == '\0')
        place = step_in_history(place, -1);
    while (step_in_history(place, -1) != db_history_last &&
           db_history[step_in_history(place, -1)] != '\0')
        place = step_in_history(place, -1);
    /* What is left of a line whose start was overwritten is none. */
    if (step_in_history(place, -1) == db_history_last)
        while (place != db_history_last && db_history[place] != '\0')
            place = step_in_history(place, 1);
    db_history_curr = place;
}

// Past the rest of this line and its NUL. Behind the newest line that is db_history_last, which
// recall_command() shows as an empty line.
static void newer_line()
{
    int place = db_history_curr;
    while (place != db_history_last && db_history[place] != '\0')
        place = step_in_history(place, 1);
    if (place != db_history_last)
        place = step_in_history(place, 1);
    db_history_curr = place;
}

// Types the line anew through insert_character(), which keeps buffer, cursor and screen in step.
static void recall_command()
{
    delete_line();
    for (int place = db_history_curr; place != db_history_last && db_history[place] != '\0';
         place = step_in_history(place, 1))
        insert_character(db_history[place]);
}

static bool is_line_at(int place)
{
    const char *c = db_lbuf_start;
    while (c < db_le && db_history[place] == *c) {
        place = step_in_history(place, 1);
        c++;
    }
    // The NUL must follow too, or the start of a longer line would count as equal.
    return c == db_le && db_history[place] == '\0';
}

static void remember_line()
{
    // A line that was recalled from the newest entry and not changed is not stored twice. An empty
    // one is not stored at all.
    const bool again =
        db_history_prev >= 0 && db_history_curr == db_history_prev && is_line_at(db_history_prev);
    if (!again && db_le > db_lbuf_start) {
        db_history_prev = db_history_last;
        for (const char *c = db_lbuf_start; c < db_le; c++) {
            db_history[db_history_last] = *c;
            db_history_last = step_in_history(db_history_last, 1);
        }
        db_history[db_history_last] = '\0';
        db_history_last = step_in_history(db_history_last, 1);
    }
    // The next CTRL_P starts from the newest line again.
    db_history_curr = db_history_last;
}

/* True: the line is complete. */
static bool take_key(int c)
{
    switch (c) {
    case CTRL_A:
        repeat('\b', db_lc - db_lbuf_start);
        db_lc = db_lbuf_start;
        break;
    case CTRL_B:
        if (db_lc > db_lbuf_start)
            repeat('\b', 1), db_lc--;
        break;
    case CTRL_D:
        if (db_lc < db_le)
            delete_characters(1, true);
        break;
    case CTRL_E:
        // Printing the characters again is how the cursor moves right; '\b' only leads left.
        echo(db_lc, db_le);
        db_lc = db_le;
        break;
    case CTRL_F:
        if (db_lc < db_le)
            cnputc(*db_lc++);
        break;
    case '\b':
    case DELETE:
        if (db_lc > db_lbuf_start)
            delete_characters(1, false);
        break;
    case '\r':
    case '\n':
        // Must come before the newline is added, since the history takes all up to db_le.
        remember_line();
        *db_le++ = c;
        return true;
    case CTRL_K:
        delete_characters(db_le - db_lc, true);
        break;
    case CTRL_N:
        newer_line();
        recall_command();
        break;
    case CTRL_P:
        older_line();
        recall_command();
        break;
    case CTRL_R:
        echo("^R\n", "^R\n" + 3);
        echo(db_lbuf_start, db_le);
        repeat('\b', db_le - db_lc);
        break;
    case CTRL_T:
        transpose();
        break;
    case CTRL_U:
        delete_line();
        break;
    default:
        if (c >= ' ' && c <= '~')
            insert_character(c);
    }
    return false;
}

/* Returns the length with the newline, behind which a NUL stands. */
static int db_readline(char *buffer, int size)
{
    // The blank of "db> " is still held back by the output, and the editor's characters go past it
    // straight to the console.
    db_force_whitespace();
    db_lbuf_start = db_lc = db_le = buffer;
    // Two places stay free, for the newline and the NUL: of 120 characters, 118 can be typed.
    db_lbuf_end = buffer + size - 2;
    while (!take_key(cngetc())) {
    }
    // Through db_printf(), so that the output also knows that a new line has begun.
    db_printf("\n");
    *db_le = '\0';
    return db_le - buffer;
}

int db_read_line()
{
    db_printf("db> ");
    const int length = db_readline(db_line, sizeof(db_line));
    // The length counts the newline, so an empty line has length 1.
    if (length > 0)
        db_set_line(db_line, db_line + length);
    return length;
}
