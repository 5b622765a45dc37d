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

    while (last > acked && !has[last - 1])
        last--;
    for (const sackhole &hole : tp->snd_holes) {
        KCHECK(hole.start < hole.end && hole.start <= hole.rxmit && hole.rxmit <= hole.end);
        for (int i = hole.start - tp->iss; i < hole.end - tp->iss; i++)
            missing[i] = true;
    }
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
        tp->iss = tp->snd_una;
        tp->snd_max = tp->iss + unsigned(SENT);
        for (int i = 0; i < 20 && acked < SENT; i++) {
            sack_block blocks[3];
            for (sack_block &block : blocks) {
                const int from = int(ktest_random() % SENT);
                const int to = min(from + 1 + int(ktest_random() % 40), SENT);
                block = {tp->iss.number + unsigned(from), tp->iss.number + unsigned(to)};
                for (int at = from; at < to; at++)
                    has[at] = true;
            }
            tcp_sack_option(tp, tp->iss + unsigned(acked), blocks, 3);
            if (ktest_random() % 4 == 0)
                has[acked] = true;
            while (acked < SENT && has[acked])
                acked++;
            tcp_del_sackholes(tp, tp->iss + unsigned(acked));
            tp->snd_una = tp->iss + unsigned(acked);
            compare(tp, has, acked);
        }
        tp->snd_una = tp->snd_nxt = tp->snd_max;
    }
}
