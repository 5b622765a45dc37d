/* Single words of the current process's memory. */
#include "abi/errno.h"
#include "machine/copy.h"
#include "uvm/uio.h"

// The size of the word is also its alignment: 0x00400002 leaves 2 when divided by 4, so it is
// refused for a word, but it will do for a half word.
template <class T>
static inline bool is_aligned(user_ptr<T> user)
{
    return user.address() % sizeof(T) == 0;
}

// Every address is aligned for a byte, so there is nothing to check.
int ufetch_8(user_ptr<const std::uint8_t> user, std::uint8_t *value)
{
    return _ufetch_8(user, value);
}

int ufetch_16(user_ptr<const std::uint16_t> user, std::uint16_t *value)
{
    return is_aligned(user) ? _ufetch_16(user, value) : EFAULT;
}

int ufetch_32(user_ptr<const std::uint32_t> user, std::uint32_t *value)
{
    return is_aligned(user) ? _ufetch_32(user, value) : EFAULT;
}

int ustore_8(user_ptr<std::uint8_t> user, std::uint8_t value)
{
    return _ustore_8(user, value);
}

int ustore_16(user_ptr<std::uint16_t> user, std::uint16_t value)
{
    return is_aligned(user) ? _ustore_16(user, value) : EFAULT;
}

int ustore_32(user_ptr<std::uint32_t> user, std::uint32_t value)
{
    return is_aligned(user) ? _ustore_32(user, value) : EFAULT;
}

// With a misaligned address `found` is not written. Otherwise the caller learns from it whether
// the new word was stored: it was if `found` equals `old`.
int ucas_32(user_ptr<std::uint32_t> user, std::uint32_t old, std::uint32_t wanted,
            std::uint32_t *found)
{
    return is_aligned(user) ? __ucas_32(user, old, wanted, found) : EFAULT;
}

/* On this machine types of one size are one type. */
#pragma GCC diagnostic ignored "-Wattribute-alias"
#define SAME_AS(routine) __attribute__((alias(#routine)))

// An alias is a second name for the same code. It names a symbol defined in this file, which works
// by the plain name because uio.h declares these routines extern "C".
int ufetch_char(user_ptr<const unsigned char>, unsigned char *) SAME_AS(ufetch_8);
int ufetch_short(user_ptr<const unsigned short>, unsigned short *) SAME_AS(ufetch_16);
int ufetch_int(user_ptr<const unsigned>, unsigned *) SAME_AS(ufetch_32);
// Holds only where a long has 32 bits, like a pointer; a wider one would be fetched by half.
int ufetch_long(user_ptr<const unsigned long>, unsigned long *) SAME_AS(ufetch_32);
int ufetch_ptr(user_ptr<const user_ptr<void>>, user_ptr<void> *) SAME_AS(ufetch_32);
int ustore_char(user_ptr<unsigned char>, unsigned char) SAME_AS(ustore_8);
int ustore_short(user_ptr<unsigned short>, unsigned short) SAME_AS(ustore_16);
int ustore_int(user_ptr<unsigned>, unsigned) SAME_AS(ustore_32);
int ustore_long(user_ptr<unsigned long>, unsigned long) SAME_AS(ustore_32);
int ustore_ptr(user_ptr<user_ptr<void>>, user_ptr<void>) SAME_AS(ustore_32);
int ucas_int(user_ptr<unsigned>, unsigned, unsigned, unsigned *) SAME_AS(ucas_32);
// Relies on a user_ptr being passed just like a 32-bit integer, as do the other pointer routines.
int ucas_ptr(user_ptr<user_ptr<void>>, user_ptr<void>, user_ptr<void>, user_ptr<void> *)
    SAME_AS(ucas_32);
