/*
 * Assertions. They stay on in every image, so they check what the kernel itself
 * guarantees and never a value that came from outside.
 *
 * The text of a failed assertion is what the system's tools and people look for, so
 * the expression is written as that text reads, with NULL for a null pointer. Where the
 * code has to read otherwise, KASSERT_TEXT takes the text as an argument.
 */
#pragma once

#include "machine/assertion.h"
#include <cstddef>

extern "C" void kern_assert(const char *format, ...) __attribute__((format(printf, 1, 2), cold));

#define KASSERT_FORMAT "kernel %sassertion \"%s\" failed: file \"%s\", line %d "

#define KASSERT(condition) KASSERT_TEXT(condition, #condition)
#define KASSERT_TEXT(condition, text)                                                              \
    ((condition) ? (void)0 : (void)ASSERTION_FAILED(text, __FILE__, __LINE__))

/* With a message of its own behind the standard text. */
#define KASSERTMSG(condition, message, ...)                                                        \
    KASSERTMSG_TEXT(condition, #condition, message __VA_OPT__(, ) __VA_ARGS__)
#define KASSERTMSG_TEXT(condition, text, message, ...)                                             \
    ((condition) ? (void)0                                                                         \
                 : kern_assert(KASSERT_FORMAT message, "diagnostic ", text, __FILE__,              \
                               __LINE__ __VA_OPT__(, ) __VA_ARGS__))

extern "C" [[noreturn]] void panic(const char *format, ...)
    __attribute__((format(printf, 1, 2), cold));
