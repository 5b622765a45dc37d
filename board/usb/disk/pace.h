/*
 * How long a disk takes. Every command keeps it busy for a while, sometimes for a long one,
 * and now and then it pauses between two packets. What it answers meanwhile is NAK.
 */
#pragma once

#include "machine/clock.h"
#include "machine/random.h"

namespace board
{

enum class disk_work { question, reading, writing, flushing };

class disk_pace
{
public:
    disk_pace(const clock &clock, std::uint64_t seed) : clock_(clock), dice_(seed) {}

    /* More to do, after what it is still busy with. */
    void begin(disk_work);
    bool busy();

private:
    void work_for(unsigned microseconds);

    const clock &clock_;
    dice dice_;
    cycles ready_ = 0;
};

} // namespace board
