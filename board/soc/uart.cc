/*
 * Models a 16550-style serial port on simulated time. Written bytes queue in holding_ and leave
 * one per character time through shift_out, which the shifted_ event calls again; incoming ones
 * enter through arrive and wait in received_ until the data register is read. Several register
 * reads have side effects, such as taking a byte or acknowledging a cause. Methods change the
 * state and then call update, which derives the interrupt level from pending_interrupt.
 */
#include "soc/uart.h"

#include <cstdlib>

namespace board
{

enum uart_register : unsigned {
    data = 0,
    interrupt_enable = 1,
    interrupt_identity = 2, /* read; FIFO control when written */
    line_control = 3,
    modem_control = 4,
    line_status = 5,
    modem_status = 6,
    scratch = 7,
};

enum : std::uint8_t {
    divisor_access = 0x80, /* line control */

    data_ready = 0x01, /* line status */
    overrun_error = 0x02,
    break_received = 0x10,
    holding_register_empty = 0x20,
    transmitter_empty = 0x40,

    enable_data = 0x01, /* interrupt enable */
    enable_holding_empty = 0x02,
    enable_line_status = 0x04,
    enable_modem_status = 0x08,

    identity_none = 0x1, /* interrupt identity, by falling priority */
    identity_line_status = 0x6,
    identity_data = 0x4,
    identity_timeout = 0xc,
    identity_holding_empty = 0x2,
    identity_modem_status = 0x0,
    identity_fifos = 0xc0,

    clear_receiver = 0x02, /* FIFO control */
    clear_transmitter = 0x04,

    carrier = 0x80, /* modem status */
    carrier_changed = 0x08,
    carrier_ready_and_clear = 0xb0, /* a terminal is always connected */
};

static constexpr unsigned bits_per_character = 10;
static constexpr unsigned tolerated_permille = 40;

uart::uart(clock &time, std::uint32_t input_hz, interrupt_line line)
    : time_(time), input_hz_(input_hz), line_(line), shifted_([this] { shift_out(); }),
      timeout_([this] {
          timed_out_ = true;
          update();
      }),
      modem_lines_(carrier_ready_and_clear), carrier_changes_([this] { change_carrier(); })
{
    // Gives values to the fields that have no initializer of their own, before anything reads
    // them.
    reset();
}

/* As the boot loader leaves it: 8 data bits at the terminal's speed. */
void uart::reset()
{
    received_.clear();
    holding_.clear();
    overrun_ = timed_out_ = holding_empty_ = false;
    interrupt_enable_ = fifo_control_ = modem_control_ = scratch_ = 0;
    line_control_ = 3;
    // Rounds to the nearest divisor: 40 MHz / (16 * 115200) is 21.7, which gives 22.
    divisor_ = (input_hz_ + 8 * line_speed) / (16 * line_speed);
    // Lets a wrong divisor be reported again after a reset.
    reported_divisor_ = 0;
    time_.cancel(shifted_);
    time_.cancel(timeout_);
    update();
}

cycles uart::character_time() const
{
    return cycles(time_.hz()) * bits_per_character / (line_speed * acceleration_);
}

std::size_t uart::trigger() const
{
    static constexpr std::size_t levels[] = {1, 4, 8, 14};
    // The top two bits of the FIFO control choose the level: 0x41 gives index 1, so 4 bytes.
    return fifo_enabled() ? levels[fifo_control_ >> 6] : 1;
}

/* Byte accesses see the register in the last byte of its word, the others are empty. */
bool uart::read(std::uint32_t offset, unsigned size, std::uint32_t &value)
{
    if (offset >= 0x20)
        return false;
    // True for a word, for the half-word at 2 and for the byte at 3; other accesses succeed but
    // reach no register, so they consume nothing.
    value = (offset & 3) + size == 4 ? read_register(offset / 4) : 0;
    return true;
}

bool uart::write(std::uint32_t offset, unsigned size, std::uint32_t value)
{
    if (offset >= 0x20)
        return false;
    if ((offset & 3) + size == 4)
        write_register(offset / 4, value);
    return true;
}

std::uint8_t uart::read_register(unsigned n)
{
    // This bit turns registers 0 and 1 into the divisor's low and high byte, so reading them then
    // takes no received byte.
    const bool divisor = line_control_ & divisor_access;

    switch (n) {
    case data:
        return divisor ? divisor_ & 0xff : take_byte();
    case interrupt_enable:
        return divisor ? divisor_ >> 8 : interrupt_enable_;
    case interrupt_identity:
        return take_interrupt_identity();
    case line_control:
        return line_control_;
    case modem_control:
        return modem_control_;
    case line_status:
        return take_line_status();
    case modem_status: {
        const std::uint8_t lines = modem_lines_;
        modem_lines_ &= ~carrier_changed;
        update();
        return lines;
    }
    default:
        return scratch_;
    }
}

void uart::write_register(unsigned n, std::uint8_t value)
{
    const bool divisor = line_control_ & divisor_access;

    // Writes to the line and modem status match no case and are dropped.
    switch (n) {
    case data:
        if (divisor)
            divisor_ = (divisor_ & 0xff00) | value;
        else
            transmit(value);
        break;
    case interrupt_enable:
        if (divisor)
            divisor_ = (divisor_ & 0x00ff) | value << 8;
        else
            set_interrupt_enable(value);
        break;
    case interrupt_identity:
        set_fifo_control(value);
        break;
    case line_control:
        line_control_ = value;
        break;
    case modem_control:
        modem_control_ = value;
        break;
    case scratch:
        scratch_ = value;
        break;
    }
}

std::uint8_t uart::take_byte()
{
    if (received_.empty())
        return 0;
    const std::uint8_t byte = received_.front().byte;
    received_.pop_front();
    restart_timeout();
    update();
    return byte;
}

/* Errors belong to a character and show while it is the next one to be read. */
std::uint8_t uart::line_errors() const
{
    return (overrun_ ? overrun_error : 0) | (received_.empty() ? 0 : received_.front().error);
}

std::uint8_t uart::take_line_status()
{
    // Collected before the clearing below. The character itself stays queued: a break shows 0x11
    // in the low bits once, then 0x01.
    std::uint8_t status = line_errors();
    overrun_ = false;
    if (received_.empty()) {
        fruitless_polls_++;
    } else {
        status |= data_ready;
        received_.front().error = 0;
    }
    if (holding_.empty())
        status |= holding_register_empty;
    // The holding register may be empty while the last byte is still on the line.
    if (holding_.empty() && !shifted_.pending())
        status |= transmitter_empty;
    update();
    return status;
}

// The order of the tests is the priority, so a hidden cause appears once the one above it is gone.
std::uint8_t uart::pending_interrupt() const
{
    if ((interrupt_enable_ & enable_line_status) && line_errors())
        return identity_line_status;
    if ((interrupt_enable_ & enable_data) && received_.size() >= trigger())
        return identity_data;
    if ((interrupt_enable_ & enable_data) && timed_out_)
        return identity_timeout;
    if ((interrupt_enable_ & enable_holding_empty) && holding_empty_)
        return identity_holding_empty;
    if ((interrupt_enable_ & enable_modem_status) && (modem_lines_ & carrier_changed))
        return identity_modem_status;
    return identity_none;
}

std::uint8_t uart::take_interrupt_identity()
{
    const std::uint8_t identity = pending_interrupt();
    // Only this cause is acknowledged by reading the identity; the others last until their own
    // condition ends.
    if (identity == identity_holding_empty) {
        holding_empty_ = false;
        update();
    }
    return identity | (fifo_enabled() ? identity_fifos : 0);
}

void uart::set_interrupt_enable(std::uint8_t value)
{
    // Compared with the old value: switching the cause on with an empty queue raises it at once,
    // while writing the same value again does not.
    const std::uint8_t switched_on = value & ~interrupt_enable_;
    interrupt_enable_ = value & 0x0f;
    if ((switched_on & enable_holding_empty) && holding_.empty())
        holding_empty_ = true;
    update();
}

void uart::set_fifo_control(std::uint8_t value)
{
    const bool switched = (value ^ fifo_control_) & 1;
    fifo_control_ = value;
    // A change of the enable bit empties both queues, since depth() moves between 1 and 16;
    // otherwise each has its own clear bit.
    if (switched || (value & clear_receiver)) {
        received_.clear();
        restart_timeout();
    }
    // The cause is raised only if bytes were dropped; the one on the line has already left
    // holding_ and is not affected.
    if ((switched || (value & clear_transmitter)) && !holding_.empty()) {
        holding_.clear();
        holding_empty_ = true;
    }
    update();
}

void uart::transmit(std::uint8_t byte)
{
    if (holding_.size() == depth())
        throw run_stopped(stop_reason::kernel_bug, "a byte was written to the UART while its "
                                                   "transmitter was full, and is lost");
    check_speed();
    // Cleared before shift_out, which sets it again when the byte goes straight to the line.
    holding_empty_ = false;
    holding_.push_back(byte);
    if (!shifted_.pending())
        shift_out();
    update();
}

/* The line is free: the next byte leaves the FIFO and occupies it for its time. */
void uart::shift_out()
{
    if (holding_.empty())
        return;
    const std::uint8_t byte = holding_.front();
    holding_.pop_front();
    time_.after(character_time(), shifted_);
    if (holding_.empty())
        holding_empty_ = true;
    update();
    fruitless_polls_ = 0;
    sent(byte);
}

void uart::receive_break()
{
    arrive({0, break_received});
}

void uart::arrive(character c)
{
    fruitless_polls_ = 0;
    if (has_room())
        received_.push_back(c);
    else
        overrun_ = true;
    restart_timeout();
    update();
}

/* Bytes below the trigger level are announced when the line has been quiet for a while. */
void uart::restart_timeout()
{
    timed_out_ = false;
    time_.cancel(timeout_);
    // Four character times after the last arrival or read; without FIFOs a single byte already
    // reaches the trigger.
    if (fifo_enabled() && !received_.empty())
        time_.after(4 * character_time(), timeout_);
}

void uart::pulse_every(cycles period)
{
    pulse_period_ = period;
    // Starts without carrier and without marking a change; the first pulse begins a full period
    // from now.
    modem_lines_ &= ~carrier;
    time_.after(period, carrier_changes_);
}

void uart::change_carrier()
{
    modem_lines_ = (modem_lines_ ^ carrier) | carrier_changed;
    const cycles pulse = pulse_period_ / 10;
    // With a period of 1000 cycles the carrier is up for 100 and down for 900.
    time_.after(modem_lines_ & carrier ? pulse : pulse_period_ - pulse, carrier_changes_);
    update();
}

void uart::check_speed()
{
    // reported_divisor_ holds the last divisor complained about, so a stream of bytes at one wrong
    // speed gives one report.
    if (divisor_ == reported_divisor_)
        return;
    const std::int64_t speed = divisor_ ? input_hz_ / (16 * divisor_) : 0;
    // A deviation of 4 percent, or 4608 baud, passes: divisor 22 from 40 MHz gives 113636 baud,
    // while 108 gives 23148.
    if (std::abs(speed - line_speed) * 1000 <= line_speed * tolerated_permille)
        return;
    reported_divisor_ = divisor_;
    report("the UART sends at " + std::to_string(speed) + " baud (divisor " +
           std::to_string(divisor_) + " from " + std::to_string(input_hz_) +
           " Hz), the terminal expects " + std::to_string(line_speed));
}

void uart::update()
{
    line_.set(pending_interrupt() != identity_none);
}

} // namespace board
