/* What the calls that make the protocol send have in common. */
#pragma once

#include "abi/socket.h"
#include "io/descriptor/filedesc.h"
#include "io/socket/socket.h"
#include "machine/ipl.h"
#include "uvm/uio.h"
#include <optional>

/*
 * Copy with the socket locked, if nothing has to wait for that; else unlock it meanwhile. Then
 * the turn to read or to write keeps others out.
 */
inline int uiomove_locked(socket *so, void *data, std::size_t length, uio *uio) LETS_GO(lock_of(so))
{
    if (uiomove_now(data, length, uio) == 0)
        return 0;
    solockrelease(so);
    const int error = uiomove(data, length, uio);
    solockacquire(so);
    return error;
}

/* All who sleep here have been sent off since, and the current thread may not stay. */
inline bool has_to_leave(const socket *so, unsigned restarts) REQUIRES(lock_of(so))
{
    return restarts != so->so_restarts && fd_waits_for_users();
}

/* An error that waits to be told, which is done only once. */
inline int take_error(unsigned short *pending, int flags)
{
    const int error = *pending;
    if (!(flags & MSG_PEEK))
        *pending = 0;
    return error;
}

/*
 * Before the protocol sends: what is for this machine comes in by a soft interrupt, which would
 * only wait for the lock of the network. It is let in at the end of the call, when the lock is
 * free.
 */
inline void hold_network_back(const socket *so, std::optional<spl_guard> *held)
{
    if (so->so_lock == softnet_lock && !*held)
        held->emplace(IPL_SOFTNET);
}
