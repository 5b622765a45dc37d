/*
 * A peer with little room, which changes its mind about how much, behind a path that loses a lot.
 * In the end it has everything, and nobody sent what it had no room for.
 */
#include "kern/test/ktest.h"
#include "netinet/tcp/test_peer.h"

static constexpr int TOTAL = 30000; /* bytes, and the connection's end behind them */
static bool arrived[TOTAL + 1];

class lossy_peer : public tcp_peer
{
public:
    lossy_peer(bool sack, unsigned loss) : sack_(sack), loss_(loss)
    {
        static constexpr char permitted[] = {TCPOPT_SACK_PERMITTED, 2, TCPOPT_NOP, TCPOPT_NOP};

        memset(arrived, 0, sizeof(arrived));
        connect({.flags = TH_SYN | TH_ACK,
                 .window = window_,
                 .options = permitted,
                 .options_length = sack ? unsigned{sizeof(permitted)} : 0});
    }

    bool has_all() const { return next_ > TOTAL; }

    /* Hear what the host sent, and say what is there. */
    void answer()
    {
        for (unsigned i = 0; i < link.count; i++)
            take(link.seen[i]);
        link.forget();
        if (is_lost())
            return;
        window_ = ktest_random() % 4 ? int(ktest_random() % 12000) : 0;
        edge_ = max(edge_, next_ + window_);

        be32 blocks[7];
        const unsigned length = sack_ ? list_blocks(blocks) : 0;
        say({.ack = next_, .window = window_, .options = blocks, .options_length = length});
    }

private:
    bool is_lost() const { return ktest_random() % 100 < loss_; }

    void take(const seen_segment &s)
    {
        const int from = s.seq() - expected;
        const int end = from + s.length + ((s.th.th_flags & TH_FIN) != 0);

        KCHECK(from + s.length <= edge_ + 1); /* one byte asks whether there is room */
        if (is_lost())
            return;
        for (int i = max(from, next_); i < min(end, next_ + window_); i++)
            arrived[i] = true;
        while (!has_all() && arrived[next_])
            next_++;
    }

    unsigned list_blocks(be32 *option) const
    {
        unsigned count = 0;

        for (int i = next_; i < TOTAL && count < 3; i++) {
            if (!arrived[i])
                continue;
            option[1 + 2 * count] = expected.number + unsigned(i);
            while (i <= TOTAL && arrived[i])
                i++;
            option[2 + 2 * count++] = expected.number + unsigned(i);
        }
        const unsigned length = 2 + 8 * count;
        option[0] = TCPOPT_NOP << 24 | TCPOPT_NOP << 16 | TCPOPT_SACK << 8 | length;
        return count ? 2 + length : 0;
    }

    bool sack_;
    unsigned loss_; /* per cent */
    int window_ = 3000, edge_ = window_;
    int next_ = 0; /* all before that is there */
};

KTEST(everything_arrives)
{
    for (unsigned connection = 0; connection < 12; connection++) {
        lossy_peer peer(connection % 2, ktest_random() % 20);
        int left = TOTAL;

        while (!peer.has_all()) {
            KREQUIRE(peer.tp() != nullptr);
            if (peer.link.count) {
                peer.answer();
            } else if (left > 0 && peer.so->so_snd.sb_cc < 10000) {
                const int length = min(left, 1 + int(ktest_random() % 5000));
                peer.write(length);
                left -= length;
            } else if (left == 0 && peer.so) {
                peer.leave();
            } else {
                peer.run_out(tcp_timer_armed(peer.tp(), TCPT_REXMT) ? TCPT_REXMT : TCPT_PERSIST);
            }
        }
        peer.say({.flags = TH_RST});
        KCHECK(!peer.tp());
    }
}
