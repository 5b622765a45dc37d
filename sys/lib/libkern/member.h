/* From a member back to the record that it is in. */
#pragma once

#include <cstdint>

template <class T, auto Member, class Pointer>
inline T *record_of(const Pointer *member)
{
    /* No record lies there: only the distance to its member matters. */
    constexpr std::uintptr_t probe = 4096;
    std::uintptr_t distance =
        reinterpret_cast<std::uintptr_t>(&(reinterpret_cast<T *>(probe)->*Member)) - probe;
    return reinterpret_cast<T *>(reinterpret_cast<std::uintptr_t>(member) - distance);
}
