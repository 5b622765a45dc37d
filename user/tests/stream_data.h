/* Long streams, written and read in pieces of all sizes, from and to memory in all states. */
#pragma once

#include "check.h"
#include "random.h"
#include <errno.h>
#include <sys/mman.h>
#include <unistd.h>

static constexpr int LARGEST = 200000;

static inline char byte_at(long position)
{
    return char(position * 2654435761u >> 21);
}

/* Memory that was never used, or was just now. */
class transfer_buffer
{
public:
    explicit transfer_buffer(unsigned seed) : state_(seed) {}
    char *next()
    {
        if (memory_ && next_below(state_, 4) > 0)
            return memory_ + next_below(state_, 3) * 4099;
        if (memory_)
            munmap(memory_, ROOM);
        memory_ = static_cast<char *>(
            mmap(nullptr, ROOM, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0));
        return memory_;
    }
    int length() { return 1 + next_below(state_, next_below(state_, 3) ? 3000 : LARGEST); }

private:
    static constexpr int ROOM = LARGEST + 3 * 4099;
    unsigned state_;
    char *memory_ = nullptr;
};

/* A signal may come between. */
static inline void send_all(int fd, long total, unsigned seed)
{
    transfer_buffer buffer(seed);
    for (long sent = 0; sent < total;) {
        char *data = buffer.next();
        const int rest = total - sent;
        const int wanted = buffer.length();
        const int length = wanted < rest ? wanted : rest;
        for (int i = 0; i < length; i++)
            data[i] = byte_at(sent + i);
        const ssize_t count = write(fd, data, length);
        if (count > 0)
            sent += count;
        else
            CHECK(count == -1 && errno == EINTR);
        if (count < 0 && errno != EINTR)
            return;
    }
}

static inline void receive_all(int fd, long total, unsigned seed)
{
    transfer_buffer buffer(seed);
    long received = 0, wrong = 0;
    while (received < total) {
        const char *data = buffer.next();
        const ssize_t count = read(fd, const_cast<char *>(data), buffer.length());
        CHECK(count > 0 || (count == -1 && errno == EINTR));
        if (count == 0 || (count < 0 && errno != EINTR))
            return;
        for (int i = 0; i < count; i++)
            wrong += data[i] != byte_at(received + i);
        received += count > 0 ? count : 0;
    }
    CHECK(wrong == 0);
}
