/*
 * Compares what the controller remembers with memory, word by word, and ends the run at the first
 * difference. `now` must be as long as `before`; `first` only selects names: with 2, before[1] is
 * called words[3].
 */
#include "usb/controller/descriptor.h"

#include "machine/kernel_bug.h"

namespace board
{

void expect_unchanged(const descriptor_kind &kind, std::uint32_t address, unsigned first,
                      std::span<const std::uint32_t> before, std::span<const std::uint32_t> now,
                      const char *mistake)
{
    for (std::size_t n = 0; n < before.size(); n++)
        if (before[n] != now[n])
            kernel_bug("%s 0x%08x was %s: its %s was 0x%08x and is 0x%08x. That happened in the "
                       "last %s",
                       kind.name, address, mistake, kind.words[first + n], before[n], now[n],
                       kind.visit);
}

} // namespace board
