/* What hangs on packets, who may use shared storage, and how much of it there may be. */
#include "abi/errno.h"
#include "io/mbuf/impl.h"
#include "kern/alloc/pool.h"
#include "kern/sysctl/sysctl.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

static unsigned clusters_out()
{
    pool_cache_invalidate(mcl_cache);
    return mcl_cache->pc_pool.pr_nout;
}

/* Whoever is freed first, the storage stays until the last one is. */
KTEST(shared_storage_is_freed_once)
{
    const unsigned before = clusters_out();
    for (bool copy_first : {true, false}) {
        mbuf *m = m_getcl(M_MAYSLEEP, MT_DATA, M_PKTHDR);
        m->m_len = m->m_pkthdr.len = MCLBYTES;
        memset(m->m_data, 'a', MCLBYTES);
        KCHECK(!M_DATA_READONLY(m));
        mbuf *copy = m_copypacket(m, M_MAYSLEEP);
        KCHECK(copy->m_data == m->m_data && M_DATA_READONLY(m) && M_DATA_READONLY(copy));
        KCHECK_EQ(M_TRAILINGSPACE(copy), 0);
        m_freem(copy_first ? copy : m);
        mbuf *last = copy_first ? m : copy;
        KCHECK_EQ(clusters_out(), before + 1);
        KCHECK(last->m_data[MCLBYTES - 1] == 'a' && !M_DATA_READONLY(last));
        m_freem(last);
        KCHECK_EQ(clusters_out(), before);
    }
}

KTEST(tags_keep_their_order)
{
    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA), *copy = m_gethdr(M_MAYSLEEP, MT_DATA);
    for (int i = 0; i < 4; i++) {
        m_tag *tag = m_tag_get(i / 2, 4 * i, M_MAYSLEEP);
        memset(tag + 1, i, 4 * i);
        m_tag_prepend(m, tag);
    }
    KCHECK(m_tag_get(1, -1, M_MAYSLEEP) == nullptr && m_tag_find(m, 7) == nullptr);
    m_tag_delete(m, m_tag_find(m, 1)); /* the newest */
    KCHECK_EQ(m_tag_copy_chain(copy, m), 1);
    int i = 2;
    for (m_tag *tag = copy->m_pkthdr.tags; tag; tag = tag->tag_link, i--)
        KCHECK(tag->tag_len == 4 * i && (i == 0 || *m_tag_data<char>(tag) == i));
    KCHECK_EQ(i, -1);
    m_remove_pkthdr(m);
    KCHECK(m->m_pkthdr.tags == nullptr);
    m_free(m);
    m_free(copy);
}

/* There may be more clusters than now, up to a quarter of the memory, but never fewer. */
KTEST(the_limit_of_clusters_only_grows)
{
    static constexpr int limit_path[] = {CTL_KERN, 39, 3}, most_path[] = {CTL_KERN, 39, 8};
    const int before = nmbclusters;
    int most = 0;
    std::size_t size = sizeof(int);
    KCHECK_EQ(old_sysctl(most_path, 3, &most, &size, nullptr, 0, nullptr), 0);
    KCHECK(most > before);
    const struct {
        int value;
        int error;
    } cases[] = {
        {-1, EINVAL}, {before - 1, EINVAL}, {most + 1, EINVAL}, {before, 0}, {before + 1, 0}};
    for (const auto &c : cases)
        KCHECK_EQ(old_sysctl(limit_path, 3, nullptr, nullptr, &c.value, sizeof(int), nullptr),
                  c.error);
    KCHECK_EQ(nmbclusters, before + 1);

    /* And the stores that are always full are no larger. */
    for (int store : {4, 5}) {
        const int path[] = {CTL_KERN, 39, store}, too_much = nmbclusters + 1;
        KCHECK_EQ(old_sysctl(path, 3, nullptr, nullptr, &too_much, sizeof(int), nullptr), EINVAL);
    }
}
