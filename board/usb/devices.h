/* What is on a board's USB ports: plugged, pulled, cut off from power, made to fail. */
#pragma once

#include "usb/capture.h"
#include "usb/device/echo.h"
#include "usb/device/hub.h"
#include "usb/options.h"

#include <functional>
#include <memory>

namespace board
{

/* Everything that is plugged into a board, as the options ask for it. */
class usb_devices
{
public:
    usb_devices(const usb_options &, clock &);

    /* Devices without a port of their own share a hub in the last one. */
    void plug_into(usb_controller &);

    /*
     * While it runs: `unplug N`, `plug N` with a disk or `echo`, or `fault` and `power-cut` with
     * values as above.
     */
    void obey(std::string_view order);

    /* The run is over, and the board is switched off. Returns what that means for the disks. */
    std::string switch_off();

    /* Hears what happens to disks while the board runs. */
    std::function<void(const std::string &)> report;

private:
    struct plugged_disk {
        plugged_disk(const usb_disk_option &, unsigned number);
        disk_image image;
        usb_disk device;
    };
    struct plug {
        usb_device &device;
        bool behind_hub;
        usb_port *port = nullptr;
    };

    plugged_disk &disk(std::uint64_t number);
    plug &plug_of(std::string_view name);
    void add_fault(const disk_fault_rule &);
    void add_fault(controller_fault);
    void plan_power_cut(power_cut_option);
    std::string cut_power(const power_cut_option &);
    void unplugged(plugged_disk &);

    const usb_options options_;
    std::uint64_t unplugged_ = 0; /* how often any disk was */
    std::vector<std::unique_ptr<plugged_disk>> disks_;
    std::unique_ptr<usb_echo> echo_;
    std::vector<plug> plugs_; /* the disks', and then the echo's */
    usb_hub hub_;
    std::unique_ptr<usb_capture> capture_;
    std::optional<power_cut_option> cut_at_end_;
    usb_controller *controller_ = nullptr;
};

} // namespace board
