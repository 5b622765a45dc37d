/*
 * Simulates an EHCI host controller: software drives it through byte-swapped registers, and one
 * clock event per 125 us microframe works through the schedules in memory. Register writes are
 * checked against the rules for software, and a broken rule ends in `kernel_bug`; otherwise they
 * change the state that `microframe` acts on. That runs the periodic list and the ring, gathers
 * their events in `due_` and passes them to `report`, which sets the interrupt line. Ports reach
 * `report` through `look_at` when a device comes or goes. Software has to select host mode before
 * it sets the run bit, or nothing gets scheduled.
 */
#include "usb/ehci/controller.h"

#include "machine/kernel_bug.h"

#include "usb/ehci/isochronous.h"

#include <bit>

namespace board
{

namespace
{

constexpr std::uint32_t capability_length = 0x40;
constexpr std::uint32_t version = 0x0100;

// Offsets without a case in `read_register`, such as `reg_capability` and `reg_segment`, read as
// zero.
enum : std::uint32_t { /* offsets */
                       reg_structure = 0x04,
                       reg_capability = 0x08,
                       reg_command = 0x40,
                       reg_status = 0x44,
                       reg_interrupts = 0x48,
                       reg_frame = 0x4c,
                       reg_segment = 0x50,
                       reg_frame_list = 0x54,
                       reg_ring = 0x58,
                       reg_configured = 0x80,
                       reg_ports = 0x84,
                       reg_mode = 0xa8,
};

enum : std::uint32_t { /* command */
                       cmd_run = 0x01,
                       cmd_reset = 0x02,
                       cmd_periodic = 0x10,
                       cmd_ring = 0x20,
                       cmd_doorbell = 0x40,
                       cmd_known = 0x00ff007f,
                       cmd_initial = 0x00080000,
};

enum : std::uint32_t { /* status, beside the events */
                       sts_events = 0x3f,
                       sts_halted = 0x1000,
                       sts_periodic = 0x4000,
                       sts_ring = 0x8000,
};

enum : std::uint32_t { /* ports */
                       port_connected = 0x01,
                       port_connect_change = 0x02,
                       port_enabled = 0x04,
                       // Writing ones clears these bits, so software that writes back what it read
                       // also acknowledges the changes.
                       port_changes = 0x2a,
                       port_resume = 0x40,
                       port_suspended = 0x80,
                       port_reset = 0x100,
                       port_line_k = 0x400,
                       port_line_j = 0x800,
                       port_power = 0x1000,
                       port_indicators = 0xc000,
                       port_known = 0x0c7ffdff,
};

constexpr unsigned microframe_us = 125;
constexpr unsigned least_reset_us = 50000;
// The reset bit still reads as one for this long after software cleared it, so a driver has to
// wait for it to fall.
constexpr unsigned reset_end_us = 1000;
constexpr unsigned least_resume_us = 20000;
// A longer list is taken for a loop, which would otherwise keep `run_frame_list` from returning.
constexpr unsigned frame_chain_limit = 5000;

} // namespace

// The event captures `this`, so a port must not move in memory; `ports_` holds pointers, which
// keeps it in place.
ehci::root_port::root_port(ehci &owner, unsigned number)
    : socket(owner, nullptr, number), reset_done([this, &owner] { owner.finish_port_reset(*this); })
{
}

ehci::ehci(clock &clock, dma_memory &memory, interrupt_line line, unsigned ports)
    : clock_(clock), line_(line), wire_(memory), queues_(wire_),
      next_microframe_([this] { microframe(); }), reset_done_([this] { command_ = cmd_initial; })
{
    for (unsigned n = 1; n <= ports; n++)
        ports_.push_back(std::make_unique<root_port>(*this, n));
    // Each port is asked even after a hit, so that `only_one` gets to see a second device at the
    // same address. A suspended port counts as empty, which keeps its device deaf until the resume
    // has ended.
    wire_.find = [this](std::uint8_t address) -> usb_device * {
        usb_device *found = nullptr;
        for (auto &p : ports_)
            found = only_one(found, p->bits & port_suspended ? nullptr : p->socket.find(address));
        return found;
    };
    initial_state();
}

ehci::~ehci() = default;

void ehci::reset()
{
    initial_state();
}

// The reset and start faults take effect in register writes, the error and stray ones at the end
// of a microframe.
bool ehci::knows(controller_fault fault) const
{
    return fault == controller_fault::reset || fault == controller_fault::start ||
           fault == controller_fault::error || fault == controller_fault::stray;
}

// Shared by the constructor, `reset` and the reset bit of the command register. Pending events are
// cancelled first, or an old microframe or port reset would fire into the fresh state. Ports lose
// their power and `mode_` its host mode, so a device that stays plugged in shows up again only
// once software has set both.
void ehci::initial_state()
{
    clock_.cancel(next_microframe_);
    clock_.cancel(reset_done_);
    for (auto &p : ports_) {
        clock_.cancel(p->reset_done);
        p->socket.enable(false);
        p->bits = 0;
    }
    queues_.forget_ring();
    queues_.forget_periodic();
    gave_up_ = false;
    command_ = cmd_initial;
    status_ = sts_halted;
    enabled_ = frame_ = frame_list_ = ring_ = configured_ = mode_ = due_ = 0;
    // Events raised before the reset are thrown away, and with `enabled_` at zero `report` lowers
    // the line.
    wire_.take_raised();
    report(0);
}

bool ehci::read(std::uint32_t offset, unsigned size, std::uint32_t &value)
{
    if (offset == 0 && size != 2) {
        value = capability_length;
        return true;
    }
    if (offset == 2 && size == 2) {
        // The two bytes trade places: 0x0100 comes out as 0x0001.
        value = version >> 8 | (version & 0xff) << 8;
        return true;
    }
    if (size != 4)
        kernel_bug("EHCI: register 0x%02x read with %u bytes instead of 4", offset, size);
    value = __builtin_bswap32(read_register(offset));
    return true;
}

bool ehci::write(std::uint32_t offset, unsigned size, std::uint32_t value)
{
    if (size != 4)
        kernel_bug("EHCI: register 0x%02x written with %u bytes instead of 4", offset, size);
    write_register(offset, __builtin_bswap32(value));
    return true;
}

std::uint32_t ehci::read_register(std::uint32_t offset) const
{
    // Each port takes four bytes: with two ports, 0x88 is the second, and 0x8c goes on to the
    // switch and reads as zero.
    if (offset >= reg_ports && offset < reg_ports + 4 * ports_.size())
        return read_port(*ports_[(offset - reg_ports) / 4]);
    switch (offset) {
    case reg_structure:
        // 0x10 says that software switches the port power, and the low digit is the number of
        // ports: two ports give 0x12.
        return 0x10 | ports_.size();
    case reg_command:
        return command_;
    case reg_status:
        return status_;
    case reg_interrupts:
        return enabled_;
    case reg_frame:
        return frame_;
    case reg_frame_list:
        return frame_list_;
    case reg_ring:
        return ring_;
    case reg_configured:
        return configured_;
    case reg_mode:
        return mode_;
    default:
        return 0;
    }
}

void ehci::write_register(std::uint32_t offset, std::uint32_t value)
{
    // With the reset fault the bit never falls by itself, so software that goes on regardless is
    // not blamed for its writes.
    if ((command_ & cmd_reset) && !fails(controller_fault::reset))
        kernel_bug("EHCI: register 0x%02x written during the controller's reset", offset);
    if (offset >= reg_ports && offset < reg_ports + 4 * ports_.size())
        return write_port(*ports_[(offset - reg_ports) / 4], value);

    const char *fault = nullptr;
    switch (offset) {
    case reg_command:
        return write_command(value);
    case reg_status:
        // Ones clear events and zeros leave them; `report(0)` then lowers the line if no enabled
        // event remains.
        status_ &= ~(value & sts_events);
        return report(0);
    case reg_interrupts:
        if (value & ~sts_events)
            fault = "reserved bits in the interrupt mask";
        enabled_ = value;
        report(0);
        break;
    case reg_frame:
        if (running())
            fault = "the frame index changed while the controller runs";
        // The low three bits count microframes, the eleven above them frames.
        frame_ = value & 0x3fff;
        break;
    case reg_segment:
        if (value)
            fault = "a 64-bit segment on a 32-bit controller";
        break;
    case reg_frame_list:
        if (value & 0xfff)
            fault = "the frame list is not aligned to 4096 bytes";
        else if (status_ & sts_periodic)
            fault = "the frame list changed while it is in use";
        frame_list_ = value;
        break;
    case reg_ring:
        // The mask leaves out bit 1, so an address that carries the queue head type, such as
        // 0x4002, passes and is stored as 0x4000.
        if (value & 0x1d)
            fault = "the ring's head is not aligned to 32 bytes";
        else if (status_ & sts_ring)
            fault = "the ring changed while it is in use";
        ring_ = value & ~0x1f;
        queues_.set_ring(ring_);
        break;
    case reg_configured:
        configured_ = value & 1;
        break;
    case reg_mode:
        return write_mode(value);
    default:
        fault = "no such register, or a read-only one";
    }
    if (fault)
        kernel_bug("EHCI: %s (0x%08x to register 0x%02x)", fault, value, offset);
}

// Ports show devices in host mode alone, so a change of mode can look like a connection or a
// removal. A run bit that was set earlier does not start the controller here; the command has to
// be written again.
void ehci::write_mode(std::uint32_t value)
{
    mode_ = value;
    for (auto &p : ports_)
        look_at(*p);
}

// The new value is held against `command_`, which is what software asked for last, and against the
// state reached so far, which lags behind by up to a microframe. Clearing the run bit, for
// instance, leaves `running()` true until the next `microframe` halts, and a reset or a new start
// before that is reported.
void ehci::write_command(std::uint32_t value)
{
    const char *fault = nullptr;
    std::uint32_t changed = value ^ command_;
    bool runs = running();
    unsigned threshold = value >> 16 & 0xff;
    // Dropping the two bits for the size of the frame list keeps it at 1024 entries.
    value &= ~0xc;
    if (value & ~cmd_known)
        fault = "reserved bits";
    else if ((value & cmd_reset) && runs)
        fault = "reset of a controller that has not halted yet";
    else if ((value & cmd_run) && runs && !(command_ & cmd_run))
        fault = "started again before it had halted";
    else if ((value & cmd_run) && (threshold > 64 || !std::has_single_bit(threshold)))
        fault = "interrupt threshold is no power of two up to 64";
    else if (runs && (changed & cmd_periodic) &&
             !(command_ & cmd_periodic) != !(status_ & sts_periodic))
        fault = "periodic schedule switched before its status followed the last change";
    else if (runs && (changed & cmd_ring) && !(command_ & cmd_ring) != !(status_ & sts_ring))
        fault = "ring switched before its status followed the last change";
    else if (runs && (value & cmd_doorbell) && !(value & cmd_ring))
        fault = "doorbell without a ring";
    if (fault)
        kernel_bug("EHCI: command 0x%08x: %s", value, fault);

    // `initial_state` stores `cmd_initial`, so the reset bit has to be set after it. The bit then
    // reads as one until `reset_done_` fires a microframe later.
    if (value & cmd_reset) {
        initial_state();
        command_ = cmd_reset;
        if (!fails(controller_fault::reset))
            clock_.after(clock_.from_microseconds(microframe_us), reset_done_);
        return;
    }
    /* Only the controller takes the doorbell back. */
    command_ = value | (command_ & cmd_doorbell);
    // The halted status stays for now; the first `microframe` clears it 125 us later.
    if ((value & cmd_run) && !runs && host_mode() && !fails(controller_fault::start))
        clock_.after(clock_.from_microseconds(microframe_us), next_microframe_);
}

// `give_up` gets here when `microframe` has already scheduled its successor, so that event must be
// cancelled, which also makes `running()` false.
void ehci::halt()
{
    clock_.cancel(next_microframe_);
    queues_.forget_ring();
    queues_.forget_periodic();
    command_ &= ~cmd_run;
    status_ = (status_ & ~(sts_periodic | sts_ring)) | sts_halted;
}

/* Only a reset helps. */
void ehci::give_up()
{
    gave_up_ = true;
    halt();
    report(ehci_system_error);
}

/* Events become visible, and the line follows. */
void ehci::report(std::uint32_t bits)
{
    // Masked events are remembered too, so enabling one later raises the line at once.
    status_ |= bits;
    line_.set(status_ & enabled_ & sts_events);
}

/* At the end of a microframe, everything that fits into it has happened. */
void ehci::microframe()
{
    // A run bit cleared by software takes effect here, at the next microframe, and no successor is
    // scheduled.
    if (!(command_ & cmd_run))
        return halt();
    clock_.after(clock_.from_microseconds(microframe_us), next_microframe_);
    // Shifted by ten, the enable bits land on their status bits: 0x10 becomes 0x4000 and 0x20
    // becomes 0x8000. A schedule that was on and is now off is forgotten before its status falls.
    std::uint32_t schedules = (command_ & (cmd_periodic | cmd_ring)) << 10;
    if (status_ & ~schedules & sts_periodic)
        queues_.forget_periodic();
    if (status_ & ~schedules & sts_ring)
        queues_.forget_ring();
    status_ = (status_ & ~(sts_halted | sts_periodic | sts_ring)) | schedules;

    wire_.begin_microframe();
    try {
        if (command_ & cmd_periodic)
            run_frame_list();
        if (command_ & cmd_ring) {
            queues_.run_ring();
            // The answer comes after `run_ring`, and its event waits in `due_` for the interrupt
            // threshold like a finished transfer.
            if (command_ & cmd_doorbell) {
                queues_.let_go();
                command_ &= ~cmd_doorbell;
                due_ |= ehci_async_advance;
            }
        }
        if (frame_ % 8 == 7)
            queues_.end_frame();
    } catch (const controller_memory_error &) {
        return give_up();
    }

    due_ |= wire_.take_raised();
    // `take` is asked only when no real event is due, so a stray interrupt cannot hide behind a
    // genuine one.
    if (!due_ && take(controller_fault::stray))
        due_ = ehci_transfer_done;
    // This fault waits for a finished transfer and puts a system error in its place; the
    // transfer's own event is not reported.
    if ((due_ & ehci_transfer_done) && take(controller_fault::error))
        return give_up();
    frame_ = (frame_ + 1) & 0x3fff;
    // 8 * 1024 is 8192, so the 14-bit index reports a rollover at 8192 and again when it wraps to
    // 0, without waiting for the threshold.
    if (frame_ % (8 * frame_list_length()) == 0)
        report(ehci_frame_rollover);
    // With a threshold of 8, the events of eight microframes, or 1 ms, come out together. The
    // divisor cannot be zero, because `write_command` refuses the run bit with such a threshold.
    if (frame_ % (command_ >> 16 & 0xff) == 0)
        report(std::exchange(due_, 0));
}

void ehci::run_frame_list()
{
    // The first microframe of a frame always walks the list; the other seven skip it while the
    // walk recorded in `quiet_frame_` still holds.
    if (frame_ % 8 && quiet_frame_.holds())
        return;
    std::uint32_t link;
    // Index 0x2011 is microframe 1 of frame 1026, which wraps to entry 2, at offset 8.
    const std::uint32_t entry = frame_list_ + 4 * ((frame_ >> 3) % frame_list_length());
    wire_.load(entry, std::span(&link, 1));
    quiet_frame_.begin();
    quiet_frame_.add(entry, sizeof(link));
    for (unsigned n = 0; !(link & 1); n++) {
        std::uint32_t address = link & ~0x1f;
        if (link & 0x18)
            kernel_bug("EHCI: reserved bits in the periodic link 0x%08x", link);
        if (n == frame_chain_limit)
            kernel_bug("EHCI: the list of frame %u has no end", frame_ >> 3);
        switch (ehci_link(link >> 1 & 3)) {
        case ehci_link::itd:
            // What an isochronous descriptor does depends on the microframe, so a walk that meets
            // one does not count as quiet.
            quiet_frame_.spoil();
            link = ehci_run_itd(wire_, address, frame_ & 7);
            break;
        case ehci_link::queue_head:
            link = queues_.run_periodic(address, frame_ & 7, quiet_frame_);
            break;
        case ehci_link::sitd:
            quiet_frame_.spoil();
            link = ehci_run_sitd(wire_, address, frame_ & 7);
            break;
        case ehci_link::span_node:
            kernel_bug("EHCI: frame span node 0x%08x, which this controller does not know", link);
        }
    }
    quiet_frame_.end();
}

bool ehci::sees_device(const root_port &p) const
{
    return p.socket.device() && (p.bits & port_power) && host_mode();
}

void ehci::connection_changed(usb_port &socket)
{
    look_at(*ports_[socket.number() - 1]);
}

// Does nothing while the port already shows what is there, so it may be called after any change of
// power, mode or plug. Otherwise the port ends up disabled and no longer suspended, and software
// has to reset it before use.
void ehci::look_at(root_port &p)
{
    bool connected = sees_device(p);
    if (connected == bool(p.bits & port_connected))
        return;
    p.bits ^= port_connected;
    p.bits |= port_connect_change;
    p.bits &= ~(port_suspended | port_resume);
    p.socket.enable(false);
    report(ehci_port_changed);
}

// The enabled bit, the speed and the line state are not kept in `bits` but taken from the socket
// at each read. The line state shows only while the port is disabled.
std::uint32_t ehci::read_port(const root_port &p) const
{
    std::uint32_t value = p.bits;
    if (!(p.bits & port_connected))
        return value;
    if (p.socket.enabled())
        return value | port_enabled | std::uint32_t(p.socket.device()->speed()) << 26;
    bool low = p.socket.device()->connect_speed() == usb_speed::low;
    return value | (low ? port_line_k : port_line_j);
}

void ehci::write_port(root_port &p, std::uint32_t value)
{
    if (value & ~port_known)
        kernel_bug("EHCI: port %u: reserved bits in 0x%08x", p.socket.number(), value);

    // Without power the port forgets its connection, its changes and a running reset; `look_at`
    // reports the device anew once power is back.
    if (!(value & port_power)) {
        p.socket.enable(false);
        clock_.cancel(p.reset_done);
        p.bits = value & port_indicators;
        return;
    }
    p.bits &= ~(value & port_changes);
    p.bits = (p.bits & ~port_indicators) | port_power | (value & port_indicators);
    // The power bit must be in place before this, since the same write may make a device visible:
    // 0x1000 written to an unpowered port with a device leaves 0x1003 in `bits`.
    look_at(p);
    // Software can only disable a port here; a one does not enable it, as that is left to
    // `finish_port_reset`.
    if (!(value & port_enabled))
        p.socket.enable(false);
    // A zero does not end the suspension; that takes a resume.
    if ((value & port_suspended) && p.socket.enabled())
        p.bits |= port_suspended;
    write_port_reset(p, value);
    write_port_resume(p, value);
}

// Acts only when the bit changes. Once software has ended the reset, the bit stays set until
// `reset_done` fires, and writes to it in between are ignored.
void ehci::write_port_reset(root_port &p, std::uint32_t value)
{
    bool resets = p.bits & port_reset;
    if (!resets == !(value & port_reset) || p.reset_done.pending())
        return;
    if (!resets) {
        /* Software that does not know yet may try, and the reset never ends. */
        if (!running() && !gave_up_)
            kernel_bug("EHCI: port %u reset while the controller is halted", p.socket.number());
        // `write_port` has disabled the port if the enabled bit was zero, so a reset that passes
        // this check starts on a disabled port.
        if (value & port_enabled)
            kernel_bug("EHCI: port %u reset and enabled with one write", p.socket.number());
        p.bits = (p.bits | port_reset) & ~(port_suspended | port_resume);
        p.reset_started = clock_.now();
        return;
    }
    if (gave_up_)
        return;
    if (clock_.now() - p.reset_started < clock_.from_microseconds(least_reset_us))
        kernel_bug("EHCI: the reset of port %u was shorter than 50 ms", p.socket.number());
    clock_.after(clock_.from_microseconds(reset_end_us), p.reset_done);
}

void ehci::finish_port_reset(root_port &p)
{
    p.bits &= ~port_reset;
    // The device may have gone while the event was pending; the port then stays disabled.
    if (!sees_device(p))
        return;
    p.socket.device()->reset(usb_speed::high);
    p.socket.enable(true);
}

void ehci::write_port_resume(root_port &p, std::uint32_t value)
{
    bool resumes = p.bits & port_resume;
    if (!resumes == !(value & port_resume))
        return;
    if (!resumes) {
        // On a port that is not suspended, the request to resume is ignored.
        if (p.bits & port_suspended) {
            p.bits |= port_resume;
            p.resume_started = clock_.now();
        }
        return;
    }
    if (clock_.now() - p.resume_started < clock_.from_microseconds(least_resume_us))
        kernel_bug("EHCI: port %u was resumed for less than 20 ms", p.socket.number());
    // Both bits fall together, and only now does `wire_.find` reach the device again.
    p.bits &= ~(port_resume | port_suspended);
}

} // namespace board
