/*
 * Follows the calls of a running kernel, thread by thread: who was called, how deep, and
 * how many instructions each call took with everything that it called itself.
 */
#pragma once

#include "cpu/processor.h"
#include "machine/image.h"

#include <functional>
#include <unordered_map>

namespace board
{

class call_follower : public call_tracer
{
public:
    struct call {
        std::uint32_t function;
        std::uint32_t return_address;
        std::uint64_t began; /* on the thread's own count of instructions */
        bool outermost;      /* no call of the same function is around it */
        bool tail;           /* takes its caller's place and returns for both */
    };

    call_follower(const kernel_image &image, const processor &cpu) : image_(image), cpu_(cpu) {}

    std::function<void(const call &, std::size_t depth)> entered = [](auto &&...) {};
    std::function<void(const call &, std::uint64_t instructions)> left = [](auto &&...) {};

    /* Every call that is still open counts as left now. */
    void finish();

    void called(std::uint32_t from, std::uint32_t to) override;
    void jumped(std::uint32_t from, std::uint32_t to) override;
    void returned(std::uint32_t from, std::uint32_t to) override;
    void exception(unsigned, std::uint32_t) override {}

private:
    struct thread {
        std::vector<call> calls;
        std::uint64_t instructions = 0;
    };

    thread &running();
    void enter(thread &, std::uint32_t function, std::uint32_t return_address, bool tail);
    void leave(thread &);

    const kernel_image &image_;
    const processor &cpu_;
    std::unordered_map<std::uint32_t, thread> threads_;
    std::uint64_t counted_ = 0;
};

} // namespace board
