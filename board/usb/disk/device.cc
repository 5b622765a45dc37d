/*
 * Plays a SCSI disk at the device's end of USB mass storage, packet by packet, with faults on
 * request. A command comes as a wrapper on the bulk OUT endpoint or, with CBI, as a request on
 * endpoint 0. Both ways lead to begin(), which starts it in `scsi_` and sets `goal_`, and then to
 * begin_data(), which picks the stage. From there `stage_` decides what data_out() and data_in()
 * do with a packet. `faults_` is chosen anew for each command and looked at when it starts, during
 * its data and at its status.
 */
#include "usb/disk/device.h"
#include "usb/bytes.h"

#include <algorithm>
#include <cstring>

namespace board
{

static constexpr unsigned bulk_in = 1, bulk_out = 2, completion = 3;
static constexpr std::uint32_t command_signature = 0x43425355; /* USBC */
static constexpr std::uint32_t status_signature = 0x53425355;  /* USBS */
// A wrapper has this size however short its command is: 15 bytes of header, then room for 16 bytes
// of command.
static constexpr std::size_t command_wrapper = 31;

static constexpr std::uint8_t passed = 0, failed = 1, phase_error = 2;

static usb_description description_of_disk(usb_speed fastest, disk_transport transport,
                                           const std::string &serial)
{
    // take_data() reads the OUT packet size from `endpoints[1]`, so bulk OUT has to stay second,
    // and more endpoints go behind it.
    usb_description is = {
        .fastest = fastest,
        .vendor = 0x1209,
        .product = 0x0001,
        .interface_class = 8,
        .interface_subclass = 6,
        .interface_protocol = 0x50,
        .milliamperes = 200,
        .vendor_name = "Quarix",
        .product_name = "USB disk",
        .serial = serial,
        .endpoints = {{0x80 | bulk_in, usb_endpoint_type::bulk, 64, 512, 0, 0},
                      {bulk_out, usb_endpoint_type::bulk, 64, 512, 0, 0}},
    };
    if (transport == disk_transport::cbi_plain)
        is.interface_protocol = 1;
    if (transport == disk_transport::cbi) {
        is.interface_protocol = 0;
        is.endpoints.push_back({0x80 | completion, usb_endpoint_type::interrupt, 2, 2, 1, 4});
    }
    return is;
}

/* Before its data or its status; what is written takes its time afterwards. */
static disk_work work_of(std::uint8_t opcode)
{
    switch (opcode) {
    case 0x28: /* READ (10), READ (16) */
    case 0x88:
        return disk_work::reading;
    case 0x1b: /* START STOP UNIT, SYNCHRONIZE CACHE (10), (16) */
    case 0x35:
    case 0x91:
        return disk_work::flushing;
    default:
        return disk_work::question;
    }
}

usb_disk::usb_disk(disk_image &image, usb_speed fastest, disk_transport transport, bool removable,
                   const std::string &serial)
    : usb_function(description_of_disk(fastest, transport, serial)), transport_(transport),
      scsi_(image, removable)
{
}

// Tells whether a fault could show on this transport. Tag and residue are in the Bulk-Only status
// alone, and plain CBI goes from its data straight back to waiting for a command, so no fault of
// the status could strike there.
bool usb_disk::knows(disk_fault fault) const
{
    switch (fault) {
    case disk_fault::wrong_tag:
    case disk_fault::false_residue:
    case disk_fault::empty_packet:
        return transport_ == disk_transport::bulk_only;
    case disk_fault::stalled_status:
    case disk_fault::phase_error:
    case disk_fault::short_status:
    case disk_fault::wrong_signature:
        return transport_ != disk_transport::cbi_plain;
    default:
        return true;
    }
}

/* A device that went silent hears nothing but the port's reset. */
usb_speed usb_disk::reset(usb_speed fastest)
{
    silent_ = waits_in_vain_ = false;
    scsi_.reset();
    return usb_function::reset(fastest);
}

// Without the port there is no power. The listener is told last, when `scsi_` is already switched
// off.
void usb_disk::unplugged()
{
    silent_ = false;
    scsi_.power_off();
    if (on_power_loss)
        on_power_loss();
}

usb_reply usb_disk::setup(unsigned endpoint, std::span<const std::uint8_t, 8> request)
{
    // A new request ends the wait for the previous answer, so a host that gave up can go on.
    waits_in_vain_ = false;
    return silent_ ? usb_reply::none : usb_function::setup(endpoint, request);
}

usb_reply usb_disk::out(unsigned endpoint, bool toggle, std::span<const std::uint8_t> data)
{
    return silent_ ? usb_reply::none : usb_function::out(endpoint, toggle, data);
}

usb_in_packet usb_disk::in(unsigned endpoint, std::span<std::uint8_t> room)
{
    // Endpoint 0 answers NAK in place of the data that special_request() prepared; the other
    // endpoints work as before.
    if (!endpoint && waits_in_vain_)
        return {usb_reply::nak};
    return silent_ ? usb_in_packet{} : usb_function::in(endpoint, room);
}

// Drops the faults of the current command, but not `rules`, from which begin() chooses again for
// the next one.
void usb_disk::restart()
{
    stage_ = stage::command;
    faults_ = {};
}

void usb_disk::halt_cleared(unsigned endpoint, bool in)
{
    // A broken disk halts the endpoint again as soon as the host clears it. Only restart() leaves
    // this stage, so the class reset has to come first and the clearing of both halts after it.
    if (stage_ == stage::broken)
        halt(endpoint, in);
}

bool usb_disk::special_request(const usb_request &r, std::vector<std::uint8_t> &data)
{
    bool bulk_only = transport_ == disk_transport::bulk_only;
    if (r.index != 0 || r.value != 0)
        return false;
    switch (r.code()) {
    case 0xa1fe: /* highest logical unit */
        waits_in_vain_ = std::any_of(rules.begin(), rules.end(), [](const disk_fault_rule &rule) {
            return rule.fault == disk_fault::shy;
        });
        data = {0};
        return bulk_only;
    case 0x21ff: /* reset, which leaves halts and toggles as they are */
        restart();
        return bulk_only;
    case 0x2100: /* a command block */
        return !bulk_only && accept_command(data);
    default:
        return false;
    }
}

/* CBI: a command that fails at once is refused here, and has neither data nor status. */
bool usb_disk::accept_command(std::span<const std::uint8_t> command)
{
    if (command.size() < 6 || command.size() > 16)
        return false;
    if (command[0] == 0x1d && command[1] == 0x04) {
        restart();
        return true;
    }
    // A CBI request does not say how much data the host expects, so the command's own amount
    // counts as announced. If a fault lowers `goal_` below it, the rest is stalled as excess.
    asked_ = begin(command);
    if (status_ != passed) {
        stage_ = stage::command;
        return false;
    }
    begin_data(!scsi_.host_writes());
    return true;
}

/*
 * Runs the command's first half: afterwards `goal_` bytes are to move. Returns how many the
 * command is about.
 */
std::uint32_t usb_disk::begin(std::span<const std::uint8_t> command)
{
    // Both callers have made sure that no more than 16 bytes come; what a shorter command leaves
    // free stays zero.
    std::uint8_t block[16] = {};
    std::copy(command.begin(), command.end(), block);
    faults_ = faults_of(rules, scsi_disk::access_of(block));
    if (faults_.has(disk_fault::shy) && scsi_.is_rare(block))
        faults_.add(disk_fault::hang);
    moved_ = 0;
    status_ = scsi_.start(block, faults_) ? passed : failed;
    if (pace)
        pace->begin(work_of(block[0]));
    const std::uint32_t whole = goal_ = scsi_.data().size();
    // Without data there is no halfway point to stall at, so the stall moves to the status.
    if (faults_.has(disk_fault::stall) && !whole)
        faults_.add(disk_fault::stalled_status);
    if (faults_.has(disk_fault::short_data) && whole > 1) {
        /* An odd number ends in a short packet; what is written is whole sectors. */
        const std::uint32_t half = whole / 2;
        // Of 4096 bytes, 2049 are read or 2048 written. Of three 512-byte sectors, half is 768
        // bytes, and a write is cut to 512.
        goal_ = scsi_.host_writes() ? half - half % scsi_.sector_size() : half | 1;
        scsi_.data().resize(goal_);
    }
    if (faults_.has(disk_fault::no_data)) {
        // The command keeps the status it got from start(), though no byte moves. A write then
        // never reaches finish_writing().
        goal_ = 0;
        scsi_.data().clear();
    }
    return whole;
}

/* The command goes on with its data, with data that nobody has or wants, or with its status. */
void usb_disk::begin_data(bool host_reads)
{
    if (!asked_)
        end_data();
    else if (!goal_)
        stage_ = stage::excess;
    else
        stage_ = host_reads ? stage::data_in : stage::data_out;
}

usb_reply usb_disk::take_wrapper(std::span<const std::uint8_t> wrapper)
{
    // There is one logical unit, number 0, and a command has 1 to 16 bytes. A bad wrapper is still
    // acknowledged; the host notices at its next transfer, which meets a halted endpoint.
    if (wrapper.size() != command_wrapper || read_little(wrapper.first(4)) != command_signature ||
        wrapper[13] || wrapper[14] < 1 || wrapper[14] > 16) {
        stage_ = stage::broken;
        halt(bulk_in, true);
        halt(bulk_out, false);
        return usb_reply::ack;
    }
    tag_ = std::uint32_t(read_little(wrapper.subspan(4, 4)));
    asked_ = std::uint32_t(read_little(wrapper.subspan(8, 4)));
    bool host_reads = wrapper[12] & 0x80;
    begin(wrapper.subspan(15, wrapper[14]));

    /* Host and device must agree on the direction, and the host on enough data. */
    if (goal_ && (goal_ > asked_ || host_reads == scsi_.host_writes())) {
        // If the host announces 512 bytes for a command that moves 4096, the goal becomes 0, the
        // data is stalled as excess and the status says phase error. This also keeps `moved_` from
        // ever exceeding `asked_`.
        status_ = phase_error;
        goal_ = 0;
    }
    begin_data(host_reads);
    return usb_reply::ack;
}

/* Faults that strike halfway through the data, or at the status when there is none. */
std::optional<usb_reply> usb_disk::fall_silent()
{
    // Nothing moves on, so each further try ends here again until restart() drops the faults.
    if (faults_.has(disk_fault::hang))
        return usb_reply::nak;
    if (faults_.has(disk_fault::no_answer)) {
        silent_ = true;
        return usb_reply::none;
    }
    if (faults_.has(disk_fault::unplug)) {
        port()->unplug();
        return usb_reply::none;
    }
    return std::nullopt;
}

std::optional<usb_reply> usb_disk::interrupt_data(bool in, std::uint32_t packet)
{
    // Half the goal, rounded down to whole packets: 4096 bytes in packets of 512 give 2048. A
    // single sector of 512 bytes gives 0, and the fault strikes before its first packet.
    if (moved_ < goal_ / 2 / packet * packet)
        return std::nullopt;
    if (auto reply = fall_silent())
        return reply;
    if (!faults_.has(disk_fault::stall))
        return std::nullopt;
    scsi_.abort_command();
    status_ = failed;
    return stop_data(in);
}

// Ends the data early. The halt tells the host that no more will move; the stage is already the
// one after the data, so a status is ready once the host has cleared the halt.
usb_reply usb_disk::stop_data(bool in)
{
    halt(in ? bulk_in : bulk_out, in);
    end_data();
    return usb_reply::stall;
}

void usb_disk::end_data()
{
    stage_ = transport_ == disk_transport::cbi_plain ? stage::command : stage::status;
}

usb_reply usb_disk::data_out(unsigned, std::span<const std::uint8_t> data)
{
    // Busy is checked before anything changes, because the host will send the same packet again.
    if (busy())
        return usb_reply::nak;
    switch (stage_) {
    case stage::command:
        return transport_ == disk_transport::bulk_only ? take_wrapper(data) : usb_reply::nak;
    case stage::data_out:
        return take_data(data);
    case stage::excess:
        return stop_data(false);
    default:
        return usb_reply::nak;
    }
}

usb_reply usb_disk::take_data(std::span<const std::uint8_t> data)
{
    std::uint32_t packet = packet_size(description().endpoints[1]);
    if (auto reply = interrupt_data(false, packet))
        return *reply;
    // A packet may neither exceed what is left nor be short before the end. With 1024 bytes left
    // and packets of 512, 100 bytes are a phase error. Nothing of such a packet is kept, and the
    // write is not finished.
    if (data.size() > goal_ - moved_ || (data.size() < packet && data.size() < goal_ - moved_)) {
        status_ = phase_error;
        end_data();
        return usb_reply::ack;
    }
    std::copy(data.begin(), data.end(), scsi_.data().begin() + moved_);
    moved_ += data.size();
    if (moved_ == goal_)
        finish_writing();
    return usb_reply::ack;
}

// Runs when the last expected byte is in. The disk gets busy only now, so that packet is still
// acknowledged, and the host waits at the status, or at the excess data if it announced more.
void usb_disk::finish_writing()
{
    if (!scsi_.finish())
        status_ = failed;
    if (pace)
        pace->begin(disk_work::writing);
    if (moved_ < asked_)
        stage_ = stage::excess;
    else
        end_data();
}

usb_reply usb_disk::data_in(unsigned endpoint, std::uint32_t packet, std::vector<std::uint8_t> &to)
{
    if (busy())
        return usb_reply::nak;
    bool status_endpoint = transport_ == disk_transport::bulk_only || endpoint == completion;
    switch (stage_) {
    case stage::data_in:
        return endpoint == bulk_in ? give_data(packet, to) : usb_reply::nak;
    case stage::excess:
        return endpoint == bulk_in ? stop_data(true) : usb_reply::nak;
    case stage::status:
        return status_endpoint ? give_status(to) : usb_reply::nak;
    default:
        return usb_reply::nak;
    }
}

usb_reply usb_disk::give_data(std::uint32_t packet, std::vector<std::uint8_t> &to)
{
    if (auto reply = interrupt_data(true, packet))
        return *reply;
    std::uint32_t size = std::min(packet, goal_ - moved_);
    to.insert(to.end(), scsi_.data().begin() + moved_, scsi_.data().begin() + moved_ + size);
    moved_ += size;
    // With `empty_packet`, data that ends in a full packet stays in this stage. The next call
    // finds 0 bytes left, sends an empty packet and only then ends the data.
    if (moved_ == goal_ && !(size == packet && faults_.has(disk_fault::empty_packet))) {
        /* A short packet ends the data; after a full one the host may ask for more. */
        if (moved_ < asked_ && size == packet)
            stage_ = stage::excess;
        else
            end_data();
    }
    return usb_reply::ack;
}

usb_reply usb_disk::give_status(std::vector<std::uint8_t> &to)
{
    if (auto reply = fall_silent())
        return *reply;
    bool bulk_only = transport_ == disk_transport::bulk_only;
    if (faults_.has(disk_fault::stalled_status)) {
        // Removed so that it strikes once: after clearing the halt, the host gets the status at
        // its second try.
        faults_.remove(disk_fault::stalled_status);
        halt(bulk_only ? bulk_in : completion, true);
        return usb_reply::stall;
    }

    std::uint8_t status = faults_.has(disk_fault::phase_error) ? phase_error : status_;
    if (bulk_only) {
        append_little(
            to, faults_.has(disk_fault::wrong_signature) ? command_signature : status_signature, 4);
        append_little(to, faults_.has(disk_fault::wrong_tag) ? ~tag_ : tag_, 4);
        // The residue cannot wrap, as `moved_` stays within `asked_`: 2049 bytes read of 4096
        // leave 2047. The false one claims that nothing moved.
        append_little(to, faults_.has(disk_fault::false_residue) ? asked_ : asked_ - moved_, 4);
    } else {
        to.push_back(faults_.has(disk_fault::wrong_signature));
    }
    to.push_back(status);
    // Leaves 12 of 13 bytes with Bulk-Only, and 1 of 2 with CBI.
    if (faults_.has(disk_fault::short_status))
        to.pop_back();
    stage_ = stage::command;
    return usb_reply::ack;
}

} // namespace board
