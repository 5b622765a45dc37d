/* Running programs. */
#pragma once

struct belonging;

extern const belonging text_file;
