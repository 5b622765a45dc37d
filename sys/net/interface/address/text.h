/*
 * Link-level addresses as text. The results are the lengths of the whole text, which is cut where
 * the buffer ends.
 */
#pragma once

#include "abi/if_dl.h"

extern "C" {
/* 00:1a:2b. The second form gives the buffer, for use among the arguments of printf(). */
int lla_snprintf1(char *buffer, std::size_t size, const void *address, std::size_t length);
char *lla_snprintf(char *buffer, std::size_t size, const void *address, std::size_t length);

/* lo0/24#00:1a:2b, from its name, type and address; and [lo0/24#]:1 with the interface's index. */
int dl_print(char *buffer, std::size_t size, const sockaddr_dl *);
int sdl_print(char *buffer, std::size_t size, const void *sdl);
}
