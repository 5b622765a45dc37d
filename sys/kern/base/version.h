/* What this kernel calls itself. */
#pragma once

extern "C" {
extern const char copyright[];
extern const char version[]; /* a whole line */
extern const char ostype[];
extern const char osrelease[];
extern const char kernel_ident[];            /* its configuration, named after the board */
inline constexpr int osrevision = 100000000; /* one number that grows with every release */
}
