#pragma once

/* Stands once in the program. */
#define MARK "unchanged since it was made"

constexpr int CHANGED_PROGRAM_RAN = 200;
