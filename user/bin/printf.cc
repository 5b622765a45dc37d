/*
 * printf FORMAT [WORD]...: the words in the places that the format has for them, and the same again
 * while there are more words.
 */
#include "echo.h"
#include "numbers.h"
#include <climits>
#include <err.h>
#include <stdio.h>
#include <stdlib.h>

// Hands one value to a format that main puts together only as it runs.
static void add(written_text &text, const char *format, ...)
{
    va_list values;
    va_start(values, format);
    text.format(format, values);
    va_end(values);
}

int main(int, char **words)
{
    if (words[1] && strcmp(words[1], "--") == 0)
        words++;
    if (!words[1])
        errx(2, "usage: printf FORMAT [WORD]...");
    // The format is used once even without words. A format with no places never moves `next` from
    // `first`, and the test at the end of the loop needs that to stop instead of repeating it
    // forever.
    char **const first = words + 2, **next = first;
    written_text text(1);
    int status = 0;

    do {
        for (const char *at = words[1]; *at; at++) {
            if (*at == '\\') {
                at = add_escaped(text, at, true);
                continue;
            }
            // A plain character stops the test before `at` moves; of %% only the second sign is
            // added.
            if (*at != '%' || *++at == '%') {
                text.add(*at);
                continue;
            }
            const int length = int(strspn(at, "-+ #0123456789."));
            char place[32];
            // A place without a word gets an empty text, which makes 0 for a number.
            const char kind = at[length], *const value = *next ? *next++ : "";
            // `kind` is tested first because strchr also finds the zero that ends its text, so a %
            // at the end of the format is refused.
            const bool is_number = kind && strchr("diouxX", kind);
            if ((!is_number && (!kind || !strchr("bcs", kind))) || length > 20)
                errx(1, "%%%s: not known in a format", at);
            // At most 20 signs, with %, ll, the kind and the final zero, make 25 bytes. For %-5d
            // this gives %-5lld, as `number` is a long long.
            snprintf(place, sizeof(place), "%%%.*s%s%c", length, at, is_number ? "ll" : "", kind);
            at += length;
            if (is_number) {
                long long number = 0;
                if (*value && !read_number(value, LLONG_MIN, LLONG_MAX, &number, 0)) {
                    warnx("%s: not a number", value);
                    status = 1;
                }
                add(text, place, number);
            } else if (kind == 's') {
                add(text, place, value);
            } else if (kind == 'c') {
                add(text, place, *value);
            } else {
                for (const char *c = value; *c; c++)
                    if (*c == '\\')
                        c = add_escaped(text, c);
                    else
                        text.add(*c);
            }
        }
    } while (next != first && *next);
    return status;
}
