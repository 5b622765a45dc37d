#pragma once

#include <cstdarg>

/* Why text for the standard output got lost, or 0. */
extern int output_error;

/* What a program ends with that meant to end with `status`; complains once if output got lost. */
int status_with_output(int status);
/* The same at its end: nothing can be printed any more. */
extern "C" int close_output(int status);

/* Text on its way to a descriptor; all of it is there when this record's scope ends. */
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
