/*
 * A USB mass-storage device with one disk, over either of the class's transports.
 *
 * A command passes through: waiting for a command block; its data; its status; and
 * back. Bulk-Only sends all of that over the two bulk endpoints, and a malformed command
 * block halts them until reset recovery. With CBI the command block comes through
 * endpoint 0, and the status, where there is one, over an interrupt endpoint.
 */
#pragma once

#include "usb/device/function.h"
#include "usb/disk/pace.h"
#include "usb/disk/scsi.h"

namespace board
{

enum class disk_transport {
    bulk_only,
    cbi,       /* with the completion interrupt */
    cbi_plain, /* without it: the host asks for sense data after every command */
};

class usb_disk final : public usb_function
{
public:
    usb_disk(disk_image &, usb_speed fastest, disk_transport, bool removable,
             const std::string &serial);

    std::vector<disk_fault_rule> rules;
    scsi_disk &scsi() { return scsi_; }
    /* Without it, the disk answers at once. */
    std::optional<disk_pace> pace;
    /* Whatever was in its write cache is lost. */
    std::function<void()> on_power_loss;
    /* Not every transport has a status, or a tag in it, that could be wrong. */
    bool knows(disk_fault) const;

    usb_speed reset(usb_speed fastest) override;
    void unplugged() override;
    usb_reply setup(unsigned endpoint, std::span<const std::uint8_t, 8> request) override;
    usb_reply out(unsigned endpoint, bool toggle, std::span<const std::uint8_t> data) override;
    usb_in_packet in(unsigned endpoint, std::span<std::uint8_t> room) override;

private:
    enum class stage { command, data_in, data_out, excess, status, broken };

    bool special_request(const usb_request &, std::vector<std::uint8_t> &data) override;
    usb_reply data_out(unsigned endpoint, std::span<const std::uint8_t> data) override;
    usb_reply data_in(unsigned endpoint, std::uint32_t packet,
                      std::vector<std::uint8_t> &to) override;
    void restart() override;
    void halt_cleared(unsigned endpoint, bool in) override;

    usb_reply take_wrapper(std::span<const std::uint8_t> wrapper);
    bool accept_command(std::span<const std::uint8_t> command);
    std::uint32_t begin(std::span<const std::uint8_t> command);
    void begin_data(bool host_reads);
    usb_reply take_data(std::span<const std::uint8_t> data);
    usb_reply give_data(std::uint32_t packet, std::vector<std::uint8_t> &to);
    void finish_writing();
    usb_reply stop_data(bool in);
    void end_data();
    bool busy() { return pace && pace->busy(); }
    std::optional<usb_reply> fall_silent();
    std::optional<usb_reply> interrupt_data(bool in, std::uint32_t packet);
    usb_reply give_status(std::vector<std::uint8_t> &to);

    disk_transport transport_;
    scsi_disk scsi_;
    stage stage_ = stage::command;
    disk_faults faults_;

    std::uint32_t tag_ = 0;
    std::uint32_t asked_ = 0; /* bytes that the host announced */
    std::uint32_t moved_ = 0;
    std::uint32_t goal_ = 0; /* bytes after which the device has done its part */
    std::uint8_t status_ = 0;
    bool silent_ = false;
    bool waits_in_vain_ = false; /* the host, for the answer to a request */
};

} // namespace board
