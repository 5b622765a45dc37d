/*
 * What the message digests have in common: they take a message block by block, and end it
 * with a 1 bit, zeros and its length in bits, which fills the last two words of a block.
 *
 * `compress` takes in one block. It gets blocks that are aligned for whole words.
 */
#pragma once

#include "lib/libkern/byteorder.h"
#include "lib/libkern/string.h"
#include <cstddef>
#include <cstdint>

/* A message's length in bits, low word first. */
template <class Word>
inline void count_bits(Word (&count)[2], std::size_t length)
{
    Word before = count[0];
    count[0] += Word(length) << 3;
    count[1] += (Word(length) >> (8 * sizeof(Word) - 3)) + (count[0] < before);
}

/* `used` bytes wait in the buffer, always less than a block. */
template <auto compress, class Word, std::size_t Size>
inline void absorb_message(Word *state, std::uint8_t (&buffer)[Size], std::size_t used,
                           const void *data, std::size_t length)
{
    auto *from = static_cast<const std::uint8_t *>(data);
    if (used != 0) {
        std::size_t room = Size - used;
        if (length < room) {
            memcpy(buffer + used, from, length);
            return;
        }
        memcpy(buffer + used, from, room);
        compress(state, reinterpret_cast<const Word *>(buffer));
        from += room;
        length -= room;
    }

    bool aligned = reinterpret_cast<std::uintptr_t>(from) % alignof(Word) == 0;
    for (; length >= Size; from += Size, length -= Size) {
        const std::uint8_t *block = from;
        if (!aligned)
            block = static_cast<const std::uint8_t *>(memcpy(buffer, from, Size));
        compress(state, reinterpret_cast<const Word *>(block));
    }
    memcpy(buffer, from, length);
}

/* The two words of the length come in the order and the byte order in which they are hashed. */
template <auto compress, class Word, std::size_t Size>
inline void finish_message(Word *state, std::uint8_t (&buffer)[Size], std::size_t used, Word first,
                           Word second)
{
    constexpr std::size_t room = Size - 2 * sizeof(Word);
    auto *words = reinterpret_cast<Word *>(buffer);

    buffer[used++] = 0x80;
    if (used > room) {
        memset(buffer + used, 0, Size - used);
        compress(state, words);
        used = 0;
    }
    memset(buffer + used, 0, room - used);
    words[room / sizeof(Word)] = first;
    words[room / sizeof(Word) + 1] = second;
    compress(state, words);
}
