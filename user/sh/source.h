/* Where commands come from: a text, a file, or a person at a terminal, who is prompted. */
#pragma once

#include "scratch.h"
#include <initializer_list>

class source
{
public:
    static constexpr int END = -1;

    explicit source(const char *text) : at_(text), end_(text + strlen(text)) {}

    /* From somebody's standard input no more is taken than is needed: the rest is for programs. */
    source(int fd, bool shared, bool prompts) : fd_(fd), step_(shared ? 1 : SIZE), prompts_(prompts)
    {
    }

    int peek() { return at_ < end_ || fill() ? static_cast<unsigned char>(*at_) : END; }
    int next()
    {
        const int c = peek();
        if (c != END)
            at_++;
        return c;
    }

    /* As peek(), where a line that ends in a backslash goes on in the next one. */
    int peek_joined()
    {
        while (peek() == '\\') {
            next();
            if (peek() != '\n') {
                at_--;
                break;
            }
            next();
        }
        return peek();
    }

    const char *position() const { return at_; } /* in a text */
    bool prompts() const { return prompts_; }
    bool failed() const { return failed_; } /* which a complaint has told: that was not the end */

    /* The next line that is read begins a command, and does not go on with one. */
    void expect_command() { in_command_ = ended_ = false; }

    /* Forget what was typed. */
    void discard_line() { at_ = end_; }

private:
    bool fill();

    /*
     * A terminal keeps 1024 characters of a line, and not even the Enter behind them. Who deletes a
     * few then has half of a command there, which must not fit in here.
     */
    static constexpr int SIZE = 896;
    const char *at_ = nullptr, *end_ = nullptr;
    int fd_ = -1, step_ = 0;
    bool prompts_ = false, in_command_ = false;
    bool ended_ = false; /* a terminal would go on after ^D or ^C */
    bool failed_ = false;
    char buffer_[1 + SIZE]; /* behind the latest character, which may be looked at again */
};
