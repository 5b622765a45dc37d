/* Text on its way to a descriptor; all of it is there when this record's scope ends. */
#pragma once

#include <cstdarg>

class written_text
{
public:
    explicit written_text(int fd) : fd_(fd) {}
    ~written_text() { flush(); }
    written_text(const written_text &) = delete;
    written_text &operator=(const written_text &) = delete;

    void add(char c)
    {
        if (length_ == sizeof(text_))
            flush();
        text_[length_++] = c;
    }
    /* As printf() does. Gives the length. */
    int format(const char *format, va_list);

private:
    void flush();

    int fd_;
    unsigned length_ = 0;
    char text_[1024];
};
