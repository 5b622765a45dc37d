/* Terminals, as far as those who print on them need them. */
#pragma once

struct tty;

extern "C" {
/* A character to the terminal's output; negative when it takes none. */
int tputchar(int c, int flags, tty *);
/* Whether the output queue has room, if need be after waiting for it. */
int ttycheckoutq(tty *, int wait);
}
