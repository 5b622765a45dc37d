/* A small OHCI driver for tests, which works through registers and descriptors alone. */
#pragma once

#include "usb/controller/test_host.h"
#include "usb/ohci/controller.h"

#include <gtest/gtest.h>

#include <set>

namespace board::test
{

// Lays out endpoints and transfers in the emulated memory and moves the clock until the controller
// has dealt with them. start() has to come first, as it sets up the lists and the places new
// descriptors are taken from. control() and transfer() then build a queue with begin(), add() and
// start(), and finish() collects it from the done queue. Endpoints are opened at their first use.
class ohci_host : public usb_host
{
public:
    /* Shared memory, and place holders that head the lists; all three kinds look alike. */
    static constexpr std::uint32_t area = 0x1000;
    static constexpr std::uint32_t control_list = 0x1200, bulk_list = 0x1210,
                                   periodic_list = 0x1220;
    // The buffer starts 0x123 into a page, so data of more than 0xedd bytes runs into the next
    // one.
    static constexpr std::uint32_t buffer = 0x10123;

    ohci_host(clock &clock, small_memory &ram, ohci &controller)
        : clock_(clock), ram_(ram), ohci_(controller)
    {
    }

    std::uint32_t get(std::uint32_t offset)
    {
        std::uint32_t value = 0;
        EXPECT_TRUE(ohci_.read(offset, 4, value));
        return value;
    }
    void set(std::uint32_t offset, std::uint32_t value)
    {
        EXPECT_TRUE(ohci_.write(offset, 4, value));
    }
    // The waits in this class go through here: they move the clock and do not sleep.
    void delay(std::uint64_t microseconds)
    {
        clock_.advance_to(clock_.now() + clock_.from_microseconds(microseconds));
    }

    /* The controller from any state to running, with empty lists and power on all ports. */
    void start()
    {
        set(0x04, 0);
        delay(100000);
        set(0x08, 1);
        // The reset bit clears itself when the controller is ready; it gets ten steps of 10
        // microseconds.
        for (unsigned n = 0; get(0x08) & 1 && n < 10; n++)
            delay(10);
        ASSERT_EQ(get(0x08) & 1, 0u);

        // The first 128 bytes are the 32 heads of the periodic lists. They share one place holder,
        // so each frame walks the same chain.
        for (std::uint32_t at = area; at < area + 256; at += 4)
            ram_.set_word(at, at < area + 128 ? periodic_list : 0);
        for (std::uint32_t head : {control_list, bulk_list, periodic_list})
            write_endpoint(head, 0x4000, 0, 0);
        set(0x18, area);
        set(0x20, control_list);
        set(0x28, bulk_list);
        set(0x14, 0x4000007f);
        set(0x04, 0xbf);
        set(0x34, ((get(0x34) & 0x80000000) ^ 0x80000000) | 0x2778 << 16 | 0x2edf);
        set(0x40, 0x2a2f);
        set(0x50, 0x10000);
        set(0x10, 0x8000005b);
        // Endpoints take 16 bytes each and close() gives none back, so at most 512 can be opened
        // between two starts before they run into the transfers at 0x4000.
        free_endpoint_ = 0x2000;
        free_transfer_ = 0x4000;
        pipes_.clear();
    }

    /* Returns the port's register after the reset. */
    std::uint32_t reset_port(unsigned port)
    {
        // Ports count from 1: the first one's register is at 0x54.
        const std::uint32_t at = 0x50 + 4 * port;
        set(at, 0x10);
        delay(250000);
        const std::uint32_t status = get(at);
        set(at, status & 0x1f0000);
        return status;
    }
    // This must come before the endpoint is first used, because open() picks the list only once.
    void poll_as_interrupt(std::uint8_t address, std::uint8_t endpoint)
    {
        interrupts_.insert({address, endpoint});
    }

    outcome control(std::uint8_t address, const request &r, std::span<std::uint8_t> data) override
    {
        submit(address, r, data);
        return finish(open(address, 0), data, r[0] & 0x80);
    }
    /* Start a control transfer and go away. Returns its descriptors. */
    std::vector<std::uint32_t> submit(std::uint8_t address, const request &r,
                                      std::span<std::uint8_t> data)
    {
        pipe &p = open(address, 0);
        const bool in = r[0] & 0x80;
        ram_.dma_write(setup_packet, r);
        begin(p);
        // The setup packet is DATA0 and the data starts with DATA1, each set in the descriptor, so
        // the toggle left over from the last request does not matter.
        add(0xf2e00000, setup_packet, 8);
        add_data(p, in, data, 0x03000000);
        // The status stage runs against the data: out after data that came in, and in otherwise.
        // It alone asks for a report, after one frame.
        add(in && !data.empty() ? 0xf3280000 : 0xf3300000, 0, 0);
        start(p);
        std::vector<std::uint32_t> all;
        for (const queued &q : queue_)
            all.push_back(q.at);
        return all;
    }
    outcome transfer(std::uint8_t address, std::uint8_t endpoint,
                     std::span<std::uint8_t> data) override
    {
        pipe &p = open(address, endpoint);
        begin(p);
        add_data(p, endpoint & 0x80, data, 0);
        // The data must not be empty, since add_data() would queue nothing and there would be no
        // last transfer.
        std::uint32_t last = queue_.back().at;
        // Only the last transfer asks for a report, after one frame. The word can still be changed
        // here because start() has not moved the tail yet.
        ram_.set_word(last, (ram_.word(last) & ~0xe00000u) | 0x200000);
        start(p);
        return finish(p, data, endpoint & 0x80);
    }
    void clear_toggle(std::uint8_t address, std::uint8_t endpoint) override
    {
        const std::uint32_t head = open(address, endpoint).endpoint + 8;
        // Bit 1 of the head is the toggle carry. The queue should be idle, as the controller
        // writes this word too.
        ram_.set_word(head, ram_.word(head) & ~2u);
    }
    // Address 0 is free for the next device after this, which then gets a new pipe with a fresh
    // toggle.
    void address_changed(std::uint8_t, std::uint16_t) override { close(0, 0); }

    void close(std::uint8_t address, std::uint8_t endpoint)
    {
        auto at = pipes_.find({address, endpoint});
        if (at == pipes_.end())
            return;
        const std::uint32_t closed = at->second.endpoint;
        // The endpoint has to be skipped for a frame before it is unlinked, or the controller may
        // still be working on it.
        pause(closed);
        std::uint32_t before = at->second.list;
        // The search starts at the place holder of the list and must succeed, as open() linked the
        // endpoint there.
        while (ram_.word(before + 12) != closed)
            before = ram_.word(before + 12);
        ram_.set_word(before + 12, ram_.word(closed + 12));
        delay(1000);
        pipes_.erase(at);
    }
    /* The controller leaves an endpoint alone once it skipped it for a whole frame. */
    void pause(std::uint32_t endpoint)
    {
        ram_.set_word(endpoint, ram_.word(endpoint) | 0x4000);
        wait_for_frame();
    }
    void wait_for_frame()
    {
        set(0x0c, 4);
        // The bit was cleared just before, so it reports a frame that starts after the call. The
        // wait gives up after 100 steps of 125 microseconds, 12.5 ms.
        for (unsigned n = 0; !(get(0x0c) & 4) && n < 100; n++)
            delay(125);
        EXPECT_TRUE(get(0x0c) & 4);
    }

    /* The finished transfers that the controller reports, the oldest first. */
    std::vector<std::uint32_t> take_done()
    {
        std::vector<std::uint32_t> done;
        if (!(get(0x0c) & 2))
            return done;
        // Bit 0 of the done head is a flag and not part of the address. The word must be read and
        // cleared before the interrupt is acknowledged, because the controller may write the next
        // queue from then on.
        std::uint32_t at = ram_.word(area + 0x84) & ~1u;
        ram_.set_word(area + 0x84, 0);
        set(0x0c, 2);
        // The chain runs from the newest to the oldest, C to B to A, and inserting at the front
        // turns it into A, B, C.
        for (; at; at = ram_.word(at + 8))
            done.insert(done.begin(), at);
        return done;
    }

    // An endpoint that is not open yet is opened by asking for it.
    std::uint32_t endpoint_of(std::uint8_t address, std::uint8_t endpoint)
    {
        return open(address, endpoint).endpoint;
    }
    // The flags in the low bits are cut off. With an empty queue this is the address of its place
    // holder.
    std::uint32_t first_transfer(std::uint8_t address, std::uint8_t endpoint)
    {
        return ram_.word(endpoint_of(address, endpoint) + 8) & ~15u;
    }
    // In milliseconds of the emulated clock, which finish() spends in steps of 125 microseconds.
    unsigned patience_ms = 1000;
    /* Called while a transfer is under way, eight times in a frame. */
    std::function<void()> meanwhile;

private:
    static constexpr std::uint32_t setup_packet = 0x1300;
    // The tail is the unused descriptor that ends the queue, and the list is the address of the
    // place holder the endpoint is linked behind.
    struct pipe {
        std::uint32_t endpoint, tail, packet, list;
    };
    // Setup and status stages are not data and do not count towards what was moved.
    struct queued {
        std::uint32_t at, length;
        bool data;
    };

    // Head and tail are the same, so the queue starts out empty.
    void write_endpoint(std::uint32_t at, std::uint32_t control, std::uint32_t queue,
                        std::uint32_t next)
    {
        ram_.set_word(at, control);
        ram_.set_word(at + 4, queue);
        ram_.set_word(at + 8, queue);
        ram_.set_word(at + 12, next);
    }

    std::uint32_t new_transfer()
    {
        // Descriptors are handed out in a ring: after 0x8000 comes 0x4000 again. An old one must
        // be out of use when its turn comes round.
        free_transfer_ = free_transfer_ == 0x8000 ? 0x4000 : free_transfer_ + 16;
        return free_transfer_;
    }

    pipe &open(std::uint8_t address, std::uint8_t endpoint)
    {
        // References into a map outlive later insertions, so callers may keep the pipe until it is
        // closed.
        auto [at, fresh] = pipes_.try_emplace({address, endpoint});
        pipe &p = at->second;
        if (!fresh)
            return p;
        const bool periodic = interrupts_.contains({address, endpoint});
        p = {free_endpoint_, new_transfer(), 64,
             periodic        ? periodic_list
             : endpoint & 15 ? bulk_list
                             : control_list};
        free_endpoint_ += 16;
        // Address 5 and endpoint 0x81 give 5 + 0x80 + 0x400000 = 0x400085. The direction bits stay
        // 0, which leaves the direction to each transfer.
        write_endpoint(p.endpoint, address | (endpoint & 15) << 7 | p.packet << 16, p.tail,
                       ram_.word(p.list + 12));
        // The new endpoint already points to the rest of the list when it is linked, so the
        // controller never meets a broken chain.
        ram_.set_word(p.list + 12, p.endpoint);
        return p;
    }

    void begin(pipe &p)
    {
        queue_.clear();
        next_ = p.tail;
    }
    /* The place holder becomes a transfer, and a new one takes its place. */
    void add(std::uint32_t control, std::uint32_t start, std::uint32_t length, bool data = false)
    {
        const std::uint32_t at = next_;
        next_ = new_transfer();
        ram_.set_word(at, control);
        ram_.set_word(at + 4, start);
        ram_.set_word(at + 8, next_);
        ram_.set_word(at + 12, start + length - 1); /* of an empty packet: all ones */
        queue_.push_back({at, length, data});
    }
    void add_data(pipe &p, bool in, std::span<std::uint8_t> data, std::uint32_t first_toggle)
    {
        if (!in)
            ram_.dma_write(buffer, data);
        for (std::uint32_t done = 0; done < data.size();) {
            // One transfer reaches to the end of its second page at most. Of 10000 bytes, 7901
            // would fit from 0x10123; cut to whole packets of 64 that is 7872, and the other 2128
            // make a second transfer. A part that did not end on a whole packet would end in a
            // short one.
            const std::uint32_t room = 0x2000 - (buffer + done) % 0x1000;
            std::uint32_t size = data.size() - done;
            const bool last = size <= room;
            if (!last)
                size = room / p.packet * p.packet;
            // Only the last part may be short without an error. The first part may fix its toggle,
            // and later ones take it from the endpoint.
            add((in ? 0xf0f00000 : 0xf0e80000) | (last ? 0x40000 : 0) | (done ? 0 : first_toggle),
                buffer + done, size, true);
            done += size;
        }
    }

    void start(pipe &p)
    {
        // Moving the tail hands over the whole queue at once; until then the controller sees it as
        // empty.
        p.tail = next_;
        ram_.set_word(p.endpoint + 4, p.tail);
        set(0x08, p.list == control_list ? 2 : 4);
    }

    outcome finish(pipe &p, std::span<std::uint8_t> data, bool in)
    {
        const std::uint32_t end = p.tail, last = queue_.back().at;
        std::size_t moved = 0;
        // Only the bytes that arrived are copied, so the rest of the caller's data keeps its old
        // content.
        auto result = [&](ending how) {
            if (in)
                ram_.dma_read(buffer, data.first(moved));
            return outcome{how, moved};
        };
        for (unsigned n = 0; n < 8 * patience_ms; n++) {
            delay(125);
            if (meanwhile)
                meanwhile();
            for (std::uint32_t at : take_done()) {
                auto q = std::find_if(queue_.begin(), queue_.end(),
                                      [&](const queued &each) { return each.at == at; });
                if (q == queue_.end())
                    continue; /* of a transfer that was given up */
                if (q->data)
                    moved += q->length;
                // A buffer address that is not 0 marks the first byte not moved. If 10 of 64 bytes
                // came to 0x10123, it is 0x1012d and the end 0x10162, so 54 are taken off again
                // and 10 remain.
                if (q->data && ram_.word(at + 4))
                    moved -= ram_.word(at + 12) - ram_.word(at + 4) + 1;
                const std::uint32_t code = ram_.word(at) >> 28;
                if (code) {
                    EXPECT_TRUE(ram_.word(p.endpoint + 8) & 1) << "an error halts the endpoint";
                    // Setting the head to the tail drops what is left of the queue and clears the
                    // halt; only the toggle carry is kept.
                    ram_.set_word(p.endpoint + 8, end | (ram_.word(p.endpoint + 8) & 2));
                    // Code 9 is an underrun: the device sent less than asked, which is a normal
                    // end, and the size moved tells the caller how much.
                    return result(code == 4   ? ending::stalled
                                  : code == 9 ? ending::done
                                              : ending::failed);
                }
                if (at == last)
                    return result(ending::done);
            }
        }
        // The head may be changed only while the controller skips the endpoint, so the skip bit is
        // cleared last.
        pause(p.endpoint);
        ram_.set_word(p.endpoint + 8, end | (ram_.word(p.endpoint + 8) & 2));
        ram_.set_word(p.endpoint, ram_.word(p.endpoint) & ~0x4000u);
        return result(ending::timed_out);
    }

    clock &clock_;
    small_memory &ram_;
    ohci &ohci_;
    // While a queue is built, next_ is the place holder that add() fills next; start() makes it
    // the new tail.
    std::uint32_t free_endpoint_ = 0, free_transfer_ = 0, next_ = 0;
    std::vector<queued> queue_;
    std::map<std::pair<std::uint8_t, std::uint8_t>, pipe> pipes_;
    std::set<std::pair<std::uint8_t, std::uint8_t>> interrupts_;
};

} // namespace board::test
