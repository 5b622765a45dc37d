/*
 * What every USB device does alike: endpoint 0 with the standard requests, descriptors
 * made from a description, data toggles and halted endpoints.
 *
 * A device of its own kind derives from this, describes itself, and fills in the
 * operations that it has.
 */
#pragma once

#include "usb/bus.h"

#include <array>
#include <optional>
#include <string>
#include <vector>

namespace board
{

struct usb_request {
    std::uint8_t type;
    std::uint8_t request;
    std::uint16_t value;
    std::uint16_t index;
    std::uint16_t length;

    bool in() const { return type & 0x80; }
    /* Type and request in one number, as tables of requests are written. */
    unsigned code() const { return type << 8 | request; }
};

enum class usb_endpoint_type : std::uint8_t { control, isochronous, bulk, interrupt };

struct usb_endpoint {
    std::uint8_t address; /* with 0x80 for IN */
    usb_endpoint_type type;
    std::uint16_t packet_full, packet_high;    /* largest packet at either speed */
    std::uint8_t interval_full, interval_high; /* bInterval */
};

/* One configuration with one interface is all that these devices need. */
struct usb_description {
    usb_speed fastest = usb_speed::high;
    std::uint16_t vendor = 0, product = 0, release = 0x0100;
    std::uint8_t device_class = 0;
    std::uint8_t protocol_high = 0; /* the device's protocol at high speed; 0 otherwise */
    std::uint8_t interface_class = 0, interface_subclass = 0, interface_protocol = 0;
    std::uint8_t milliamperes = 100;
    bool self_powered = false;
    std::string vendor_name = {}, product_name = {}, serial = {};
    std::vector<usb_endpoint> endpoints = {};
};

class usb_function : public usb_device
{
public:
    usb_speed connect_speed() const override;
    usb_speed reset(usb_speed fastest) override;
    std::uint8_t address() const override { return address_; }
    usb_speed speed() const override { return speed_; }

    usb_reply setup(unsigned endpoint, std::span<const std::uint8_t, 8> request) override;
    usb_reply out(unsigned endpoint, bool toggle, std::span<const std::uint8_t> data) override;
    usb_in_packet in(unsigned endpoint, std::span<std::uint8_t> room) override;
    bool expected_toggle(unsigned endpoint, bool in) const override;

protected:
    explicit usb_function(usb_description description) : is_(std::move(description)) {}

    /* A class or vendor request with its data, or room for the answer. False: refused. */
    virtual bool special_request(const usb_request &, std::vector<std::uint8_t> &data) = 0;
    /* Data for and from the other endpoints. `in` appends at most one packet to `to`. */
    virtual usb_reply data_out(unsigned endpoint, std::span<const std::uint8_t> data) = 0;
    virtual usb_reply data_in(unsigned endpoint, std::uint32_t packet,
                              std::vector<std::uint8_t> &to) = 0;
    /* The bus was reset, or a configuration was chosen: transfers under way are forgotten. */
    virtual void restart() = 0;
    /* The host cleared a halted endpoint. */
    virtual void halt_cleared(unsigned endpoint, bool in) { (void)endpoint, (void)in; }

    void halt(unsigned endpoint, bool in) { pipes_[in][endpoint].halted = true; }
    bool halted(unsigned endpoint, bool in) const { return pipes_[in][endpoint].halted; }
    const usb_description &description() const { return is_; }
    std::uint32_t packet_size(const usb_endpoint &) const;

private:
    struct pipe {
        bool toggle = false;
        bool halted = false;
    };
    enum class stage { idle, data_in, data_out, status_in, refused };

    const usb_endpoint *endpoint(unsigned number, bool in) const;
    bool standard_request(const usb_request &);
    bool endpoint_feature(const usb_request &, bool set);
    bool descriptor(unsigned type, unsigned index);
    void device_descriptor();
    void configuration_descriptor(unsigned type, bool high);
    bool string_descriptor(unsigned index);
    void use_configuration(std::uint8_t);
    bool perform();
    usb_in_packet control_in(std::span<std::uint8_t> room);
    usb_reply control_out(bool toggle, std::span<const std::uint8_t> data);

    usb_description is_;
    usb_speed speed_ = usb_speed::full;
    std::uint8_t address_ = 0;
    std::uint8_t configuration_ = 0;
    std::array<pipe, 16> pipes_[2]; /* OUT, IN */

    usb_request request_{};
    stage stage_ = stage::idle;
    std::vector<std::uint8_t> control_data_;
    std::size_t control_done_ = 0;
    std::vector<std::uint8_t> packet_;
};

} // namespace board
