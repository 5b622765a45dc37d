/*
 * Transfers between the kernel and the current process's memory. A bad user address
 * gives EFAULT, whatever it is.
 */
#pragma once

#include "kern/base/user_ptr.h"
#include <cstdint>
#include <type_traits>

extern "C" {
int copyin(user_ptr<const void>, void *kernel, std::size_t length);
int copyout(const void *kernel, user_ptr<void>, std::size_t length);

/*
 * The same for who holds a lock: where a page would have to be brought in first, nothing waits for
 * it, and the result is EFAULT.
 */
int copyin_now(user_ptr<const void>, void *kernel, std::size_t length);
int copyout_now(const void *kernel, user_ptr<void>, std::size_t length);

/* And for the data of files: the quickest where it is some KiB. */
int copyin_file_now(user_ptr<const void>, void *kernel, std::size_t length);
int copyout_file_now(const void *kernel, user_ptr<void>, std::size_t length);

/* With the terminating NUL counted in *done. ENAMETOOLONG when none lies within the maximum. */
int copyinstr(user_ptr<const char>, void *kernel, std::size_t maximum, std::size_t *done);
int copyoutstr(const void *kernel, user_ptr<char>, std::size_t maximum, std::size_t *done);
int copyinstr_now(user_ptr<const char>, void *kernel, std::size_t maximum, std::size_t *done);

/* Kernel to kernel, where either side may be unmapped. */
int kcopy(const void *from, void *to, std::size_t length);

/* Single words, at an aligned address. 0 or EFAULT. */
int _ufetch_8(user_ptr<const std::uint8_t>, std::uint8_t *value);
int _ufetch_16(user_ptr<const std::uint16_t>, std::uint16_t *value);
int _ufetch_32(user_ptr<const std::uint32_t>, std::uint32_t *value);
int _ustore_8(user_ptr<std::uint8_t>, std::uint8_t);
int _ustore_16(user_ptr<std::uint16_t>, std::uint16_t);
int _ustore_32(user_ptr<std::uint32_t>, std::uint32_t);
int __ucas_32(user_ptr<std::uint32_t>, std::uint32_t expected, std::uint32_t wanted,
              std::uint32_t *found);
}

/* A whole record. */
template <class T>
int copyin(user_ptr<T> user, std::remove_const_t<T> *record)
{
    static_assert(!std::is_void_v<T>);
    return copyin(user, record, sizeof(T));
}

template <class T>
int copyout(const std::type_identity_t<T> &record, user_ptr<T> user)
{
    return copyout(&record, user, sizeof(T));
}
