/* Names that others chose, on their way to a terminal. */
#pragma once

#include "lib/libkern/text.h"
#include <string.h>
#include <unistd.h>

/*
 * The name of a file for the standard output. On a terminal it brings no control characters; who
 * reads a pipe or a file gets it as it is. Programs with many names ask once where they go.
 */
class shown_name
{
public:
    explicit shown_name(const char *name, bool on_terminal = isatty(1)) : text_(name)
    {
        if (!on_terminal)
            return;
        strlcpy(copy_, name, sizeof(copy_));
        silence_controls(copy_);
        text_ = copy_;
    }
    shown_name(const shown_name &) = delete;
    shown_name &operator=(const shown_name &) = delete;

    const char *text() const { return text_; }

private:
    const char *text_;
    char copy_[2048]; /* longer than any path */
};
