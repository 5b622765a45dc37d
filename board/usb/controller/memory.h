/* RAM as a USB host controller sees it: its descriptors are little-endian words. */
#pragma once

#include "machine/device.h"

namespace board
{

/* Thrown when a descriptor or a buffer is not in RAM; the controller halts. */
struct controller_memory_error {
};

class controller_memory
{
public:
    explicit controller_memory(dma_memory &memory) : memory_(memory) {}

    void load(std::uint32_t address, std::span<std::uint32_t> words);
    void store(std::uint32_t address, std::span<const std::uint32_t> words);
    const std::uint8_t *view(std::uint32_t address, std::uint32_t size);
    /*
     * Data of a transfer. Descriptors may change at any time, but a buffer belongs to the
     * controller: what the processor wrote there must have left its cache before.
     */
    void read(std::uint32_t address, std::span<std::uint8_t> to);
    void write(std::uint32_t address, std::span<const std::uint8_t> from);

private:
    dma_memory &memory_;
};

} // namespace board
