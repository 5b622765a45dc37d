/*
 * Compiles sequences, turns them back into text and feeds codes to the matcher, then tries the
 * limits of length and form. The same cnm_state serves all cases, as it points at the shared
 * table.
 */
#include "abi/errno.h"
#include "dev/console/magic.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

KTEST(sequences_are_compiled_and_found)
{
    static constexpr struct {
        const char *text;
        std::uint16_t first; /* entry */
        int typed[5];        /* ends with -1 */
        bool matches;
    } cases[] = {
        {"'\001", 0xff00, {CNC_BREAK, -1}, true},   {"abc", 0x0261, {'a', 'b', 'c', -1}, true},
        {"ab", 0x0261, {'a', 'a', 'b', -1}, false}, /* the second a does not begin anew */
        {"'\002''", 0x0200, {0, '\'', -1}, true},   {"", 0, {0, 0, -1}, false},
    };
    cnm_state m;
    char back[8];

    cn_init_magic(&m);
    for (const auto &c : cases) {
        KCHECK_EQ(cn_set_magic(c.text), 0);
        KCHECK_EQ(cn_magic[0], c.first);
        // The first size has just enough room for the text and its NUL, the second below is one
        // byte short.
        KCHECK_EQ(cn_get_magic(back, strlen(c.text) + 1), 0);
        KCHECK(strcmp(back, c.text) == 0);
        KCHECK_EQ(cn_get_magic(back, strlen(c.text)), EINVAL);
        bool matched = false;
        for (const int *code = c.typed; *code != -1; code++)
            matched = cn_check_magic(&m, *code);
        KCHECK_EQ(matched, c.matches);
        m.cnm_state = 0;
    }

    char text[130];
    memset(text, 'x', sizeof(text));
    text[127] = '\0';
    // 127 elements are the most that fit; with one more the text is refused.
    KCHECK_EQ(cn_set_magic(text), 0);
    text[127] = 'x';
    text[128] = '\0';
    KCHECK_EQ(cn_set_magic(text), EINVAL);
    KCHECK_EQ(cn_set_magic("a'"), EINVAL);
    // Both refused texts have left the table alone: it still begins with the x of the long
    // sequence, followed by place 1.
    KCHECK_EQ(cn_magic[0], 'x' | 1 << 9);
    // Replaces the test's long sequence by a single BREAK.
    KCHECK_EQ(cn_set_magic(CN_MAGIC_BREAK), 0);
}
