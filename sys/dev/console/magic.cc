/*
 * Translates the magic sequence between its text form and the linked table that cn_check_magic()
 * walks, and offers the text as a sysctl. There is one table for all consoles, while each driver
 * keeps its own position in a cnm_state. Setting a sequence compiles it aside and copies it over
 * the table only when all of it is valid.
 */
#include "dev/console/magic.h"
#include "abi/errno.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "lib/libkern/string.h"

constinit std::uint16_t cn_magic[CN_MAGIC_SIZE] = {};

static constexpr char ESCAPE = '\'';
static constexpr char ESCAPED_BREAK = '\001', ESCAPED_NUL = '\002';

void cn_init_magic(cnm_state *m)
{
    m->cnm_state = 0;
    // The state points at the shared table, so a sequence set later applies without another call.
    m->cnm_magic = cn_magic;
}

void cn_destroy_magic(cnm_state *m)
{
    m->cnm_state = 0;
    // cn_check_magic() follows this pointer, so it must not be called again with this state before
    // cn_init_magic().
    m->cnm_magic = nullptr;
}

/* -1: the text ends with half an element. */
static int next_code(const char **text)
{
    const char c = *(*text)++;
    // The cast keeps bytes above 127 from turning negative, which would look like the -1 for an
    // error.
    if (c != ESCAPE)
        return static_cast<std::uint8_t>(c);
    if (**text == '\0')
        return -1;
    const char escaped = *(*text)++;
    return escaped == ESCAPED_BREAK ? CNC_BREAK
           : escaped == ESCAPED_NUL ? 0
                                    : static_cast<std::uint8_t>(escaped);
}

int cn_set_magic(const char *text)
{
    std::uint16_t compiled[CN_MAGIC_SIZE];
    unsigned count = 0;

    while (*text != '\0') {
        const int code = next_code(&text);
        // At most 127 elements fit, because the last place is kept for the closing zero.
        if (code < 0 || count == CN_MAGIC_SIZE - 1)
            return EINVAL;
        // "abc" becomes 0x0261, 0x0462 and 0xfe63: the code below, and above it 1, 2 and then
        // CN_MAGIC_LAST.
        compiled[count] = code | (*text != '\0' ? count + 1 : CN_MAGIC_LAST) << 9;
        count++;
    }
    // For an empty text this is the first entry. Having no successor, it never matches, which
    // turns the sequence off.
    compiled[count] = 0;
    memcpy(cn_magic, compiled, (count + 1) * sizeof(compiled[0]));
    return 0;
}

static const char *as_text(int code, char *plain)
{
    if (code == CNC_BREAK)
        return "'\001";
    if (code == 0)
        return "'\002";
    if (code == ESCAPE)
        return "''";
    plain[0] = code;
    return plain;
}

int cn_get_magic(char *text, std::size_t size)
{
    std::size_t length = 0;
    // The second byte stays zero and ends the string that as_text() makes of a plain character.
    char plain[2] = {};

    for (unsigned i = 0; i != CN_MAGIC_LAST && cn_magic[i] >> 9 != 0; i = cn_magic[i] >> 9)
        for (const char *c = as_text(cn_magic[i] & 0x1ff, plain); *c != '\0'; c++) {
            if (length == size)
                return EINVAL;
            text[length++] = *c;
        }
    // The size must leave room for the final NUL too.
    if (length == size)
        return EINVAL;
    text[length] = '\0';
    return 0;
}

static int sysctl_hw_cnmagic(const sysctl_request *request, const sysctlnode *node)
{
    char magic[CN_MAGIC_SIZE] = "";

    // A request that only writes skips this, so it does not depend on whether the current sequence
    // fits.
    if (request->oldp || !request->newp)
        if (int error = cn_get_magic(magic, sizeof(magic)))
            return error;
    int error = sysctl_lookup_in(request, node, magic);
    if (error != 0 || !request->newp)
        return error;
    return cn_set_magic(magic);
}

void sysctl_cnmagic_setup(sysctllog **)
{
    static constexpr int HW_CNMAGIC = 12;
    static constexpr sysctl_item items[] = {{.number = HW_CNMAGIC,
                                             .name = "cnmagic",
                                             .type = CTLTYPE_STRING,
                                             .flags = CTLFLAG_READWRITE | CTLFLAG_HEX,
                                             .size = CN_MAGIC_SIZE,
                                             .handler = sysctl_hw_cnmagic}};
    sysctl_create_items(CTL_HW, items);
}
