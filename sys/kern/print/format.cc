/* The printf formatter. */
#include "kern/alloc/kmem.h"
#include "kern/print/kprintf.h"
#include "lib/libkern/string.h"
#include "lib/libkern/text.h"

namespace
{

/* Every digit of a 64-bit number in octal, and the leading 0 of the alternate form. */
constexpr int WORK_SIZE = 23;

enum class length { normal, half, wide };

/* What stands between the % and the conversion's letter. */
struct conversion {
    bool left;
    bool zeros;
    bool alternate;
    char sign; /* what non-negative numbers get in its place; 0: nothing */
    int width;
    int precision; /* -1: none */
    length size;
};

class formatter
{
public:
    formatter(int flags, void *sink, char *buffer, va_list args)
        : flags_(flags), sink_(sink), at_(buffer), end_(nullptr)
    {
        // Works on a copy, because callers such as vasprintf() and log_record() format the same
        // list twice.
        va_copy(args_, args);
        // Without a buffer both pointers stay null, so put() stores nothing and the text is only
        // counted. With a buffer but no `sink` the end is the highest address, which is no limit.
        if (flags == KPR_BUFONLY && buffer)
            end_ = sink ? *static_cast<char **>(sink) : reinterpret_cast<char *>(UINTPTR_MAX);
    }
    ~formatter() { va_end(args_); }

    int run(const char *format);
    char *position() const { return at_; }

private:
    void put(char c)
    {
        // The cast matters: a byte such as 0xc3 in a signed char would widen to a negative int,
        // whose top bit is KLOG_PRI, and putchar() would take it for a priority.
        if (flags_ != KPR_BUFONLY)
            putchar(static_cast<unsigned char>(c), flags_, static_cast<tty *>(sink_));
        else if (at_ < end_)
            *at_++ = c;
    }
    // A count of 0 or less writes nothing; field() relies on that for text wider than its field.
    void fill(char c, int count)
    {
        while (count-- > 0)
            put(c);
    }

    void put_text(const char *text, int size);

    const char *options(const char *format, conversion &);
    int convert(char letter, conversion &);
    int string(const conversion &);
    int number(std::uint64_t value, unsigned base, const char *digits, const char *prefix,
               conversion &);
    int field(const char *prefix, const char *text, int size, int zeros, const conversion &);

    std::uint64_t unsigned_argument(length);
    std::int64_t signed_argument(length);

    int flags_;
    void *sink_;
    char *at_;
    char *end_;
    va_list args_;
    bool is_composed_ = false; /* the whole message is one text */
};

constexpr char lower_digits[] = "0123456789abcdef";
constexpr char upper_digits[] = "0123456789ABCDEF";

int formatter::run(const char *format)
{
    int produced = 0;

    // With a format of just "%s" the caller has built the whole message, so put_text() lets its
    // newlines stand.
    is_composed_ = strcmp(format, "%s") == 0;
    for (;;) {
        for (; *format != '%'; format++, produced++) {
            if (*format == '\0')
                return produced;
            put(*format);
        }
        conversion c{};
        c.precision = -1;
        format = options(format + 1, c);
        if (*format == '\0')
            return produced;
        produced += convert(*format++, c);
    }
}

const char *formatter::options(const char *format, conversion &c)
{
    // Moves `format` past the digits itself, hence the `continue` after its uses instead of the
    // step at the loop's end. No digits give 0, so "%.d" has precision 0.
    auto decimal = [&format] {
        int value = 0;
        while (*format >= '0' && *format <= '9')
            value = value * 10 + (*format++ - '0');
        return value;
    };

    for (;;) {
        switch (*format) {
        case '-':
            c.left = true;
            break;
        case '+':
            c.sign = '+';
            break;
        case ' ':
            if (c.sign == 0)
                c.sign = ' ';
            break;
        case '#':
            c.alternate = true;
            break;
        // The 0 of "%10d" does not come here, as decimal() takes it together with the 1.
        case '0':
            c.zeros = true;
            break;
        case '*':
            c.width = va_arg(args_, int);
            // A negative width from an argument means left-aligned: -4 becomes `left` and 4.
            if (c.width < 0) {
                c.left = true;
                c.width = -c.width;
            }
            break;
        case '1' ... '9':
            c.width = decimal();
            continue;
        case '.':
            format++;
            if (*format != '*') {
                c.precision = decimal();
                continue;
            }
            c.precision = va_arg(args_, int);
            if (c.precision < 0)
                c.precision = -1;
            break;
        case 'h':
            c.size = length::half;
            break;
        case 'l':
            // A single l changes nothing, since a long is as wide as an int; only ll asks for 64
            // bits.
            if (format[1] == 'l') {
                format++;
                c.size = length::wide;
            }
            break;
        case 'q':
        case 'j':
            c.size = length::wide;
            break;
        case 't': /* pointer differences, sizes and longs are as wide as an int */
        case 'z':
            break;
        default:
            return format;
        }
        format++;
    }
}

std::uint64_t formatter::unsigned_argument(length size)
{
    if (size == length::wide)
        return va_arg(args_, std::uint64_t);
    // Short arguments arrive widened to int, so a whole one is taken and then cut: 0x1ffff becomes
    // 0xffff.
    unsigned value = va_arg(args_, unsigned);
    return size == length::half ? static_cast<std::uint16_t>(value) : value;
}

std::int64_t formatter::signed_argument(length size)
{
    if (size == length::wide)
        return va_arg(args_, std::int64_t);
    int value = va_arg(args_, int);
    return size == length::half ? static_cast<std::int16_t>(value) : value;
}

int formatter::convert(char letter, conversion &c)
{
    switch (letter) {
    case 'd':
    case 'i':
    case 'D': {
        std::int64_t value = signed_argument(c.size);
        const char sign[] = {value < 0 ? '-' : c.sign, '\0'};
        // Negating as unsigned also works for INT64_MIN, whose magnitude of 2^63 no std::int64_t
        // can hold.
        std::uint64_t magnitude = value;
        return number(value < 0 ? -magnitude : magnitude, 10, lower_digits, sign, c);
    }
    case 'u':
    case 'U':
        return number(unsigned_argument(c.size), 10, lower_digits, "", c);
    case 'o':
    case 'O':
        return number(unsigned_argument(c.size), 8, lower_digits, "", c);
    case 'x':
    case 'X': {
        std::uint64_t value = unsigned_argument(c.size);
        bool upper = letter == 'X';
        const char *prefix = c.alternate && value != 0 ? (upper ? "0X" : "0x") : "";
        return number(value, 16, upper ? upper_digits : lower_digits, prefix, c);
    }
    case 'p':
        return number(reinterpret_cast<std::uintptr_t>(va_arg(args_, void *)), 16, lower_digits,
                      "0x", c);
    case 's':
        return string(c);
    case 'n':
        /* A way to write to memory through a format: the pointer is taken and not used. */
        (void)va_arg(args_, void *);
        return 0;
    case 'c':
        letter = static_cast<char>(va_arg(args_, int));
        [[fallthrough]];
    // An unknown letter prints itself and takes no argument: "%y" gives y. A %c arrives here with
    // its character in `letter`.
    default:
        return field("", &letter, 1, 0, c);
    }
}

/*
 * Others choose many names in messages, and none is to steer a terminal, nor to forge a line there.
 * A single byte may be part of a longer text. What has no sink of the kernel is a program's own.
 */
void formatter::put_text(const char *text, int size)
{
    for (int i = 0, length = 1; i < size; i += length) {
        const bool is_safe = flags_ == KPR_BUFONLY || flags_ == 0 || size == 1;
        const unsigned c = is_safe ? ' ' : decode_character(text + i, size - i, &length);
        // A control character becomes one '?' for each of its bytes, so the number of characters
        // that field() counted stays right.
        for (int j = i; j < i + length; j++)
            put(is_control(c) && c != '\t' && !(c == '\n' && is_composed_) ? '?' : text[j]);
    }
}

int formatter::string(const conversion &c)
{
    const char *text = va_arg(args_, const char *);
    if (!text)
        text = "(null)";
    int size = 0;
    // The precision is compared first, so that "%.3s" never reads a fourth byte of an array
    // without a terminator. With -1 only the terminator ends the loop.
    while (size != c.precision && text[size] != '\0')
        size++;
    return field("", text, size, 0, c);
}

int formatter::number(std::uint64_t value, unsigned base, const char *digits, const char *prefix,
                      conversion &c)
{
    char work[WORK_SIZE];
    char *const end = work + WORK_SIZE;
    char *first = end;

    // Zero with a precision of 0 has no digits at all: "%4.0d" gives four blanks.
    if (value != 0 || c.precision != 0) {
        /* Most numbers are small; dividing 64 bits is a call. */
        for (; value > UINT32_MAX; value /= base)
            *--first = digits[value % base];
        // Above 32 bits, dividing by at most 16 cannot reach 0, so the loop below never adds a
        // needless leading 0. For 4294967296 in decimal the 6 is written first and 429496729 is
        // left.
        auto low = static_cast<std::uint32_t>(value);
        do {
            *--first = digits[low % base];
        } while ((low /= base) != 0);
        if (base == 8 && c.alternate && *first != '0')
            *--first = '0';
    }
    int size = end - first;
    // A precision sets the number of digits, so the 0 flag no longer counts; the difference below
    // is negative when there are digits enough, and field() then adds none.
    if (c.precision >= 0)
        c.zeros = false;
    return field(prefix, first, size, c.precision - size, c);
}

/* Lay out: blanks, sign or prefix, zeros, the text, blanks. Returns the field's length. */
int formatter::field(const char *prefix, const char *text, int size, int zeros, const conversion &c)
{
    int used = size + (zeros > 0 ? zeros : 0);
    for (const char *p = prefix; *p != '\0'; p++)
        used++;
    // For "%05d" and -7, `used` is 2 and `padding` 3: the zeros go after the sign, giving -0007,
    // while blanks would go before it.
    int padding = c.width - used;

    if (!c.left && !c.zeros)
        fill(' ', padding);
    while (*prefix != '\0')
        put(*prefix++);
    if (!c.left && c.zeros)
        fill('0', padding);
    fill('0', zeros);
    put_text(text, size);
    if (c.left)
        fill(' ', padding);
    return used + (padding > 0 ? padding : 0);
}

} // namespace

int kprintf(const char *format, int flags, void *sink, char *buffer, va_list args)
{
    formatter out(flags, sink, buffer, args);
    int produced = out.run(format);

    if (flags == KPR_BUFONLY) {
        if (sink)
            *static_cast<char **>(sink) = out.position();
    } else if (flags & (KPR_CONS | KPR_DDB)) {
        v_flush();
    }
    return produced;
}

int vsnprintf(char *buffer, std::size_t size, const char *format, va_list args)
{
    auto start = reinterpret_cast<std::uintptr_t>(buffer);
    // A size that would carry the end past the last address is cut to it; a wrapped end would lie
    // below the buffer and let nothing be written.
    auto *end = reinterpret_cast<char *>(size < UINTPTR_MAX - start ? start + size : UINTPTR_MAX);
    int length = kprintf(format, KPR_BUFONLY, &end, buffer, args);
    // The position comes from the full length, not from the bytes stored: size 4 and 12345 put the
    // terminator over the fourth byte, leave 123 and return 5.
    if (buffer && size != 0)
        buffer[static_cast<std::size_t>(length) < size ? length : size - 1] = '\0';
    return length;
}

int snprintf(char *buffer, std::size_t size, const char *format, ...)
{
    va_list args;
    va_start(args, format);
    int length = vsnprintf(buffer, size, format, args);
    va_end(args);
    return length;
}

int vasprintf(char **text, const char *format, va_list args)
{
    // The first pass only counts. The caller gets the allocation, which is one byte longer than
    // the length returned.
    std::size_t size = kprintf(format, KPR_BUFONLY, nullptr, nullptr, args) + 1;
    *text = kmem_alloc_array<char>(size);
    return vsnprintf(*text, size, format, args);
}
