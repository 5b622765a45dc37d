#pragma once

#include "abi/spawn.h"

/* Gives the error as its result. */
extern "C" int posix_spawn(pid_t *, const char *path, const posix_spawn_file_actions_t *,
                           const posix_spawnattr_t *, const char *const *arguments,
                           const char *const *environment);
