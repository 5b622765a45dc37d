/* Options and control messages of sockets, as up to releases 5.0 and 7.0. */
#include "abi/socket.h"
#include "compat/common/hooks.h"
#include "compat/common/records.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/settings.h"
#include "io/socket/sockbuf.h"
#include "io/socket/socket.h"
#include "io/socket/sockopt.h"
#include "kern/auth/cred.h"
#include "kern/thread/head.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"

enum : int {
    SO_OSNDTIMEO = 0x1005,
    SO_ORCVTIMEO = 0x1006,

    SCM_OTIMESTAMP = 0x2,
    SCM_OCREDS = 0x4,
};

/* Today's option for a time limit, or 0. */
static int current_name(int name)
{
    return name == SO_OSNDTIMEO ? SO_SNDTIMEO : name == SO_ORCVTIMEO ? SO_RCVTIMEO : 0;
}

static int set_timeout(socket *so, int name, const sockopt *sopt)
{
    timeval50 old;
    if (int error = sockopt_get(sopt, &old, sizeof(old)))
        return error;
    const timeval now = from_old(old);
    // The converted value goes in under the current name, so the old option meets the same checks
    // as today's.
    return so_setsockopt(curlwp, so, SOL_SOCKET, name, &now, sizeof(now));
}

int uipc_socket_50_setopt1(int name, socket *so, sockopt *sopt)
{
    if (name == SO_OLDRECVTIME) {
        int on;
        if (int error = sockopt_getint(sopt, &on))
            return error;
        const socket_guard guard(so);
        // The option's number is itself a bit of so_options, so it can be set or cleared directly.
        // uipc_socket_50_sbts tests the same bit.
        so->so_options = on ? so->so_options | name : so->so_options & ~name;
        return 0;
    }
    const int current = current_name(name);
    // EPASSTHROUGH tells the caller that the option is not one of the old ones handled here.
    return current ? set_timeout(so, current, sopt) : EPASSTHROUGH;
}

int uipc_socket_50_getopt1(int name, socket *so, sockopt *sopt)
{
    if (name == SO_OLDRECVTIME)
        return sockopt_setint(sopt, (so->so_options & name) != 0);
    if (!current_name(name))
        return EPASSTHROUGH;
    // Other names have left by now, so what is not SO_OSNDTIMEO must be SO_ORCVTIMEO.
    const auto old = to_old<timeval50>(sbtimeout(name == SO_OSNDTIMEO ? &so->so_snd : &so->so_rcv));
    return sockopt_set(sopt, &old, sizeof(old));
}

int uipc_socket_50_sbts(int options, mbuf ***end)
{
    timeval now;

    if (!(options & SO_OLDRECVTIME))
        return EPASSTHROUGH;
    microtime(&now);
    const auto old = to_old<timeval50>(now);
    // *end is the address of the link that closes the chain. It moves on to the new message's
    // m_next, ready for the next one; if there is no mbuf, the link becomes null and stays the
    // end.
    mbuf *m = sbcreatecontrol(&old, sizeof(old), SCM_OTIMESTAMP, SOL_SOCKET);
    **end = m;
    if (m)
        *end = &m->m_next;
    return 0;
}

mbuf *compat_70_unp_addsockcred(lwp *l, mbuf *control)
{
    const kauth_cred *cred = cred_of(l);
    const unsigned groups = kauth_cred_ngroups(cred);
    void *data;
    // At least one group is counted, because the assignment below writes the whole record. With a
    // gid_t of 4 bytes, three groups add 12 to the offset of sc_groups, and none still adds 4.
    mbuf *m =
        sbcreatecontrol1(&data, offsetof(sockcred70, sc_groups) + max(groups, 1u) * sizeof(gid_t),
                         SCM_OCREDS, SOL_SOCKET, M_NOSLEEP);

    // If no mbuf can be had, the message goes on without credentials.
    if (!m)
        return control;
    auto *sc = static_cast<sockcred70 *>(data);
    *sc = {.sc_uid = kauth_cred_getuid(cred),
           .sc_euid = kauth_cred_geteuid(cred),
           .sc_gid = kauth_cred_getgid(cred),
           .sc_egid = kauth_cred_getegid(cred),
           .sc_ngroups = int(groups)};
    // This has to follow the assignment, which clears the fields it does not name.
    for (unsigned i = 0; i < groups; i++)
        sc->sc_groups[i] = kauth_cred_group(cred, i);
    return m_add(control, m);
}
