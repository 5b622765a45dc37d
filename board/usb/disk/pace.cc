/*
 * Keeps one moment, `ready_`, until which the disk is busy. `begin` moves it on by a random time
 * that suits the work, and `busy` compares it with the clock.
 */
#include "usb/disk/pace.h"

#include <algorithm>

namespace board
{

namespace
{

struct duration {
    unsigned least, most; /* microseconds */
};

// Indexed by `disk_work`, so the order must be that of the enumeration.
constexpr duration usual[] = {{0, 50}, {50, 400}, {100, 1500}, {500, 10000}};
constexpr duration slow = {5000, 50000};
constexpr unsigned one_in_so_many_is_slow = 20;
constexpr unsigned packets_between_pauses = 32;
constexpr unsigned longest_pause = 100;

} // namespace

void disk_pace::work_for(unsigned microseconds)
{
    // Work is added to what is left, or starts now if the disk is idle: with `ready_` at 100, 10
    // more cycles end at 110 when it is 40 now, and at 210 when it is 200.
    ready_ = std::max(ready_, clock_.now()) + clock_.from_microseconds(microseconds);
}

void disk_pace::begin(disk_work what)
{
    const bool is_slow = what != disk_work::question && !dice_.below(one_in_so_many_is_slow);
    const duration d = is_slow ? slow : usual[unsigned(what)];
    work_for(d.least + dice_.below(d.most - d.least));
}

bool disk_pace::busy()
{
    // Asking can itself start a pause, so each call may change the answer.
    if (clock_.now() >= ready_ && !dice_.below(packets_between_pauses))
        work_for(1 + dice_.below(longest_pause));
    return clock_.now() < ready_;
}

} // namespace board
