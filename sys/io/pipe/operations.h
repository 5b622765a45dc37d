/* What a descriptor of a pipe can do. */
#pragma once

#include "io/descriptor/file.h"

struct pipe;

inline pipe *pipe_of(const file *fp)
{
    return static_cast<pipe *>(fp->f_data);
}

int pipe_close(file *);
int pipe_ioctl(file *, unsigned long command, void *data);

extern const fileops pipeops;
