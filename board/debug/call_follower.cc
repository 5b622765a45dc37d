#include "debug/call_follower.h"

#include <algorithm>

namespace board
{

/* Register 24 always holds the kernel's current thread. */
static constexpr unsigned thread_register = 24;
static constexpr unsigned return_register = 31;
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

void call_follower::enter(thread &t, std::uint32_t function, std::uint32_t return_address,
                          bool tail)
{
    const bool outermost = std::ranges::find(t.calls, function, &call::function) == t.calls.end();
    t.calls.push_back({function, return_address, t.instructions, outermost, tail});
    entered(t.calls.back(), t.calls.size());
}

void call_follower::called(std::uint32_t from, std::uint32_t to)
{
    if (from >= kernel_addresses)
        enter(running(), to, from + delay_slot_end, false);
}

/* A function that ends by jumping to another one, which returns in its place, has called it. */
void call_follower::jumped(std::uint32_t from, std::uint32_t to)
{
    const symbol *target = image_.function_at(to);
    if (!target || target->address != to)
        return;
    thread &t = running();
    const std::uint32_t return_address = cpu_.reg(return_register);
    if (!t.calls.empty() && image_.function_at(from) &&
        t.calls.back().return_address == return_address)
        enter(t, to, return_address, true);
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
    auto open = match - t.calls.rbegin();
    while (t.calls[t.calls.size() - 1 - open].tail)
        open++;
    for (; open >= 0; open--)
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
