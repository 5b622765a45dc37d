/*
 * Registers as tables: each line says where a field stands and how it is written. Offsets count
 * from the capability; what lies beyond the end of configuration space is left out.
 */
#pragma once

#include "dev/pci/registers.h"
#include <bit>
#include <cstddef>
#include <span>

struct pci_snapshot {
    std::uint32_t words[PCI_SPACE_SIZE / 4];

    std::uint32_t at(unsigned offset) const
    {
        return offset < PCI_SPACE_SIZE ? words[offset / 4] : 0;
    }
};

struct pci_line {
    enum shape : std::uint8_t {
        TEXT,
        VALUE,   /* printed with the text as the format */
        PLACED,  /* the same, with the field's bits where they stand */
        SHIFTED, /* `base` shifted by the field */
        FLAG,    /* on or off */
        CHOICE,  /* one of as many words as the field has values */
        SHOWN,   /* the text, and then whatever a function makes of the field */
    } shape;
    std::uint8_t offset;
    std::uint8_t low; /* the field's lowest bit */
    std::uint8_t width;
    const char *text;
    union {
        unsigned base; /* also added to a VALUE */
        const char *const *words;
        void (*show)(std::uint32_t field);
    };
};

namespace pci_lines
{

/* Two registers that make one number. */
constexpr unsigned long long join(std::uint32_t high, std::uint32_t low)
{
    return std::uint64_t{high} << 32 | low;
}

constexpr pci_line text(const char *text)
{
    return {.shape = pci_line::TEXT, .text = text, .base = 0};
}
constexpr pci_line value(std::uint8_t offset, std::uint8_t low, std::uint8_t width,
                         const char *format, unsigned more = 0)
{
    return {pci_line::VALUE, offset, low, width, format, {.base = more}};
}
constexpr pci_line placed(std::uint8_t offset, std::uint8_t low, std::uint8_t width,
                          const char *format)
{
    return {pci_line::PLACED, offset, low, width, format, {.base = 0}};
}
constexpr pci_line shifted(std::uint8_t offset, std::uint8_t low, std::uint8_t width,
                           const char *format, unsigned base)
{
    return {pci_line::SHIFTED, offset, low, width, format, {.base = base}};
}
constexpr pci_line flag(std::uint8_t offset, std::uint8_t bit, const char *name)
{
    return {pci_line::FLAG, offset, bit, 1, name, {.base = 0}};
}
/* The field is as wide as the number of words says. */
template <std::size_t N>
constexpr pci_line choice(std::uint8_t offset, std::uint8_t low, const char *format,
                          const char *const (&words)[N])
{
    static_assert(std::has_single_bit(N));
    return {pci_line::CHOICE, offset, low, std::countr_zero(N), format, {.words = words}};
}
constexpr pci_line shown(std::uint8_t offset, std::uint8_t low, std::uint8_t width,
                         const char *text, void (*show)(std::uint32_t))
{
    return {pci_line::SHOWN, offset, low, width, text, {.show = show}};
}

} // namespace pci_lines

void pci_print_lines(const pci_snapshot *, unsigned at, std::span<const pci_line>);
/* Fields of a register that is at hand. */
void pci_print_fields(std::uint32_t value, std::span<const pci_line>);
