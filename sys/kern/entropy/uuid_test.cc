/*
 * Checks the text and both stored forms of a fixed identifier, then the marks of new ones and the
 * counts that the system call refuses. The fixed one is encoded, compared with bytes written out
 * by hand, and decoded again, so an error made alike in both directions shows as well.
 */
#include "kern/entropy/syscalls.h"
#include "kern/entropy/uuid.h"

#include "abi/errno.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

/* One identifier in all its forms. */
static constexpr uuid sample = {0x01020304, 0x0506, 0x4708,
                                0x89,       0x0a,   {0x0b, 0x0c, 0x0d, 0x0e, 0x0f, 0x10}};
static constexpr char sample_text[] = "01020304-0506-4708-890a-0b0c0d0e0f10";
// All sixteen bytes differ, so a swapped or misplaced one cannot go unnoticed.
static constexpr std::uint8_t sample_be[16] = {1,    2,  3,  4,  5,  6,  0x47, 8,
                                               0x89, 10, 11, 12, 13, 14, 15,   16};
static constexpr std::uint8_t sample_le[16] = {4,    3,  2,  1,  6,  5,  8,  0x47,
                                               0x89, 10, 11, 12, 13, 14, 15, 16};

KTEST(forms_of_one_identifier)
{
    char text[37];
    KCHECK_EQ(uuid_snprintf(text, sizeof(text), &sample), 36);
    KCHECK_EQ(strcmp(text, sample_text), 0);

    const struct {
        void (*encode)(void *, const uuid *);
        void (*decode)(const void *, uuid *);
        const std::uint8_t *bytes;
    } forms[] = {{uuid_enc_le, uuid_dec_le, sample_le}, {uuid_enc_be, uuid_dec_be, sample_be}};
    for (const auto &form : forms) {
        std::uint8_t bytes[17]; /* at an odd address */
        uuid back;
        form.encode(bytes + 1, &sample);
        KCHECK_EQ(memcmp(bytes + 1, form.bytes, 16), 0);
        form.decode(bytes + 1, &back);
        KCHECK_EQ(memcmp(&back, &sample, sizeof(uuid)), 0);
    }
}

KTEST(new_ones_say_that_they_are_random)
{
    uuid made[16];
    uuidgen(made, 16);
    for (unsigned i = 0; i < 16; i++) {
        // Shifting leaves just the forced bits: 4 from 0x4000 to 0x4fff, and 2 from 0x80 to 0xbf.
        KCHECK_EQ(made[i].time_hi_and_version >> 12, 4);
        KCHECK_EQ(made[i].clock_seq_hi_and_reserved >> 6, 2);
        KCHECK(i == 0 || memcmp(&made[i], &made[i - 1], sizeof(uuid)) != 0);
    }

    constexpr int refused[] = {0, -1, 2049};
    for (int count : refused) {
        // The null store does no harm, as the count is refused before anything is copied out.
        sys_uuidgen_args args = {nullptr, count};
        KCHECK_EQ(sys_uuidgen(nullptr, &args, nullptr), EINVAL);
    }
}
