/*
 * Keeps every interrupt out for a scope of a few instructions that calls nothing. Cheaper
 * than a priority level, and so short that nobody's latency suffers.
 */
#pragma once

#include <cstdint>

class interrupts_off
{
public:
    interrupts_off() : status_(close()) {}
    ~interrupts_off() { asm volatile("mtc0 %0, $12; ehb" ::"r"(status_) : "memory"); }
    interrupts_off(const interrupts_off &) = delete;
    interrupts_off &operator=(const interrupts_off &) = delete;

private:
    static std::uint32_t close()
    {
        std::uint32_t status;
        asm volatile("di %0; ehb" : "=r"(status)::"memory");
        return status;
    }

    const std::uint32_t status_;
};
