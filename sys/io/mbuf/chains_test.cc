/*
 * Chains at random, each beside a flat array of the bytes that it should have. Many share storage,
 * so whoever writes where others read changes the wrong array, too.
 */
#include "io/mbuf/impl.h"
#include "kern/alloc/pool.h"
#include "kern/base/printf.h"
#include "kern/sync/percpu.h"
#include "kern/test/ktest.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include <span>

namespace
{

// No chain may grow beyond this, as the flat arrays and the static buffers have just this size.
// Operations that lengthen a chain check or limit it.
constexpr int ROOM = 5000;
constexpr int CHAINS = 6;

// Only the first `length` bytes of the array count; what follows is left over from earlier. With a
// header, m_pkthdr.len must agree with `length`, too.
struct chain {
    mbuf *m;
    int length;
    char bytes[ROOM];

    bool has_header() const { return m->m_flags & M_PKTHDR; }
};

} // namespace

static constinit chain chains[CHAINS] = {};

static int below(int limit)
{
    // Gives 0 to limit - 1. The limit must not be 0, so callers add 1 or rely on a chain that is
    // not empty.
    return int(ktest_random() % unsigned(limit));
}

static chain &any_chain()
{
    return chains[below(CHAINS)];
}

/* The lengths that matter are those of mbufs and clusters, a little more and a little less. */
static int some_length(int most)
{
    static constexpr int sizes[] = {0, 4, MHLEN, MLEN, MINCLSIZE, MCLBYTES, 3000, ROOM};
    // Shifts the size by -4 to 4 and then limits it: 3000 with a `most` of 100 gives 100, and 0 -
    // 4 gives 0.
    return min(most, max(0, sizes[below(8)] + below(9) - 4));
}

// Only the sum over all processors means something, since an mbuf may be freed on another one than
// it was allocated on.
static int allocated()
{
    int count = 0;
    percpu_foreach(
        mbstat_percpu,
        [](void *types, void *sum, cpu_info *) {
            for (int type = 0; type < 256; type++)
                *static_cast<int *>(sum) += static_cast<int *>(types)[type];
        },
        &count);
    return count;
}

static bool is_as_it_should(const chain &c)
{
    static char there[ROOM];
    int length = 0;
    for (const mbuf *m = c.m; m; m = m->m_next) {
        const char *place = M_BUFFER(m);
        if (m->m_len < 0 || (m->m_len > 0 && (m->m_data < place ||
                                              m->m_data + m->m_len > place + M_BUFFER_SIZE(m))))
            return false;
        length += m->m_len;
    }
    // Lengths are compared before the bytes are copied, so that m_copydata stays within the chain
    // and `there` is large enough.
    if (length != c.length || (c.has_header() && c.m->m_pkthdr.len != length))
        return false;
    m_copydata(c.m, 0, length, there);
    return memcmp(there, c.bytes, length) == 0;
}

static void clear(chain &c)
{
    c.m = m_freem(c.m);
    c.length = 0;
}

/* Pieces of all kinds, with room in front and behind. */
static void build(chain &c)
{
    clear(c);
    c.m = below(3) ? m_gethdr(M_MAYSLEEP, MT_DATA) : m_get(M_MAYSLEEP, MT_DATA);
    const int wanted = some_length(ROOM);
    // Adds mbufs until the wanted length is reached. Kinds 0 and 3 stay plain, 1 gets a cluster
    // and 2 external storage of 1 to 1000 bytes. Data start anywhere in the first half, and a
    // length of 0 is possible, so there are empty mbufs in the middle, too.
    for (mbuf *m = c.m;; m = m->m_next = m_get(M_MAYSLEEP, MT_DATA)) {
        if (const int kind = below(4); kind == 1)
            m_clget(m, M_MAYSLEEP);
        else if (kind == 2)
            m_extmalloc(m, 1 + below(1000), M_MAYSLEEP);
        m->m_data += below(M_BUFFER_SIZE(m) / 2 + 1);
        m->m_len = min(wanted - c.length, below(M_TRAILINGSPACE(m) + 1));
        for (int i = 0; i < m->m_len; i++)
            c.bytes[c.length++] = m->m_data[i] = char(ktest_random());
        if (c.length == wanted)
            break;
    }
    if (c.has_header())
        c.m->m_pkthdr.len = wanted;
}

/* `to` becomes a chain that holds a part of the bytes of `from`. */
static void become(chain &to, mbuf *m, const chain &from, int offset, int length)
{
    // If both are the same chain, the caller has already dealt with the old mbufs. The arrays may
    // then overlap, hence memmove.
    if (&to != &from)
        m_freem(to.m);
    to.m = m;
    to.length = length;
    memmove(to.bytes, from.bytes + offset, length);
}

static void copy(chain &c)
{
    const int offset = below(2) * below(c.length);
    const int length = 1 + below(c.length - offset);
    const bool all = below(4) == 0;
    auto *how = below(2) ? m_copym : m_dup;
    mbuf *m = how(c.m, offset, all ? M_COPYALL : length, M_MAYSLEEP);
    KREQUIRE(m != nullptr);
    // A copy has a header only if it starts at the very beginning of a chain that has one.
    KCHECK_EQ(!!(m->m_flags & M_PKTHDR), offset == 0 && c.has_header());
    chain &to = chains[below(CHAINS)];
    // The source can go only after it was copied. Where the copy shares its storage, this also
    // shows that the storage outlives its first user.
    if (&to == &c)
        m_freem(c.m);
    become(to, m, c, offset, all ? c.length - offset : length);
}

static void split(chain &c)
{
    // Always less than the whole length, so the rest has at least one byte.
    const int length = below(c.length);
    mbuf *rest = m_split(c.m, length, M_MAYSLEEP);
    KREQUIRE(rest != nullptr);
    chain &to = any_chain();
    if (&to == &c) {
        m_freem(rest);
    } else {
        become(to, rest, c, length, c.length - length);
    }
    c.length = length;
}

static void join(chain &c)
{
    chain &other = any_chain();
    if (&other == &c || c.length + other.length > ROOM)
        return;
    if (other.has_header())
        m_remove_pkthdr(other.m);
    memcpy(c.bytes + c.length, other.bytes, other.length);
    c.length += other.length;
    if (c.has_header())
        c.m->m_pkthdr.len = c.length;
    m_cat(c.m, other.m);
    // The mbufs now belong to the first chain. Without this, build would free them through clear.
    other.m = nullptr;
    build(other);
}

static void trim(chain &c)
{
    // May be up to 10 more than there is, to try trimming too much: 110 off a chain of 100 must
    // leave 0. A negative count trims at the end.
    const int length = some_length(c.length + 10);
    const bool front = below(2);
    m_adj(c.m, front ? length : -length);
    c.length = max(0, c.length - length);
    if (front)
        memmove(c.bytes, c.bytes + length, c.length);
}

static void prepend(chain &c)
{
    const int length = below(MHLEN + 1);
    if (c.length + length > ROOM)
        return;
    c.m = m_prepend(c.m, length, M_MAYSLEEP);
    memmove(c.bytes + length, c.bytes, c.length);
    // m_prepend makes room but does not fill it, so the array takes over whatever bytes are there.
    memcpy(c.bytes, c.m->m_data, length);
    c.length += length;
    if (c.has_header())
        c.m->m_pkthdr.len = c.length;
}

static void gather_at_head(chain &c)
{
    const int length = below(min(c.length, MHLEN) + 1);
    // Half of what is left of MHLEN, so that length and room together still fit in one mbuf. The
    // bytes do not change, so the array stays as it is.
    const int room = (MHLEN - length) / 2;
    c.m = below(2) ? m_pullup(c.m, length) : m_copyup(c.m, length, room);
    KREQUIRE(c.m != nullptr && c.m->m_len >= length);
}

/* Whoever asked for the piece may write to it. */
static void gather_anywhere(chain &c)
{
    const int offset = below(c.length);
    const int length = 1 + below(min(c.length - offset, MCLBYTES));
    int at = 0;
    // With a place for the offset the piece may begin inside the mbuf; without one it must begin
    // at its data, and `at` stays 0.
    mbuf *m = m_pulldown(c.m, offset, length, below(2) ? &at : nullptr);
    KREQUIRE(m != nullptr && m->m_len >= at + length && !M_DATA_READONLY(m));
    KCHECK_EQ(vaddr_t(m->m_data + at) % 4, 0);
    KCHECK(memcmp(m->m_data + at, c.bytes + offset, length) == 0);
    m->m_data[at] = c.bytes[offset] = char(ktest_random());
}

static void write(chain &c)
{
    static char from[ROOM];
    const int offset = below(min(c.length + 300, ROOM));
    const int length = some_length(ROOM - offset);
    for (int i = 0; i < length; i++)
        from[i] = char(ktest_random());

    // The part that lies within the chain, as m_copyback_cow does not lengthen it. In a chain of
    // 100, 80 bytes at 60 give 40, and at 150 they give 0.
    const int inside = clamp(c.length - offset, 0, length);
    if (below(2)) {
        c.m = m_copyback_cow(c.m, offset, length, from, M_MAYSLEEP);
        memcpy(c.bytes + offset, from, inside);
        return;
    }
    // m_copyback writes in place, so shared storage must be replaced first, or other chains would
    // change as well.
    KCHECK_EQ(m_makewritable(&c.m, offset, length, M_MAYSLEEP), 0);
    m_copyback(c.m, offset, length, from);
    if (offset + length > c.length) {
        // A gap behind the old end reads as zeros: 20 bytes at 150 in a chain of 100 add 50 zeros
        // and make the length 170.
        if (offset > c.length)
            memset(c.bytes + c.length, 0, offset - c.length);
        c.length = offset + length;
    }
    memcpy(c.bytes + offset, from, length);
}

static void defrag(chain &c)
{
    if (c.has_header())
        KCHECK_EQ(m_defrag(c.m, M_MAYSLEEP), c.m);
}

// Applies 3000 random operations, each to the mbufs and to the flat array alike, and compares all
// chains after every round, because a wrong write to shared storage shows in a chain that was not
// touched. At the end all mbufs must have been given back.
KTEST(chains_hold_what_flat_arrays_hold)
{
    static constexpr struct {
        const char *name;
        void (*change)(chain &);
    } operations[] = {{"build", build},
                      {"copy", copy},
                      {"split", split},
                      {"join", join},
                      {"trim", trim},
                      {"prepend", prepend},
                      {"gather_at_head", gather_at_head},
                      {"gather_anywhere", gather_anywhere},
                      {"write", write},
                      {"defrag", defrag}};

    const int before = allocated();
    for (chain &c : chains)
        build(c);
    for (int round = 0; round < 3000; round++) {
        chain &c = any_chain();
        auto &operation = operations[below(std::span(operations).size())];
        if (c.length == 0)
            build(c);
        // Tested again, since build may make an empty chain, and most operations need at least one
        // byte.
        if (c.length > 0)
            operation.change(c);
        for (const chain &each : chains)
            if (!is_as_it_should(each)) {
                printf("round %d: chain %d is wrong after %s\n", round, int(&each - chains),
                       operation.name);
                return KCHECK(false);
            }
    }
    for (chain &c : chains)
        clear(c);
    KCHECK_EQ(allocated(), before);
}
