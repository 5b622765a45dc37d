/*
 * What host controllers and USB devices know of each other.
 *
 * The bus is a tree: a host controller has root ports, a port holds at most one
 * device, and a hub is a device with ports of its own. A controller finds the
 * addressed device below its root ports and performs one transaction at a time with
 * it; everything about transfers, schedules and time is the controller's business.
 *
 * Devices live longer than the controllers and hubs that they are plugged into, so
 * that one can be unplugged in the middle of a transaction and come back later.
 */
#pragma once

#include <cstdint>
#include <span>

namespace board
{

enum class usb_speed : std::uint8_t { full, low, high };

/* How a device answered a transaction. */
enum class usb_reply {
    ack,
    nak,   /* not now: the host asks again */
    stall, /* the endpoint is halted, or the request is refused */
    none,  /* no answer in time: the host counts an error */
};

struct usb_in_packet {
    usb_reply reply = usb_reply::none;
    bool toggle = false;    /* DATA1 rather than DATA0 */
    std::uint32_t size = 0; /* bytes that the device sent */
};

class usb_port;

class usb_device
{
public:
    usb_device() = default;
    usb_device(const usb_device &) = delete;
    usb_device &operator=(const usb_device &) = delete;
    virtual ~usb_device();

    /* Shown by the data lines before the first reset; a high-speed device connects as full. */
    virtual usb_speed connect_speed() const = 0;

    /*
     * Reset signalling: back to address 0, not configured. Device and port agree on
     * the fastest speed that both know, and the device says which that is.
     */
    virtual usb_speed reset(usb_speed fastest) = 0;

    virtual std::uint8_t address() const = 0;
    virtual usb_speed speed() const = 0;

    /* The transactions. `endpoint` is the number alone, 0 to 15. */
    virtual usb_reply setup(unsigned endpoint, std::span<const std::uint8_t, 8> request) = 0;
    /*
     * A packet with the wrong toggle is taken for a repetition, as on the wire: it is
     * acknowledged and dropped. `expected_toggle` tells a controller beforehand.
     */
    virtual usb_reply out(unsigned endpoint, bool toggle, std::span<const std::uint8_t> data) = 0;
    /* At most `room` bytes: a device that would send more babbles, and `size` says so. */
    virtual usb_in_packet in(unsigned endpoint, std::span<std::uint8_t> room) = 0;
    virtual bool expected_toggle(unsigned endpoint, bool in) const = 0;

    /* The device with this address: this one, or one below its ports. See `only_one`. */
    virtual usb_device *find(std::uint8_t address)
    {
        return address == this->address() ? this : nullptr;
    }

    /* Somebody pulled it out, and with the port its power is gone. */
    virtual void unplugged() {}

    /* Where the device is plugged in, if it is. */
    usb_port *port() const { return port_; }

private:
    friend class usb_port;
    usb_port *port_ = nullptr;
};

/* Hears of devices that come and go: a host controller's root hub, or a hub. */
class usb_port_owner
{
public:
    virtual ~usb_port_owner() = default;
    virtual void connection_changed(usb_port &) = 0;
};

/* One socket. Its owner switches power and enables it; the rest follows from the device. */
class usb_port
{
public:
    /* `hub` is the hub that the port belongs to, or null for a root port. Numbers start at 1. */
    usb_port(usb_port_owner &owner, usb_device *hub, unsigned number)
        : owner_(owner), hub_(hub), number_(number)
    {
    }
    usb_port(const usb_port &) = delete;
    usb_port &operator=(const usb_port &) = delete;
    ~usb_port();

    void plug(usb_device &);
    void unplug();

    usb_device *device() const { return device_; }
    usb_device *hub() const { return hub_; }
    unsigned number() const { return number_; }

    /* Traffic passes only through enabled ports. */
    bool enabled() const { return enabled_; }
    void enable(bool on) { enabled_ = on && device_; }

    usb_device *find(std::uint8_t address) const
    {
        return enabled_ ? device_->find(address) : nullptr;
    }

private:
    usb_port_owner &owner_;
    usb_device *hub_;
    unsigned number_;
    usb_device *device_ = nullptr;
    bool enabled_ = false;
};

/* Two devices that answer at one address disturb each other: that ends the run. */
usb_device *only_one(usb_device *, usb_device *);

/*
 * The hub port whose transaction translator speaks to a full- or low-speed device: the
 * nearest one above the device on a hub that runs at high speed. Address 0 and the root
 * port's number when there is no such hub.
 */
struct usb_translator {
    std::uint8_t hub;
    std::uint8_t port;
    bool operator==(const usb_translator &) const = default;
};
usb_translator usb_translator_of(const usb_device &);

/* How long a transaction with so many bytes of data keeps the wire busy, in nanoseconds. */
std::uint32_t usb_wire_time(usb_speed, std::uint32_t bytes);

} // namespace board
