/*
 * Builds values from bytes of memory and takes them apart again, the most significant byte first.
 * The readers rest on db_get_value: the one for 8 bytes joins two of its words, and those for
 * symbols look up an address and fetch the word there.
 */
#include "ddb/access.h"
#include "arch/mips/ddb/machine.h"
#include "ddb/symbol.h"
#include "kern/base/printf.h"

db_value db_get_value(std::uint32_t address, int size, bool is_signed)
{
    unsigned char bytes[sizeof(db_value)];
    std::uint32_t value = 0;

    db_read_bytes(address, size, reinterpret_cast<char *>(bytes));
    for (int i = 0; i < size; i++)
        value = value << 8 | bytes[i];
    if (is_signed && size > 0 && size < int(sizeof(value))) {
        // Flipping the sign bit and subtracting it extends the sign: the single byte 0xff becomes
        // 0x7f, and less 0x80 that is 0xffffffff, or -1.
        const std::uint32_t sign = 1u << (8 * size - 1);
        value = (value ^ sign) - sign;
    }
    return db_value(value);
}

long long db_get_qvalue(std::uint32_t address, int size, bool is_signed)
{
    if (size < 8) {
        const db_value value = db_get_value(address, size, is_signed);
        // The way through the unsigned type keeps 0xffffffff at 4294967295; widened directly it
        // would be -1.
        return is_signed ? value : static_cast<long long>(std::uint32_t(value));
    }
    if (size > 8)
        db_error("unnsupported size\n");
    const auto high = std::uint32_t(db_get_value(address, 4, false));
    const auto low = std::uint32_t(db_get_value(address + 4, 4, false));
    return static_cast<long long>(std::uint64_t{high} << 32 | low);
}

void db_put_value(std::uint32_t address, int size, db_value value)
{
    char bytes[sizeof(db_value)];

    // From the back, as the lowest byte of the value belongs at the highest address.
    for (int i = size; i > 0; i--) {
        bytes[i - 1] = char(value);
        value >>= 8;
    }
    db_write_bytes(address, size, bytes);
}

static std::uint32_t read_symbol(const char *name, const char *caller)
{
    db_value address;

    if (!db_value_of_name(name, &address)) {
        db_printf("%s: cannot find `%s'\n", caller, name);
        db_error(nullptr);
    }
    return std::uint32_t(db_get_value(std::uint32_t(address), sizeof(std::uint32_t), false));
}

std::uint32_t db_read_ptr(const char *name)
{
    return read_symbol(name, "db_read_ptr");
}

int db_read_int(const char *name)
{
    return int(read_symbol(name, "db_read_int"));
}

void db_print_loc_and_inst(std::uint32_t address)
{
    db_printsym(address, DB_STGY_XTRN, db_printf);
    db_printf(":\t");
    db_disasm(address, false);
}
