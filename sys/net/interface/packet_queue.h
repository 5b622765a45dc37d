/* Packets in a row, chained by `m_nextpkt`, up to a limit. Its owner's lock guards it. */
#pragma once

#include "io/mbuf/mbuf.h"

struct packet_queue {
    mbuf *sq_head;
    mbuf *sq_tail;
    int sq_len;
    int sq_maxlen;
    std::uint64_t sq_drops; /* refused, because it was full */

    bool full() const { return sq_len >= sq_maxlen; }

    void push_back(mbuf *m)
    {
        m->m_nextpkt = nullptr;
        (sq_tail ? sq_tail->m_nextpkt : sq_head) = m;
        sq_tail = m;
        sq_len++;
    }

    mbuf *pop_front()
    {
        mbuf *m = sq_head;
        if (!m)
            return nullptr;
        sq_head = m->m_nextpkt;
        if (!sq_head)
            sq_tail = nullptr;
        m->m_nextpkt = nullptr;
        sq_len--;
        return m;
    }
};
