/*
 * Converts records between today's form and an old one by walking a table of rules, each of which
 * names one field's place and size in both. Numbers pass through a 64-bit value, where they are
 * widened, capped or scaled, and byte fields are copied directly. The timespec functions at the
 * end do the same to and from a program's memory.
 */
#include "compat/common/records.h"
#include "kern/base/assert.h"
#include "lib/libkern/string.h"

/* The machine's numbers begin with their highest byte. */
static std::int64_t read_number(const void *from, std::size_t size, bool is_signed)
{
    std::int64_t number = 0;

    memcpy(reinterpret_cast<char *>(&number) + sizeof(number) - size, from, size);
    const int unused = int(8 * (sizeof(number) - size));
    // Shifting up and back spreads the sign: four bytes of 0xff give -1 when signed and 0xffffffff
    // when not. The size must be from 1 to 8.
    return is_signed ? std::int64_t(std::uint64_t(number) << unused) >> unused : number;
}

// Keeps the low bytes and drops the rest without an error: 0x100000001 written to four bytes is 1.
static void write_number(std::int64_t number, void *to, std::size_t size)
{
    memcpy(to, reinterpret_cast<const char *>(&number) + sizeof(number) - size, size);
}

// As the records may share an address, each value is read whole before it is written. A table used
// that way must not overwrite a field that a later rule reads.
void write_old_record(old_field_rules rules, const void *now, void *old)
{
    for (const old_field_rule &rule : rules) {
        const char *from = static_cast<const char *>(now) + rule.now_at;
        char *to = static_cast<char *>(old) + rule.old_at;

        if (rule.kind == old_field::BYTES) {
            memmove(to, from, rule.old_size);
            continue;
        }
        std::int64_t number = read_number(from, rule.now_size, rule.kind != old_field::UNSIGNED);
        // Only the top is capped: 0x100000000 becomes 0x7fffffff, not 0.
        if (rule.kind == old_field::CAPPED && number > INT32_MAX)
            number = INT32_MAX;
        // Division drops the remainder, so 1999 nanoseconds are 1 microsecond.
        if (rule.kind == old_field::MICROSECONDS)
            number /= 1000;
        write_number(number, to, rule.old_size);
    }
}

void read_old_record(old_field_rules rules, const void *old, void *now)
{
    for (const old_field_rule &rule : rules) {
        const char *from = static_cast<const char *>(old) + rule.old_at;
        char *to = static_cast<char *>(now) + rule.now_at;

        if (rule.kind == old_field::BYTES) {
            memcpy(to, from, rule.old_size);
            continue;
        }
        std::int64_t number = read_number(from, rule.old_size, rule.kind != old_field::UNSIGNED);
        // The largest old value may have stood for anything larger, so it becomes the largest of
        // today.
        if (rule.kind == old_field::CAPPED && number == INT32_MAX)
            number = INT64_MAX;
        if (rule.kind == old_field::MICROSECONDS)
            number *= 1000;
        write_number(number, to, rule.now_size);
    }
}

// The size is that of today's record at the destination; what is read from the program is a
// timespec50.
int copyin_timespec50(user_ptr<const void> from, void *to, std::size_t size [[maybe_unused]])
{
    KASSERT(size == sizeof(timespec));
    return copyin_old(from.as<const timespec50>(), static_cast<timespec *>(to));
}

int copyout_timespec50(const void *from, user_ptr<void> to, std::size_t size [[maybe_unused]])
{
    KASSERT(size == sizeof(timespec));
    return copyout_old(*static_cast<const timespec *>(from), to.as<timespec50>());
}
