/* What a descriptor of a pipe can do. */
#pragma once

#include "kern/descriptor/file.h"

int pipe_close(file *);

extern const fileops pipeops;
