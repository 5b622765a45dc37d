/*
 * Keeps the list of accept filters and ties one of them to a listening socket.
 * accept_filt_setopt() finds a filter by name, loading a module if need be, and install() hangs it
 * on the socket through so_accf. The reference taken with the lookup lasts until install() refuses
 * or accept_filt_clear() takes the filter off. accept_filt_hold() gives a new connection the
 * callback and argument of its listening socket, and accept_filt_release() removes them and
 * reports the connection as complete.
 */
#include "io/socket/accept_filter.h"
#include "abi/errno.h"
#include "abi/poll.h"
#include "abi/socket.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "io/socket/sockopt.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/hook/module.h"
#include "kern/sync/rwlock.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"

static constinit krwlock accept_filter_lock = {};
static constinit list<accept_filter, &accept_filter::accf_next> filters;

static accept_filter *find_filter(const char *name)
{
    for (accept_filter &filter : filters)
        if (strcmp(filter.accf_name, name) == 0)
            return &filter;
    return nullptr;
}

int accept_filt_add(accept_filter *filter)
{
    // Search and insertion share one hold of the lock, so two filters of the same name cannot both
    // get in.
    const rw_write_guard guard(accept_filter_lock);
    if (find_filter(filter->accf_name))
        return EEXIST;
    filters.push_front(filter);
    return 0;
}

int accept_filt_del(accept_filter *filter)
{
    const rw_write_guard guard(accept_filter_lock);
    // Lookups raise the count under the read lock, so a zero seen here stays zero until the filter
    // is off the list.
    if (filter->accf_refcnt != 0)
        return EBUSY;
    filters.remove(filter);
    return 0;
}

static accept_filter *get_registered(const char *name)
{
    const rw_read_guard guard(accept_filter_lock);
    accept_filter *filter = find_filter(name);

    // Atomic, because several threads may hold the read lock at once.
    if (filter)
        atomic_inc_uint(&filter->accf_refcnt);
    return filter;
}

/* With a reference. A module that has the filter is loaded. */
static accept_filter *accept_filt_get(const char *name)
{
    char module[MAXMODNAME];

    snprintf(module, sizeof(module), "accf_%s", name);
    for (;;) {
        // Looked up again after each load, because the module has to register its filter first.
        // For "http" the module is "accf_http".
        if (accept_filter *filter = get_registered(name))
            return filter;
        if (module_autoload(module, MODULE_CLASS_ANY) != 0)
            return nullptr;
    }
}

static int install(socket *so, accept_filter_use *use, char *argument) REQUIRES(lock_of(so))
{
    if (!(so->so_options & SO_ACCEPTCONN) || so->so_accf)
        return EINVAL;
    if (use->filter->accf_create) {
        use->argument = use->filter->accf_create(so, argument);
        if (!use->argument)
            return EINVAL;
    }
    so->so_accf = use;
    so->so_options |= SO_ACCFILTER;
    return 0;
}

int accept_filt_setopt(socket *so, const sockopt *sopt)
{
    accept_filter_arg wanted;

    // Every way out leaves the socket locked. The lock is taken late, since loading a module and
    // allocating may sleep.
    if (!sopt || sopt->opt_size == 0) {
        solockacquire(so);
        return accept_filt_clear(so);
    }
    accept_filter *filter = nullptr;
    int error = sockopt_get(sopt, &wanted, sizeof(wanted));
    if (!error) {
        // The program need not have ended its strings, and the lookup relies on a terminator.
        wanted.af_name[sizeof(wanted.af_name) - 1] = '\0';
        wanted.af_arg[sizeof(wanted.af_arg) - 1] = '\0';
        filter = accept_filt_get(wanted.af_name);
    }
    if (!filter) {
        solockacquire(so);
        return error ? error : ENOENT;
    }

    auto *use = kmem_new<accept_filter_use>();
    use->filter = filter;
    solockacquire(so);
    error = install(so, use, wanted.af_arg);
    if (error) {
        atomic_dec_uint(&filter->accf_refcnt);
        kmem_delete(use);
    }
    return error;
}

int accept_filt_getopt(socket *so, sockopt *sopt)
{
    constexpr short BOTH = SO_ACCEPTCONN | SO_ACCFILTER;
    accept_filter_arg current = {};

    // With SO_ACCFILTER set on a listening socket, so_accf is not null.
    if ((so->so_options & BOTH) != BOTH)
        return EINVAL;
    const accept_filter *filter = so->so_accf->filter;
    strlcpy(current.af_name, filter->accf_name, sizeof(current.af_name));
    if (filter->accf_create)
        strlcpy(current.af_arg, filter->accf_name, sizeof(current.af_arg));
    return sockopt_set(sopt, &current, sizeof(current));
}

int accept_filt_clear(socket *so)
{
    KASSERT(solocked(so));
    accept_filter_use *use = so->so_accf;
    if (!use)
        return so->so_options & SO_ACCEPTCONN ? 0 : EINVAL;
    so->so_options &= ~SO_ACCFILTER;

    // Connections the filter still holds are handed over before accf_destroy() runs, as their
    // so_callbackarg is the listening socket's argument.
    for (socket &waiting : so->so_partialq) {
        /* Also one whose handshake is still to end shall not look for the filter then. */
        waiting.so_options &= ~SO_ACCFILTER;
        if (waiting.so_callback)
            accept_filt_release(&waiting);
    }
    if (use->filter->accf_destroy)
        use->filter->accf_destroy(so);
    so->so_accf = nullptr;
    // From here on the filter may be removed, so it is not touched again.
    atomic_dec_uint(&use->filter->accf_refcnt);
    kmem_delete(use);
    return 0;
}

void accept_filt_hold(socket *so)
{
    const accept_filter_use *use = so->so_head->so_accf;

    so->so_callback = use->filter->accf_callback;
    so->so_callbackarg = use->argument;
    so->so_rcv.sb_flags |= SB_CALLBACK;
    so->so_options &= ~SO_ACCFILTER;
    // Called once at once, for bytes that came in before the callback was set.
    so->so_callback(so, so->so_callbackarg, POLLIN | POLLRDNORM, M_NOSLEEP);
}

void accept_filt_release(socket *so)
{
    so->so_callback = nullptr;
    so->so_callbackarg = nullptr;
    so->so_options &= ~SO_ACCFILTER;
    so->so_rcv.sb_flags &= ~SB_CALLBACK;
    // Comes last: with the option still set, the connection could go back to the filter.
    soisconnected(so);
}
