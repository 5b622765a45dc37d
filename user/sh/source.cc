#include "source.h"
#include "shell.h"
#include <err.h>
#include <errno.h>
#include <stdio.h>
#include <unistd.h>

/*
 * What some terminals send for backspace is another character than the one that the kernel erases
 * with. Then it is in the line; for the next one the kernel knows it. Returns what is left.
 */
static ssize_t erase_characters(char *line, ssize_t count)
{
    ssize_t left = 0;

    for (ssize_t i = 0; i < count; i++) {
        if (line[i] != '\b' && line[i] != '\177') {
            line[left++] = line[i];
            continue;
        }
        set_erase_character(line[i]);
        while (left > 0 && (line[left - 1] & 0xc0) == 0x80) /* in UTF-8 it goes on */
            left--;
        left -= left > 0;
    }
    return left;
}

bool source::fill()
{
    if (fd_ == -1 || ended_)
        return false;
    if (at_)
        buffer_[0] = at_[-1];
    char *const next = buffer_ + 1;
    ssize_t count;
    do {
        if (prompts_)
            fprintf(stderr, in_command_ ? "> " : getuid() == 0 ? "# " : "$ ");
        do
            count = read(fd_, next, step_);
        while (count == -1 && errno == EAGAIN && let_wait(fd_));
    } while (count == -1 && errno == EIO && prompts_ && regain_terminal());
    if (count == -1 && !prompts_ && errno != EINTR) {
        warn("commands");
        failed_ = true;
    }
    if (prompts_)
        count = erase_characters(next, count);
    if (count <= 0) {
        ended_ = true;
        return false;
    }
    in_command_ = true;
    at_ = next;
    end_ = next + count;
    return true;
}
