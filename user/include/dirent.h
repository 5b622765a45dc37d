#pragma once

#include "abi/dirent.h"

struct DIR;

extern "C" {
DIR *opendir(const char *path);
DIR *fdopendir(int fd); /* which belongs to it then; -1: null, and `errno` stays */
dirent *readdir(DIR *); /* null: that was all */
int closedir(DIR *);
}
