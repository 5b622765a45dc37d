/* The lines of a file, one after another. */
#pragma once

#include <stdlib.h>
#include <string.h>
#include <unistd.h>

/* Cuts what read() gives into lines, within one buffer that grows to hold the longest. next()
   hands out pointers into this buffer, and a later call may move or free it, so a line must be
   used before that. When next() gives false, failed() tells a failure from the end. The descriptor
   is not closed here. */
struct line {
    const char *text; /* with its end, which the last one may lack */
    std::size_t length;
};

class lines
{
public:
    explicit lines(int fd) : fd_(fd) {}
    ~lines() { free(buffer_); }
    lines(const lines &) = delete;
    lines &operator=(const lines &) = delete;

    /* False after the last one, or when no more can be read. */
    bool next(line *next)
    {
        for (std::size_t searched = 0;;) {
            char *const start = buffer_ + at_;
            const std::size_t size = end_ - at_;
            if (auto *line_end = static_cast<char *>(
                    size != searched ? memchr(start + searched, '\n', size - searched) : nullptr)) {
                at_ = line_end + 1 - buffer_;
                *next = {start, std::size_t(line_end + 1 - start)};
                return true;
            }
            /* These bytes have no line end in them, and need no second search when more have come. */
            searched = size;
            if (!make_room())
                return false;
            const ssize_t count = read(fd_, buffer_ + end_, room_ - end_);
            failed_ = count < 0;
            /* make_room() has moved the line to the start of the buffer. At the end of the file,
               what is left is a last line without '\n'. */
            if (count <= 0) {
                *next = {buffer_, end_};
                at_ = end_;
                return !failed_ && next->length != 0;
            }
            end_ += count;
        }
    }

    bool failed() const { return failed_; }

private:
    /* Behind what was read of the line. */
    bool make_room()
    {
        if (at_ != 0)
            memmove(buffer_, buffer_ + at_, end_ - at_);
        end_ -= at_;
        at_ = 0;
        /* There must be room for a byte at least: a read() of none gives 0, which looks like the
           end. */
        if (end_ != room_)
            return true;
        const std::size_t room = room_ != 0 ? 2 * room_ : 16 * 1024;
        auto *larger = static_cast<char *>(malloc(room));
        failed_ = !larger;
        if (failed_)
            return false;
        if (end_ != 0)
            memcpy(larger, buffer_, end_);
        free(buffer_);
        buffer_ = larger;
        room_ = room;
        return true;
    }

    int fd_;
    char *buffer_ = nullptr;
    std::size_t room_ = 0, at_ = 0, end_ = 0;
    bool failed_ = false;
};
