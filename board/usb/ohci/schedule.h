/*
 * The OHCI controller at work: lists of endpoints, their transfers, and the queue of those
 * that are done.
 *
 * A frame runs in slices. In each one control and bulk endpoints take turns until the time
 * is up or nobody has anything to move; periodic endpoints have one turn a frame.
 *
 * Software may only append to the queue of an endpoint. To change more it sets the skip
 * bit, or waits for a halt, and then lets the frame end. It gets away with less most of the
 * time on real hardware; here the controller remembers what it saw, and a difference ends
 * the run. The same goes for finished transfers that are reused before they were reported.
 */
#pragma once

#include "usb/controller/memory.h"
#include "usb/controller/transactions.h"
#include "usb/ohci/descriptors.h"

#include <optional>
#include <unordered_map>
#include <vector>

namespace board
{

/* Control or bulk endpoints. */
struct ohci_list {
    std::uint32_t head = 0;
    std::uint32_t current = 0; /* whose turn is next; 0: back to the head */
    bool filled = false;       /* there may be work */
    bool quiet = false;        /* nothing moved since the turn of the head */
};

class ohci_schedule : public controller_memory, public controller_bus
{
public:
    using controller_memory::controller_memory;

    static constexpr unsigned slices = 8; /* in a frame */

    void begin_frame() { busy_ = 0; }
    /* `control_turns` for each of a bulk endpoint; 0 when the list is off. */
    void run_slice(unsigned slice, unsigned control_turns, bool bulk_on);
    /* From the first endpoint of the frame's chain. False: the frame is too short for all. */
    bool run_periodic(std::uint32_t first, unsigned frame, bool isochronous_on);

    /*
     * The frame is over. Returns the head of the done queue when it is time to report it;
     * it counts as reported then.
     */
    std::optional<std::uint32_t> end_frame(bool may_report);
    std::uint32_t done_head() const { return done_head_; }
    /* The empty queue gets an entry that never was a transfer. */
    void begin_done_queue(std::uint32_t address) { done_head_ = address; }

    /* A list was switched off: software may do with its endpoints what it likes. */
    void forget_endpoints() { known_.clear(); }
    void reset();

    ohci_list control, bulk;

private:
    enum class progress { none, some, no_time };

    struct memory_of_endpoint {
        ohci_endpoint endpoint;
        ohci_transfer transfer; /* when it had one under way */
    };

    ohci_endpoint load_endpoint(std::uint32_t address, usb_endpoint_type);
    ohci_transfer load_transfer(const ohci_endpoint &);
    void check_endpoint(const ohci_endpoint &) const;
    void check_unchanged(const ohci_endpoint &, const memory_of_endpoint &) const;

    bool has_time(usb_speed, std::uint32_t bytes);
    usb_device *device_of(const ohci_endpoint &) const;
    bool serve(ohci_list &, usb_endpoint_type);
    progress run(const ohci_endpoint &);
    usb_reply move_out(const ohci_endpoint &, const ohci_transfer &, ohci_pid, usb_device *,
                       std::uint32_t size);
    usb_in_packet move_in(const ohci_endpoint &, const ohci_transfer &, usb_device *,
                          std::uint32_t size);
    void advance(const ohci_endpoint &, ohci_transfer &, std::uint32_t bytes);
    void count_error(const ohci_endpoint &, ohci_transfer &);
    void save(const ohci_endpoint &, const ohci_transfer &);
    void retire(const ohci_endpoint &, ohci_transfer &, ohci_condition);
    void finish(ohci_endpoint, ohci_transfer, ohci_condition, std::uint32_t head_bits);

    void run_isochronous(const ohci_endpoint &, unsigned frame);
    std::uint32_t move_isochronous(const ohci_endpoint &, std::uint32_t from,
                                   std::uint32_t second_page, std::uint32_t size);

    /* A buffer starts anywhere and may go on at the start of one more page. */
    void read_buffer(std::uint32_t from, std::uint32_t second_page, std::span<std::uint8_t>);
    void write_buffer(std::uint32_t to, std::uint32_t second_page, std::span<const std::uint8_t>);

    std::uint32_t busy_ = 0, slice_end_ = 0; /* nanoseconds from the frame's start */
    std::unordered_map<std::uint32_t, memory_of_endpoint> known_;

    static constexpr unsigned no_delay = 7;
    std::uint32_t done_head_ = 0;
    unsigned done_delay_ = no_delay; /* frames until it is reported */
    std::vector<ohci_transfer> done_;
};

} // namespace board
