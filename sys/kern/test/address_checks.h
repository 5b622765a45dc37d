/* What the test image's address checks think of a range. */
#pragma once

#include <cstddef>

bool may_be_touched(const void *, std::size_t);
