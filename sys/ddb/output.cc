/*
 * Sends the debugger's output to the console, keeps track of the column and waits for a key when a
 * page is full. Blanks and tabs only advance db_output_position; db_last_non_space lags behind
 * until a visible character follows and the gap is filled. A newline resets both, which drops
 * blanks at the end of a line.
 */
#include "ddb/output.h"
#include "dev/switch/cons.h"
#include <initializer_list>

constinit int db_max_width = 80;
constinit int db_max_line = 24;
constinit int db_tab_stop_width = 8;

static constinit int db_output_position = 0;
static constinit int db_last_non_space = 0;
static constinit int db_output_line = 0;

static constexpr int LEAST_WIDTH = 20; /* below it, lines are as long as they are */
static constexpr char MORE[] = "--db_more--";

int db_tab_stops()
{
    return db_tab_stop_width > 0 ? db_tab_stop_width : 8;
}

void db_new_page()
{
    db_output_line = 0;
}

int db_print_position()
{
    return db_output_position;
}

void db_force_whitespace()
{
    for (; db_last_non_space < db_output_position; db_last_non_space++)
        cnputc(' ');
}

static void send_newline()
{
    cnputc('\n');
    db_output_position = 0;
    db_last_non_space = 0;
    db_output_line++;
}

static void erase_prompt()
{
    // Eleven steps back, eleven blanks over the prompt, and eleven steps back again.
    for (char c : {'\b', ' ', '\b'})
        for (std::size_t i = 0; i < sizeof(MORE) - 1; i++)
            cnputc(c);
}

/* The page is full: how does it go on? */
static void ask_for_more()
{
    for (const char *c = MORE; *c != '\0'; c++)
        cnputc(*c);
    const int key = cngetc();
    erase_prompt();
    switch (key) {
    case 'c':
    case 'q':
        db_output_line = 0;
        // Does not return: it abandons the command that prints, so the next case is not reached.
        db_error(nullptr);
    case ' ':
        db_output_line = 0;
        break;
    default:
        // Makes room for just one more line before the next question.
        db_output_line--;
    }
}

static void wrap_line()
{
    if (db_max_width >= LEAST_WIDTH && db_output_position >= db_max_width)
        send_newline();
}

void db_putchar(int c)
{
    if (db_max_line > 2 && db_output_line >= db_max_line - 1)
        ask_for_more();

    if (c > ' ' && c <= '~') {
        db_force_whitespace();
        // Blanks may have led past the width, so this is tested before the character as well as
        // after it.
        wrap_line();
        cnputc(c);
        db_output_position++;
        db_last_non_space = db_output_position;
        wrap_line();
    } else if (c == ' ') {
        db_output_position++;
    } else if (c == '\t') {
        const int stops = db_tab_stops();
        // With stops of 8, column 3 goes to 8 and column 8 to 16.
        db_output_position = stops * ((db_output_position + stops) / stops);
    } else if (c == '\n') {
        send_newline();
    } else if (c == '\a') {
        cnputc(c);
    }
}

void db_end_line()
{
    if (db_output_position >= db_max_width)
        db_printf("\n");
}
