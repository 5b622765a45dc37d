/*
 * The USB 2.0 host controller of the RI120 board: EHCI 1.0 without companions, its root
 * ports with transaction translators of their own, and a mode register that must select
 * host mode after every reset.
 *
 * Registers are little-endian behind the processor's big-endian bus, except that the
 * first word, read whole, gives the length of the capability registers alone.
 */
#pragma once

#include "machine/clock.h"
#include "usb/controller/interface.h"
#include "usb/ehci/queues.h"

#include <memory>

namespace board
{

class ehci final : public usb_controller, private usb_port_owner
{
public:
    static constexpr std::uint32_t window_size = 0x1000;

    ehci(clock &, dma_memory &, interrupt_line, unsigned ports);
    ~ehci() override;

    bool read(std::uint32_t offset, unsigned size, std::uint32_t &value) override;
    bool write(std::uint32_t offset, unsigned size, std::uint32_t value) override;
    void reset() override;

    usb_port &port_at(unsigned number) override { return ports_[number - 1]->socket; }
    unsigned port_count() const override { return ports_.size(); }
    void set_capture(usb_capture *capture) override { wire_.capture = capture; }
    bool knows(controller_fault) const override;

private:
    struct root_port {
        root_port(ehci &, unsigned number);
        usb_port socket;
        event reset_done;
        std::uint32_t bits = 0;
        cycles reset_started = 0, resume_started = 0;
    };

    void connection_changed(usb_port &) override;
    bool sees_device(const root_port &) const;
    void look_at(root_port &);
    void write_port(root_port &, std::uint32_t value);
    void write_port_reset(root_port &, std::uint32_t value);
    void write_port_resume(root_port &, std::uint32_t value);
    void finish_port_reset(root_port &);
    std::uint32_t read_port(const root_port &) const;

    std::uint32_t read_register(std::uint32_t offset) const;
    void write_register(std::uint32_t offset, std::uint32_t value);
    void write_command(std::uint32_t value);
    void write_mode(std::uint32_t value);
    void initial_state();

    bool host_mode() const { return (mode_ & 3) == 3; }
    void microframe();
    void run_frame_list();
    void report(std::uint32_t bits);
    void halt();
    void give_up();
    bool running() const { return next_microframe_.pending(); }
    static constexpr std::uint32_t frame_list_length() { return 1024; }

    clock &clock_;
    interrupt_line line_;
    ehci_wire wire_;
    ehci_queues queues_;
    quiet_way quiet_frame_{wire_};
    std::vector<std::unique_ptr<root_port>> ports_;
    event next_microframe_;
    event reset_done_;

    std::uint32_t command_ = 0, status_ = 0, enabled_ = 0, frame_ = 0;
    std::uint32_t frame_list_ = 0, ring_ = 0, configured_ = 0, mode_ = 0;
    bool gave_up_ = false;  /* after a system error */
    std::uint32_t due_ = 0; /* events that wait for the interrupt threshold */
};

} // namespace board
