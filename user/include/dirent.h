#pragma once

#include "abi/dirent.h"

struct DIR;

extern "C" {
DIR *opendir(const char *path);
dirent *readdir(DIR *); /* null: that was all */
int closedir(DIR *);
}
