/* Where commands come from: a text, a file, or a person at a terminal, who is prompted. */
#pragma once

#include "scratch.h"

class source
{
public:
    static constexpr int END = -1;

    explicit source(const char *text) : at_(text), end_(text + strlen(text)) {}

    /* From somebody's standard input no more is taken than is needed: the rest is for programs. */
    source(int fd, bool shared, bool prompts)
        : fd_(fd), step_(shared ? 1 : SIZE), prompts_(prompts),
          buffer_(static_cast<char *>(take_scratch(1 + SIZE)))
    {
    }

    int peek() { return at_ < end_ || fill() ? static_cast<unsigned char>(*at_) : END; }
    int next()
    {
        const int c = peek();
        if (c == END)
            return END;
        at_++;
        if (copy_)
            copy_->add(char(c));
        return c;
    }

    /* As peek(), where a line that ends in a backslash goes on in the next one. */
    int peek_joined()
    {
        while (peek() == '\\') {
            at_++;
            if (peek() != '\n') {
                at_--;
                break;
            }
            at_++;
        }
        return peek();
    }

    /* What next() gives is also added there. Returns where it went until now. */
    growing<char> *copy_to(growing<char> *copy)
    {
        growing<char> *const before = copy_;
        copy_ = copy;
        return before;
    }

    const char *position() const { return at_; } /* in a text */
    bool prompts() const { return prompts_; }
    bool failed() const { return failed_; } /* which a complaint has told: that was not the end */

    /* The next line that is read begins a command, and does not go on with one. */
    void expect_command() { in_command_ = ended_ = false; }

    /* Forget the rest of what was typed in one line. */
    void discard_line() { at_ = end_; }

private:
    bool fill();

    static constexpr int SIZE = 4096; /* the longest line of a terminal */
    const char *at_ = nullptr, *end_ = nullptr;
    int fd_ = -1, step_ = 0;
    bool prompts_ = false, in_command_ = false;
    bool ended_ = false; /* a terminal would go on after ^D or ^C */
    bool failed_ = false;
    growing<char> *copy_ = nullptr;
    char *buffer_ = nullptr; /* behind the latest character, which may be looked at again */
};
