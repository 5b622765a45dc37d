/*
 * USB on the command line: which disks there are, what goes wrong with them, when the
 * power fails, and where the traffic is recorded.
 */
#pragma once

#include "usb/capture.h"
#include "usb/controller/interface.h"
#include "usb/device/hub.h"
#include "usb/disk/device.h"

#include <map>
#include <string>

namespace board
{

struct usb_disk_option {
    std::string path;
    std::optional<std::uint64_t> size = {};
    std::uint32_t sector_size = 512;
    usb_speed speed = usb_speed::high;
    disk_transport transport = disk_transport::bulk_only;
    bool removable = false;
    bool behind_hub = false;
    std::string record = {}; /* a file for its writes and flushes */
};

struct power_cut_option {
    unsigned disk = 1;
    std::uint64_t write = 0; /* the last one that the disk takes, from the order on */
    bool at_end = false;     /* of the run, instead */
    surviving_writes survivors = {};
};

struct usb_options {
    std::vector<usb_disk_option> disks;
    std::vector<disk_fault_rule> faults;
    std::vector<controller_fault> controller_faults;
    std::optional<power_cut_option> power_cut;
    std::string capture;
    std::uint64_t seed = 1; /* of how long the disks take, and of what an unplugged one loses */

    /*
     * Take an option if it is about USB: `--disk`, `--fault`, `--power-cut` or
     * `--usb-capture`, each with its value. Throws std::runtime_error with a clear line.
     */
    bool take(std::string_view name, std::string_view value);
};

/* Everything that is plugged into a board, as the options ask for it. */
class usb_devices
{
public:
    usb_devices(const usb_options &, clock &);

    /* Disks without a port of their own share a hub in the last one. */
    void plug_into(usb_controller &);

    /* While it runs: `unplug N`, `plug N`, or `fault` and `power-cut` with values as above. */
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
        bool behind_hub;
        usb_port *port = nullptr;
    };

    plugged_disk &disk(std::uint64_t number);
    void add_fault(const disk_fault_rule &);
    void add_fault(controller_fault);
    void plan_power_cut(power_cut_option);
    std::string cut_power(const power_cut_option &);
    void unplugged(plugged_disk &);

    const usb_options options_;
    std::uint64_t unplugged_ = 0; /* how often any disk was */
    std::vector<std::unique_ptr<plugged_disk>> disks_;
    usb_hub hub_;
    std::unique_ptr<usb_capture> capture_;
    std::optional<power_cut_option> cut_at_end_;
    usb_controller *controller_ = nullptr;
};

} // namespace board
