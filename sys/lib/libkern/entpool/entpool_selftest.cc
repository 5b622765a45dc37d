/*
 * Takes a zeroed pool through each entry's steps and compares the 16 bytes it then gives with the
 * stored answer. carry_out() also reports whether a sample was accepted or refused as the step
 * expects; the first mismatch of either kind ends the run with -1.
 */
#include "lib/libkern/entpool/entpool.h"

#include "lib/libkern/hex.h"
#include "lib/libkern/string.h"

/* What is done to an empty pool before 16 bytes are taken out. */
enum step : std::uint8_t {
    END,
    STIR,
    ENTER_SAMPLE, /* one byte 0xff; a stir follows */
    // Two length bytes and 164 zeros fill 166 places and leave one.
    ENTER_164,    /* zeros; a stir follows */
    // With their length bytes these take 128 and 39 places, exactly the 167 there are.
    FILL,         /* 127 and 38 zeros, without stirring */
    SAMPLE,       /* without stirring */
    NO_ROOM,      /* a sample that must be refused */
    EXTRACT_1,
    // One byte more than a single pass gives, so the extraction loop runs twice.
    EXTRACT_168,
};

struct known_answer {
    // Unused places are zero, which is END and does nothing.
    step steps[5];
    hex_bytes<16> output;
};

// Some entries reach one state by different routes and share an answer: after FILL, a sample
// permutes the full pool first, whether or not STIR came before.
static constexpr known_answer known_answers[] = {
    {{ENTER_SAMPLE}, "3b20f0e9ce94480797b616b5b5051ace"},
    {{ENTER_164, ENTER_SAMPLE}, "57496e287faaee6ca8b0f50b87aed6d6"},
    {{FILL, ENTER_SAMPLE}, "51720f5954e1afa81667fa3f8a195250"},
    {{FILL, STIR, ENTER_SAMPLE}, "51720f5954e1afa81667fa3f8a195250"},
    {{SAMPLE, STIR}, "3b20f0e9ce94480797b616b5b5051ace"},
    {{ENTER_164, NO_ROOM, STIR}, "952377e484ebaa2e6a99c252066ddfea"},
    {{FILL, NO_ROOM, STIR}, "8cdd1baf0ef6e91d513368388dad5584"},
    {{FILL, STIR, SAMPLE, STIR}, "51720f5954e1afa81667fa3f8a195250"},
    {{END}, "00000000000000000000000000000000"},
    {{ENTER_SAMPLE}, "3b20f0e9ce94480797b616b5b5051ace"},
    {{FILL}, "8cdd1baf0ef6e91d513368388dad5584"},
    {{EXTRACT_168, STIR}, "f6c114bb130aafedca0b352cf12b1a85"},
    {{EXTRACT_1, STIR, ENTER_SAMPLE}, "f94b05d18bcdb3d07727fe46f933b2a2"},
};

static bool carry_out(entpool *P, step what)
{
    static constexpr std::uint8_t sample = 0xff, zeros[164] = {};
    std::uint8_t output[168];

    switch (what) {
    case END:
        return true;
    case STIR:
        entpool_stir(P);
        return true;
    case ENTER_SAMPLE:
        entpool_enter(P, &sample, 1);
        entpool_stir(P);
        return true;
    case ENTER_164:
        entpool_enter(P, zeros, 164);
        entpool_stir(P);
        return true;
    case FILL:
        return entpool_enter_nostir(P, zeros, 127) && entpool_enter_nostir(P, zeros, 38);
    case SAMPLE:
        return entpool_enter_nostir(P, &sample, 1);
    case NO_ROOM:
        // If one place is left, the refused sample still puts a length byte of 0 there.
        return !entpool_enter_nostir(P, &sample, 1);
    case EXTRACT_1:
        entpool_extract(P, output, 1);
        return true;
    case EXTRACT_168:
        entpool_extract(P, output, 168);
        return true;
    }
    return false;
}

int entpool_selftest()
{
    for (const known_answer &known : known_answers) {
        entpool pool = {};
        std::uint8_t output[16];

        entpool_stir(&pool);
        for (step what : known.steps) {
            if (!carry_out(&pool, what))
                return -1;
        }
        entpool_extract(&pool, output, sizeof(output));
        if (memcmp(output, known.output, sizeof(output)) != 0)
            return -1;
    }
    return 0;
}
