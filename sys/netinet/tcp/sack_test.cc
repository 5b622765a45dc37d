/* What the peer says that it has, in any order, against a list of all bytes. */
#include "kern/test/ktest.h"
#include "netinet/tcp/sack.h"
#include "netinet/tcp/test_peer.h"

static constexpr int SENT = 300;

/* Up to the last byte that the peer has, a byte is in a hole or has arrived. */
static void compare(const tcpcb *tp, const bool (&has)[SENT], int acked)
{
    bool missing[SENT] = {};
    int last = SENT, wrong = 0;

    // Beyond the last byte reported nothing is known to be missing, so no hole is expected there.
    while (last > acked && !has[last - 1])
        last--;
    for (const sackhole &hole : tp->snd_holes) {
        KCHECK(hole.start < hole.end && hole.start <= hole.rxmit && hole.rxmit <= hole.end);
        for (int i = hole.start - tp->iss; i < hole.end - tp->iss; i++)
            missing[i] = true;
    }
    // Each byte must be one or the other: it is wrong both when it arrived and is in a hole, and
    // when neither is so.
    for (int i = acked; i < last; i++)
        wrong += missing[i] == has[i];
    KCHECK_EQ(wrong, 0);
}

KTEST(holes_are_what_is_missing)
{
    for (int round = 0; round < 100; round++) {
        tcp_peer peer;
        peer.connect();
        tcpcb *tp = peer.tp();
        bool has[SENT] = {};
        int acked = 0;

        const mutex_guard guard(*softnet_lock);
        tp->t_flags |= TF_SACK_ENABLED;
        // Byte 0 of `has` is the first one not acknowledged, so indices and sequence numbers
        // differ by `iss` only.
        tp->iss = tp->snd_una;
        // The 300 bytes only count as sent; no segment carries them.
        tp->snd_max = tp->iss + unsigned(SENT);
        for (int i = 0; i < 20 && acked < SENT; i++) {
            sack_block blocks[3];
            // Blocks of 1 to 40 bytes, cut off at the end, which may overlap, repeat or come in
            // the wrong order.
            for (sack_block &block : blocks) {
                const int from = int(ktest_random() % SENT);
                const int to = min(from + 1 + int(ktest_random() % 40), SENT);
                block = {tp->iss.number + unsigned(from), tp->iss.number + unsigned(to)};
                for (int at = from; at < to; at++)
                    has[at] = true;
            }
            tcp_sack_option(tp, tp->iss + unsigned(acked), blocks, 3);
            // Now and then the first missing byte arrives, and the acknowledgement runs on over
            // what came before it.
            if (ktest_random() % 4 == 0)
                has[acked] = true;
            while (acked < SENT && has[acked])
                acked++;
            tcp_del_sackholes(tp, tp->iss + unsigned(acked));
            tp->snd_una = tp->iss + unsigned(acked);
            compare(tp, has, acked);
        }
        // Nothing may look outstanding when the connection ends, as the send buffer never had
        // these bytes.
        tp->snd_una = tp->snd_nxt = tp->snd_max;
    }
}

/* The peer agreed to say what it has, and never does. What it lacks is sent again all the same. */
KTEST(losses_without_blocks)
{
    // The last two bytes are 3 * 256 + 232 = 1000, the segment size, so the 8000 bytes below are
    // eight segments.
    static constexpr char permitted[] = {TCPOPT_SACK_PERMITTED, 2, TCPOPT_MAXSEG, 4, 3, char(0xe8)};
    tcp_peer peer;

    peer.connect({.flags = TH_SYN | TH_ACK, .options = permitted, .options_length = 8});
    KREQUIRE(peer.tp()->t_flags & TF_SACK_ENABLED);
    // Wide enough for all of them to go out at once.
    peer.tp()->snd_cwnd = 20000;
    peer.write(4000);
    peer.write(4000);
    for (const int missing : {0, 3000, 6000}) {
        int resent = 0;
        // The first loss takes three repeated acknowledgements to be noticed. After that, one that
        // stops at 3000 or 6000 is enough by itself to show the next.
        for (int i = 0; i < (missing ? 1 : 3); i++) {
            peer.say({.ack = missing});
            for (unsigned j = 0; j < peer.link.count; j++) {
                const int offset = peer.link.seen[j].seq() - peer.expected;
                // What goes out is the missing segment or something new, never what the peer may
                // have already.
                KCHECK(offset == missing || offset >= 8000);
                resent += offset == missing;
            }
        }
        KCHECK_EQ(resent, 1);
    }
    peer.say({.ack = 8000});
    KCHECK_EQ(peer.tp()->snd_numholes, 0);
    // Negative means that the recovery is over.
    KCHECK(peer.tp()->t_partial_acks < 0);
}
