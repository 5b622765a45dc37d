/* What one CPU cannot show: threads in the middle of each other's work. */
#include "crypto/blake2/blake2s.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/entropy/cprng.h"
#include "lib/container/pcq.h"
#include "lib/container/thmap.h"
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <thread>
#include <vector>

/* The kernel around them. */
extern "C" {
// The allocators sit on the C heap, which several threads may use at once; the sizes and flags
// that callers pass to the others play no part.
void *kmem_zalloc(std::size_t size, unsigned)
{
    return std::calloc(1, size);
}
void kmem_free(void *block, std::size_t)
{
    std::free(block);
}
void *kmem_intr_alloc(std::size_t size, unsigned)
{
    return std::malloc(size);
}
void kmem_intr_free(void *block, std::size_t)
{
    std::free(block);
}
cprng_strong_t *kern_cprng;
// A constant filling makes whatever is drawn from here the same in every run.
std::size_t cprng_strong(cprng_strong_t *, void *bytes, std::size_t length, int)
{
    std::memset(bytes, 7, length);
    return length;
}

/* Keys part before the map needs its strong hash, so any will do. */
void blake2s_init(struct blake2s *state, std::size_t, const void *key, std::size_t length)
{
    // The key runs through the same update as the data, so it counts as a prefix of the message.
    state->h[0] = 1;
    blake2s_update(state, key, length);
}
void blake2s_update(struct blake2s *state, const void *bytes, std::size_t length)
{
    for (std::size_t i = 0; i < length; i++)
        state->h[0] = (state->h[0] ^ static_cast<const std::uint8_t *>(bytes)[i]) * 16777619;
}
void blake2s_final(struct blake2s *state, void *digest)
{
    std::memcpy(digest, state->h, sizeof(state->h[0]));
}

void kern_assert(const char *format, ...)
{
    va_list args;
    va_start(args, format);
    std::vfprintf(stderr, format, args);
    va_end(args);
    std::abort();
}
}

static constexpr unsigned THREADS = 4;

// Each thread gets its own copy of `work`, but what a lambda captured by reference stays shared.
// Joining before the return keeps those locals alive and lets the caller read the results without
// a race.
template <class Work>
static void run_threads(Work work)
{
    std::vector<std::thread> threads;
    for (unsigned number = 0; number < THREADS; number++)
        threads.emplace_back(work, number);
    for (std::thread &thread : threads)
        thread.join();
}

/* Every thread knows what became of its own keys, which share all nodes with those of others. */
TEST(HashMap, WritersDoNotDisturbEachOther)
{
    constexpr unsigned KEYS = 64;
    static char values[THREADS * KEYS];

    for (unsigned round = 0; round < 20; round++) {
        thmap *map = thmap_create(0, nullptr, 0);
        std::atomic<unsigned> wrong = 0;
        run_threads([&](unsigned number) {
            // Adding 1 keeps the seed from being 0, which this generator turns into 1: threads 0
            // and 1 of the first round would then draw the same steps.
            std::minstd_rand random(round * THREADS + number + 1);
            // Null stands for an absent key, so one comparison serves for present and absent keys
            // alike.
            void *model[KEYS] = {};
            for (unsigned step = 0; step < 10000; step++) {
                unsigned i = random() % KEYS;
                // Key 5 of thread 2 is 5 * 4 + 2 = 22. The remainder by THREADS names the owner,
                // so no two threads touch the same key.
                unsigned key = i * THREADS + number;
                wrong += thmap_get(map, &key, sizeof(key)) != model[i];
                if (random() % 2) {
                    model[i] = &values[key];
                    // A key has one possible value, so the result must be the same pointer whether
                    // the key was new or already there.
                    wrong += thmap_put(map, &key, sizeof(key), model[i]) != model[i];
                } else {
                    wrong += thmap_del(map, &key, sizeof(key)) != model[i];
                    model[i] = nullptr;
                }
            }
            for (unsigned i = 0; i < KEYS; i++) {
                unsigned key = i * THREADS + number;
                wrong += thmap_del(map, &key, sizeof(key)) != model[i];
            }
        });
        EXPECT_EQ(wrong, 0);
        thmap_destroy(map); /* the sanitizer tells what it leaves behind */
    }
}

TEST(ProducerConsumerQueue, KeepsTheOrderOfEveryProducer)
{
    constexpr std::uintptr_t ITEMS = 50000;

    for (unsigned capacity : {2u, 3u, 64u}) {
        pcq *queue = pcq_create(capacity, KM_SLEEP);
        run_threads([queue](unsigned number) {
            if (number != 0) {
                // Counting from 1 keeps the items from being null, which is how the consumer
                // recognizes an empty queue, and fits `last`, which starts at 0.
                for (std::uintptr_t i = 1; i <= ITEMS; i++)
                    while (!pcq_put(queue, reinterpret_cast<void *>(i * THREADS + number)))
                        std::this_thread::yield();
                return;
            }
            std::uintptr_t last[THREADS] = {};
            for (std::uintptr_t got = 0; got < ITEMS * (THREADS - 1);) {
                auto item = reinterpret_cast<std::uintptr_t>(pcq_get(queue));
                if (!item) {
                    std::this_thread::yield();
                    continue;
                }
                got++;
                // Item 30 is number 7 of producer 2: 30 / 4 = 7 and 30 % 4 = 2. A lost, repeated
                // or overtaken item breaks the count.
                ASSERT_EQ(item / THREADS, ++last[item % THREADS]);
            }
        });
        EXPECT_EQ(pcq_get(queue), nullptr);
        pcq_destroy(queue);
    }
}
