/*
 * Answers a host's transactions for a device whose own behaviour comes from a derived class.
 * Traffic on endpoint 0 moves through stage_: setup() stores the request and picks the next stage,
 * control_out() collects the host's data, and control_in() sends the answer or the closing status.
 * perform() hands the request to standard_request() or to the derived class, and both leave an
 * answer in control_data_. Other endpoints go through out() and in(), which keep halt and toggle
 * in pipes_ around data_out() and data_in(). A reset or a chosen configuration clears pipes_ and
 * calls restart().
 */
#include "usb/device/function.h"
#include "usb/bytes.h"

#include <algorithm>

namespace board
{

// Both sizes are used twice: the device descriptor announces them and control_in() cuts its
// answers by them. The two places must agree, or the host takes a packet for a short one.
static constexpr std::uint32_t control_packet = 64;
static constexpr std::uint32_t control_packet_low = 8;

enum : unsigned {
    request_get_status = 0,
    request_clear_feature = 1,
    request_set_feature = 3,
    request_set_address = 5,
    request_get_descriptor = 6,
    request_get_configuration = 8,
    request_set_configuration = 9,
    request_get_interface = 10,
    request_set_interface = 11,
};

enum : unsigned {
    descriptor_device = 1,
    descriptor_configuration = 2,
    descriptor_string = 3,
    descriptor_qualifier = 6,
    descriptor_other_speed = 7,
};

usb_speed usb_function::connect_speed() const
{
    return is_.fastest == usb_speed::low ? usb_speed::low : usb_speed::full;
}

// Only a high-speed device gives way: where the port offers less, it falls back to full speed.
// Others keep their own speed. The speed is set before use_configuration(), so restart() already
// sees the new one.
usb_speed usb_function::reset(usb_speed fastest)
{
    speed_ = is_.fastest == usb_speed::high && fastest != usb_speed::high ? usb_speed::full
                                                                          : is_.fastest;
    address_ = 0;
    stage_ = stage::idle;
    use_configuration(0);
    return speed_;
}

void usb_function::use_configuration(std::uint8_t configuration)
{
    configuration_ = configuration;
    // Toggles return to DATA0 and halts are lifted in both directions, as the host also starts
    // from DATA0 after choosing a configuration.
    for (auto &direction : pipes_)
        direction.fill({});
    restart();
}

const usb_endpoint *usb_function::endpoint(unsigned number, bool in) const
{
    // Before a configuration is chosen only endpoint 0 exists. Afterwards number 2 with `in` looks
    // for address 0x82.
    if (!configuration_)
        return nullptr;
    for (const usb_endpoint &e : is_.endpoints)
        if (e.address == (number | (in ? 0x80 : 0)))
            return &e;
    return nullptr;
}

std::uint32_t usb_function::packet_size(const usb_endpoint &e) const
{
    return speed_ == usb_speed::high ? e.packet_high : e.packet_full;
}

bool usb_function::expected_toggle(unsigned endpoint, bool in) const
{
    return pipes_[in][endpoint].toggle;
}

usb_reply usb_function::setup(unsigned endpoint, std::span<const std::uint8_t, 8> packet)
{
    if (endpoint)
        return usb_reply::none;

    auto half = [&](unsigned at) { return std::uint16_t(read_little(packet.subspan(at, 2))); };
    request_ = {packet[0], packet[1], half(2), half(4), half(6)};
    // A setup packet is taken in any stage, so whatever was left of an earlier request is dropped
    // here.
    control_data_.clear();
    control_done_ = 0;
    // The setup packet itself counts as DATA0, so the first packet after it is DATA1 in either
    // direction.
    pipes_[0][0].toggle = pipes_[1][0].toggle = true;
    // Data from the host must arrive before the request can run. A request that reads runs at
    // once, since its answer is needed next. One without data waits for the status stage in
    // control_in().
    if (request_.length && !request_.in())
        stage_ = stage::data_out;
    else if (request_.length)
        stage_ = perform() ? stage::data_in : stage::refused;
    else
        stage_ = stage::status_in;
    // Even a refused request has its setup packet acknowledged; the host learns of the refusal
    // from the stall in the next stage.
    return usb_reply::ack;
}

/* The request runs when its data is complete, or for the answer. */
bool usb_function::perform()
{
    bool done = (request_.type & 0x60) ? special_request(request_, control_data_)
                                       : standard_request(request_);
    // The host may ask for less than there is: of a 25-byte configuration it gets the first 9 if
    // the length says 9. A shorter answer stays as it is.
    if (done && request_.in() && control_data_.size() > request_.length)
        control_data_.resize(request_.length);
    return done;
}

usb_reply usb_function::control_out(bool toggle, std::span<const std::uint8_t> data)
{
    pipe &to = pipes_[0][0];
    switch (stage_) {
    case stage::data_out:
        // A repeated packet is acknowledged below but not appended, or its bytes would count twice
        // towards the length.
        if (toggle == to.toggle) {
            to.toggle = !to.toggle;
            control_data_.insert(control_data_.end(), data.begin(), data.end());
        }
        if (control_data_.size() > request_.length) {
            stage_ = stage::refused;
            return usb_reply::stall;
        }
        // All the data is here, but the request runs only when the host asks for the status, so a
        // refusal can still be reported there.
        if (control_data_.size() == request_.length)
            stage_ = stage::status_in;
        return usb_reply::ack;
    case stage::data_in:
        /* The host has seen enough and closes with an empty packet. */
        stage_ = stage::idle;
        return data.empty() ? usb_reply::ack : usb_reply::stall;
    case stage::idle:
    case stage::status_in:
    case stage::refused:
        break;
    }
    return usb_reply::stall;
}

usb_in_packet usb_function::control_in(std::span<std::uint8_t> room)
{
    pipe &from = pipes_[1][0];
    if (stage_ == stage::status_in) {
        /* A new address holds from the end of this stage on; nothing is sent after it. */
        stage_ = stage::idle;
        // A refusal at this point takes the place of the empty DATA1 packet that would have
        // confirmed the request.
        if (!perform()) {
            stage_ = stage::refused;
            return {usb_reply::stall};
        }
        return {usb_reply::ack, true, 0};
    }
    if (stage_ != stage::data_in)
        return {usb_reply::stall};

    std::uint32_t packet = speed_ == usb_speed::low ? control_packet_low : control_packet;
    // An 18-byte answer at low speed goes out as 8, 8 and 2 bytes. Once everything is sent the
    // size is 0, and further questions get empty packets.
    std::uint32_t size = std::min<std::size_t>(packet, control_data_.size() - control_done_);
    usb_in_packet answer{usb_reply::ack, from.toggle, size};
    // The size alone tells the caller that the packet did not fit. Position and toggle stay, so
    // the same piece comes again.
    if (size > room.size())
        return answer;
    std::copy_n(control_data_.begin() + control_done_, size, room.begin());
    control_done_ += size;
    from.toggle = !from.toggle;
    return answer;
}

usb_reply usb_function::out(unsigned number, bool toggle, std::span<const std::uint8_t> data)
{
    if (!number)
        return control_out(toggle, data);

    const usb_endpoint *e = endpoint(number, false);
    pipe &to = pipes_[0][number];
    // An endpoint that does not exist is silent, while a halted one stalls. The number must be
    // below 16, because pipes_ is indexed before this test.
    if (!e)
        return usb_reply::none;
    if (to.halted)
        return usb_reply::stall;
    // The packet is a repetition whose acknowledgement the host missed: it is acknowledged again
    // and kept from data_out(). Isochronous packets have no repetitions and pass with either
    // toggle.
    if (toggle != to.toggle && e->type != usb_endpoint_type::isochronous)
        return usb_reply::ack;
    usb_reply reply = data_out(number, data);
    // Any other reply leaves the toggle alone, so the host can send the same packet again.
    // Isochronous endpoints stay at DATA0.
    if (reply == usb_reply::ack)
        to.toggle = !to.toggle && e->type != usb_endpoint_type::isochronous;
    return reply;
}

usb_in_packet usb_function::in(unsigned number, std::span<std::uint8_t> room)
{
    if (!number)
        return control_in(room);

    const usb_endpoint *e = endpoint(number, true);
    pipe &from = pipes_[1][number];
    if (!e)
        return {usb_reply::none};
    if (from.halted)
        return {usb_reply::stall};
    packet_.clear();
    usb_reply reply = data_in(number, packet_size(*e), packet_);
    usb_in_packet answer{reply, from.toggle, std::uint32_t(packet_.size())};
    // The toggle moves on only when the packet was delivered whole; otherwise nothing is copied,
    // and size shows what the device had.
    if (reply != usb_reply::ack || packet_.size() > room.size())
        return answer;
    std::copy(packet_.begin(), packet_.end(), room.begin());
    from.toggle = !from.toggle && e->type != usb_endpoint_type::isochronous;
    return answer;
}

bool usb_function::standard_request(const usb_request &r)
{
    // The cases join type and request, so 0x8006 reads a descriptor from the device. A case may
    // fill control_data_ and still return false: the stage is then refused and the bytes are not
    // sent.
    switch (r.code()) {
    case 0x8000 | request_get_status:
        append_little(control_data_, is_.self_powered, 2);
        return true;
    case 0x8100 | request_get_status:
        append_little(control_data_, 0, 2);
        return r.index == 0 && configuration_;
    case 0x8200 | request_get_status:
        // Bit 7 of the index chooses the direction and the low four bits the number, so 0x81 means
        // endpoint 1 IN.
        append_little(control_data_, pipes_[r.index >> 7 & 1][r.index & 15].halted, 2);
        return true;
    case 0x0200 | request_clear_feature:
    case 0x0200 | request_set_feature:
        return endpoint_feature(r, r.request == request_set_feature);
    case 0x0000 | request_set_address:
        if (r.value > 127)
            return false;
        address_ = r.value;
        return true;
    case 0x8000 | request_get_descriptor:
        return descriptor(r.value >> 8, r.value & 0xff);
    case 0x8000 | request_get_configuration:
        control_data_.push_back(configuration_);
        return true;
    case 0x0000 | request_set_configuration:
        if (r.value > 1)
            return false;
        use_configuration(r.value);
        return true;
    case 0x8100 | request_get_interface:
        control_data_.push_back(0);
        return r.index == 0 && configuration_;
    case 0x0100 | request_set_interface:
        if (r.index || r.value || !configuration_)
            return false;
        // With one interface and one setting, choosing it again amounts to restarting the whole
        // configuration, toggles included.
        use_configuration(configuration_);
        return true;
    default:
        return false;
    }
}

bool usb_function::endpoint_feature(const usb_request &r, bool set)
{
    unsigned number = r.index & 15;
    bool in = r.index & 0x80;
    if (r.value != 0 || (number && !endpoint(number, in)))
        return false;
    pipe &p = pipes_[in][number];
    // Endpoint 0 accepts the request but is not halted, or the host could no longer reach the
    // device to clear it.
    p.halted = set && number;
    if (!set && number) {
        // Clearing a halt starts the endpoint at DATA0 again, even if it was not halted. The
        // derived class hears of it after that.
        p.toggle = false;
        halt_cleared(number, in);
    }
    return true;
}

bool usb_function::descriptor(unsigned type, unsigned index)
{
    bool dual = is_.fastest == usb_speed::high;
    bool high = speed_ == usb_speed::high;
    switch (type) {
    case descriptor_device:
        device_descriptor();
        return true;
    case descriptor_configuration:
        configuration_descriptor(type, high);
        return index == 0;
    case descriptor_string:
        return string_descriptor(index);
    case descriptor_qualifier:
        // The qualifier tells what the device would be at the other speed, so the protocol is the
        // reverse of the device descriptor's: 0 at high speed, protocol_high at full speed.
        control_data_ = {10,
                         descriptor_qualifier,
                         0,
                         2,
                         is_.device_class,
                         0,
                         high ? std::uint8_t(0) : is_.protocol_high,
                         control_packet,
                         1,
                         0};
        return dual;
    case descriptor_other_speed:
        configuration_descriptor(type, !high);
        return dual && index == 0;
    default:
        return false;
    }
}

void usb_function::device_descriptor()
{
    auto &to = control_data_;
    bool high = speed_ == usb_speed::high;
    std::uint32_t packet = speed_ == usb_speed::low ? control_packet_low : control_packet;
    to = {18,
          descriptor_device,
          0,
          2,
          is_.device_class,
          0,
          high ? is_.protocol_high : std::uint8_t(0),
          std::uint8_t(packet)};
    append_little(to, is_.vendor, 2);
    append_little(to, is_.product, 2);
    append_little(to, is_.release, 2);
    // String numbers 1, 2 and 3 match the order of texts in string_descriptor(). Number 0 says
    // that there is no serial number.
    to.insert(to.end(), {1, 2, std::uint8_t(is_.serial.empty() ? 0 : 3), 1});
}

void usb_function::configuration_descriptor(unsigned type, bool high)
{
    auto &to = control_data_;
    auto count = std::uint8_t(is_.endpoints.size());
    to = {9, std::uint8_t(type)};
    // The total covers the configuration, the interface and 7 bytes for each endpoint: six
    // endpoints give 9 + 9 + 42 = 60. It must match what is appended below.
    append_little(to, 9 + 9 + 7 * count, 2);
    // The second 1 is the configuration's value, the one that set-configuration accepts besides 0.
    // Current is given in units of 2 mA, so 100 mA becomes 50.
    to.insert(to.end(), {1, 1, 0, std::uint8_t(is_.self_powered ? 0xc0 : 0x80),
                         std::uint8_t(is_.milliamperes / 2)});
    to.insert(to.end(), {9, 4, 0, 0, count, is_.interface_class, is_.interface_subclass,
                         is_.interface_protocol, 0});
    for (const usb_endpoint &e : is_.endpoints) {
        to.insert(to.end(), {7, 5, e.address, std::uint8_t(e.type)});
        append_little(to, high ? e.packet_high : e.packet_full, 2);
        to.push_back(high ? e.interval_high : e.interval_full);
    }
}

bool usb_function::string_descriptor(unsigned index)
{
    const std::string *texts[] = {&is_.vendor_name, &is_.product_name, &is_.serial};
    if (index == 0) {
        // String 0 lists the languages: just one, 0x0409, US English.
        control_data_ = {4, descriptor_string, 0x09, 0x04};
        return true;
    }
    if (index > 3 || texts[index - 1]->empty())
        return false;
    const std::string &text = *texts[index - 1];
    // Each character takes two bytes, so "Echo" makes 2 + 8 = 10. The length is a single byte,
    // which limits a text to 126 characters.
    control_data_ = {std::uint8_t(2 + 2 * text.size()), descriptor_string};
    for (char c : text)
        append_little(control_data_, static_cast<unsigned char>(c), 2);
    return true;
}

} // namespace board
