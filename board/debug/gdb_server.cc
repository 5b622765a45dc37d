/*
 * Serves one debugger over TCP in GDB's remote serial protocol. While the target stands still,
 * serve receives packets, answers them through gdb_target and returns once the debugger wants to
 * go on, step, detach or kill. A resuming packet gets no answer there: the reply is the later
 * report_stop or report_exit. During the run, wants_stop looks for an interrupt without blocking.
 * The last stop report is kept for repeated queries, and acknowledgements continue until the
 * debugger turns them off.
 */
#include "debug/gdb_server.h"

#include <algorithm>
#include <arpa/inet.h>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <netinet/tcp.h>
#include <poll.h>
#include <stdexcept>
#include <sys/socket.h>
#include <unistd.h>

namespace board
{

// The debugger sends this byte bare, outside any packet.
static constexpr char interrupt_request = 3;
static constexpr std::uint32_t packet_size = 0x4000;

// Results are cut at 47 characters, so this suits only short pieces; the longest here, the
// qSupported answer, has 32. Longer replies are joined from several calls.
template <class... Values>
static std::string format(const char *pattern, Values... values)
{
    char text[48];
    std::snprintf(text, sizeof(text), pattern, values...);
    return text;
}

/* Take a hexadecimal number off the front, with the separator behind it. */
static std::uint32_t take_number(std::string_view &text)
{
    // Stays 0 if there are no digits or the number exceeds 32 bits. From "80001000,4" this returns
    // 0x80001000 and leaves "4"; whatever character follows the digits counts as the separator.
    std::uint32_t value = 0;
    const auto parsed = std::from_chars(text.data(), text.data() + text.size(), value, 16);
    text.remove_prefix(parsed.ptr - text.data());
    if (!text.empty())
        text.remove_prefix(1);
    return value;
}

// For data without separators: "0000000580001000" with 8 digits gives 5 and leaves "80001000". The
// digits are cut out first, so that take_number cannot drop a character of the next value. Short
// text gives a shorter number.
static std::uint32_t take_fixed(std::string_view &text, unsigned digits)
{
    std::string_view number = text.substr(0, digits);
    text.remove_prefix(number.size());
    return take_number(number);
}

// Waits for a single debugger on the loopback interface and calls meanwhile about every 100 ms
// until it comes. The listener is closed after the first connection, and the returned descriptor
// belongs to the caller.
int gdb_server::accept(std::uint16_t port, const std::function<void()> &meanwhile)
{
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    const int on = 1;
    // Lets a new run bind the port while connections of the previous one still linger in the
    // system.
    setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (bind(listener, reinterpret_cast<sockaddr *>(&address), sizeof(address)) != 0 ||
        listen(listener, 1) != 0)
        throw std::runtime_error("port " + std::to_string(port) + ": " + std::strerror(errno));

    for (pollfd waiting{listener, POLLIN, 0}; poll(&waiting, 1, 100) <= 0;)
        meanwhile();
    const int connection = ::accept(listener, nullptr, nullptr);
    close(listener);
    if (connection < 0)
        throw std::runtime_error(std::string("no debugger: ") + std::strerror(errno));
    // The protocol exchanges tiny packets in turn, which would otherwise be held back to be
    // merged.
    setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    return connection;
}

// Returns an int so that a byte of 0xff differs from -1, which stands for both a closed connection
// and an error.
int gdb_server::next_byte()
{
    std::uint8_t byte;
    return read(in_, &byte, 1) == 1 ? byte : -1;
}

void gdb_server::send_raw(std::string_view text)
{
    while (!text.empty()) {
        const ssize_t sent = write(out_, text.data(), text.size());
        if (sent <= 0)
            return; /* the debugger is gone; the next read tells */
        text.remove_prefix(sent);
    }
}

void gdb_server::send(std::string_view text)
{
    // The checksum is the sum of the characters modulo 256: "OK" is 0x4f + 0x4b = 0x9a and goes
    // out as "$OK#9a".
    std::uint8_t sum = 0;
    for (const char c : text)
        sum += std::uint8_t(c);
    send_raw("$" + std::string(text) + "#" + format("%02x", sum));
}

/* One packet, without its frame. Nothing: the debugger has closed the connection. */
std::optional<std::string> gdb_server::receive()
{
    for (;;) {
        int c = next_byte();
        if (c < 0)
            return std::nullopt;
        // An interrupt that arrives when the target already stands is treated as a question for
        // the stop reason.
        if (c == interrupt_request)
            return "?";
        // Skips everything between packets, including the debugger's own acknowledgements.
        if (c != '$')
            continue;

        std::string packet;
        std::uint8_t sum = 0;
        while ((c = next_byte()) != '#') {
            if (c < 0)
                return std::nullopt;
            packet += char(c);
            sum += std::uint8_t(c);
        }
        // Braces guarantee evaluation from left to right, so the two digits are read in their
        // order.
        const std::string wanted{char(next_byte()), char(next_byte())};
        const bool good = wanted == format("%02x", sum);
        if (acknowledge_)
            send_raw(good ? "+" : "-");
        if (good)
            return packet;
    }
}

// Meant for polling during a run: the timeout of 0 returns at once if nothing has arrived. A
// closed connection also asks for a stop, and the next receive then ends the session. The byte
// read is consumed.
bool gdb_server::wants_stop()
{
    pollfd watched{in_, POLLIN, 0};
    if (poll(&watched, 1, 0) <= 0)
        return false;
    const int c = next_byte();
    return c == interrupt_request || c < 0;
}

void gdb_server::report_stop(signal why)
{
    // Indexed by the kinds of access: 1 for stores, 2 for loads, 3 for both, the same numbers that
    // change_breakpoint sets. A store to a watched 0x80001000 with signal 5 reports
    // "T05watch:80001000;".
    static constexpr const char *names[] = {nullptr, "watch", "rwatch", "awatch"};
    std::uint32_t address = 0;
    const unsigned kinds = target_.watchpoint_hit(address);
    last_stop_ = kinds ? format("T%02x%s:%08x;", unsigned(why), names[kinds], address)
                       : format("S%02x", unsigned(why));
    send(last_stop_);
}

void gdb_server::report_exit(int status)
{
    send(format("W%02x", unsigned(status)));
}

gdb_server::request gdb_server::serve()
{
    for (;;) {
        const std::optional<std::string> packet = receive();
        if (!packet)
            return request::detach;
        const char kind = packet->empty() ? 0 : packet->front();
        if (kind == 'k')
            return request::kill;
        if (kind == 'D') {
            send("OK");
            return request::detach;
        }
        if (kind == 'c' || kind == 's') {
            // An address behind the letter says where to resume. The program counter is the last
            // register.
            if (packet->size() > 1) {
                std::string_view address = std::string_view(*packet).substr(1);
                target_.set_register(gdb_target::register_count - 1, take_number(address));
            }
            return kind == 'c' ? request::go_on : request::step;
        }
        send(answer(*packet));
        // This request was itself still acknowledged in receive; the change counts from the next
        // packet.
        if (*packet == "QStartNoAckMode")
            acknowledge_ = false;
    }
}

/* An empty answer says that a request is not supported. */
std::string gdb_server::answer(std::string_view packet)
{
    // The test for an empty packet is needed because substr(1) would throw on one.
    const std::string_view arguments = packet.substr(packet.empty() ? 0 : 1);
    switch (packet.empty() ? 0 : packet.front()) {
    case '?':
        return last_stop_;
    case 'g':
        return read_registers();
    case 'G':
        return write_registers(arguments);
    case 'p':
        return read_register(arguments);
    case 'P':
        return write_register(arguments);
    case 'm':
        return read_memory(arguments);
    case 'M':
        return write_memory(arguments);
    case 'Z':
    case 'z':
        return change_breakpoint(packet);
    case 'H':
    case 'T':
        return "OK"; /* one processor, one thread */
    }
    if (packet.starts_with("qSupported"))
        return format("PacketSize=%x;QStartNoAckMode+", packet_size);
    if (packet == "QStartNoAckMode")
        return "OK";
    // Says that the debugger joined a running target, so that it detaches at its end instead of
    // killing it.
    if (packet == "qAttached")
        return "1";
    return "";
}

// Eight digits for each register with the highest byte first, as the protocol expects of a
// big-endian target. write_registers reads the same layout.
std::string gdb_server::read_registers()
{
    std::string values;
    for (unsigned n = 0; n < gdb_target::register_count; n++)
        values += format("%08x", target_.register_value(n));
    return values;
}

std::string gdb_server::write_registers(std::string_view values)
{
    // Short data sets only the leading registers; the others keep their values.
    for (unsigned n = 0; n < gdb_target::register_count && !values.empty(); n++)
        target_.set_register(n, take_fixed(values, 8));
    return "OK";
}

std::string gdb_server::read_register(std::string_view arguments)
{
    const std::uint32_t n = take_number(arguments);
    /* The floating-point registers, which these processors do not have. */
    return n < gdb_target::register_count ? format("%08x", target_.register_value(n)) : "xxxxxxxx";
}

std::string gdb_server::write_register(std::string_view arguments)
{
    // In "10=80001000" take_number drops the equals sign as the separator, which leaves the value
    // for register 16.
    const std::uint32_t n = take_number(arguments);
    if (n >= gdb_target::register_count)
        return "E01";
    target_.set_register(n, take_number(arguments));
    return "OK";
}

std::string gdb_server::read_memory(std::string_view arguments)
{
    const std::uint32_t address = take_number(arguments);
    // Two digits for each byte keep the answer within the announced packet size, so at most 8192
    // bytes are read at once.
    const std::uint32_t length = std::min(take_number(arguments), packet_size / 2);
    std::string values;
    for (std::uint32_t i = 0; i < length; i++) {
        const std::optional<std::uint8_t> byte = target_.read_byte(address + i);
        // Memory may end inside the range. The debugger then gets the bytes before the gap, and an
        // error only if there are none.
        if (!byte)
            break;
        values += format("%02x", *byte);
    }
    return values.empty() ? "E14" : values;
}

std::string gdb_server::write_memory(std::string_view arguments)
{
    // The initializers run in order, so "80001000,2:0bad" gives address, length and then the data.
    // Bytes written before a failure stay written.
    const std::uint32_t address = take_number(arguments), length = take_number(arguments);
    for (std::uint32_t i = 0; i < length; i++) {
        if (!target_.write_byte(address + i, take_fixed(arguments, 2)))
            return "E14";
    }
    return "OK";
}

std::string gdb_server::change_breakpoint(std::string_view packet)
{
    const bool present = packet.front() == 'Z';
    packet.remove_prefix(1);
    // Types 0 and 1, software and hardware breakpoints, are handled alike. Types 2 to 4 become
    // access kinds 1 to 3: "Z2,80001000,4" watches stores to four bytes. Higher types get the
    // empty answer for an unsupported request.
    const std::uint32_t type = take_number(packet), address = take_number(packet);
    if (type > 4)
        return "";
    if (type > 1) /* for stores, loads or both */
        target_.set_watchpoint(address, take_number(packet), type - 1, present);
    else
        target_.set_breakpoint(address, present);
    return "OK";
}

} // namespace board
