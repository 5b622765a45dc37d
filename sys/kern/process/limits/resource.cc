/*
 * Limits and priorities as the system sees them from outside: who may change them, and the
 * nodes below proc.curproc and proc.<pid>.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/process/identity/cred.h"
#include "kern/process/life/hold.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/limits/limits.h"
#include "kern/process/limits/pstats.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"

// The number in a path that stands for the calling process; hold_process takes other numbers as
// process ids.
static constexpr int PROC_CURPROC = 0x7fffffff;
// Size of the name buffer, with the terminating zero.
static constexpr std::size_t CORENAME_MAX = 1024;

// Numbers in sysctl paths. The first six are children of the process node, the last two are
// children of each single limit, which is why 1 and 2 occur twice.
enum : int {
    PROC_PID_CORENAME = 1,
    PROC_PID_LIMIT = 2,
    PROC_PID_STOPFORK = 3,
    PROC_PID_STOPEXEC = 4,
    PROC_PID_STOPEXIT = 5,
    PROC_PID_PAXFLAGS = 6,

    PROC_PID_LIMIT_SOFT = 1,
    PROC_PID_LIMIT_HARD = 2,
};

// Only the new hard limit is compared, with the present one: from 100 it may go to 80 or stay, but
// not to 200. The soft limit is not looked at here.
static bool may_set_limit(kauth_cred *cred, const proc *p, const rlimit *wanted, int which)
{
    return (p == curproc() || proc_uidmatch(cred, p->p_cred) == 0) &&
           wanted->rlim_max <= p->p_limit->pl_rlimit[which].rlim_max;
}

// Answers "allow" or "defer", never "deny", so a request that fails these tests is left to the
// other listeners.
static int resource_listener_cb(kauth_cred *cred, std::uint64_t action, void *, void *target,
                                void *argument1, void *argument2, void *argument3)
{
    const auto *p = static_cast<proc *>(target);
    // For a nice request this is the new value, already shifted to 0 to 40; for a limit request it
    // is the kind of access.
    const auto number = reinterpret_cast<long>(argument1);
    bool allow = false;

    if (action == KAUTH_PROCESS_NICE) {
        const uid_t uid = kauth_cred_geteuid(p->p_cred);
        // The value may only stay or rise: with p_nice at 20, 25 is allowed and 15 is deferred.
        allow = (kauth_cred_geteuid(cred) == uid || kauth_cred_getuid(cred) == uid) &&
                number >= p->p_nice;
    } else if (action == KAUTH_PROCESS_RLIMIT) {
        // Reading is allowed for any process. The limit and its index, in the last two arguments,
        // are looked at only for a change.
        allow = number == KAUTH_REQ_PROCESS_RLIMIT_GET ||
                (number == KAUTH_REQ_PROCESS_RLIMIT_SET &&
                 may_set_limit(cred, p, static_cast<rlimit *>(argument2),
                               reinterpret_cast<long>(argument3)));
    }
    return allow ? KAUTH_RESULT_ALLOW : KAUTH_RESULT_DEFER;
}

/* The process that a request's path names, held so that it neither exits nor runs a new program. */
static int hold_process(const sysctl_request *r, process_hold *held)
{
    // The path is CTL_PROC, the process, then the node below it, so the process is the second
    // number.
    const int pid = r->oname[1];

    if (r->namelen != 0)
        return EINVAL;
    {
        // Finding the process and taking the hold happen under one lock, so that it cannot go away
        // in between.
        mutex_guard guard(proc_lock);
        proc *p = pid == PROC_CURPROC ? curproc() : proc_find(pid);
        if (!p)
            return ESRCH;
        if (!held->take(p))
            return EBUSY;
    }
    // The hold is already taken when this refuses; it stays with the caller's object.
    return kauth_authorize_process(cred_of(curlwp), KAUTH_PROCESS_SEE, *held,
                                   KAUTH_ARG(KAUTH_REQ_PROCESS_SEE_ENTRY));
}

/* So that a core file is known by its name wherever it is written. */
static bool is_good_corename(const char *name)
{
    const std::size_t length = strlen(name);

    // The length is tested first, or a shorter name would be read from before its start.
    if (length < 4 || strcmp(name + length - 4, "core") != 0)
        return false;
    // The name is longer than 4 here, so there is a character before "core". "core", "/tmp/core"
    // and "sh.core" pass; "score" does not.
    return length == 4 || name[length - 5] == '/' || name[length - 5] == '.';
}

static int set_corename(proc *p, const char *name)
{
    if (int error = kauth_authorize_process(cred_of(curlwp), KAUTH_PROCESS_CORENAME, p,
                                            KAUTH_ARG(KAUTH_REQ_PROCESS_CORENAME_SET),
                                            const_cast<char *>(name)))
        return error;
    if (!is_good_corename(name))
        return EINVAL;
    const std::size_t size = strlen(name) + 1;
    // Does not wait for memory, so it can fail even when the name is good.
    auto *copy = kmem_alloc_array<char>(size, KM_NOSLEEP);
    if (!copy)
        return ENOMEM;
    memcpy(copy, name, size);
    // The copy is not freed here afterwards: it now belongs to the limits, together with its size.
    lim_setcorename(p, copy, size);
    return 0;
}

static int corename(const sysctl_request *r, const sysctlnode *node, proc *p, char *name)
{
    if (int error = kauth_authorize_process(cred_of(curlwp), KAUTH_PROCESS_CORENAME, p,
                                            KAUTH_ARG(KAUTH_REQ_PROCESS_CORENAME_GET)))
        return error;
    plimit *lim = p->p_limit; /* the process may get another one meanwhile */
    // The name may be replaced by another request, so it is copied under the lock, which is
    // released before the lookup deals with the caller's memory.
    mutex_enter(&lim->pl_lock);
    strlcpy(name, lim->pl_corename, CORENAME_MAX);
    mutex_exit(&lim->pl_lock);
    // The buffer serves both ways: the old name goes out of it, and a new one, if given, comes
    // into it for set_corename.
    int error = sysctl_lookup_memory(r, node, name, CORENAME_MAX);
    return error || !r->newp ? error : set_corename(p, name);
}

static int sysctl_proc_corename(const sysctl_request *r, const sysctlnode *node)
{
    process_hold p;

    if (int error = hold_process(r, &p))
        return error;
    auto *name = kmem_zalloc_array<char>(CORENAME_MAX);
    // The work is in a function of its own so that each of its early returns still comes to the
    // free below.
    int error = corename(r, node, p, name);
    kmem_free_array(name, CORENAME_MAX);
    return error;
}

static int plimit_value(const sysctl_request *r, const sysctlnode *node, proc *p)
{
    // Nodes are numbered from 1 and limits from 0: "filesize" is node 2 and index 1.
    const int which = r->oname[3] - 1;
    // A copy of both halves. The lookup replaces just the one that the node names, and dosetrlimit
    // is told which it was.
    rlimit limit = p->p_limit->pl_rlimit[which];
    const bool hard = node->sysctl_num == PROC_PID_LIMIT_HARD;

    // Asked for a write too, since the lookup hands out the old value as well. The right to change
    // is a separate question.
    if (int error = kauth_authorize_process(cred_of(curlwp), KAUTH_PROCESS_RLIMIT, p,
                                            KAUTH_ARG(KAUTH_REQ_PROCESS_RLIMIT_GET), &limit,
                                            KAUTH_ARG(which)))
        return error;
    int error = sysctl_lookup_in(r, node, hard ? limit.rlim_max : limit.rlim_cur);
    if (error || !r->newp)
        return error;
    const tree_unlocked open; /* the memory may be busy for as long as a server is silent */
    return dosetrlimit(curlwp, p, which, &limit, hard ? limit_half::hard : limit_half::soft);
}

static int sysctl_proc_plimit(const sysctl_request *r, const sysctlnode *node)
{
    process_hold p;

    if (int error = hold_process(r, &p))
        return error;
    return plimit_value(r, node, p);
}

static int stop_value(const sysctl_request *r, const sysctlnode *node, proc *p)
{
    // One handler serves three nodes; a number that is neither of the first two means stopexit.
    const unsigned flag = node->sysctl_num == PROC_PID_STOPFORK   ? PS_STOPFORK
                          : node->sysctl_num == PROC_PID_STOPEXEC ? PS_STOPEXEC
                                                                  : PS_STOPEXIT;
    // Reduced to 0 or 1, for the flag itself is a high bit. A new value other than 0 sets it.
    int on = (p->p_sflag & flag) != 0, error;

    // False when there is nothing to set, after a plain read or a failure; the result is then in
    // error.
    if (!sysctl_new_int(r, node, &on, &error))
        return error;
    error = kauth_authorize_process(cred_of(curlwp), KAUTH_PROCESS_STOPFLAG, p, KAUTH_ARG(flag));
    if (error)
        return error;
    // The word holds other flags too, and a change made without the lock could undo one made at
    // the same time.
    mutex_guard guard(*p->p_lock);
    p->p_sflag = on ? p->p_sflag | flag : p->p_sflag & ~flag;
    return 0;
}

static int sysctl_proc_stop(const sysctl_request *r, const sysctlnode *node)
{
    process_hold p;

    if (int error = hold_process(r, &p))
        return error;
    return stop_value(r, node, p);
}

static int sysctl_proc_paxflags(const sysctl_request *r, const sysctlnode *node)
{
    process_hold p;

    // Refuses any attempt to write before a process is looked up or held.
    if (r->newp)
        return r->newlen ? EPERM : EACCES;
    if (int error = hold_process(r, &p))
        return error;
    int flags = p->p_pax;
    return sysctl_lookup_in(r, node, flags);
}

static const sysctlnode *create_proc_node(const sysctlnode *parent, int number, std::uint32_t type,
                                          const char *name, sysctl_handler *handler,
                                          std::size_t size = 0)
{
    const sysctlnode *created = nullptr;
    // Inner nodes and paxflags get no write flags. The others can be written by any user as far as
    // the tree is concerned, so their handlers must ask kauth themselves.
    const std::uint32_t write = type == CTLTYPE_NODE || handler == sysctl_proc_paxflags
                                    ? 0
                                    : CTLFLAG_READWRITE | CTLFLAG_ANYWRITE;

    sysctl_createv({.parent = &parent,
                    .created = &created,
                    .path = {number},
                    .name = name,
                    .type = type,
                    .flags = CTLFLAG_PERMANENT | write,
                    .size = size,
                    .handler = handler});
    return created;
}

static void create_proc_nodes()
{
    // The order must be that of the limit numbers, because the position of a name becomes the
    // index into pl_rlimit.
    static constexpr const char *resources[RLIM_NLIMITS] = {
        "cputime",      "filesize", "datasize",    "stacksize", "coredumpsize", "memoryuse",
        "memorylocked", "maxproc",  "descriptors", "sbsize",    "vmemoryuse",   "maxlwp",
    };
    const sysctlnode *process = nullptr;

    // With CTLFLAG_ANYNUMBER this one subtree answers for every process id, and the handlers find
    // the process from the path.
    sysctl_createv({.created = &process,
                    .path = {CTL_PROC, PROC_CURPROC},
                    .name = "curproc",
                    .description = "Per-process settings",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT | CTLFLAG_ANYNUMBER});
    if (!process)
        return;
    create_proc_node(process, PROC_PID_CORENAME, CTLTYPE_STRING, "corename", sysctl_proc_corename,
                     CORENAME_MAX);
    const sysctlnode *limits =
        create_proc_node(process, PROC_PID_LIMIT, CTLTYPE_NODE, "rlimit", nullptr);
    for (int i = 0; limits && i < RLIM_NLIMITS; i++) {
        // The number is one more than the index; plimit_value takes the one off again.
        const sysctlnode *pair =
            create_proc_node(limits, i + 1, CTLTYPE_NODE, resources[i], nullptr);
        create_proc_node(pair, PROC_PID_LIMIT_SOFT, CTLTYPE_QUAD, "soft", sysctl_proc_plimit);
        create_proc_node(pair, PROC_PID_LIMIT_HARD, CTLTYPE_QUAD, "hard", sysctl_proc_plimit);
    }
    create_proc_node(process, PROC_PID_STOPFORK, CTLTYPE_INT, "stopfork", sysctl_proc_stop);
    create_proc_node(process, PROC_PID_STOPEXEC, CTLTYPE_INT, "stopexec", sysctl_proc_stop);
    create_proc_node(process, PROC_PID_STOPEXIT, CTLTYPE_INT, "stopexit", sysctl_proc_stop);
    create_proc_node(process, PROC_PID_PAXFLAGS, CTLTYPE_INT, "paxflags", sysctl_proc_paxflags);
}

// The nodes come last, since a request through them needs the limits and the listener in place.
void resource_init()
{
    limits_init();
    pstats_init();
    kauth_listen_for("org.quarix.kauth.process", resource_listener_cb,
                     kauth_numbers({KAUTH_PROCESS_NICE, KAUTH_PROCESS_RLIMIT}));
    create_proc_nodes();
}
