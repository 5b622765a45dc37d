/*
 * Turns a flag word into text with the names of its bits and fields. snprintb_m() clears the
 * buffer, finds out the form of the description and drives one flag_text: first start(), which
 * prints the number, then the method for the form, then finish(). Their output goes through
 * print(), which counts on in `length_` when the buffer is full, so that the result is the length
 * of the uncut text.
 */
#include "lib/libkern/snprintb.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"

namespace
{

class flag_text
{
public:
    flag_text(char *buffer, std::size_t size, std::size_t line_length)
        : buffer_(buffer), size_(size), line_length_(line_length)
    {
    }

    bool start(int base, std::uint64_t value);
    void old_form(const char *description, std::uint64_t value);
    void new_form(const char *description, std::uint64_t value);
    int finish();

private:
    template <class... Arguments>
    void print(const char *format, Arguments... arguments)
    {
        // Once the text has outgrown the buffer, snprintf gets size 0 and only measures.
        char *at = length_ < size_ ? buffer_ + length_ : nullptr;
        length_ += snprintf(at, at ? size_ - length_ : 0, format, arguments...);
    }
    void next_item(std::size_t length);

    char *buffer_;
    std::size_t size_;
    std::size_t line_length_;
    std::size_t line_start_ = 0;
    std::size_t length_ = 0;
    const char *number_format_ = nullptr;
    // The longest number is octal: a leading 0, 22 digits for 64 bits and the NUL make 24.
    char number_[24];
    bool names_ = false; /* the line has some */
};

bool flag_text::start(int base, std::uint64_t value)
{
    number_format_ = base == 8 ? "%#jo" : base == 10 ? "%ju" : base == 16 ? "%#jx" : nullptr;
    if (!number_format_)
        return false;
    snprintf(number_, sizeof(number_), number_format_, std::uintmax_t(value));
    print("%s", number_);
    return true;
}

/* What separates an item of that length from what stands before it. */
void flag_text::next_item(std::size_t length)
{
    // The 2 is for the separator before the item and the bracket that closes the line. With lines
    // of 10, "0x3<TWO" has 7 characters and ONE would make it 7 + 3 + 2 = 12, so ONE goes to a new
    // line. The first item of a line is placed whatever its length.
    if (names_ && line_length_ != 0 && length_ - line_start_ + length + 2 > line_length_) {
        print(">%c", '\0');
        line_start_ = length_;
        print("%s", number_);
        names_ = false;
    }
    print("%c", names_ ? ',' : '<');
    names_ = true;
}

void flag_text::old_form(const char *description, std::uint64_t value)
{
    if (value == 0)
        return;
    // A name ends at the first byte not above a space, which is then the number of the next bit.
    // In "\2TWO\1ONE" the 2 tests bit 1 of the value and the 1 tests bit 0.
    while (int bit = static_cast<unsigned char>(*description)) {
        const char *name = ++description;
        while (static_cast<unsigned char>(*description) > ' ')
            description++;
        int length = description - name;
        if (value >> ((bit - 1) & 31) & 1) {
            next_item(length);
            print("%.*s", length, name);
        }
    }
}

void flag_text::new_form(const char *description, std::uint64_t value)
{
    std::uint64_t field = 0;
    bool in_field = false, named = false;

    while (char directive = *description++) {
        /* A value has a byte before its name, a position too, and a field's width another. */
        auto number = static_cast<unsigned char>(directive == '*' ? 0 : *description++);
        if (directive == 'f' || directive == 'F') {
            unsigned width = static_cast<unsigned char>(*description++);
            field = value >> (number & 63);
            // A shift by 64 or more is undefined, so such a width keeps the field as it is.
            if (width < 64)
                field &= (std::uint64_t{1} << width) - 1;
            in_field = true;
            named = false;
        }
        const char *name = description;
        std::size_t length = strlen(name);
        description += length + 1;

        switch (directive) {
        case 'b':
            if (value >> (number & 63) & 1) {
                next_item(length);
                print("%s", name);
            }
            break;
        case 'f':
            // The field is never greater than the whole value, so the length of `number_` is room
            // enough for it.
            next_item(length + 1 + strlen(number_));
            print("%s=", name);
            print(number_format_, std::uintmax_t(field));
            break;
        case 'F':
            next_item(length);
            break;
        case '=':
        case ':':
            if (in_field && static_cast<std::uint32_t>(field) == number) {
                print(directive == '=' ? "=%s" : "%s", name);
                named = true;
            }
            break;
        case '*':
            if (in_field && !named)
                print(name, std::uintmax_t(field));
            break;
        }
    }
}

int flag_text::finish()
{
    if (names_)
        print(">");
    if (line_length_ != 0)
        length_++; /* the NUL that ends the last line; the buffer is clear */
    return static_cast<int>(length_);
}

} // namespace

int snprintb_m(char *buffer, std::size_t size, const char *description, std::uint64_t value,
               std::size_t line_length)
{
    memset(buffer, 0, size);
    // One byte is held back, so that a cut text still ends in two NULs.
    if (line_length != 0 && size > 0)
        size--;

    flag_text text(buffer, size, line_length);
    // \177 is 127 and thus cannot be mistaken for a base.
    bool new_form = *description == '\177';
    if (new_form)
        description++;
    if (!text.start(*description++, value))
        return -1;
    if (new_form)
        text.new_form(description, value);
    else
        text.old_form(description, value);
    return text.finish();
}

int snprintb(char *buffer, std::size_t size, const char *description, std::uint64_t value)
{
    return snprintb_m(buffer, size, description, value, 0);
}
