/*
 * Turns accesses to the host block's registers into configuration reads and writes of the plugged
 * functions, and accesses to the memory window into bytes of their memories. A cycle needs its
 * address first, then, unless it is a local one, its command, and last the data access, which does
 * the work. A data access that does not fit what was set up ends in kernel_bug(). Both kinds of
 * cycle meet in addressed(), which finds the function or nobody.
 */
#include "pci/host.h"

#include "machine/kernel_bug.h"
#include "machine/option_fields.h"

#include <bit>

namespace board
{

namespace
{

enum : std::uint32_t {
    local_address = 0x00,
    local_write_data = 0x04,
    local_read_data = 0x08,
    cycle_address = 0x0c,
    cycle_command = 0x10,
    cycle_write_data = 0x14,
    cycle_read_data = 0x18,
};

constexpr std::uint32_t local_write = 0x10000;
constexpr std::uint32_t read_cycle = 0x0a, write_cycle = 0x0b;

} // namespace

void pci_options::take(std::string_view value)
{
    option_fields fields(value);
    while (!fields.done()) {
        const option_field f = fields.next();
        if (!f.value.empty())
            fields.refuse("takes no value");
        if (f.name == "looping-list")
            faults.looping = true;
        else if (f.name == "odd-list")
            faults.misaligned = true;
        else if (f.name == "no-product-data")
            faults.silent = true;
        else if (f.name == "bus-errors")
            bus_errors = true;
        else if (f.name != "card")
            fields.refuse("unknown part");
        // Asking for a fault asks for the card too; bus-errors alone leaves the slot empty.
        card |= f.name != "bus-errors";
    }
}

void pci_host::plug(const pci_options &options)
{
    bus_errors_ = options.bus_errors;
    if (!options.card)
        return;
    // The position in functions_ is the function number, so the order of these two matters.
    functions_.push_back(std::make_unique<pci_card_function>(clock_, options.faults));
    functions_.push_back(std::make_unique<pci_fixed_function>());
}

void pci_host::reset()
{
    for (auto &f : functions_)
        f->reset();
    local_address_ = address_ = command_ = 0;
}

/*
 * On the first bus a device is selected by a line of its own: bit 11 for device 0, and so
 * on. There is no bridge, so addresses in the form for other buses find nobody.
 */
pci_function *pci_host::addressed(std::uint32_t address) const
{
    // Bit 0 marks the form for other buses.
    if (address & 1)
        return nullptr;
    const std::uint32_t select = address >> 11;
    if (select && !std::has_single_bit(select))
        kernel_bug("PCI: configuration address 0x%08x selects several devices", address);
    // 0x10000000 >> 11 is 0x20000, whose single bit is 17, so device 17. No bit at all means
    // device 0, which is how local cycles arrive.
    const unsigned device = select ? std::countr_zero(select) : 0;
    const unsigned function = address >> 8 & 7;
    return device == slot_ && function < functions_.size() ? functions_[function].get() : nullptr;
}

bool pci_host::read_word(std::uint32_t address, std::uint32_t &value) const
{
    const pci_function *f = addressed(address);
    value = f ? f->read(address & 0xfc) : 0xffffffff;
    // An absent function gives ones in either case; bus_errors_ only decides whether the access
    // also fails.
    return f || !bus_errors_;
}

void pci_host::write_word(std::uint32_t address, std::uint32_t value)
{
    // A write to nobody is dropped, and the register access still succeeds.
    if (pci_function *f = addressed(address))
        f->write(address & 0xfc, value);
}

bool pci_host::read(std::uint32_t offset, unsigned size, std::uint32_t &value)
{
    if (size != 4)
        return false;
    switch (offset) {
    case local_read_data:
        if (local_address_ & local_write)
            kernel_bug("PCI: local read with the address of a write (0x%08x)", local_address_);
        return read_word(local_address_, value);
    case cycle_read_data:
        // The command stays until the next one or a reset, so several reads may follow one
        // command.
        if (command_ != read_cycle)
            kernel_bug("PCI: data read after command 0x%x, which is no read", command_);
        return read_word(address_, value);
    default:
        return false;
    }
}

bool pci_host::write(std::uint32_t offset, unsigned size, std::uint32_t value)
{
    if (size != 4)
        return false;
    switch (offset) {
    case local_address:
        // Only the register and function, bits 2 to 10, and the write mark may be set, so a local
        // cycle cannot select a device.
        if (value & ~(local_write | 0x7fc))
            kernel_bug("PCI: local configuration address 0x%08x", value);
        local_address_ = value;
        return true;
    case local_write_data:
        if (!(local_address_ & local_write))
            kernel_bug("PCI: local write with the address of a read (0x%08x)", local_address_);
        // The mark must go, or addressed() would take bit 16 for the line of device 5.
        write_word(local_address_ & ~local_write, value);
        return true;
    case cycle_address:
        address_ = value;
        return true;
    case cycle_command:
        if (value != read_cycle && value != write_cycle)
            kernel_bug("PCI: unknown command 0x%x", value);
        command_ = value;
        return true;
    case cycle_write_data:
        if (command_ != write_cycle)
            kernel_bug("PCI: data written after command 0x%x, which is no write", command_);
        write_word(address_, value);
        return true;
    default:
        return false;
    }
}

std::span<std::uint8_t> pci_host::memory_window_device::find(std::uint32_t offset, unsigned size,
                                                             bool to_write)
{
    // The functions are asked in order, and the first that answers is used.
    for (auto &f : host_.functions_)
        if (auto bytes = f->memory_at(memory_base + offset, size, to_write); !bytes.empty())
            return bytes;
    return {};
}

bool pci_host::memory_window_device::read(std::uint32_t offset, unsigned size, std::uint32_t &value)
{
    const auto bytes = find(offset, size, false);
    value = 0;
    // The first byte ends up highest: 11 22 33 44 reads as 0x11223344.
    for (std::uint8_t b : bytes)
        value = value << 8 | b;
    // Where nobody answers the access fails, whatever bus_errors_ says.
    return !bytes.empty();
}

bool pci_host::memory_window_device::write(std::uint32_t offset, unsigned size, std::uint32_t value)
{
    const auto bytes = find(offset, size, true);
    // Goes from the last byte back, taking the low byte of the value each time, which matches the
    // order in read().
    for (std::size_t i = bytes.size(); i-- > 0; value >>= 8)
        bytes[i] = value;
    return !bytes.empty();
}

} // namespace board
