/* The options of a segment. */
#include "kern/base/printf.h"
#include "netinet/ip/in.h"
#include "netinet/tcp/input/segment.h"

/* How most segments of a connection begin their options. */
static constexpr std::uint32_t ALIGNED_TIMESTAMP =
    TCPOPT_NOP << 24 | TCPOPT_NOP << 16 | TCPOPT_TIMESTAMP << 8 | TCPOLEN_TIMESTAMP;

static std::uint32_t number_at(const std::uint8_t *place)
{
    return *reinterpret_cast<const be32 *>(place);
}

static void take_timestamp(const std::uint8_t *numbers, tcp_opt_info *info)
{
    info->ts_present = true;
    info->ts_val = tcp_seq(number_at(numbers));
    info->ts_ecr = number_at(numbers + 4);
}

static int valid_wscale(const tcp_segment &seg, unsigned shift)
{
    if (shift <= TCP_MAX_WINSHIFT)
        return int(shift);
    if (tcp_may_log())
        log(LOG_ERR, "TCP: invalid wscale %d from %s, assuming %d\n", int(shift),
            in_text(seg.ip->ip_src).text, int(TCP_MAX_WINSHIFT));
    return TCP_MAX_WINSHIFT;
}

/* An option of another length than it should have is not one. */
static void take_option(tcp_segment *seg, const std::uint8_t *option, unsigned length)
{
    tcp_opt_info *info = &seg->options;
    const bool syn = seg->is(TH_SYN);

    if (option[0] == TCPOPT_TIMESTAMP && length == TCPOLEN_TIMESTAMP) {
        take_timestamp(option + 2, info);
    } else if (option[0] == TCPOPT_SACK && length > 2 && length % 8 == 2) {
        // Each block is 8 bytes behind a kind and a length byte, so a length of 26 gives 26 / 8 =
        // 3 blocks. The pointer goes into the packet itself and holds only as long as the packet
        // does.
        info->sack = reinterpret_cast<const sack_block *>(option + 2);
        info->sack_count = int(length / 8);
    } else if (option[0] == TCPOPT_MAXSEG && length == TCPOLEN_MAXSEG && syn) {
        info->maxseg = option[2] << 8 | option[3];
    } else if (option[0] == TCPOPT_WINDOW && length == TCPOLEN_WINDOW && syn) {
        info->wscale = valid_wscale(*seg, option[2]);
    } else if (option[0] == TCPOPT_SACK_PERMITTED && length == TCPOLEN_SACK_PERMITTED && syn) {
        info->sack_permitted = true;
    }
}

void tcp_dooptions(tcp_segment *seg)
{
    const auto *option = reinterpret_cast<const std::uint8_t *>(seg->th + 1);
    // The header must already be known to be at least as long as tcp_header: a shorter one would
    // make this unsigned difference huge.
    unsigned left = seg->th->header_length() - unsigned(sizeof(tcp_header));

    // 0 is a valid shift, so a missing option needs another value. No other field is cleared here;
    // they have to come in zeroed.
    seg->options.wscale = -1;
    // Two NOPs and a 10-byte time stamp fill the 12 bytes, so the numbers begin at offset 4 and
    // the loop can be skipped.
    if (left == 12 && !seg->is(TH_SYN) && number_at(option) == ALIGNED_TIMESTAMP)
        return take_timestamp(option + 4, &seg->options);
    while (left > 1 && option[0] != TCPOPT_EOL) {
        unsigned length = 1;
        if (option[0] != TCPOPT_NOP) {
            length = option[1];
            // A length of 0 would keep the loop on the same option for ever, and one beyond `left`
            // would reach past the header. Options taken before this one stay.
            if (length < 2 || length > left)
                return;
            take_option(seg, option, length);
        }
        option += length;
        left -= length;
    }
}
