#include "kern/sync/condvar.h"
#include "kern/test/ktest.h"
#include "kern/time/bintime.h"

KTEST(long_times_are_cut_off)
{
    static constexpr std::int64_t longest = 0x3fffffff;
    static constexpr std::uint64_t half = std::uint64_t{1} << 63;
    static constexpr struct {
        bintime time;
        std::int64_t ticks; /* at 100 a second */
    } cases[] = {
        {{0, 0}, 0},
        {{0, ~std::uint64_t{0} / 101}, 0},
        {{0, half}, 50},
        {{7, half}, 750},
        {{longest / 100, 0}, longest / 100 * 100},
        {{longest / 100, half}, longest},
        {{longest / 100 + 1, 0}, longest},
        {{std::int64_t{1} << 62, half}, longest},
    };
    for (auto &c : cases)
        KCHECK_EQ(bintime2timo(&c.time), c.ticks);
}
