/*
 * The user's side of the console: the keyboard in raw mode while the board runs, and the
 * screen. When the output goes elsewhere, to a file say, it goes without carriage returns.
 */
#pragma once

#include <chrono>
#include <string>
#include <string_view>
#include <termios.h>

namespace board
{

/*
 * For the start of a program: what was started without one of the standard streams gets an empty
 * one, before a disk takes its number.
 */
void open_missing_streams();

/* All of it, also when the reader is slow and the stream does not wait for him. */
void write_all(int stream, std::string_view text);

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
