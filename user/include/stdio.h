#pragma once

extern "C" int rename(const char *from, const char *to) asm("__posix_rename");
