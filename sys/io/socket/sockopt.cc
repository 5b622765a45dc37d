/*
 * Carries one option's value between whoever asks and whoever answers, in a record that owns the
 * memory for it. The size is fixed at the start, or by the first answer if it was 0. Answers are
 * then cut to that size, while readers of a request must name it exactly.
 */
#include "io/socket/sockopt.h"
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

/* A place for the value. ENOMEM only without KM_SLEEP. */
static int give_size(sockopt *sopt, std::size_t size, unsigned flags)
{
    // An int of 4 bytes stays in the record; 8 bytes get zeroed memory of their own.
    if (size > sizeof(sopt->opt_inline)) {
        sopt->opt_data = kmem_zalloc(size, flags);
        if (!sopt->opt_data)
            return ENOMEM;
    } else {
        sopt->opt_data = sopt->opt_inline;
    }
    sopt->opt_size = size;
    return 0;
}

void sockopt_init(sockopt *sopt, int level, int name, std::size_t size)
{
    sopt->opt_level = level;
    sopt->opt_name = name;
    sopt->opt_retsize = 0;
    memset(sopt->opt_inline, 0, sizeof(sopt->opt_inline));
    give_size(sopt, size, KM_SLEEP);
}

// opt_data alone tells whether there is memory to free, and opt_size must still be the size it was
// allocated with. The record is left empty, so destroying it twice does no harm.
void sockopt_destroy(sockopt *sopt)
{
    if (sopt->opt_data != sopt->opt_inline)
        kmem_free(sopt->opt_data, sopt->opt_size);
    sopt->opt_data = sopt->opt_inline;
    sopt->opt_size = 0;
}

/* The size that the request asks for is a limit. */
static int prepare_answer(sockopt *sopt, std::size_t size)
{
    if (sopt->opt_size == 0 && size > 0) {
        if (int error = give_size(sopt, size, KM_NOSLEEP))
            return error;
    }
    // If 4 bytes were asked for and the value has 8, 4 are stored and opt_retsize is 4.
    sopt->opt_retsize = min(size, sopt->opt_size);
    return 0;
}

int sockopt_set(sockopt *sopt, const void *value, std::size_t size)
{
    if (int error = prepare_answer(sopt, size))
        return error;
    if (sopt->opt_retsize > 0) /* else there may be no value */
        memcpy(sopt->opt_data, value, sopt->opt_retsize);
    return 0;
}

int sockopt_setint(sockopt *sopt, int value)
{
    return sockopt_set(sopt, &value, sizeof(value));
}

int sockopt_get(const sockopt *sopt, void *value, std::size_t size)
{
    if (sopt->opt_size != size)
        return EINVAL;
    memcpy(value, sopt->opt_data, size);
    return 0;
}

int sockopt_getint(const sockopt *sopt, int *value)
{
    return sockopt_get(sopt, value, sizeof(*value));
}

int sockopt_setmbuf(sockopt *sopt, mbuf *m)
{
    if (int error = prepare_answer(sopt, m_length(m)))
        return error;
    m_copydata(m, 0, sopt->opt_retsize, sopt->opt_data);
    m_freem(m);
    return 0;
}

// Null means too large for a cluster or no memory; the request is unchanged and the caller owns
// the result.
mbuf *sockopt_getmbuf(const sockopt *sopt)
{
    if (sopt->opt_size > MCLBYTES)
        return nullptr;
    mbuf *m = m_get(M_NOSLEEP, MT_SOOPTS);
    if (!m)
        return nullptr;
    if (sopt->opt_size > MLEN && !m_clget(m, M_NOSLEEP)) {
        m_free(m);
        return nullptr;
    }
    memcpy(m->m_data, sopt->opt_data, sopt->opt_size);
    m->m_len = sopt->opt_size;
    return m;
}
