#include "debug/call_follower.h"

#include <algorithm>

namespace board
{

/* Register 24 always holds the kernel's current thread. */
static constexpr unsigned thread_register = 24;
static constexpr std::uint32_t kernel_addresses = 0x80000000;
static constexpr unsigned delay_slot_end = 8;

/* The thread that runs now, with the instructions since the last look on its account. */
call_follower::thread &call_follower::running()
{
    thread &t = threads_[cpu_.reg(thread_register)];
    const std::uint64_t now = cpu_.now() - cpu_.statistics().slept;
    t.instructions += now - counted_;
    counted_ = now;
    return t;
}

void call_follower::called(std::uint32_t from, std::uint32_t to)
{
    if (from < kernel_addresses)
        return;
    thread &t = running();
    const bool recursive = std::ranges::find(t.calls, to, &call::function) != t.calls.end();
    t.calls.push_back({to, from + delay_slot_end, t.instructions, !recursive});
    entered(t.calls.back(), t.calls.size());
}

void call_follower::leave(thread &t)
{
    const call done = t.calls.back();
    t.calls.pop_back();
    left(done, t.instructions - done.began);
}

/* Calls that were left by another way than a return, by a panic say, end with their caller. */
void call_follower::returned(std::uint32_t from, std::uint32_t to)
{
    if (from < kernel_addresses)
        return;
    thread &t = running();
    const auto match =
        std::ranges::find(t.calls.rbegin(), t.calls.rend(), to, &call::return_address);
    if (match == t.calls.rend())
        return;
    for (auto open = match - t.calls.rbegin() + 1; open > 0; open--)
        leave(t);
}

void call_follower::finish()
{
    running();
    for (auto &[name, t] : threads_) {
        while (!t.calls.empty())
            leave(t);
    }
}

} // namespace board
