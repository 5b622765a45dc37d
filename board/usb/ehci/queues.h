/*
 * Queue heads: the asynchronous ring, and the interrupt endpoints of the periodic
 * schedule.
 *
 * The controller may work from copies of queue heads and transfer descriptors. Software
 * that changes what is copied, or reuses a queue head too early, gets away with it most of
 * the time on real hardware. Here the copies are compared with memory at every visit, and a
 * difference ends the run.
 *
 * A queue head that was unlinked from the ring is free when the doorbell answers. The
 * doorbell says nothing of the periodic schedule: there the controller may hold what it
 * saw, and what the next frame leads to, so software waits until the frame number has
 * changed twice.
 */
#pragma once

#include "usb/ehci/quiet.h"
#include "usb/ehci/wire.h"

#include <array>
#include <unordered_map>
#include <vector>

namespace board
{

class ehci_queues
{
public:
    explicit ehci_queues(ehci_wire &wire) : wire_(wire) {}

    /* Work through the ring from where the last microframe stopped. */
    void run_ring();
    void set_ring(std::uint32_t address) { ring_ = address; }
    /* A schedule was switched off. */
    void forget_ring();
    void forget_periodic();

    /* One queue head of the periodic schedule, in microframe 0 to 7. Returns its link. */
    std::uint32_t run_periodic(std::uint32_t address, unsigned microframe, quiet_way &);
    void end_frame();

    /* The doorbell: forget the ring's queue heads. */
    void let_go();

private:
    struct queue_head;
    enum class progress { none, some, no_time };

    /* What the controller knows of a queue head since it last had it in its hands. */
    struct copy {
        std::array<std::uint32_t, 12> head;
        std::array<std::uint32_t, 8> transfer;
        std::uint32_t seen = 0; /* in this lap of the ring, or frame */
        bool unlinked = false;  /* a whole lap of the ring did not lead to it */
    };
    using copies = std::unordered_map<std::uint32_t, copy>;

    bool still_rests(std::uint32_t address, copy &);
    void take(const queue_head &, copy &, bool fresh);
    void check_endpoint(const queue_head &, bool in_ring) const;
    void check_copy(const queue_head &, const copy &, const char *reused) const;
    void check_unlinked();

    progress run(queue_head &);
    bool fetch(queue_head &);
    progress transact(queue_head &);
    usb_reply move_out(queue_head &, usb_device *, std::uint32_t size);
    usb_reply move_in(queue_head &, usb_device *, std::uint32_t size);
    void advance(queue_head &, std::uint32_t bytes);
    void count_error(queue_head &);
    void retire(queue_head &, usb_reply);
    void save(queue_head &);
    usb_device *device_of(const queue_head &) const;

    ehci_wire &wire_;
    copies ring_copies_, periodic_copies_;

    quiet_way quiet_ring_{wire_};
    std::uint32_t ring_ = 0;
    std::uint32_t lap_ = 0;
    std::uint32_t lap_heads_ = 0; /* visited in this lap */

    std::uint32_t frame_ = 0; /* counted here, and never wrong by a wrap */
    std::vector<const copies::value_type *> frame_heads_, last_frame_heads_;
};

} // namespace board
