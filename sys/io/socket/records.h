/* How the records of a socket buffer are linked and counted. The socket is locked. */
#pragma once

#include "io/mbuf/mbuf.h"
#include "io/socket/sockbuf.h"

/* A single packet buffer comes or goes. */
inline unsigned long memory_of(const mbuf *m)
{
    return msize + (m->m_flags & M_EXT ? m->m_ext().ext_size : 0);
}

inline void sbcharge(sockbuf *sb, const mbuf *m) REQUIRES(lock_of(sb))
{
    sb->sb_cc += m->m_len;
    sb->sb_storage += memory_of(m);
}

inline void sbuncharge(sockbuf *sb, const mbuf *m) REQUIRES(lock_of(sb))
{
    sb->sb_cc -= m->m_len;
    sb->sb_storage -= memory_of(m);
}

/* After all that came or went at once. Small messages come and go without the user's hearing. */
inline void sbcount(sockbuf *sb) REQUIRES(lock_of(sb))
{
    constexpr unsigned long LITTLE = 4096;

    if (sb->sb_storage - sb->sb_counted + LITTLE > 2 * LITTLE)
        sbtell_user(sb);
}

/* After the first record changed or went. */
inline void fix_ends(sockbuf *sb) REQUIRES(lock_of(sb))
{
    if (!sb->sb_mb) {
        sb->sb_mbtail = nullptr;
        sb->sb_lastrecord = nullptr;
    } else if (!sb->sb_mb->m_nextpkt) {
        sb->sb_lastrecord = sb->sb_mb;
    }
}

/* After the first record lost its head: what follows that record. */
inline void sbsync(sockbuf *sb, mbuf *next_record) REQUIRES(lock_of(sb))
{
    if (sb->sb_mb)
        sb->sb_mb->m_nextpkt = next_record;
    else
        sb->sb_mb = next_record;
    fix_ends(sb);
}
