#include "source.h"
#include "shell.h"
#include <stdio.h>
#include <unistd.h>

bool source::fill()
{
    if (fd_ == -1 || ended_)
        return false;
    if (prompts_)
        fprintf(stderr, in_command_ ? "> " : getuid() == 0 ? "# " : "$ ");
    const ssize_t count = read(fd_, buffer_, step_);
    if (count <= 0) {
        ended_ = true;
        return false;
    }
    in_command_ = true;
    at_ = buffer_;
    end_ = buffer_ + count;
    return true;
}
