/*
 * What the board's devices and its processor know of each other.
 *
 * A device answers accesses to its window, drives interrupt lines, reads and
 * writes RAM, and asks the clock to be called back. It never sees the processor.
 */
#pragma once

#include <cstdint>
#include <span>
#include <stdexcept>
#include <string>

namespace board
{

/* A range of physical addresses with somebody behind it. */
class device
{
public:
    virtual ~device() = default;

    /*
     * One access of 1, 2 or 4 bytes, aligned to its size, at an offset into the
     * window. Values are numbers as the big-endian processor sees them. False: nobody
     * answers there, and the processor takes a bus error.
     */
    virtual bool read(std::uint32_t offset, unsigned size, std::uint32_t &value) = 0;
    virtual bool write(std::uint32_t offset, unsigned size, std::uint32_t value) = 0;

    /* The board's reset line. RAM keeps its contents, devices do not. */
    virtual void reset() = 0;
};

/* The receiving end of level-triggered interrupt lines: the processor, or a controller. */
class interrupt_sink
{
public:
    virtual ~interrupt_sink() = default;
    virtual void set_line(unsigned line, bool high) = 0;
};

/* One line as its device holds it. */
class interrupt_line
{
public:
    interrupt_line() = default;
    interrupt_line(interrupt_sink &sink, unsigned line) : sink_(&sink), line_(line) {}

    void set(bool high)
    {
        if (high == high_)
            return;
        high_ = high;
        if (sink_)
            sink_->set_line(line_, high);
    }
    bool high() const { return high_; }

private:
    interrupt_sink *sink_ = nullptr;
    unsigned line_ = 0;
    bool high_ = false;
};

/* RAM as bus masters see it: physical addresses, bytes in memory order. */
class dma_memory
{
public:
    virtual ~dma_memory() = default;

    /* False, and nothing done, when any byte lies outside RAM. */
    virtual bool dma_read(std::uint32_t address, std::span<std::uint8_t> to) = 0;
    virtual bool dma_write(std::uint32_t address, std::span<const std::uint8_t> from) = 0;
    /* The bytes themselves, for who looks at them often. Null outside RAM. */
    virtual const std::uint8_t *dma_view(std::uint32_t address, std::uint32_t size) = 0;
    /* Did the processor write any of these bytes, and its cache still keeps them for itself? */
    virtual bool cache_is_ahead(std::uint32_t address, std::uint32_t size) const
    {
        (void)address, (void)size;
        return false;
    }
};

/* Why a run ended; the program's exit status follows from it. */
enum class stop_reason {
    reset,      /* the kernel reset the board after a halt or a reboot */
    watchdog,   /* nobody fed the watchdog in time */
    quit,       /* the user asked */
    limit,      /* the limit on instructions was reached */
    kernel_bug, /* something that real hardware would let pass silently */
    power_cut,  /* a disk was told to lose power at this write */
};

/* Thrown by any device or by the processor to end the run with a clear report. */
class run_stopped : public std::runtime_error
{
public:
    run_stopped(stop_reason why, const std::string &report) : std::runtime_error(report), why_(why)
    {
    }
    stop_reason why() const { return why_; }

private:
    stop_reason why_;
};

} // namespace board
