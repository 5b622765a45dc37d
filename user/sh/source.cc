#include "source.h"
#include "shell.h"
#include <err.h>
#include <errno.h>
#include <stdio.h>
#include <unistd.h>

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
        count = read(fd_, next, step_);
    } while (count == -1 && errno == EIO && prompts_ && regain_terminal());
    if (count == -1 && !prompts_ && errno != EINTR) {
        warn("commands");
        failed_ = true;
    }
    if (count <= 0) {
        ended_ = true;
        return false;
    }
    in_command_ = true;
    at_ = next;
    end_ = next + count;
    return true;
}
