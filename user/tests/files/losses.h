/*
 * Several processes and threads write to one file in all ways that there are, while the disk or the
 * server refuses something now and then. Each remembers what must be in the file, until somebody is
 * told that some of it may not be: those who share an open file are told together.
 */
#pragma once

#include "children.h"
#include "random.h"
#include "sockets/rights.h"
#include "threads.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <string.h>
#include <sys/mman.h>

/* What a writer has of the file: small pieces between those of the others, and a large one. */
inline constexpr unsigned WRITERS = 7, PARTS = 100, PART = 700, SMALL = PARTS * PART;
inline constexpr unsigned LARGE[WRITERS] = {4500001, 300001, 700001, 1200001,
                                            300001,  300001, 1500001};
inline constexpr unsigned char UNKNOWN = 0xff;

static constexpr unsigned size_of(unsigned writer)
{
    return SMALL + LARGE[writer];
}

/* Where in the file a byte of a writer is. */
static constexpr unsigned place_of(unsigned writer, unsigned at)
{
    if (at < SMALL)
        return (at / PART * WRITERS + writer) * PART + at % PART;
    unsigned start = WRITERS * SMALL;
    for (unsigned other = 0; other < writer; other++)
        start += LARGE[other];
    return start + at - SMALL;
}

inline constexpr unsigned FILE_SIZE = place_of(WRITERS - 1, size_of(WRITERS - 1));

struct opening {
    volatile unsigned tellings; /* that something is lost */
};

struct written {
    opening own[WRITERS];
    unsigned seen[WRITERS]; /* of the tellings, by each of them in the end */
    unsigned char expected[WRITERS][size_of(0)];
};

static written *all;

/* A thread or a process, with an open file that others may have, too. */
class loss_writer
{
public:
    loss_writer(unsigned number, unsigned opening, int fd, unsigned seed)
        : number_(number), opening_(all->own[opening]), expected_(all->expected[number]), fd_(fd),
          random_(seed * 977 + number * 7919 + 1), seen_(opening_.tellings)
    {
    }

    void work(unsigned steps)
    {
        while (steps-- > 0) {
            step();
            see_to_losses();
            give_way();
        }
        while (!works(fsync(fd_) == 0))
            ;
        see_to_losses();
        all->seen[number_] = seen_;
    }

private:
    unsigned below(unsigned limit) { return next_below(random_, limit); }

    bool works(bool result)
    {
        if (!result)
            __atomic_add_fetch(&opening_.tellings, 1, __ATOMIC_SEQ_CST);
        return result;
    }

    /* A program would write all of it once more. */
    void see_to_losses()
    {
        const unsigned now = opening_.tellings;
        if (now != seen_)
            memset(expected_, UNKNOWN, size_of(number_));
        seen_ = now;
    }

    void step()
    {
        unsigned at = below(SMALL), most = PART - at % PART;
        if (below(2)) {
            at = SMALL + (below(2) ? below(LARGE[number_]) : below(9000));
            most = size_of(number_) - at;
        }
        static constexpr unsigned lengths[] = {20, 3000, 70000, 300000, 4 << 20, 4 << 20};
        const unsigned length = 1 + below(lengths[below(6)]), count = length < most ? length : most;
        switch (below(8)) {
        case 0:
            works((below(2) ? fsync(fd_) : fdatasync(fd_)) == 0);
            return;
        case 1:
        case 2:
            return write_mapped(at, count);
        case 3:
            return write_from_nowhere(at, count);
        case 4:
            return sleep_milliseconds(int(below(3000)));
        default:
            fill(at, count);
            return write(at, expected_ + at, count);
        }
    }

    void fill(unsigned at, unsigned count)
    {
        const unsigned salt = below(255);
        for (unsigned i = 0; i < count; i++)
            expected_[at + i] = (unsigned char)((salt + i * 7 + (i >> 8)) % 255);
    }

    void write(unsigned at, const void *from, unsigned count)
    {
        const int written = int(pwrite(fd_, from, count, place_of(number_, at)));
        works(written >= 0);
        CHECK(written != 0);
        if (written >= 0 && written < int(count))
            memset(expected_ + at + written, UNKNOWN, count - unsigned(written));
    }

    /* From memory that has no pages yet. */
    void write_from_nowhere(unsigned at, unsigned count)
    {
        void *nothing = mmap(nullptr, count, PROT_READ, MAP_ANON | MAP_PRIVATE, -1, 0);
        CHECK(nothing != MAP_FAILED);
        memset(expected_ + at, 0, count);
        write(at, nothing, count);
        CHECK(munmap(nothing, count) == 0);
    }

    void write_mapped(unsigned at, unsigned count)
    {
        constexpr unsigned page = 8192;
        const unsigned place = place_of(number_, at), before = place % page;
        auto *memory = static_cast<char *>(
            mmap(nullptr, before + count, PROT_READ | PROT_WRITE, MAP_SHARED, fd_, place - before));
        CHECK(memory != MAP_FAILED);
        fill(at, count);
        memcpy(memory + before, expected_ + at, count);
        if (below(2))
            works(msync(memory, before + count, MS_SYNC) == 0);
        CHECK(munmap(memory, before + count) == 0);
    }

    const unsigned number_;
    opening &opening_;
    unsigned char *const expected_;
    const int fd_;
    unsigned random_, seen_;
};

static const char *losses_file;
static unsigned losses_seed, losses_steps;

static int open_for_losses(unsigned opening)
{
    const int flags = (losses_seed + opening) % 4 == 0 ? int{O_SYNC} : 0;
    const int fd = open(losses_file, O_RDWR | flags);
    CHECK(fd >= 0);
    return fd;
}

/* Whoever closes an open file last may be told something that is about all who had it. */
static void close_opening(unsigned opening, int fd)
{
    if (close(fd) != 0)
        all->own[opening].tellings = all->own[opening].tellings + 1;
}

static void write_as(unsigned writer, unsigned opening, int fd)
{
    loss_writer(writer, opening, fd, losses_seed).work(losses_steps);
}

/* All of them, until they have ended. The file is as long as it will be. */
static void write_with_losses(const char *file, unsigned seed, unsigned steps)
{
    losses_file = file;
    losses_seed = seed;
    losses_steps = steps;
    memset(all->expected, UNKNOWN, sizeof(all->expected));

    pid_t children[WRITERS];
    unsigned count = 0;
    for (unsigned writer : {0, 1}) /* each has opened it for itself */
        children[count++] = in_child([=] {
            const int fd = open_for_losses(writer);
            write_as(writer, writer, fd);
            close_opening(writer, fd);
        });
    children[count++] = in_child([] { /* two threads */
                                      static int fd = open_for_losses(2);
                                      static thread other;
                                      start_thread(&other, [](int) { write_as(3, 2, fd); }, 0);
                                      write_as(2, 2, fd);
                                      CHECK(join_thread(&other) == 0);
                                      close_opening(2, fd);
    });
    children[count++] = in_child([] { /* a child has it from its parent */
                                      const int fd = open_for_losses(4);
                                      const pid_t child = in_child([fd] { write_as(4, 4, fd); });
                                      write_as(5, 4, fd);
                                      expect_success(child);
                                      close_opening(4, fd);
    });
    children[count++] = in_child([] { /* it comes in a message */
                                      int ends[2], fd = open_for_losses(6);
                                      CHECK(socketpair(AF_LOCAL, SOCK_STREAM, 0, ends) == 0 &&
                                            pass(ends[0], &fd, 1) == 1);
                                      close(fd);
                                      CHECK(take(ends[1], &fd, 1) == 1);
                                      write_as(6, 6, fd);
                                      close_opening(6, fd);
    });
    while (count > 0)
        expect_success(children[--count]);
}

/* Everything that they have not been told to be lost is there. `read_part` tells what is. */
template <class Read>
static void compare_with_losses(Read read_part)
{
    static constexpr unsigned opening_of[WRITERS] = {0, 1, 2, 2, 4, 4, 6};
    unsigned tellings = 0;
    for (unsigned writer = 0; writer < WRITERS; writer++) {
        const unsigned told = all->own[opening_of[writer]].tellings;
        tellings += opening_of[writer] == writer ? told : 0;
        if (told != all->seen[writer])
            continue; /* at the end, of something that may be anywhere */
        unsigned known = 0, missing = 0, first = 0;
        for (unsigned at = 0; at < size_of(writer); at += PART) {
            unsigned char found[PART];
            const unsigned left = size_of(writer) - at, count = left < PART ? left : PART;
            read_part(found, place_of(writer, at), count);
            for (unsigned i = 0; i < count; i++) {
                const unsigned char wanted = all->expected[writer][at + i];
                known += wanted != UNKNOWN;
                if (wanted != UNKNOWN && wanted != found[i] && missing++ == 0)
                    first = at + i;
            }
        }
        if (missing > 0)
            print("writer ", writer, " has lost ", missing, " of ", known, " bytes from ", first,
                  " on, at ", place_of(writer, first), ", and nobody was told");
        CHECK(missing == 0);
    }
    print("told of losses: ", tellings);
}

static void begin_losses()
{
    all = static_cast<written *>(
        mmap(nullptr, sizeof(*all), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANON, -1, 0));
    CHECK(all != MAP_FAILED);
}
