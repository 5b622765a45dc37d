/* What this kernel calls itself. */
#pragma once

extern "C" {
extern const char copyright[];
extern const char version[]; /* a whole line */
extern const char ostype[];
extern const char osrelease[];
}
