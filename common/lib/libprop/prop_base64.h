/* Bytes as text in base64, on one line and padded. */
#pragma once

#include <cstddef>

constexpr std::size_t base64_size(std::size_t size)
{
    return (size + 2) / 3 * 4;
}

/* Writes base64_size() characters. */
void base64_encode(char *text, const void *bytes, std::size_t size);

/*
 * Reads up to the next '<', and white space anywhere. Without `bytes` it only counts; else
 * there must be room for all. Returns where the '<' is, or null for a bad text.
 */
const char *base64_decode(const char *text, void *bytes, std::size_t *size);
