/*
 * Queue heads: the asynchronous ring, and the interrupt endpoints of the periodic
 * schedule.
 *
 * The controller may work from copies of queue heads and transfer descriptors. Software
 * that changes what is copied, or reuses a queue head before the doorbell answered,
 * gets away with it most of the time on real hardware. Here the copies are compared
 * with memory at every visit, and a difference ends the run.
 */
#pragma once

#include "usb/ehci/wire.h"

#include <array>
#include <unordered_map>

namespace board
{

class ehci_queues
{
public:
    explicit ehci_queues(ehci_wire &wire) : wire_(wire) {}

    /* Work through the ring from where the last microframe stopped. */
    void run_ring();
    void set_ring(std::uint32_t address) { ring_ = address; }
    void reset();

    /* One queue head of the periodic schedule, in microframe 0 to 7. Returns its link. */
    std::uint32_t run_periodic(std::uint32_t address, unsigned microframe);

    /* The doorbell: forget every queue head. */
    void let_go();

private:
    struct queue_head;
    enum class progress { none, some, no_time };

    /* What the controller knows of a queue head since it last had it in its hands. */
    struct copy {
        std::array<std::uint32_t, 12> head;
        std::array<std::uint32_t, 8> transfer;
        std::uint32_t lap;
        bool in_ring;
    };

    queue_head load(std::uint32_t address, bool in_ring);
    void check_endpoint(const queue_head &, bool in_ring) const;
    void check_copy(const queue_head &, const copy &) const;
    void check_unlinked();

    progress run(queue_head &);
    bool fetch(queue_head &);
    progress transact(queue_head &);
    usb_reply move_out(queue_head &, usb_device &, std::uint32_t size);
    usb_reply move_in(queue_head &, usb_device &, std::uint32_t size);
    void advance(queue_head &, std::uint32_t bytes);
    void count_error(queue_head &);
    void retire(queue_head &, usb_reply);
    void save(queue_head &);
    usb_device *device_of(const queue_head &) const;

    ehci_wire &wire_;
    std::uint32_t ring_ = 0;
    std::uint32_t lap_ = 0;
    std::uint32_t lap_heads_ = 0; /* visited in this lap */
    std::uint32_t ring_copies_ = 0;
    std::unordered_map<std::uint32_t, copy> copies_;
};

} // namespace board
