/* A small EHCI driver for tests, which works through registers and descriptors alone. */
#pragma once

#include "usb/controller/test_host.h"
#include "usb/ehci/controller.h"

#include <gtest/gtest.h>

#include <set>

namespace board::test
{

// Drives the controller as an operating system would, through register accesses and descriptors in
// memory, and moves the clock on by hand. start() builds an empty frame list and ring, and
// reset_port() brings up a port. control() and transfer() then lay out descriptors, hang them on
// the endpoint's queue head and wait in run() for the result. open() makes and links that queue
// head at an endpoint's first use, with the speed and route that through() set last. All transfers
// share one descriptor area and one buffer, so one has to end before the next begins.
class ehci_host : public usb_host
{
public:
    static constexpr std::uint32_t frame_list = 0x1000, dummy_head = 0x2000, ring_head = 0x2080;
    static constexpr std::uint32_t descriptors = 0x3000, buffer = 0x10123;

    ehci_host(clock &clock, small_memory &ram, ehci &controller)
        : clock_(clock), ram_(ram), ehci_(controller)
    {
    }

    std::uint32_t get(std::uint32_t offset)
    {
        std::uint32_t value = 0;
        EXPECT_TRUE(ehci_.read(offset, 4, value));
        return __builtin_bswap32(value);
    }
    void set(std::uint32_t offset, std::uint32_t value)
    {
        EXPECT_TRUE(ehci_.write(offset, 4, __builtin_bswap32(value)));
    }
    // In this class time passes only through here. A loop that waits for the controller has to
    // call it, or what it waits for cannot happen.
    void delay(std::uint64_t microseconds)
    {
        clock_.advance_to(clock_.now() + clock_.from_microseconds(microseconds));
    }

    /* The controller from any state to running, with an empty ring and an empty tree. */
    void start()
    {
        set(0x40, 0);
        delay(1000);
        set(0x40, 2);
        for (unsigned ms = 0; get(0x40) & 2 && ms < 100; ms++)
            delay(1000);
        ASSERT_FALSE(get(0x40) & 2);
        set(0xa8, 3);
        // All 1024 frames lead to the same dummy head, so an interrupt endpoint linked behind it
        // is met in every frame.
        for (std::uint32_t frame = 0; frame < 1024; frame++)
            ram_.set_word(frame_list + 4 * frame, dummy_head | 2);
        write_head(dummy_head, 1, 0x2000, 0x40000000, 0x40);
        write_head(ring_head, ring_head | 2, 0xa000, 0, 0x40);
        set(0x54, frame_list);
        set(0x58, ring_head | 2);
        set(0x40, 0x00020031);
        set(0x80, 1);
        for (unsigned ms = 0; get(0x44) & 0x1000 && ms < 100; ms++)
            delay(1000);
        ASSERT_FALSE(get(0x44) & 0x1000);
        set(0x48, 0x37);
        free_ = descriptors;
        heads_.clear();
    }

    /* Power, connection and reset of a root port. Returns its register. */
    std::uint32_t reset_port(unsigned port)
    {
        std::uint32_t at = 0x80 + 4 * port;
        set(at, get(at) | 0x1000);
        // When the power has settled, the reset bit is written with 0x2e masked out: the enable
        // bit has to be 0 during a reset, and writing ones to the change bits would clear them.
        delay(100000);
        set(at, (get(at) & ~0x2eu) | 0x100);
        delay(250000);
        if (get(at) & 0x100)
            set(at, get(at) & ~0x100u);
        delay(2000);
        return get(at);
    }

    /* Later devices are reached through this hub's port, or directly with 0. */
    void through(std::uint8_t hub, std::uint8_t port, usb_speed speed)
    {
        // Hub 1, port 2 gives 0x01010000, as a queue head's third word wants it. Queue heads that
        // are already open keep their route.
        route_ = (port << 23) | (hub << 16);
        speed_ = speed;
    }
    void poll_as_interrupt(std::uint8_t address, std::uint8_t endpoint)
    {
        // This has to come before the endpoint's first use. open() picks the list by this set and
        // unlink() searches by it, so a late entry would make unlink() search the wrong list.
        interrupts_.insert({address, endpoint});
    }

    outcome control(std::uint8_t address, const request &r, std::span<std::uint8_t> data) override
    {
        pipe &p = open(address, 0);
        std::uint32_t setup = free_, status = free_ + 64, first = free_ + 128;
        ram_.dma_write(setup_packet, r);
        bool in = r[0] & 0x80;
        std::uint32_t last = first;
        bool toggle = true;
        if (data.empty())
            first = status;
        else
            last = fill(first, in, data, p.packet, toggle, status);
        write_transfer(setup, first, setup_token, setup_packet);
        // The status stage runs against the data: OUT after data that came in, otherwise IN
        // (0x100), also when there was no data.
        write_transfer(status, 1, 0x80008c80 | (in && !data.empty() ? 0 : 0x100), 0);
        ending end = run(p, setup, status);
        std::size_t moved = data.empty() ? 0 : collect(free_ + 128, last, data, in);
        return {end, moved};
    }

    outcome transfer(std::uint8_t address, std::uint8_t endpoint,
                     std::span<std::uint8_t> data) override
    {
        pipe &p = open(address, endpoint);
        bool in = endpoint & 0x80, toggle = p.toggle;
        std::uint32_t last = fill(free_, in, data, p.packet, toggle, 1);
        ram_.set_word(last + 8, ram_.word(last + 8) | 0x8000);
        ending end = run(p, free_, last);
        std::size_t moved = collect(free_, last, data, in);
        // The controller writes the next toggle back into each descriptor it works on. The search
        // stops at the first one that has bytes left, is still active or has halted; those behind
        // it hold only what fill() computed in advance.
        for (std::uint32_t at = free_; at <= last; at += 64) {
            p.toggle = ram_.word(at + 8) >> 31;
            if (ram_.word(at + 8) & 0x7fff00c0)
                break;
        }
        return {end, moved};
    }
    void clear_toggle(std::uint8_t address, std::uint8_t endpoint) override
    {
        open(address, endpoint).toggle = false;
    }
    void address_changed(std::uint8_t, std::uint16_t) override { close(0, 0); }

    /* Unlink an endpoint's queue head and wait until the controller has let go of it. */
    void close(std::uint8_t address, std::uint8_t endpoint)
    {
        if (!heads_.contains({address, endpoint}))
            return;
        unlink(address, endpoint);
        if (interrupts_.contains({address, endpoint}))
            wait_for_frames(2);
        else
            ring_doorbell();
    }
    void unlink(std::uint8_t address, std::uint8_t endpoint)
    {
        auto at = heads_.find({address, endpoint});
        std::uint32_t before = interrupts_.contains(at->first) ? dummy_head : ring_head;
        while ((ram_.word(before) & ~0x1fu) != at->second.head)
            before = ram_.word(before) & ~0x1fu;
        // The unlinked head keeps its own link, so a controller that still stands on it finds its
        // way back into the list.
        ram_.set_word(before, ram_.word(at->second.head));
        heads_.erase(at);
    }
    /* Until the frame number has changed so often. */
    void wait_for_frames(unsigned count)
    {
        // The register counts microframes, eight to a frame. Two changes contain one whole frame:
        // begun late in frame 7, the wait ends in frame 9.
        for (std::uint32_t last = get(0x4c) >> 3; count; last = get(0x4c) >> 3) {
            delay(25);
            count -= get(0x4c) >> 3 != last;
        }
    }
    void ring_doorbell()
    {
        if (get(0x44) & 0x1000)
            return; /* halted: nobody answers */
        set(0x40, get(0x40) | 0x40);
        for (unsigned n = 0; !(get(0x44) & 0x20) && n < 100; n++)
            delay(125);
        EXPECT_EQ(get(0x40) & 0x40, 0u);
        EXPECT_EQ(get(0x44) & 0x20, 0x20u);
        set(0x44, 0x20);
    }

    std::uint32_t head_of(std::uint8_t address, std::uint8_t endpoint)
    {
        return open(address, endpoint).head;
    }
    unsigned patience_ms = 1000;
    std::uint32_t setup_token = 0x00080e80;
    /* Called while a transfer is under way, once for each microframe. */
    std::function<void()> meanwhile;

private:
    // The queue comes to rest at resting_transfer after a short packet. An alternate link that
    // merely ends would send the controller on to the next descriptor instead.
    static constexpr std::uint32_t setup_packet = 0x2f00, resting_transfer = 0x2f40;
    struct pipe {
        std::uint32_t head;
        std::uint32_t packet;
        bool toggle;
    };

    void write_head(std::uint32_t at, std::uint32_t link, std::uint32_t endpoint,
                    std::uint32_t schedule, std::uint32_t token)
    {
        const std::uint32_t words[] = {link, endpoint, schedule, 1, 1, 1, token, 0, 0, 0, 0, 0};
        for (unsigned i = 0; i < 12; i++)
            ram_.set_word(at + 4 * i, words[i]);
    }

    pipe &open(std::uint8_t address, std::uint8_t endpoint)
    {
        auto [at, fresh] = heads_.try_emplace({address, endpoint});
        pipe &p = at->second;
        if (!fresh)
            return p;
        bool periodic = interrupts_.contains({address, endpoint});
        bool high = speed_ == usb_speed::high;
        p = {free_heads_, endpoint & 15 ? (high ? 512u : 64u) : 64u, false};
        free_heads_ += 96;
        // 0x4000 makes the controller take the toggle from the descriptors, which is why a pipe
        // has to remember it. 0x08000000 marks a control endpoint below high speed.
        std::uint32_t bits = address | (endpoint & 15) << 8 | std::uint32_t(speed_) << 12 | 0x4000 |
                             p.packet << 16 | (high || endpoint & 15 ? 0 : 0x08000000) |
                             (high && !periodic ? 0x40000000 : 0);
        std::uint32_t after = periodic ? dummy_head : ring_head;
        // The head is complete, its link included, before the list leads to it, because the
        // controller may be working through that list.
        write_head(p.head, ram_.word(after), bits,
                   0x40000000 | (high ? 0 : route_) | (periodic ? 2 : 0), 0);
        ram_.set_word(after, p.head | 2);
        return p;
    }

    void write_transfer(std::uint32_t at, std::uint32_t next, std::uint32_t token,
                        std::uint32_t start)
    {
        ram_.set_word(at, next);
        ram_.set_word(at + 4, 1);
        ram_.set_word(at + 8, token);
        ram_.set_word(at + 12, start);
        for (unsigned page = 1; page < 5; page++)
            ram_.set_word(at + 12 + 4 * page, start ? (start & ~0xfffu) + 0x1000 * page : 0);
    }

    /* Descriptors for the data from `at` on, each with whole packets. Returns the last one. */
    std::uint32_t fill(std::uint32_t at, bool in, std::span<std::uint8_t> data,
                       std::uint32_t packet, bool &toggle, std::uint32_t then)
    {
        if (!in)
            ram_.dma_write(buffer, data);
        std::uint32_t done = 0, first = at;
        for (;; at += 64) {
            // This is the room up to the end of the fifth page, cut to whole packets so that only
            // the last descriptor can end with a short one. The first has 0x5000 - 0x123 = 20189
            // bytes of room and takes 39 packets of 512, or 19968 bytes. 39 is odd, so the next
            // descriptor starts with the other toggle.
            std::uint32_t room = 0x5000 - (buffer + done) % 0x1000;
            std::uint32_t size =
                std::min<std::uint32_t>(data.size() - done, room / packet * packet);
            write_transfer(at, at + 64, toggle << 31 | size << 16 | 0xc80 | in << 8, buffer + done);
            toggle ^= (size + packet - 1) / packet & 1;
            done += size;
            if (done == data.size())
                break;
        }
        ram_.set_word(at, then);
        /* After a short packet the rest is skipped: on to the status stage, or to rest. */
        for (std::uint32_t each = first; each <= at; each += 64)
            ram_.set_word(each + 4, then & 1 ? resting_transfer : then);
        return at;
    }

    std::size_t collect(std::uint32_t first, std::uint32_t last, std::span<std::uint8_t> data,
                        bool in)
    {
        std::size_t left = 0;
        // Descriptors that were skipped still hold their full size. If 19968 and 5000 bytes were
        // asked for and 100 came, 19868 + 5000 are left, and 100 have moved.
        for (std::uint32_t at = first; at <= last; at += 64)
            left += ram_.word(at + 8) >> 16 & 0x7fff;
        if (in)
            ram_.dma_read(buffer, data.first(data.size() - left));
        return data.size() - left;
    }

    ending run(pipe &p, std::uint32_t first, std::uint32_t last)
    {
        std::uint32_t token = ram_.word(p.head + 24);
        // The head is halted before its words change, and the halt is lifted last, so the
        // controller cannot start from a half-written head. Only the toggle and the ping state
        // (0x80000001) of the old token survive.
        ram_.set_word(p.head + 24, 0x40);
        ram_.set_word(p.head + 12, 0);
        ram_.set_word(p.head + 16, first);
        ram_.set_word(p.head + 20, 1);
        for (unsigned i = 7; i < 12; i++)
            ram_.set_word(p.head + 4 * i, 0);
        ram_.set_word(p.head + 24, token & 0x80000001);

        bool control = (ram_.word(first + 8) & 0x300) == 0x200;
        for (unsigned n = 0; n < 8 * patience_ms; n++) {
            delay(125);
            if (meanwhile)
                meanwhile();
            if (!(get(0x44) & 3))
                continue;
            set(0x44, 3);
            for (std::uint32_t at = first; !(at & 1); at = ram_.word(at)) {
                std::uint32_t status = ram_.word(at + 8);
                // A halt with one of the error bits 0x3c is a failure; a halt without them is the
                // device's stall.
                if (status & 0x40)
                    return status & 0x3c ? ending::failed : ending::stalled;
                if (status & 0x80)
                    break;
                // Bytes left over end a bulk or interrupt transfer early. A control transfer still
                // has its status stage to go.
                if (at == last || (!control && status & 0x7fff0000))
                    return ending::done;
            }
        }
        ram_.set_word(p.head + 24, ram_.word(p.head + 24) | 0x40);
        ring_doorbell();
        return ending::timed_out;
    }

    clock &clock_;
    small_memory &ram_;
    ehci &ehci_;
    std::uint32_t free_ = descriptors, free_heads_ = 0x8000;
    std::uint32_t route_ = 0;
    usb_speed speed_ = usb_speed::high;
    std::map<std::pair<std::uint8_t, std::uint8_t>, pipe> heads_;
    std::set<std::pair<std::uint8_t, std::uint8_t>> interrupts_;
};

} // namespace board::test
