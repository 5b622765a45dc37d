/* How the records of a socket buffer are linked and counted. The socket is locked. */
#pragma once

#include "io/mbuf/mbuf.h"
#include "io/socket/sockbuf.h"
#include "io/socket/socket.h"
#include "kern/process/identity/uidinfo.h"
#include "machine/atomic.h"

inline void change_storage(sockbuf *sb, unsigned long by) REQUIRES(lock_of(sb))
{
    sb->sb_storage += by;
    atomic_change(&sb->sb_so->so_uinfo->ui_packetsize, [by](unsigned all) { return all + by; });
}

/* A single packet buffer comes or goes. */
inline unsigned long memory_of(const mbuf *m)
{
    return msize + (m->m_flags & M_EXT ? m->m_ext().ext_size : 0);
}

inline void sbcharge(sockbuf *sb, const mbuf *m) REQUIRES(lock_of(sb))
{
    sb->sb_cc += m->m_len;
    change_storage(sb, memory_of(m));
}

inline void sbuncharge(sockbuf *sb, const mbuf *m) REQUIRES(lock_of(sb))
{
    sb->sb_cc -= m->m_len;
    change_storage(sb, -memory_of(m));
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
