/*
 * Queues keys and hands them to the UART one character time apart, driven by the event next_key_.
 * deliver() schedules itself again while keys are left, except when output control holds them
 * back; then printed() or press() starts the event again.
 */
#include "machine/terminal.h"

namespace board
{

constexpr std::uint8_t stop = 0x13, go_on = 0x11;

terminal::terminal(clock &time, uart &port)
    : time_(time), port_(port), next_key_([this] { deliver(); })
{
}

void terminal::type(std::string_view text)
{
    for (const char c : text)
        press(std::uint8_t(c));
}

void terminal::send_break()
{
    press(break_key);
}

void terminal::printed(std::uint8_t byte)
{
    /* Without a text that is being pasted, it is a byte of a file: no ^Q would follow. */
    if (byte == stop && !keys_.empty())
        held_ = true;
    if (byte != go_on)
        return;
    held_ = false;
    // While held, deliver() gave up without a new event, so the waiting keys need one here.
    if (!keys_.empty() && !next_key_.pending())
        time_.after(port_.character_time(), next_key_);
}

void terminal::forget()
{
    held_ = false;
    keys_.clear();
    // deliver() looks at the front of the queue, so its event must not outlive the keys.
    time_.cancel(next_key_);
}

void terminal::press(int key)
{
    keys_.push_back(key);
    if (key == go_on)
        held_ = false;
    if (!next_key_.pending())
        time_.after(port_.character_time(), next_key_);
}

void terminal::deliver()
{
    // A break passes in spite of the hold, once it is at the front.
    if (held_ && keys_.front() != break_key)
        return;
    // Without room the key stays in front and is tried again one character time later.
    if (port_.has_room() || port_.has_real_line()) {
        if (keys_.front() == break_key)
            port_.receive_break();
        else
            port_.receive(std::uint8_t(keys_.front()));
        keys_.pop_front();
    }
    if (!keys_.empty())
        time_.after(port_.character_time(), next_key_);
}

} // namespace board
