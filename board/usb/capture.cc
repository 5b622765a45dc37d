/*
 * Gathers the packets of each pipe into one transfer and writes it out when it ends, as a
 * submission 'S' and a completion 'C' with the same number. The map holds one open transfer per
 * pipe: the first sign of work creates it and closing it erases it. Since both records are written
 * at the end, they stand in the order of completion, and a submission may carry an earlier time
 * than the records before it.
 */
#include "usb/capture.h"

#include <algorithm>
#include <system_error>

namespace board
{

namespace
{

constexpr std::uint32_t link_type = 220;
constexpr std::uint32_t header_size = 64;

/* Linux error numbers, as its records carry them. */
constexpr std::int32_t in_progress = -115;
constexpr std::int32_t stalled = -32;
constexpr std::int32_t no_answer = -71;
constexpr std::int32_t aborted = -104;

} // namespace

usb_capture::usb_capture(const std::string &path, const clock &clock)
    : clock_(clock), file_(path, link_type)
{
}

/* What the run ended with shows as submitted. */
usb_capture::~usb_capture()
{
    // An exception that left a destructor would terminate the program.
    try {
        for (auto &[pipe, t] : transfers_) {
            count_++;
            record(pipe, t, 'S', t.started, in_progress);
        }
    } catch (const std::system_error &) {
        /* The file has no more room, and everything before is there. */
    }
}

usb_capture::transfer &usb_capture::under_way(usb_pipe_id pipe)
{
    // An entry that exists stays as it is, so the start time is that of the first sign of work.
    auto [at, fresh] = transfers_.try_emplace(pipe);
    if (fresh) {
        at->second.started = clock_.now();
        at->second.in = pipe.endpoint & 0x80;
    }
    return at->second;
}

void usb_capture::begin(usb_pipe_id pipe)
{
    // A control transfer starts with its request, which `setup` reports.
    if (pipe.type != usb_endpoint_type::control)
        under_way(pipe);
}

void usb_capture::abort(usb_pipe_id pipe)
{
    if (transfers_.contains(pipe))
        close(pipe, aborted);
}

void usb_capture::setup(usb_pipe_id pipe, std::span<const std::uint8_t, 8> request)
{
    const auto before = transfers_.find(pipe);
    if (before != transfers_.end()) {
        const transfer &t = before->second;
        // The same request with no data yet is a repetition, and the transfer keeps its first
        // start time. Anything else means that the old transfer was given up.
        if (t.bytes.empty() && std::equal(request.begin(), request.end(), t.setup.begin()))
            return;
        close(pipe, aborted);
    }
    transfer &t = under_way(pipe);
    t.has_setup = true;
    t.in = request[0] & 0x80;
    std::copy(request.begin(), request.end(), t.setup.begin());
}

void usb_capture::data(usb_pipe_id pipe, bool in, std::span<const std::uint8_t> bytes)
{
    transfer &t = under_way(pipe);
    // In a control transfer, a packet against the data direction, or any packet when the request's
    // length (bytes 6 and 7) is zero, is the status stage and ends it.
    if (!t.has_setup)
        t.in = in;
    else if (in != t.in || !(t.setup[6] | t.setup[7]))
        return close(pipe, 0);
    t.bytes.insert(t.bytes.end(), bytes.begin(), bytes.end());
}

void usb_capture::finish(usb_pipe_id pipe, usb_reply reply)
{
    bool control = pipe.type == usb_endpoint_type::control;
    bool known = transfers_.contains(pipe);
    // An acknowledged control transfer stays open for its status stage. A failure closes what is
    // open; with nothing open, a transfer that is not control still gets a pair of records, empty
    // and started now.
    if (reply == usb_reply::ack ? known && !control : known || !control)
        close(pipe, reply == usb_reply::ack ? 0 : reply == usb_reply::stall ? stalled : no_answer);
}

void usb_capture::close(usb_pipe_id pipe, std::int32_t status)
{
    transfer &t = under_way(pipe);
    count_++;
    record(pipe, t, 'S', t.started, in_progress);
    record(pipe, t, 'C', clock_.now(), status);
    // `t` refers into the map, so the erasure comes last.
    transfers_.erase(pipe);
}

/* The data belongs to the record of the moment when it was known: submission, or completion. */
void usb_capture::record(usb_pipe_id pipe, const transfer &t, char event, cycles when,
                         std::int32_t status)
{
    static constexpr std::uint8_t type_codes[] = {2, 0, 3, 1};
    // OUT data goes with 'S', IN data with 'C'.
    bool with_data = !t.bytes.empty() && t.in == (event == 'C');
    std::uint32_t size = with_data ? t.bytes.size() : 0;
    // Long data is cut to fit one record, while the full length still goes into the header and to
    // `add`.
    std::uint32_t kept = std::min(size, capture_file::longest_record - header_size);
    bool with_setup = t.has_setup && event == 'S';
    const std::uint64_t microseconds = clock_.to_microseconds(when);

    std::vector<std::uint8_t> r;
    put_number(r, count_, 8);
    put_number(r, event, 1);
    put_number(r, type_codes[unsigned(pipe.type)], 1);
    put_number(r, (pipe.endpoint & 0x0f) | (t.in ? 0x80 : 0), 1);
    put_number(r, pipe.device, 1);
    put_number(r, 1, 2);
    put_number(r, with_setup ? 0 : '-', 1);
    put_number(r, with_data ? 0 : t.in ? '<' : '>', 1);
    put_number(r, microseconds / 1000000, 8);
    put_number(r, microseconds % 1000000, 4);
    put_number(r, std::uint32_t(status), 4);
    put_number(r, t.bytes.size(), 4);
    put_number(r, kept, 4);
    for (std::uint8_t b : t.setup)
        r.push_back(with_setup ? b : 0);
    r.resize(header_size);
    r.insert(r.end(), t.bytes.begin(), t.bytes.begin() + kept);
    file_.add(microseconds, r, header_size + size);
}

} // namespace board
