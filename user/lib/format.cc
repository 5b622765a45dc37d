/*
 * The kernel's formatter serves programs too: it hands each character to putchar(), which belongs
 * to the kernel there and to this file here.
 */
#include "format.h"
#include "kern/print/kprintf.h"
#include <errno.h>
#include <time.h>
#include <unistd.h>

/* Only the kernel's console has one. */
constinit console_flush *v_flush = nullptr;

constinit int output_error = 0;

void putchar(int c, int, tty *sink)
{
    reinterpret_cast<written_text *>(sink)->add(c);
}

int written_text::format(const char *format, va_list args)
{
    return kprintf(format, 0, this, nullptr, args);
}

void written_text::flush()
{
    static constinit timespec failure = {};
    timespec now;

    /* The kernel complains of each attempt on a full disk. There may be room again later. */
    if (fd_ == 1 && output_error == ENOSPC && clock_gettime(CLOCK_MONOTONIC, &now) == 0 &&
        now.tv_sec == failure.tv_sec)
        length_ = 0;
    for (unsigned done = 0; done < length_;) {
        const ssize_t count = write(fd_, text_ + done, length_ - done);
        if (count <= 0) {
            if (fd_ == 1 && count == -1) {
                output_error = errno;
                clock_gettime(CLOCK_MONOTONIC, &failure);
            }
            break;
        }
        done += count;
    }
    length_ = 0;
}

int close_output(int status)
{
    /* Only then a server may tell that it had no room. */
    if (close(1) != 0 && errno != EBADF && output_error == 0)
        output_error = errno;
    status = status_with_output(status);
    /* Or only now, behind `>file 2>&1`. */
    return close(2) != 0 && errno != EBADF && status == 0 ? 1 : status;
}
