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

/* Single words, at an aligned address. 0 or EFAULT. */
int _ufetch_8(const std::uint8_t *user, std::uint8_t *value);
int _ufetch_16(const std::uint16_t *user, std::uint16_t *value);
int _ufetch_32(const std::uint32_t *user, std::uint32_t *value);
int _ustore_8(std::uint8_t *user, std::uint8_t);
int _ustore_16(std::uint16_t *user, std::uint16_t);
int _ustore_32(std::uint32_t *user, std::uint32_t);
int __ucas_32(volatile std::uint32_t *user, std::uint32_t expected, std::uint32_t wanted,
              std::uint32_t *found);
}

/* A whole record, at an address that a program gave. */
template <class T>
int copyin(std::uint32_t user, T *record)
{
    return copyin(reinterpret_cast<const void *>(user), record, sizeof(T));
}

template <class T>
int copyout(const T &record, std::uint32_t user)
{
    return copyout(&record, reinterpret_cast<void *>(user), sizeof(T));
}
