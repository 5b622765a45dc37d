/*
 * The PCI host block of both boards: cycles on the bus's configuration space, one register
 * at a time, and a window into its memory. Numbers in configuration space come as they are;
 * memory is bytes in the order of their addresses.
 *
 * Device 0 has a way of its own, the local cycles, and is all that the one-lane PCI Express
 * port of the RI120 reaches.
 */
#pragma once

#include "machine/device.h"
#include "pci/card.h"

#include <memory>
#include <string_view>

namespace board
{

/* What `--pci` asks for. */
struct pci_options {
    bool card = false;
    pci_card_faults faults;
    bool bus_errors = false; /* from absent devices, which otherwise read as ones */

    /* Throws std::runtime_error with a clear line. */
    void take(std::string_view value);
};

class pci_host final : public device
{
public:
    static constexpr std::uint32_t window_size = 0x1000;
    static constexpr std::uint32_t memory_base = 0x10000000, memory_size = 0x07000000;

    /* Cards go into the slot of this device number. */
    pci_host(clock &clock, unsigned slot) : clock_(clock), slot_(slot) {}

    void plug(const pci_options &);
    device &memory_window() { return memory_; }

    bool read(std::uint32_t offset, unsigned size, std::uint32_t &value) override;
    bool write(std::uint32_t offset, unsigned size, std::uint32_t value) override;
    void reset() override;

private:
    class memory_window_device final : public device
    {
    public:
        explicit memory_window_device(pci_host &host) : host_(host) {}
        bool read(std::uint32_t offset, unsigned size, std::uint32_t &value) override;
        bool write(std::uint32_t offset, unsigned size, std::uint32_t value) override;
        void reset() override {}

    private:
        std::span<std::uint8_t> find(std::uint32_t offset, unsigned size, bool to_write);
        pci_host &host_;
    };

    pci_function *addressed(std::uint32_t address) const;
    bool read_word(std::uint32_t address, std::uint32_t &value) const;
    void write_word(std::uint32_t address, std::uint32_t value);

    clock &clock_;
    unsigned slot_;
    bool bus_errors_ = false;
    std::vector<std::unique_ptr<pci_function>> functions_; /* of the card */
    memory_window_device memory_{*this};

    std::uint32_t local_address_ = 0, address_ = 0, command_ = 0;
};

} // namespace board
