/*
 * The console UART: a 16550A with 16-byte FIFOs, one register each four bytes, its value
 * in the least significant byte of the big-endian word.
 *
 * The line runs faster than a real one, both ways, so that polled output does not cost
 * millions of instructions; it is never instant, so that a driver meets a full FIFO. On request
 * it is a real one, and what comes while the FIFO is full is lost.
 */
#pragma once

#include "machine/clock.h"
#include "machine/device.h"

#include <deque>
#include <functional>

namespace board
{

class uart : public device
{
public:
    static constexpr unsigned line_speed = 115200; /* of the terminal at the other end */

    uart(clock &time, std::uint32_t input_hz, interrupt_line line);

    /* The other end of the line. */
    std::function<void(std::uint8_t)> sent = [](std::uint8_t) {};
    std::function<void(const std::string &)> report = [](const std::string &) {};
    bool has_room() const { return received_.size() < depth(); }
    void use_real_line() { acceleration_ = 1; }
    bool has_real_line() const { return acceleration_ == 1; }
    void receive(std::uint8_t byte) { arrive({byte, 0}); }
    void receive_break();
    cycles character_time() const;

    /* A clock on the carrier line: a pulse each period, a tenth of it long. */
    void pulse_every(cycles period);

    /* How often in a row the kernel asked in vain whether a byte has arrived. */
    unsigned fruitless_polls() const { return fruitless_polls_; }
    void forget_polls() { fruitless_polls_ = 0; }

    bool read(std::uint32_t offset, unsigned size, std::uint32_t &value) override;
    bool write(std::uint32_t offset, unsigned size, std::uint32_t value) override;
    void reset() override;

private:
    struct character {
        std::uint8_t byte;
        std::uint8_t error; /* its bits in the line status */
    };

    bool fifo_enabled() const { return fifo_control_ & 1; }
    std::size_t depth() const { return fifo_enabled() ? 16 : 1; }
    std::size_t trigger() const;

    std::uint8_t read_register(unsigned n);
    void write_register(unsigned n, std::uint8_t value);
    std::uint8_t take_byte();
    std::uint8_t take_line_status();
    std::uint8_t line_errors() const;
    std::uint8_t pending_interrupt() const;
    std::uint8_t take_interrupt_identity();
    void set_interrupt_enable(std::uint8_t value);
    void set_fifo_control(std::uint8_t value);
    void transmit(std::uint8_t byte);

    void arrive(character c);
    void shift_out();
    void restart_timeout();
    void change_carrier();
    void check_speed();
    void update();

    clock &time_;
    std::uint32_t input_hz_;
    interrupt_line line_;
    unsigned acceleration_ = 16;

    std::deque<character> received_;
    std::deque<std::uint8_t> holding_; /* written, not yet on the line */
    bool overrun_;
    bool timed_out_;
    bool holding_empty_; /* the interrupt cause, not the state */
    std::uint8_t interrupt_enable_;
    std::uint8_t fifo_control_;
    std::uint8_t line_control_;
    std::uint8_t modem_control_;
    std::uint8_t scratch_;
    std::uint16_t divisor_;
    std::uint16_t reported_divisor_ = 0;
    unsigned fruitless_polls_ = 0;

    event shifted_;
    event timeout_;

    std::uint8_t modem_lines_; /* and which have changed since they were read */
    cycles pulse_period_ = 0;
    event carrier_changes_;
};

} // namespace board
