/*
 * The USB 1.1 host controller of the RB433UAH board: OHCI 1.0a. Its registers are plain
 * words to the processor, unlike its descriptors in memory, which are little-endian.
 *
 * Connection and reset changes of the ports show in the interrupt status for as long as
 * the port has them: clearing the status alone does not silence it.
 */
#pragma once

#include "machine/clock.h"
#include "usb/controller/interface.h"
#include "usb/ohci/schedule.h"

#include <memory>

namespace board
{

class ohci final : public usb_controller, private usb_port_owner
{
public:
    static constexpr std::uint32_t window_size = 0x2000;

    ohci(clock &, dma_memory &, interrupt_line, unsigned ports);
    ~ohci() override;

    bool read(std::uint32_t offset, unsigned size, std::uint32_t &value) override;
    bool write(std::uint32_t offset, unsigned size, std::uint32_t value) override;
    void reset() override;

    usb_port &port_at(unsigned number) override { return ports_[number - 1]->socket; }
    unsigned port_count() const override { return ports_.size(); }
    void set_capture(usb_capture *capture) override { schedule_.capture = capture; }
    bool knows(controller_fault) const override;

private:
    enum class state : std::uint8_t { reset, resume, operational, suspend };

    struct root_port {
        root_port(ohci &, unsigned number);
        usb_port socket;
        event reset_done, resume_done;
        std::uint32_t bits = 0; /* of its register, except what follows from the device */
    };

    std::uint32_t read_register(std::uint32_t offset) const;
    void write_register(std::uint32_t offset, std::uint32_t value);
    void write_control(std::uint32_t value);
    void write_command(std::uint32_t value);
    void initial_state();

    state now() const { return state(control_ >> 6 & 3); }
    void change_state(state before);
    void slice();
    void run_lists();
    void finish_frame();
    void stop();
    std::uint32_t frame_left() const;

    void connection_changed(usb_port &) override;
    bool has_own_switch(const root_port &) const;
    void switch_power(root_port &, bool on);
    void enable(root_port &, bool on);
    void write_port(root_port &, std::uint32_t value);
    void finish_port_reset(root_port &);
    std::uint32_t read_port(const root_port &) const;

    std::uint32_t status() const;
    void report(std::uint32_t bits);

    clock &clock_;
    interrupt_line line_;
    ohci_schedule schedule_;
    std::vector<std::unique_ptr<root_port>> ports_;
    event next_slice_;
    event reset_done_;

    std::uint32_t control_ = 0, command_ = 0, status_ = 0, enabled_ = 0;
    std::uint32_t area_ = 0; /* the memory that controller and driver share */
    std::uint32_t interval_ = 0, periodic_start_ = 0, low_speed_threshold_ = 0;
    std::uint32_t hub_a_ = 0, hub_b_ = 0;
    std::uint16_t frame_ = 0;
    unsigned slice_ = 0;
    bool periodic_done_ = false;
    bool gave_up_ = false;       /* after a system error */
    std::uint32_t reported_ = 0; /* head of the last done queue */
    cycles changed_at_ = 0;      /* its state */
};

} // namespace board
