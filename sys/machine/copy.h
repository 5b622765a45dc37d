/*
 * Transfers between the kernel and the current process's memory. A bad user address
 * gives EFAULT, whatever it is.
 */
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {
int copyin(const void *user, void *kernel, std::size_t length);
int copyout(const void *kernel, void *user, std::size_t length);

/* With the terminating NUL counted in *done. ENAMETOOLONG when none lies within the maximum. */
int copyinstr(const void *user, void *kernel, std::size_t maximum, std::size_t *done);
int copyoutstr(const void *kernel, void *user, std::size_t maximum, std::size_t *done);

/* Kernel to kernel, where either side may be unmapped. */
int kcopy(const void *from, void *to, std::size_t length);
}
