/* Limits that programs rely on. */
#pragma once

inline constexpr int IOV_MAX = 1024; /* segments of one call */
