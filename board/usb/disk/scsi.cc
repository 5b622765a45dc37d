/*
 * Carries out SCSI commands on a disk image. `start` stores the command, finds its handler in
 * `operations` and runs it; the handler either fills `data_` for the host or sizes it and sets
 * `host_writes_` for data to come, which `finish` then applies. A handler that fails returns false
 * through `fail`, which leaves key and code for a later request for sense data. Resets and changes
 * of medium wait in flags until a command reports them.
 */
#include "usb/disk/scsi.h"
#include "usb/bytes.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace board
{

/* Additional sense codes, with their qualifiers. */
enum : std::uint16_t {
    write_error = 0x0c00,
    unrecovered_read_error = 0x1100,
    parameter_list_length_error = 0x1a00,
    invalid_command = 0x2000,
    sector_out_of_range = 0x2100,
    invalid_field = 0x2400,
    invalid_parameter = 0x2600,
    is_write_protected = 0x2700,
    medium_may_have_changed = 0x2800,
    power_on_or_reset = 0x2900,
    // Code 0x04 with qualifier 0x01; `request_sense` sends the two halves as bytes 12 and 13.
    getting_ready = 0x0401,
    start_required = 0x0402,
    medium_not_present = 0x3a00,
    removal_is_prevented = 0x5302,
};

static constexpr std::uint8_t force_unit_access = 0x08;
static constexpr std::uint8_t caching_page = 8;
static constexpr std::uint8_t write_cache_enable = 0x04;
static constexpr std::uint8_t fua_supported = 0x10;
static constexpr std::size_t largest_transfer = 16 << 20;
static constexpr std::uint8_t usual_inquiry = 36;

struct scsi_disk::operation {
    std::uint8_t opcode;
    bool (scsi_disk::*run)();
    bool news_first = true; /* news of a reset or another medium come instead of an answer */
};

// An opcode that is not listed fails as an invalid command. Short and long forms share a handler,
// which looks at `command_[0]` where their layouts differ. Of the three that do not put news
// first, `request_sense` delivers it as its answer, while the other two leave it pending.
const scsi_disk::operation scsi_disk::operations[] = {
    {0x00, &scsi_disk::test_unit_ready},
    {0x03, &scsi_disk::request_sense, false},
    {0x12, &scsi_disk::inquiry, false},
    {0x15, &scsi_disk::mode_select},
    {0x1a, &scsi_disk::mode_sense},
    {0x1b, &scsi_disk::start_stop},
    {0x1d, &scsi_disk::nothing}, /* SEND DIAGNOSTIC */
    {0x1e, &scsi_disk::prevent_removal},
    {0x25, &scsi_disk::read_capacity},
    {0x28, &scsi_disk::read},
    {0x2a, &scsi_disk::write},
    {0x35, &scsi_disk::synchronize_cache},
    {0x55, &scsi_disk::mode_select},
    {0x5a, &scsi_disk::mode_sense},
    {0x88, &scsi_disk::read},
    {0x8a, &scsi_disk::write},
    {0x91, &scsi_disk::synchronize_cache},
    {0x9e, &scsi_disk::read_capacity_16},
    {0xa0, &scsi_disk::report_luns, false},
};

std::uint64_t scsi_disk::field(unsigned at, unsigned size) const
{
    return read_big(std::span(command_).subspan(at, size));
}

// Uses its argument alone, so it works before `start`. The bytes 2a 00 00 00 10 00 00 00 08 are a
// write of 8 sectors from 0x1000: the sector is in bytes 2 to 5, the count in 7 and 8.
disk_access scsi_disk::access_of(std::span<const std::uint8_t, 16> c)
{
    auto number = [&](unsigned at, unsigned size) { return read_big(c.subspan(at, size)); };
    switch (c[0]) {
    case 0x28:
    case 0x2a:
        return {c[0] == 0x28 ? disk_access::read : disk_access::write, c[0], number(2, 4),
                number(7, 2)};
    case 0x88:
    case 0x8a:
        return {c[0] == 0x88 ? disk_access::read : disk_access::write, c[0], number(2, 8),
                number(10, 4)};
    default:
        return {disk_access::other, c[0]};
    }
}

bool scsi_disk::is_rare(std::span<const std::uint8_t, 16> c) const
{
    const disk_access access = access_of(c);
    switch (c[0]) {
    case 0x12: /* INQUIRY */
        return c[4] > usual_inquiry;
    case 0x1a: /* MODE SENSE, for a geometry */
    case 0x5a:
        return (c[2] & 0x3f) == 4 || (c[2] & 0x3f) == 5;
    case 0x1e: /* PREVENT ALLOW MEDIUM REMOVAL */
    case 0xa0: /* REPORT LUNS */
        return true;
    default: /* the last sector, and nothing else */
        // An image has at least one sector, so the subtraction cannot wrap.
        return access.kind == disk_access::read && access.count == 1 &&
               access.first == image_.sectors() - 1;
    }
}

// Returns false so that a handler can end with `return fail(...)`. Dropping the data and
// `host_writes_` makes a later `finish` do nothing.
bool scsi_disk::fail(sense_key key, std::uint16_t code)
{
    key_ = key;
    code_ = code;
    bad_sector_.reset();
    data_.clear();
    host_writes_ = false;
    return false;
}

/* At the sector that a fault names, or the first one. */
bool scsi_disk::fail_at(std::uint16_t code)
{
    // Has to come first, since it clears `bad_sector_`.
    fail(medium_error, code);
    bad_sector_ = faults_.bad_sector.value_or(access_.first);
    return false;
}

void scsi_disk::clear_sense()
{
    key_ = no_sense;
    code_ = 0;
    bad_sector_.reset();
}

bool scsi_disk::start(std::span<const std::uint8_t, 16> command, disk_faults faults)
{
    std::copy(command.begin(), command.end(), command_);
    access_ = access_of(command);
    faults_ = faults;
    data_.clear();
    host_writes_ = false;

    const bool medium = !ejected_ && !faults.has(disk_fault::no_medium);
    // `medium_seen_` still holds what the previous command found, so a medium that is here now and
    // was not then counts as changed. The flag stays set until `take_news` reports it, even if the
    // medium goes away again meanwhile.
    medium_changed_ |= medium && !medium_seen_;
    medium_seen_ = medium;

    auto wanted = std::find_if(std::begin(operations), std::end(operations),
                               [&](const operation &o) { return o.opcode == command[0]; });
    if (wanted == std::end(operations))
        return fail(illegal_request, invalid_command);
    // A request for sense data needs what the last command left; every other known command starts
    // with a clean slate. Skipping this block also keeps injected errors from hiding the answer.
    if (wanted->run != &scsi_disk::request_sense) {
        clear_sense();
        if (faults.has(disk_fault::empty_sense))
            return fail(no_sense, 0);
        // Reads and writes handle this fault themselves, because they can name the bad sector.
        if (faults.has(disk_fault::io_error) && access_.kind == disk_access::other)
            return fail(medium_error, unrecovered_read_error);
        // Taking the news clears it, so the same command can succeed when the host repeats it.
        if (wanted->news_first)
            if (const std::uint16_t news = take_news())
                return fail(unit_attention, news);
    }
    return (this->*wanted->run)();
}

std::uint16_t scsi_disk::take_news()
{
    // One piece of news per call, the reset first: after a reset and a change of medium, two
    // commands fail in turn. The change is kept while no medium is present, as `medium_seen_` is
    // tested before the exchange.
    if (std::exchange(was_reset_, false))
        return power_on_or_reset;
    if (medium_seen_ && std::exchange(medium_changed_, false))
        return medium_may_have_changed;
    return 0;
}

void scsi_disk::reset()
{
    clear_sense();
    was_reset_ = true;
    removal_prevented_ = false;
}

void scsi_disk::power_off()
{
    reset();
    // Beyond what a reset does, loss of power also undoes a stop or an eject and turns the write
    // cache back on.
    stopped_ = ejected_ = false;
    write_cache_ = true;
}

/* Cuts the answer to what the host made room for. */
bool scsi_disk::answer(std::size_t allocated)
{
    if (data_.size() > allocated)
        data_.resize(allocated);
    return true;
}

bool scsi_disk::medium_ready()
{
    if (!medium_seen_)
        return fail(not_ready, medium_not_present);
    if (faults_.has(disk_fault::getting_ready))
        return fail(not_ready, getting_ready);
    // When stopped, the result is the false that `fail` returns.
    return !stopped_ || fail(not_ready, start_required);
}

bool scsi_disk::test_unit_ready()
{
    return medium_ready();
}

bool scsi_disk::request_sense()
{
    // News is told only if no error is waiting. The result of `fail` is ignored, for the request
    // itself succeeds; it also clears `data_`, so it must precede the answer.
    if (key_ == no_sense)
        if (const std::uint16_t news = take_news())
            fail(unit_attention, news);
    data_.assign(18, 0);
    // Bit 7 says that bytes 3 to 6 hold a sector. They take its low 32 bits, highest byte first:
    // 0x12345 becomes 00 01 23 45.
    data_[0] = 0x70 | (bad_sector_ ? 0x80 : 0);
    data_[2] = key_;
    for (unsigned i = 0; i < 4; i++)
        data_[3 + i] = bad_sector_.value_or(0) >> 8 * (3 - i);
    // The number of bytes after this one: 18 - 8.
    data_[7] = 10;
    data_[12] = code_ >> 8;
    data_[13] = code_;
    // Sense data is given once; asking again finds no error.
    clear_sense();
    return answer(command_[4]);
}

bool scsi_disk::inquiry()
{
    // Product data pages are not offered: neither the bit that selects them nor a page code is
    // accepted.
    if (command_[1] & 1 || command_[2])
        return fail(illegal_request, invalid_field);
    // Eight bytes here and 28 characters below make 36; the 31 counts those after byte 4. The text
    // is padded to fields of 8, 16 and 4 characters and must keep these widths.
    data_ = {0, std::uint8_t(removable_ ? 0x80 : 0), 4 /* SPC-2 */, 2, 31, 0, 0, 0};
    for (char c : std::string_view("Quarix  USB disk        1.00"))
        data_.push_back(c);
    // 91 promises 96 bytes, though 36 are sent. A host that then asks for 96 is one that `is_rare`
    // picks out.
    if (faults_.has(disk_fault::shy))
        data_[4] = 91; /* there were more, for those who ask */
    return answer(field(3, 2));
}

bool scsi_disk::nothing()
{
    return true;
}

bool scsi_disk::start_stop()
{
    // Bit 0 starts or stops, bit 1 also loads or ejects, which a fixed disk ignores. Prevention
    // blocks an eject but not a plain stop.
    const bool starts = command_[4] & 1, moves_medium = removable_ && command_[4] & 2;
    if (moves_medium && !starts && removal_prevented_)
        return fail(illegal_request, removal_is_prevented);
    if (moves_medium)
        ejected_ = !starts;
    stopped_ = !starts;
    // A stop empties the cache, so a power cut after it loses none of the earlier writes.
    if (stopped_)
        image_.flush();
    return true;
}

bool scsi_disk::prevent_removal()
{
    removal_prevented_ = command_[4] & 1;
    return true;
}

/* The caching page is the only one; the device-specific byte is the same with every page. */
bool scsi_disk::mode_sense()
{
    // Only a missing medium matters here; a stopped disk still answers.
    if (!medium_seen_)
        return fail(not_ready, medium_not_present);

    bool big = command_[0] == 0x5a;
    unsigned page = command_[2] & 0x3f;
    unsigned control = command_[2] >> 6;
    if (page != caching_page && page != 0x3f)
        return fail(illegal_request, invalid_field);

    std::vector<std::uint8_t> descriptor;
    // The host can set this bit to do without the block descriptor, whose length is then 0.
    if (!(command_[1] & 0x08)) {
        append_big(descriptor, std::min<std::uint64_t>(image_.sectors(), 0xffffffff), 4);
        append_big(descriptor, image_.sector_size(), 4);
    }
    // 1 asks which bits can be changed and 2 for the defaults; the cache bit is set in both.
    // Otherwise the current state is told.
    bool writes_cached = control == 1 || control == 2 ? true : write_cache_;
    std::uint8_t specific = fua_supported | (faults_.has(disk_fault::write_protected) ? 0x80 : 0);
    // The page takes 20 bytes: two of header and the 18 that it announces. The length in the
    // answer leaves out its own field, so with a descriptor of 8 bytes the long form says 34 of 36
    // and the short one 31 of 32.
    std::size_t length = descriptor.size() + 20;
    if (big)
        data_ = {0, std::uint8_t(length + 6),       0, specific, 0, 0,
                 0, std::uint8_t(descriptor.size())};
    else
        data_ = {std::uint8_t(length + 3), 0, specific, std::uint8_t(descriptor.size())};
    data_.insert(data_.end(), descriptor.begin(), descriptor.end());
    data_.insert(data_.end(),
                 {caching_page, 18, std::uint8_t(writes_cached ? write_cache_enable : 0)});
    data_.resize(data_.size() + 17);
    return answer(big ? field(7, 2) : command_[4]);
}

bool scsi_disk::mode_select()
{
    // Only makes room; `finish` reads the parameters once the host has sent them.
    host_writes_ = true;
    data_.resize(command_[0] == 0x55 ? field(7, 2) : command_[4]);
    return true;
}

bool scsi_disk::read_capacity()
{
    if (!medium_ready())
        return false;
    // The number of the last sector, not how many there are. If it does not fit, 0xffffffff tells
    // the host to use the 16-byte command.
    append_big(data_, std::min<std::uint64_t>(image_.sectors() - 1, 0xffffffff), 4);
    append_big(data_, image_.sector_size(), 4);
    return true;
}

bool scsi_disk::read_capacity_16()
{
    // The opcode is shared by several services; the low five bits of byte 1 select this one.
    if ((command_[1] & 0x1f) != 0x10)
        return fail(illegal_request, invalid_field);
    if (!medium_ready())
        return false;
    append_big(data_, image_.sectors() - 1, 8);
    append_big(data_, image_.sector_size(), 4);
    data_.resize(32);
    return answer(field(10, 4));
}

bool scsi_disk::report_luns()
{
    // A list of 8 bytes, which is one unit; the zeros added by `resize` make it unit 0.
    append_big(data_, 8, 4);
    data_.resize(16);
    return answer(field(6, 4));
}

bool scsi_disk::read()
{
    if (!medium_ready())
        return false;
    // Subtracting avoids the overflow that `first + count` could have with 64-bit sectors. On 100
    // sectors, 10 from 90 pass and 11 do not.
    if (access_.first > image_.sectors() || access_.count > image_.sectors() - access_.first)
        return fail(illegal_request, sector_out_of_range);
    // Checked before `resize`, so that the host's count cannot claim unlimited memory. Sectors of
    // 512 bytes allow 32768 at once.
    if (access_.count > largest_transfer / image_.sector_size())
        return fail(illegal_request, invalid_field);
    data_.resize(access_.count * image_.sector_size());
    if (!faults_.has(disk_fault::io_error) && image_.read(access_.first, data_))
        return true;
    return fail_at(unrecovered_read_error);
}

bool scsi_disk::write()
{
    if (!medium_ready())
        return false;
    // Refused before any data moves, whereas an `io_error` strikes in `finish`, once the data is
    // here.
    if (faults_.has(disk_fault::write_protected))
        return fail(data_protect, is_write_protected);
    if (access_.first > image_.sectors() || access_.count > image_.sectors() - access_.first)
        return fail(illegal_request, sector_out_of_range);
    if (access_.count > largest_transfer / image_.sector_size())
        return fail(illegal_request, invalid_field);
    host_writes_ = true;
    data_.resize(access_.count * image_.sector_size());
    return true;
}

bool scsi_disk::synchronize_cache()
{
    if (!medium_ready())
        return false;
    // The whole cache goes, whatever range the command names.
    image_.flush();
    return true;
}

bool scsi_disk::finish()
{
    // Also the way out after a failed `start`, since `fail` has cleared the flag.
    if (!host_writes_)
        return true;

    if (access_.kind == disk_access::write) {
        if (data_.empty())
            return true;
        // With the cache off, or when this command demands it, the write cannot be lost in a power
        // cut.
        bool through = !write_cache_ || command_[1] & force_unit_access;
        // The fault is tested first, so a write that is to fail leaves the image alone.
        if (faults_.has(disk_fault::io_error) || !image_.write(access_.first, data_, through))
            return fail_at(write_error);
        if (on_write)
            on_write();
        return true;
    }

    /* MODE SELECT: a header, perhaps a block descriptor, and the caching page. */
    bool big = command_[0] == 0x55;
    std::size_t header = big ? 8 : 4;
    if (data_.empty())
        return true;
    // The header must be complete before the descriptor's length can be read from it.
    if (data_.size() < header)
        return fail(illegal_request, parameter_list_length_error);
    // In the short form with a descriptor of 8 bytes the page starts at 12, so at least 15 bytes
    // are needed to reach its flags.
    std::size_t page = header + (big ? data_[6] << 8 | data_[7] : data_[3]);
    if (data_.size() < page + 3)
        return fail(illegal_request, parameter_list_length_error);
    if ((data_[page] & 0x3f) != caching_page)
        return fail(illegal_request, invalid_parameter);
    write_cache_ = data_[page + 2] & write_cache_enable;
    // Writes cached so far must not be lost once the host believes the cache to be off.
    if (!write_cache_)
        image_.flush();
    return true;
}

} // namespace board
