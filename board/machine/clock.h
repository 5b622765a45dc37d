/*
 * Simulated time and the events that wait for it.
 *
 * Time is a count of processor cycles since power-on; one instruction is one
 * cycle, and waiting jumps to the next event. Devices never look at the host's
 * clock: the same image, options and seed give the same run.
 */
#pragma once

#include <cstdint>
#include <functional>
#include <limits>

namespace board
{

using cycles = std::uint64_t;
inline constexpr cycles never = std::numeric_limits<cycles>::max();

class clock;

/* Something that happens at a moment. It belongs to its device and is queued at most once. */
class event
{
public:
    explicit event(std::function<void()> fire) : fire_(std::move(fire)) {}
    event(const event &) = delete;
    event &operator=(const event &) = delete;
    ~event();

    bool pending() const { return queue_ != nullptr; }
    cycles when() const { return when_; }

private:
    friend class clock;
    std::function<void()> fire_;
    clock *queue_ = nullptr;
    event *next_ = nullptr;
    cycles when_ = never;
};

class clock
{
public:
    explicit clock(std::uint32_t hz) : hz_(hz) {}

    cycles now() const { return now_; }
    std::uint32_t hz() const { return hz_; }
    cycles from_microseconds(std::uint64_t us) const { return us * hz_ / 1000000; }
    std::uint64_t to_microseconds(cycles t) const
    {
        return t / hz_ * 1000000 + t % hz_ * 1000000 / hz_;
    }

    /* The moment of the first event; the processor runs freely up to it. */
    cycles next_event() const { return first_ ? first_->when_ : never; }

    /* Queue an event, or move it when it is queued. Same moment: first come, first served. */
    void at(cycles when, event &e);
    void after(cycles delay, event &e) { at(now_ + delay, e); }
    void cancel(event &e);

    /* Move time forward and fire what is due, each event at its own moment. */
    void advance_to(cycles when);

private:
    std::uint32_t hz_;
    cycles now_ = 0;
    event *first_ = nullptr;
};

} // namespace board
