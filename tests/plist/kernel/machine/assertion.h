/* On the host an assertion that fails is an ordinary call. */
#pragma once

#define ASSERTION_FAILED(text, file, line)                                                         \
    kern_assert(KASSERT_FORMAT, "diagnostic ", text, file, line)
