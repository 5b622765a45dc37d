/* The functions that create the subsystems' nodes when the system starts. */
#pragma once

#include <span>

struct sysctllog;

using sysctl_setup_function = void(sysctllog **);

extern const std::span<sysctl_setup_function *const> sysctl_setup_functions;
