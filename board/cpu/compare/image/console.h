/* The serial port that both machines have at the same place. */
#pragma once

using u32 = unsigned int;

inline volatile unsigned char *const port = reinterpret_cast<unsigned char *>(0xb80003f8);

inline void put(char c)
{
    while (!(port[5] & 0x20))
        ;
    port[0] = c;
}

inline void put(const char *text)
{
    while (*text)
        put(*text++);
}

inline void put_hex(u32 value)
{
    for (int shift = 28; shift >= 0; shift -= 4)
        put("0123456789abcdef"[value >> shift & 15]);
}
