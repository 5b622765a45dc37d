/*
 * A USB 2.0 hub with up to seven ports, each switched on by itself.
 *
 * Behind a high-speed hub, slower devices are reached through its transaction
 * translator. A port reset takes the hub 10 ms, and only then is the device enabled.
 */
#pragma once

#include "machine/clock.h"
#include "usb/device/function.h"

#include <memory>

namespace board
{

class usb_hub final : public usb_function, private usb_port_owner
{
public:
    usb_hub(clock &, unsigned ports);
    ~usb_hub() override;

    usb_port &port_at(unsigned number) { return ports_[number - 1]->socket; }
    unsigned port_count() const { return ports_.size(); }
    usb_device *find(std::uint8_t address) override;

private:
    struct hub_port {
        hub_port(usb_hub &hub, unsigned number);
        usb_port socket;
        event reset_done;
        bool power = false;
        bool suspended = false;
        std::uint16_t change = 0;
    };

    bool special_request(const usb_request &, std::vector<std::uint8_t> &data) override;
    usb_reply data_out(unsigned endpoint, std::span<const std::uint8_t> data) override;
    usb_reply data_in(unsigned endpoint, std::uint32_t packet,
                      std::vector<std::uint8_t> &to) override;
    void restart() override;
    void connection_changed(usb_port &) override;

    std::uint16_t status(const hub_port &) const;
    bool port_feature(hub_port &, unsigned feature, bool set);
    void switch_power(hub_port &, bool on);
    void finish_reset(hub_port &);

    clock &clock_;
    std::vector<std::unique_ptr<hub_port>> ports_;
};

} // namespace board
