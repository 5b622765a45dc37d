/*
 * A function on the PCI bus: 256 bytes of configuration space, and the memory that it
 * shows where its address registers say.
 */
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace board
{

class pci_function
{
public:
    virtual ~pci_function() = default;

    /* A word of configuration space, at a multiple of 4. */
    std::uint32_t read(unsigned at) const { return words_[at / 4].value; }
    virtual void write(unsigned at, std::uint32_t value);
    virtual void reset();

    /* The bytes at a bus address, or nothing when the function does not answer there. */
    std::span<std::uint8_t> memory_at(std::uint32_t address, unsigned size, bool to_write);

protected:
    struct word {
        std::uint32_t value = 0;
        std::uint32_t writable = 0; /* bits that software sets */
        std::uint32_t events = 0;   /* bits that software clears by writing 1 */
    };

    /* The state after a reset. */
    void define(unsigned at, word w) { words_[at / 4] = initial_[at / 4] = w; }
    void set(unsigned at, std::uint32_t value) { words_[at / 4].value = value; }
    /* Memory behind a 32-bit or 64-bit address register; the size is a power of two. */
    void add_memory(unsigned address_register, std::uint32_t size)
    {
        memories_.push_back({address_register, std::vector<std::uint8_t>(size)});
    }
    /* Some bit of a register switches it on. */
    void add_rom(unsigned address_register, std::vector<std::uint8_t> bytes,
                 unsigned switch_register, std::uint32_t switch_bit)
    {
        memories_.push_back({address_register, std::move(bytes), switch_register, switch_bit});
    }

private:
    struct memory {
        unsigned address_register;
        std::vector<std::uint8_t> bytes;
        unsigned switch_register = 0;
        std::uint32_t switch_bit = 0; /* of a ROM */
    };

    std::array<word, 64> words_, initial_;
    std::vector<memory> memories_;
};

} // namespace board
