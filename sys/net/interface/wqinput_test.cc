#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "net/interface/wqinput.h"

static constinit int next_offset = 0;
static constinit int disorder = 0;

static void take(mbuf *m, int offset, int protocol)
{
    disorder += offset != next_offset++ || protocol != 1 || !mutex_owned(softnet_lock);
    m_freem(m);
}

KTEST(protocol_gets_packets_in_order_up_to_a_limit)
{
    constexpr int limit = 256;
    static constinit wqinput *wqi = nullptr;
    if (!wqi)
        wqi = wqinput_create("test", take);
    next_offset = disorder = 0;
    {
        const spl_guard no_worker(IPL_SOFTNET);
        for (int i = 0; i < limit + 5; i++)
            wqinput_input(wqi, m_gethdr(M_NOSLEEP, MT_DATA), i, 1);
    }
    KCHECK(wait_until([] { return next_offset == limit; }));
    wqinput_input(wqi, m_gethdr(M_NOSLEEP, MT_DATA), limit, 1);
    KCHECK(wait_until([] { return next_offset == limit + 1; }));
    KCHECK_EQ(disorder, 0);
}
