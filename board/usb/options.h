/*
 * USB on the command line: which disks there are, what goes wrong with them, when the
 * power fails, where the traffic is recorded; and a device for isochronous transfers.
 */
#pragma once

#include "usb/controller/interface.h"
#include "usb/disk/device.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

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

struct usb_echo_option {
    usb_speed speed = usb_speed::high;
    bool behind_hub = false;
};

struct usb_options {
    std::vector<usb_disk_option> disks;
    std::optional<usb_echo_option> echo;
    std::vector<disk_fault_rule> faults;
    std::vector<controller_fault> controller_faults;
    std::optional<power_cut_option> power_cut;
    std::string capture;
    std::uint64_t seed = 1; /* of how long the disks take, and of what an unplugged one loses */

    /*
     * Take an option if it is about USB: `--disk`, `--usb-echo`, `--fault`, `--power-cut` or
     * `--usb-capture`, each with its value. Throws std::runtime_error with a clear line.
     */
    bool take(std::string_view name, std::string_view value);
};

/* The same values in an order to a running board. */
power_cut_option parse_power_cut(std::string_view text);
std::optional<controller_fault> parse_controller_fault(std::string_view text);

} // namespace board
