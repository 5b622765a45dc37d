/* The lines of a file, one after another, each without its end. */
#pragma once

#include <string.h>
#include <unistd.h>

class lines
{
public:
    explicit lines(int fd) : fd_(fd) {}

    /*
     * Null after the last one, or when no more can be read. What is longer than the buffer comes in
     * pieces.
     */
    char *next()
    {
        for (;;) {
            char *const start = buffer_ + at_;
            if (auto *line_end = static_cast<char *>(memchr(start, '\n', end_ - at_))) {
                *line_end = '\0';
                at_ = line_end + 1 - buffer_;
                return start;
            }
            memmove(buffer_, start, end_ - at_);
            end_ -= at_;
            at_ = 0;
            const ssize_t count = end_ < SIZE ? read(fd_, buffer_ + end_, SIZE - end_) : 0;
            if (count > 0) {
                end_ += count;
                continue;
            }
            failed_ = failed_ || count < 0;
            if (end_ == 0)
                return nullptr;
            buffer_[end_] = '\0';
            at_ = end_ = 0;
            return buffer_;
        }
    }

    bool failed() const { return failed_; }

private:
    static constexpr std::size_t SIZE = 16 * 1024;
    int fd_;
    std::size_t at_ = 0, end_ = 0;
    bool failed_ = false;
    char buffer_[SIZE + 1];
};
