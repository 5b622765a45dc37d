/*
 * The SCSI command set of a disk: direct access, SPC-2, one logical unit.
 *
 * A command runs in two halves, because the transport moves the data between them:
 * `start` checks the command, and fills `data` when the host reads; `finish` takes what
 * the host wrote. A half that fails leaves sense data behind.
 */
#pragma once

#include "usb/disk/faults.h"
#include "usb/disk/image.h"

#include <functional>
#include <span>
#include <vector>

namespace board
{

class scsi_disk
{
public:
    scsi_disk(disk_image &image, bool removable) : image_(image), removable_(removable) {}

    static disk_access access_of(std::span<const std::uint8_t, 16> command);
    /* Whether few systems ask a USB disk for that. */
    bool is_rare(std::span<const std::uint8_t, 16> command) const;

    bool start(std::span<const std::uint8_t, 16> command, disk_faults);
    bool finish();

    std::uint32_t sector_size() const { return image_.sector_size(); }

    /* After `start`: what the host reads, or room for what it writes. */
    std::vector<std::uint8_t> &data() { return data_; }
    bool host_writes() const { return host_writes_; }

    /* A reset of the bus. The host hears of it with the next command that is not about that. */
    void reset();
    /* Removed and plugged in again, the medium is back as well. */
    void power_off();

    /* The transport gave up on the command: the host should try it again. */
    void abort_command() { fail(aborted_command, 0); }

    /* Called once each write is in the cache, before the host hears of its success. */
    std::function<void()> on_write;

private:
    enum sense_key : std::uint8_t {
        no_sense = 0,
        not_ready = 2,
        medium_error = 3,
        illegal_request = 5,
        unit_attention = 6,
        data_protect = 7,
        aborted_command = 11,
    };
    struct operation;
    static const operation operations[];

    bool fail(sense_key key, std::uint16_t code);
    bool fail_at(std::uint16_t code);
    void clear_sense();
    std::uint16_t take_news();
    bool medium_ready();
    bool answer(std::size_t allocated);

    bool test_unit_ready();
    bool request_sense();
    bool inquiry();
    bool mode_select();
    bool mode_sense();
    bool start_stop();
    bool prevent_removal();
    bool nothing();
    bool read_capacity();
    bool read_capacity_16();
    bool read();
    bool write();
    bool synchronize_cache();
    bool report_luns();

    std::uint64_t field(unsigned at, unsigned size) const;

    disk_image &image_;
    bool removable_;
    bool stopped_ = false;
    bool write_cache_ = true;
    bool was_reset_ = true;
    bool ejected_ = false;
    bool removal_prevented_ = false;
    bool medium_seen_ = true;
    bool medium_changed_ = false;

    std::uint8_t command_[16] = {};
    disk_access access_;
    disk_faults faults_;
    std::vector<std::uint8_t> data_;
    bool host_writes_ = false;

    sense_key key_ = no_sense;
    std::uint16_t code_ = 0; /* ASC and ASCQ */
    std::optional<std::uint32_t> bad_sector_;
};

} // namespace board
