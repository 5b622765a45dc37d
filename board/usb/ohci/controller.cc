/*
 * Acts as an OHCI USB host controller: software drives it through registers, and wrong use that it
 * notices ends in kernel_bug. While the controller is operational, a timer runs slice() again and
 * again to work through the endpoint lists. After a frame's last slice, finish_frame() hands
 * finished transfers to the shared memory and counts the frame. Root ports change through register
 * writes, through their reset and resume timers, and through connection_changed(). Changes that
 * can move the interrupt line end in report(), which computes the line anew from the status, the
 * enable mask and the ports.
 */
#include "usb/ohci/controller.h"

#include "machine/kernel_bug.h"

#include <utility>

namespace board
{

namespace
{

enum : std::uint32_t { /* offsets */
                       reg_revision = 0x00,
                       reg_control = 0x04,
                       reg_command = 0x08,
                       reg_status = 0x0c,
                       reg_enable = 0x10,
                       reg_disable = 0x14,
                       reg_area = 0x18,
                       reg_control_head = 0x20,
                       reg_control_current = 0x24,
                       reg_bulk_head = 0x28,
                       reg_bulk_current = 0x2c,
                       reg_done_head = 0x30,
                       reg_interval = 0x34,
                       reg_remaining = 0x38,
                       reg_frame = 0x3c,
                       reg_periodic_start = 0x40,
                       reg_low_speed_threshold = 0x44,
                       reg_hub_a = 0x48,
                       reg_hub_b = 0x4c,
                       reg_hub_status = 0x50,
                       reg_ports = 0x54,
};

enum : std::uint32_t { /* control */
                       ctl_ratio = 0x03,
                       ctl_periodic = 0x04,
                       ctl_isochronous = 0x08,
                       ctl_control = 0x10,
                       ctl_bulk = 0x20,
                       ctl_lists = 0x3c,
                       ctl_state = 0xc0,
                       ctl_suspend = 0xc0,
                       ctl_firmware = 0x100,
                       ctl_known = 0x7ff,
};

enum : std::uint32_t { /* command */
                       cmd_reset = 0x01,
                       cmd_control_filled = 0x02,
                       cmd_bulk_filled = 0x04,
                       cmd_hand_over = 0x08,
                       cmd_known = 0x0f,
                       cmd_overrun = 0x10000, /* counted in two bits */
                       cmd_overruns = 0x30000,
};

enum : std::uint32_t { /* interrupts */
                       int_overrun = 0x01,
                       int_done = 0x02,
                       int_frame = 0x04,
                       int_error = 0x10,
                       int_frame_overflow = 0x20,
                       int_hub = 0x40,
                       int_known = 0x4000007f,
                       int_master = 0x80000000,
};

enum : std::uint32_t { /* root hub */
                       hub_individual_power = 0x100,
                       hub_a_writable = 0xff001900,
                       hub_power_off = 0x01,
                       hub_power_on = 0x10000,
                       hub_status_known = 0x80038001,
};

enum : std::uint32_t { /* port status; and the orders that writing these bits gives */
                       port_connected = 0x01,
                       port_disable = 0x01,
                       port_enabled = 0x02,
                       port_suspended = 0x04,
                       port_resume = 0x08,
                       port_reset = 0x10,
                       port_power = 0x100,
                       port_low_speed = 0x200,
                       port_power_off = 0x200,
                       port_connect_change = 0x10000,
                       port_enable_change = 0x20000,
                       port_suspend_change = 0x40000,
                       port_reset_change = 0x100000,
                       port_changes = 0x1f0000,
                       port_orders = 0x1f031f,
};

enum : std::uint32_t { /* offsets in the shared memory */
                       area_periodic = 0x00,
                       area_frame = 0x80,
                       area_done = 0x84,
                       area_unused = 0xf0,
};

constexpr std::uint32_t revision = 0x10;
// This is 11999, one less than the 12000 full-speed bit times of a 1 ms frame. The field for the
// largest packet, from bit 16 on, is still 0, and software has to fill it before transfers finish.
constexpr std::uint32_t usual_interval = 0x2edf;
constexpr std::uint32_t interval_mask = 0x3fff;
constexpr std::uint32_t toggle = 0x80000000;
constexpr unsigned slice_us = 1000 / ohci_schedule::slices;
constexpr unsigned reset_us = 10;
constexpr unsigned port_reset_us = 10000;
constexpr unsigned resume_us = 20000;
constexpr unsigned longest_silence_us = 2000; /* before the devices fall asleep */

} // namespace

// Both timers hold a pointer to this port, so it must not move in memory; ports_ keeps each port
// behind a unique_ptr.
ohci::root_port::root_port(ohci &owner, unsigned number)
    : socket(owner, nullptr, number),
      reset_done([this, &owner] { owner.finish_port_reset(*this); }), resume_done([this, &owner] {
          bits = (bits & ~port_suspended) | port_suspend_change;
          owner.report(0);
      })
{
}

ohci::ohci(clock &clock, dma_memory &memory, interrupt_line line, unsigned ports)
    : clock_(clock), line_(line), schedule_(memory), next_slice_([this] { slice(); }),
      reset_done_([this] { command_ = 0; })
{
    for (unsigned n = 1; n <= ports; n++)
        ports_.push_back(std::make_unique<root_port>(*this, n));
    schedule_.find = [this](std::uint8_t address) -> usb_device * {
        usb_device *found = nullptr;
        for (auto &p : ports_)
            found = only_one(found, p->bits & port_suspended ? nullptr : p->socket.find(address));
        return found;
    };
    reset();
}

ohci::~ohci() = default;

bool ohci::knows(controller_fault fault) const
{
    return fault != controller_fault::start;
}

void ohci::reset()
{
    for (auto &p : ports_)
        switch_power(*p, false);
    hub_a_ = 10 << 24 | ports_.size(); /* 20 ms until the power is good */
    hub_b_ = 0;
    // This leaves the bus suspended, as software's reset does. The next line replaces that with
    // state bits of 0, the reset state, and settles whether the firmware owns the controller.
    initial_state();
    control_ = fails(controller_fault::firmware) ? ctl_firmware : 0u;
}

/* What software's reset reaches: everything but the ports and who owns the controller. */
void ohci::initial_state()
{
    stop();
    clock_.cancel(reset_done_);
    schedule_.reset();
    // The owner survives, and the bus counts as suspended from now on. If software takes more than
    // 2 ms to go operational directly from here, change_state() objects.
    control_ = (control_ & ctl_firmware) | ctl_suspend;
    changed_at_ = clock_.now();
    command_ = status_ = enabled_ = area_ = reported_ = 0;
    gave_up_ = false;
    interval_ = usual_interval;
    periodic_start_ = 0;
    low_speed_threshold_ = 0x628;
    frame_ = 0;
    report(0);
}

bool ohci::read(std::uint32_t offset, unsigned size, std::uint32_t &value)
{
    if (size != 4)
        kernel_bug("OHCI: register 0x%02x read with %u bytes instead of 4", offset, size);
    value = read_register(offset);
    return true;
}

bool ohci::write(std::uint32_t offset, unsigned size, std::uint32_t value)
{
    if (size != 4)
        kernel_bug("OHCI: register 0x%02x written with %u bytes instead of 4", offset, size);
    write_register(offset, value);
    return true;
}

std::uint32_t ohci::read_register(std::uint32_t offset) const
{
    if (offset >= reg_ports && offset < reg_ports + 4 * ports_.size())
        return read_port(*ports_[(offset - reg_ports) / 4]);
    switch (offset) {
    case reg_revision:
        return revision;
    case reg_control:
        return control_;
    case reg_command:
        // command_ itself holds only the reset bit and the overrun count; the filled flags live in
        // the schedule's lists.
        return command_ | (schedule_.control.filled ? cmd_control_filled : 0u) |
               (schedule_.bulk.filled ? cmd_bulk_filled : 0u);
    case reg_status:
        return status();
    case reg_enable:
    case reg_disable:
        return enabled_;
    case reg_area:
        return area_;
    case reg_control_head:
        return schedule_.control.head;
    case reg_control_current:
        return schedule_.control.current;
    case reg_bulk_head:
        return schedule_.bulk.head;
    case reg_bulk_current:
        return schedule_.bulk.current;
    case reg_done_head:
        return schedule_.done_head();
    case reg_interval:
        return interval_;
    case reg_remaining:
        return (interval_ & toggle) | frame_left();
    case reg_frame:
        return frame_;
    case reg_periodic_start:
        return periodic_start_;
    case reg_low_speed_threshold:
        return low_speed_threshold_;
    case reg_hub_a:
        return hub_a_;
    case reg_hub_b:
        return hub_b_;
    case reg_hub_status:
        return 0;
    default:
        kernel_bug("OHCI: there is no register 0x%02x to read", offset);
    }
}

void ohci::write_register(std::uint32_t offset, std::uint32_t value)
{
    if (reset_done_.pending())
        kernel_bug("OHCI: register 0x%02x written during the controller's reset", offset);
    if (offset >= reg_ports && offset < reg_ports + 4 * ports_.size())
        return write_port(*ports_[(offset - reg_ports) / 4], value);

    const char *fault = nullptr;
    const bool works = next_slice_.pending();
    switch (offset) {
    case reg_control:
        return write_control(value);
    case reg_command:
        return write_command(value);
    case reg_status:
    case reg_enable:
    case reg_disable:
        // Ones clear bits in the status register, set them through the enable register and clear
        // them through the disable register. Each of the three can move the interrupt line, so
        // report(0) follows.
        if (value & ~(int_known | int_master))
            fault = "reserved interrupt bits";
        else if (offset == reg_status)
            status_ &= ~value;
        else
            enabled_ = offset == reg_enable ? enabled_ | value : enabled_ & ~value;
        report(0);
        break;
    case reg_area:
        if (value & 0xff)
            fault = "the shared memory is not aligned to 256 bytes";
        else if (works)
            fault = "the shared memory changed while it is in use";
        area_ = value;
        break;
    // The head of a disabled list may change while the controller runs. The rule for the current
    // endpoint below is stricter: its list has to be disabled even when the controller stands
    // still.
    case reg_control_head:
    case reg_bulk_head:
        if (value & 15)
            fault = "the endpoint is not aligned to 16 bytes";
        else if (works && (control_ & (offset == reg_bulk_head ? ctl_bulk : ctl_control)))
            fault = "the list changed while it is in use";
        (offset == reg_bulk_head ? schedule_.bulk : schedule_.control).head = value;
        break;
    case reg_control_current:
    case reg_bulk_current:
        if (value & 15)
            fault = "the endpoint is not aligned to 16 bytes";
        else if (control_ & (offset == reg_bulk_current ? ctl_bulk : ctl_control))
            fault = "the list moved on while it is enabled";
        (offset == reg_bulk_current ? schedule_.bulk : schedule_.control).current = value;
        break;
    case reg_interval:
        // Writing 0x27782edf over 0x00002edf passes, because the interval itself stays the same.
        // An interval of 0x2ee0 would have to come with the toggle bit, as 0x80002ee0.
        if (((value ^ interval_) & interval_mask) && !((value ^ interval_) & toggle))
            fault = "the frame interval changed, but not its toggle bit";
        interval_ = value;
        break;
    case reg_periodic_start:
        periodic_start_ = value & interval_mask;
        break;
    case reg_low_speed_threshold:
        low_speed_threshold_ = value & 0xfff;
        break;
    case reg_hub_a:
        hub_a_ = (hub_a_ & ~hub_a_writable) | (value & hub_a_writable);
        break;
    case reg_hub_b:
        hub_b_ = value;
        break;
    case reg_hub_status:
        if (value & ~hub_status_known)
            fault = "reserved bits in the root hub's status";
        // This switch moves only the ports without one of their own. If both power bits are
        // written, on wins.
        for (auto &p : ports_)
            if (value & (hub_power_on | hub_power_off) && !has_own_switch(*p))
                switch_power(*p, value & hub_power_on);
        break;
    default:
        fault = "no such register, or a read-only one";
    }
    if (fault)
        kernel_bug("OHCI: %s (0x%08x to register 0x%02x)", fault, value, offset);
}

void ohci::write_control(std::uint32_t value)
{
    if (value & ~ctl_known)
        kernel_bug("OHCI: reserved bits in the control word 0x%08x", value);
    // This picks the lists that were on and are now off: going from 0xbc to 0xac leaves 0x10, the
    // control list. Software may change its endpoints from then on, so nothing remembered of them
    // may be used.
    if (control_ & ~value & ctl_lists)
        schedule_.forget_endpoints();
    const state before = now();
    control_ = value;
    if (now() != before)
        change_state(before);
}

void ohci::change_state(state before)
{
    const cycles lasted = clock_.now() - changed_at_;
    changed_at_ = clock_.now();
    if (now() != state::operational) {
        stop();
        for (auto &p : ports_)
            if (now() == state::reset)
                enable(*p, false);
        return;
    }
    if (before == state::suspend && lasted > clock_.from_microseconds(longest_silence_us))
        kernel_bug("OHCI: operational again without resume signals, and the devices sleep on");
    if (before == state::resume && lasted < clock_.from_microseconds(resume_us))
        kernel_bug("OHCI: resume signals for less than 20 ms");
    // A run begins with a whole frame, but the frame number goes on from where it stood. The first
    // slice does its work when its time is over.
    slice_ = 0;
    periodic_done_ = false;
    schedule_.begin_frame();
    clock_.after(clock_.from_microseconds(slice_us), next_slice_);
}

void ohci::write_command(std::uint32_t value)
{
    if (value & ~cmd_known)
        kernel_bug("OHCI: reserved bits in the command 0x%08x", value);
    if (value & cmd_reset) {
        initial_state();
        // This comes after initial_state(), which clears command_. The timer takes the bit away
        // again; with the reset fault it is not started, and the bit stands.
        command_ = cmd_reset;
        if (!fails(controller_fault::reset))
            clock_.after(clock_.from_microseconds(reset_us), reset_done_);
        return;
    }
    schedule_.control.filled |= bool(value & cmd_control_filled);
    schedule_.bulk.filled |= bool(value & cmd_bulk_filled);
    if ((value & cmd_hand_over) && !fails(controller_fault::firmware))
        control_ &= ~ctl_firmware;
}

void ohci::stop()
{
    clock_.cancel(next_slice_);
    schedule_.forget_endpoints();
}

std::uint32_t ohci::frame_left() const
{
    if (!next_slice_.pending())
        return 0;
    // The time left is the rest of this slice and all slices after it, scaled from clock cycles to
    // bit times. Halfway through a frame with an interval of 11999, the result is 5999.
    const cycles slice = clock_.from_microseconds(slice_us);
    const cycles left =
        next_slice_.when() - clock_.now() + (ohci_schedule::slices - 1 - slice_) * slice;
    return left * (interval_ & interval_mask) / (ohci_schedule::slices * slice);
}

/* At the end of a slice, everything that fits into it has happened. */
void ohci::slice()
{
    // A failed memory access ends the work: the timer is not started again, and gave_up_ stays set
    // until a reset. The state bits in control_ do not change, so the error interrupt is what
    // tells software.
    try {
        run_lists();
        if (++slice_ == ohci_schedule::slices)
            finish_frame();
    } catch (const controller_memory_error &) {
        stop();
        gave_up_ = true;
        return report(int_error);
    }
    clock_.after(clock_.from_microseconds(slice_us), next_slice_);
}

void ohci::run_lists()
{
    /* The rest of the frame, from this slice on, belongs to the periodic list first. */
    const std::uint32_t left =
        (interval_ & interval_mask) * (ohci_schedule::slices - slice_) / ohci_schedule::slices;
    // The periodic list runs once in a frame, at the first slice with little enough time left.
    // With an interval of 11999 and a start of 10799, slice 0 still has 11999 left and is too
    // early. With a start of 0, as after a reset, no slice qualifies at the usual interval.
    if ((control_ & ctl_periodic) && !periodic_done_ && left <= periodic_start_) {
        periodic_done_ = true;
        std::uint32_t first;
        // The frame number picks one of 32 lists: frame 33 uses entry 1, four bytes into the
        // table.
        schedule_.load(area_ + area_periodic + 4 * (frame_ % 32), std::span(&first, 1));
        if (!schedule_.run_periodic(first, frame_, control_ & ctl_isochronous)) {
            // The count wraps within its two bits: 0x30000 and one more make 0x40000, which the
            // mask turns into 0.
            command_ = (command_ & ~cmd_overruns) | ((command_ + cmd_overrun) & cmd_overruns);
            report(int_overrun);
        }
    }
    // A ratio of 0 to 3 means 1 to 4 turns for the control list; no turns at all means that the
    // list is off.
    const unsigned turns = control_ & ctl_control ? (control_ & ctl_ratio) + 1 : 0;
    schedule_.run_slice(slice_, turns, control_ & ctl_bulk);
}

void ohci::finish_frame()
{
    // The fault is asked for only when the done queue is empty, so the queue then begins with an
    // address that software never queued.
    if (!schedule_.done_head() && take(controller_fault::stray))
        schedule_.begin_done_queue(area_ + area_unused);

    // The argument tells the schedule whether software has cleared the last done interrupt, since
    // a new head must not replace one that still has to be read.
    if (auto done = schedule_.end_frame(!(status_ & int_done))) {
        if (!(interval_ >> 16 & 0x7fff))
            kernel_bug("OHCI: transfers before the largest packet was set (frame interval 0x%08x)",
                       interval_);
        if (take(controller_fault::error))
            throw controller_memory_error();

        /* Software takes the last one away before it clears the interrupt. */
        std::uint32_t last;
        schedule_.load(area_ + area_done, std::span(&last, 1));
        if (reported_ && last == reported_)
            kernel_bug("OHCI: the done queue was overwritten before it was read: its head 0x%08x "
                       "still stands in the shared memory",
                       last);
        *done |= bool(status() & enabled_ & int_known);
        // Descriptors are aligned, so bit 0 of the head is free; the line above sets it when
        // another enabled interrupt is waiting. The head has to be in memory before report()
        // raises the line.
        schedule_.store(area_ + area_done, std::span(&*done, 1));
        // Bit 0 is kept too, because the check above compares this with the whole word in memory.
        reported_ = *done;
        report(int_done);
    }

    frame_++;
    const std::uint32_t number = frame_;
    schedule_.store(area_ + area_frame, std::span(&number, 1));
    // The overflow is due when bit 15 of the frame number changes, as from 0x7fff to 0x8000. The
    // new number is already in memory when the interrupt tells of it.
    report(int_frame | (frame_ % 0x8000 ? 0u : int_frame_overflow));
    slice_ = 0;
    periodic_done_ = false;
    schedule_.begin_frame();
}

std::uint32_t ohci::status() const
{
    std::uint32_t changes = 0;
    for (auto &p : ports_)
        changes |= p->bits & port_changes;
    // The hub bit is not stored: it stands as long as a port has a change bit. Writing it to the
    // status register does not clear it; software has to clear the changes at the ports.
    return status_ | (changes ? int_hub : 0u);
}

/* Events become visible, and the line follows. */
void ohci::report(std::uint32_t bits)
{
    status_ |= bits;
    line_.set((enabled_ & int_master) && (status() & enabled_ & int_known));
}

bool ohci::has_own_switch(const root_port &p) const
{
    // Port 1 is bit 17 of hub_b_. These bits count only with individual switching on; otherwise
    // every port follows the common switch.
    return (hub_a_ & hub_individual_power) && (hub_b_ >> 16 >> p.socket.number() & 1);
}

void ohci::switch_power(root_port &p, bool on)
{
    if (on == bool(p.bits & port_power))
        return;
    // Everything but the power bit is wiped. After switching off, connection_changed() therefore
    // sees no difference and raises no change; after switching on, a device that is plugged in
    // shows up as a new connection.
    p.bits = on ? port_power : 0u;
    connection_changed(p.socket);
}

void ohci::enable(root_port &p, bool on)
{
    p.socket.enable(on);
    p.bits = on ? p.bits | port_enabled : p.bits & ~(port_enabled | port_suspended);
}

void ohci::connection_changed(usb_port &socket)
{
    root_port &p = *ports_[socket.number() - 1];
    // The timers must not outlive the connection, because finish_port_reset() uses the device
    // without asking whether there is one.
    clock_.cancel(p.reset_done);
    clock_.cancel(p.resume_done);
    const bool connected = socket.device() && (p.bits & port_power);
    if (connected != bool(p.bits & port_connected))
        p.bits = (p.bits ^ port_connected) | port_connect_change;
    // This looks at the enable bit before enable() clears it, so software hears that it lost the
    // port.
    if (p.bits & port_enabled)
        p.bits |= port_enable_change;
    enable(p, false);
    report(0);
}

std::uint32_t ohci::read_port(const root_port &p) const
{
    const bool low =
        (p.bits & port_connected) && p.socket.device()->connect_speed() == usb_speed::low;
    // Low speed and a reset under way are worked out at each read and are not kept in the port's
    // bits.
    return p.bits | (low ? port_low_speed : 0u) | (p.reset_done.pending() ? port_reset : 0u);
}

/* Every bit is an order of its own. */
void ohci::write_port(root_port &p, std::uint32_t value)
{
    if (value & ~port_orders)
        kernel_bug("OHCI: port %u: reserved bits in 0x%08x", p.socket.number(), value);
    // Power goes first, since switching rewrites all of the port's bits; other orders in the same
    // write then meet the new state.
    if (value & (port_power | port_power_off) && has_own_switch(p))
        switch_power(p, value & port_power);
    // Old changes are cleared before the orders run, so a change that an order raises survives the
    // same write.
    p.bits &= ~(value & port_changes);

    const std::uint32_t wanted = value & (port_enabled | port_suspended | port_reset);
    if (wanted && !(p.bits & port_connected)) {
        p.bits |= port_connect_change; /* tells that nobody is there */
        return report(0);
    }
    if (value & port_disable)
        enable(p, false);
    if (value & port_enabled)
        enable(p, true);
    if ((value & port_suspended) && (p.bits & port_enabled))
        p.bits |= port_suspended;
    if ((value & port_resume) && (p.bits & port_suspended))
        clock_.after(clock_.from_microseconds(resume_us), p.resume_done);
    if (value & port_reset) {
        // A port reset needs an operational controller. After a memory error this check is off, so
        // software can still reset ports while it recovers.
        if (now() != state::operational && !gave_up_)
            kernel_bug("OHCI: port %u reset while the controller does not run", p.socket.number());
        enable(p, false);
        clock_.after(clock_.from_microseconds(port_reset_us), p.reset_done);
    }
    report(0);
}

void ohci::finish_port_reset(root_port &p)
{
    // The device is there: a reset starts only on a connected port, and connection_changed()
    // cancels the timer. The change bit then tells software that the reset is over and the port
    // enabled.
    p.socket.device()->reset(usb_speed::full);
    enable(p, true);
    p.bits |= port_reset_change;
    report(0);
}

} // namespace board
