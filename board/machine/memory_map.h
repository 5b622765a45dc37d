/*
 * The physical address map of a board: RAM from address 0 up, and windows with devices.
 *
 * RAM is kept as bytes in memory order, so bus masters and the big-endian processor
 * agree without copying. The processor keeps decoded instructions of RAM pages; the map
 * remembers which 64-byte lines they came from and tells it when one of them is written.
 */
#pragma once

#include "machine/device.h"
#include "machine/zeroed_memory.h"

#include <cstdint>
#include <span>
#include <vector>

namespace board
{

inline constexpr std::uint32_t page_size = 4096;

/* The processor, which keeps code decoded and data in its cache. */
class memory_user
{
public:
    virtual ~memory_user() = default;
    /* Decoded bytes changed. */
    virtual void code_written(std::uint32_t page) = 0;
    /* Called before a bus master writes. */
    virtual void bus_master_writes(std::uint32_t page) = 0;
    virtual bool cache_is_ahead(std::uint32_t address, std::uint32_t size) const = 0;
};

class memory_map final : public dma_memory
{
public:
    /* The size is a multiple of the page size. */
    explicit memory_map(std::uint32_t ram_size);

    /* Windows do not overlap RAM or each other; the device outlives the map. */
    void attach(std::uint32_t base, std::uint32_t size, device &);
    /* The reset line of the board: every device, not the contents of RAM. */
    void reset();

    std::uint32_t ram_size() const { return ram_size_; }
    bool is_ram(std::uint32_t address) const { return address < ram_size_; }
    /* Valid up to the end of RAM; writing through it bypasses the processor. */
    std::uint8_t *ram(std::uint32_t address) { return ram_.get() + address; }

    /* Bytes from the host into RAM, as a loader does. Throws std::out_of_range. */
    void load(std::uint32_t address, std::span<const std::uint8_t> bytes);

    /* One aligned access of 1, 2 or 4 bytes outside RAM. False: nobody answers. */
    bool device_read(std::uint32_t address, unsigned size, std::uint32_t &value);
    bool device_write(std::uint32_t address, unsigned size, std::uint32_t value);

    bool dma_read(std::uint32_t address, std::span<std::uint8_t> to) override;
    bool dma_write(std::uint32_t address, std::span<const std::uint8_t> from) override;

    const std::uint8_t *dma_view(std::uint32_t address, std::uint32_t size) override
    {
        return in_ram(address, size) ? ram(address) : nullptr;
    }
    bool cache_is_ahead(std::uint32_t address, std::uint32_t size) const override
    {
        return user_ && in_ram(address, size) && user_->cache_is_ahead(address, size);
    }

    /* The processor, and the lines that it keeps decoded (one bit each of a page). */
    void set_user(memory_user *user) { user_ = user; }
    std::uint64_t code_lines(std::uint32_t address) const
    {
        return code_lines_[address / page_size];
    }
    void add_code_line(std::uint32_t address);
    void forget_code_lines(std::uint32_t address) { code_lines_[address / page_size] = 0; }
    /* Call after RAM changed other than by dma_write or load. */
    void ram_written(std::uint32_t address, std::uint32_t size);

private:
    struct window {
        std::uint32_t base;
        std::uint32_t size;
        device *behind;
    };

    const window *find(std::uint32_t address, unsigned size) const;
    bool in_ram(std::uint32_t address, std::size_t size) const;

    std::uint32_t ram_size_;
    zeroed_memory ram_;
    std::vector<window> windows_;
    std::vector<std::uint64_t> code_lines_;
    memory_user *user_ = nullptr;
};

} // namespace board
