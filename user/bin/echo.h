/* What echo does, as a program and in the shell. */
#pragma once

#include "../lib/format.h"
#include <string.h>

/*
 * Adds what a backslash and the characters behind it stand for, and gives the last of them. Octal
 * digits have a zero before them, but not in the format of printf.
 */
inline const char *add_escaped(written_text &text, const char *at, bool in_format = false)
{
    static constexpr char letters[] = "\\abefnrtv", characters[] = "\\\a\b\033\f\n\r\t\v";

    if (at[1] == '0' || (in_format && at[1] > '0' && at[1] < '8')) {
        at += !in_format;
        const char *const end = at + 3;
        char octal = 0;
        for (; at != end && at[1] >= '0' && at[1] < '8'; at++)
            octal = char(8 * octal + at[1] - '0');
        text.add(octal);
        return at;
    }
    const char *const letter = at[1] != '\0' ? strchr(letters, at[1]) : nullptr;
    text.add(letter ? characters[letter - letters] : '\\');
    return letter ? at + 1 : at;
}

/* echo [-en] [WORD]... In one piece: several may write to a file at once. */
inline void echo(char **words, const volatile bool &stopped)
{
    bool line = true, escapes = false;
    written_text text(1);

    /* Any other word with a dash is text. */
    for (; words[1] && words[1][0] == '-' && words[1][1] != '\0'; words++) {
        if (words[1][1 + strspn(words[1] + 1, "enE")] != '\0')
            break;
        line = line && !strchr(words[1], 'n');
        escapes = escapes || strchr(words[1], 'e');
    }
    while (*++words) {
        for (const char *at = *words; *at && !stopped; at++)
            if (escapes && *at == '\\')
                at = add_escaped(text, at);
            else
                text.add(*at);
        if (words[1])
            text.add(' ');
    }
    if (line)
        text.add('\n');
}
