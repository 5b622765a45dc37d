/*
 * Records of some dozen words that are copied or cleared often: registers, what is known of a
 * signal. Beyond 32 bytes the compiler makes a loop or a call of that, which takes a third longer.
 */
#pragma once

#include <cstddef>
#include <cstdint>

template <std::size_t Count>
struct [[gnu::may_alias]] few_words {
    std::uint32_t word[Count < 8 ? Count : 8];
};

template <std::size_t Count>
[[gnu::always_inline]] inline void copy_words(void *to, const void *from)
{
    auto *target = static_cast<few_words<Count> *>(to);
    auto *source = static_cast<const few_words<Count> *>(from);

    *target = *source;
    if constexpr (Count > 8)
        copy_words<Count - 8>(target + 1, source + 1);
}

template <std::size_t Count>
[[gnu::always_inline]] inline void clear_words(void *at)
{
    auto *target = static_cast<few_words<Count> *>(at);

    *target = {};
    if constexpr (Count > 8)
        clear_words<Count - 8>(target + 1);
}
