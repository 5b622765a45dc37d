/*
 * The user's side of the console: the keyboard in raw mode while the board runs, and the
 * screen. When the output goes elsewhere, to a file say, it goes without carriage returns.
 */
#pragma once

#include <chrono>
#include <string>
#include <termios.h>

namespace board
{

class host_terminal
{
public:
    /* Without a keyboard nothing is ever read; the screen may be another descriptor. */
    host_terminal(bool use_keyboard, int screen);
    ~host_terminal();
    host_terminal(const host_terminal &) = delete;

    /* A person sits there. */
    bool interactive() const { return interactive_; }
    /* No more keys will come. */
    bool closed() const { return closed_; }

    /* What was typed since the last call; waits for the first key, but not longer than this. */
    std::string read_keys(std::chrono::milliseconds patience);
    void show(char c);
    void flush();

private:
    bool interactive_;
    bool closed_;
    bool plain_screen_;
    int screen_;
    termios usual_;
    std::string unseen_;
};

} // namespace board
