/*
 * The terminal at the other end of the console line. Keys wait here until the UART has
 * room, one character time after the other; on a real line they do not wait.
 */
#pragma once

#include "machine/clock.h"
#include "soc/uart.h"

#include <deque>
#include <string_view>

namespace board
{

class terminal
{
public:
    terminal(clock &time, uart &port);

    void type(std::string_view text);
    void send_break();
    /* What the kernel prints: ^S asks the terminal to wait, ^Q to go on, and so does the user's. */
    void printed(std::uint8_t byte);
    bool all_typed() const { return keys_.empty(); }
    /* A reset of the board: what was typed for the kernel before is gone. */
    void forget();

private:
    static constexpr int break_key = -1;

    void press(int key);
    void deliver();

    clock &time_;
    uart &port_;
    std::deque<int> keys_;
    event next_key_;
    bool held_ = false;
};

} // namespace board
