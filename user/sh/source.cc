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
    ssize_t count;
    do {
        if (prompts_)
            fprintf(stderr, in_command_ ? "> " : getuid() == 0 ? "# " : "$ ");
        count = read(fd_, buffer_, step_);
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
    at_ = buffer_;
    end_ = buffer_ + count;
    return true;
}
