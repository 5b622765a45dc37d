/*
 * Keeps a list of watchdog timers registered by drivers and lets at most one of them be armed.
 * Programs reach it by ioctl through the sysmon device: they find a watchdog by name, arm or
 * disarm it, and tickle the armed one. While one is armed, a callout runs every half period and
 * tickles it if that is the kernel's task. References keep a watchdog registered while it is armed
 * or in use, and unregistering waits for them. Where both locks are needed, sysmon_wdog_mtx is
 * taken before sysmon_wdog_list_mtx.
 */
#include "dev/sysmon/wdog.h"
#include "abi/wdog.h"
#include "dev/switch/cons.h"
#include "dev/sysmon/sysmon.h"
#include "io/descriptor/open_flags.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/hook/hooks.h"
#include "kern/process/proc.h"
#include "kern/sync/condvar.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/callout.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"

static constinit kmutex sysmon_wdog_list_mtx = {}; /* the list, and who refers to a watchdog */
// Linked through the watchdogs themselves, so a driver must keep its structure until unregistering
// has succeeded.
static constinit list<sysmon_wdog, &sysmon_wdog::smw_list>
    sysmon_wdog_list GUARDED_BY(sysmon_wdog_list_mtx);
static constinit int sysmon_wdog_count GUARDED_BY(sysmon_wdog_list_mtx) = 0;
// Woken whenever a reference is dropped; sysmon_wdog_unregister waits here.
static constinit kcondvar sysmon_wdog_cv = {};

static constinit kmutex sysmon_wdog_mtx = {}; /* held while drivers are called */
// Null if none is armed. The pointer has a reference of its own, taken in arm_watchdog and dropped
// in disarm_watchdog.
static constinit sysmon_wdog *sysmon_armed_wdog GUARDED_BY(sysmon_wdog_mtx) = nullptr;

// One is enough, as no more than one watchdog is armed at a time.
static constinit callout sysmon_wdog_callout = {};
static constinit hook_entry *shutdown_hook = nullptr;
static constinit hook_entry *critpoll_hook = nullptr;

static void sysmon_wdog_ref(sysmon_wdog *smw)
{
    mutex_guard guard(sysmon_wdog_list_mtx);
    smw->smw_refcnt++;
}

static void sysmon_wdog_release(sysmon_wdog *smw)
{
    mutex_guard guard(sysmon_wdog_list_mtx);
    KASSERT(smw->smw_refcnt != 0);
    smw->smw_refcnt--;
    cv_broadcast(&sysmon_wdog_cv);
}

static sysmon_wdog *find_locked(const char *name) REQUIRES(sysmon_wdog_list_mtx)
{
    for (sysmon_wdog &smw : sysmon_wdog_list)
        if (strcmp(smw.smw_name, name) == 0)
            return &smw;
    return nullptr;
}

// Finds and references under one hold of the lock, so the watchdog cannot be unregistered in
// between. The caller has to release it.
static sysmon_wdog *sysmon_wdog_find(const char *name)
{
    mutex_guard guard(sysmon_wdog_list_mtx);
    sysmon_wdog *smw = find_locked(name);
    if (smw)
        smw->smw_refcnt++;
    return smw;
}

int sysmon_wdog_register(sysmon_wdog *smw)
{
    mutex_guard guard(sysmon_wdog_list_mtx);
    // Names are how programs choose a watchdog, so they must be unique.
    if (find_locked(smw->smw_name))
        return EEXIST;
    smw->smw_mode = WDOG_MODE_DISARMED;
    smw->smw_tickler = -1;
    smw->smw_refcnt = 0;
    sysmon_wdog_list.push_front(smw);
    sysmon_wdog_count++;
    return 0;
}

int sysmon_wdog_unregister(sysmon_wdog *smw)
{
    mutex_guard guard(sysmon_wdog_list_mtx);
    // The wait gives up the lock, so others may come and go meanwhile and the count is checked
    // anew. An armed watchdog holds this up until it is disarmed. If a signal ends the wait, the
    // watchdog stays registered and the driver must not free it.
    while (smw->smw_refcnt > 0) {
        aprint_debug("%s: %d users remain\n", smw->smw_name, int(smw->smw_refcnt));
        if (int error = cv_wait_sig(&sysmon_wdog_cv, &sysmon_wdog_list_mtx))
            return error;
    }
    sysmon_wdog_list.remove(smw);
    sysmon_wdog_count--;
    return 0;
}

static void tickle_in_time(const sysmon_wdog *smw)
{
    // Half the period leaves a margin for a late callout: with a period of 30 and hz at 100 it
    // runs after 1500 ticks, 15 seconds.
    callout_schedule(&sysmon_wdog_callout, int(smw->smw_period * unsigned(hz) / 2));
}

static int arm_watchdog(sysmon_wdog *smw) REQUIRES(sysmon_wdog_mtx)
{
    // This also refuses the watchdog that is armed already: to change its period it has to be
    // disarmed first.
    if (sysmon_armed_wdog)
        return EBUSY;
    // The driver gets nothing but the structure and reads the new mode and period from it, so
    // sysmon_wdog_setmode has to store them before this call.
    if (int error = smw->smw_setmode(smw))
        return error;
    sysmon_armed_wdog = smw;
    sysmon_wdog_ref(smw);
    tickle_in_time(smw);
    return 0;
}

static int disarm_watchdog(sysmon_wdog *smw) REQUIRES(sysmon_wdog_mtx)
{
    if (sysmon_armed_wdog != smw)
        return EINVAL;
    if (int error = smw->smw_setmode(smw))
        return error;
    sysmon_armed_wdog = nullptr;
    // Forgets who tickled, so that the next time it is armed does not begin with an old process
    // number.
    smw->smw_tickler = -1;
    callout_stop(&sysmon_wdog_callout);
    sysmon_wdog_release(smw);
    return 0;
}

static int sysmon_wdog_setmode(sysmon_wdog *smw, int mode, unsigned period)
    REQUIRES(sysmon_wdog_mtx)
{
    // Kept to be put back if the driver refuses or another watchdog is armed; otherwise the
    // structure would describe a state that was never reached.
    const int old_mode = smw->smw_mode;
    const unsigned old_period = smw->smw_period;
    smw->smw_mode = mode;
    smw->smw_period = period;
    int error =
        (mode & WDOG_MODE_MASK) == WDOG_MODE_DISARMED ? disarm_watchdog(smw) : arm_watchdog(smw);
    // Disarming a watchdog that is not armed ends here, too, with EINVAL.
    if (error) {
        smw->smw_mode = old_mode;
        smw->smw_period = old_period;
    }
    return error;
}

/*
 * The armed watchdog, or null. The kernel tickles it if that is its task, and where nobody else
 * can: on the way down, and while somebody has stopped the system at the console.
 */
static sysmon_wdog *kernel_tickle() REQUIRES(sysmon_wdog_mtx)
{
    sysmon_wdog *smw = sysmon_armed_wdog;
    if (!smw ||
        ((smw->smw_mode & WDOG_MODE_MASK) != WDOG_MODE_KTICKLE && !shutting_down && !cn_attended))
        return smw;
    if (smw->smw_tickle(smw) != 0)
        printf("WARNING: KERNEL TICKLE OF WATCHDOG %s FAILED!\n", smw->smw_name);
    return smw;
}

/* While this waited for the lock, the watchdog may have been given to somebody else. */
static void sysmon_wdog_ktickle(void *)
{
    mutex_guard guard(sysmon_wdog_mtx);
    // Scheduled again even if a program does the tickling, so that the kernel can take over within
    // half a period once the system goes down or stops at the console.
    if (const sysmon_wdog *smw = kernel_tickle())
        tickle_in_time(smw);
}

/* The system waits without interrupts: neither the callout nor who has the lock can run. */
static void sysmon_wdog_critpoll(void *) SYSTEM_STANDS_STILL
{
    kernel_tickle();
}

static void sysmon_wdog_shutdown(void *)
{
    mutex_guard guard(sysmon_wdog_mtx);
    sysmon_wdog *smw = sysmon_armed_wdog;
    if (smw && sysmon_wdog_setmode(smw, WDOG_MODE_DISARMED, smw->smw_period) != 0)
        printf("WARNING: FAILED TO SHUTDOWN WATCHDOG %s!\n", smw->smw_name);
}

static int sysmonopen_wdog(dev_t, int, int, lwp *)
{
    return 0;
}

/* A program that tickled and is gone will not do it again. */
static int sysmonclose_wdog(dev_t, int, int, lwp *)
{
    mutex_guard guard(sysmon_wdog_mtx);
    sysmon_wdog *smw = sysmon_armed_wdog;
    // Watchdogs in other modes stay armed after the close, as they do not depend on this program.
    if (!smw || (smw->smw_mode & WDOG_MODE_MASK) != WDOG_MODE_UTICKLE)
        return 0;
    int error = sysmon_wdog_setmode(smw, WDOG_MODE_DISARMED, smw->smw_period);
    if (error)
        printf("WARNING: UNABLE TO DISARM WATCHDOG %s ON CLOSE!\n", smw->smw_name);
    return error;
}

static int get_mode(wdog_mode *wm)
{
    // The name comes from the caller and may lack its end, which strcmp relies on.
    wm->wm_name[sizeof(wm->wm_name) - 1] = '\0';
    sysmon_wdog *smw = sysmon_wdog_find(wm->wm_name);
    if (!smw)
        return ESRCH;
    wm->wm_mode = smw->smw_mode;
    wm->wm_period = smw->smw_period;
    sysmon_wdog_release(smw);
    return 0;
}

static int set_mode(wdog_mode *wm)
{
    wm->wm_name[sizeof(wm->wm_name) - 1] = '\0';
    sysmon_wdog *smw = sysmon_wdog_find(wm->wm_name);
    if (!smw)
        return ESRCH;
    // Stays the answer if the mode has bits other than the mode itself and the alarm feature.
    int error = EINVAL;
    if ((wm->wm_mode & ~(WDOG_MODE_MASK | WDOG_FEATURE_ALARM)) == 0) {
        mutex_guard guard(sysmon_wdog_mtx);
        error = sysmon_wdog_setmode(smw, wm->wm_mode, wm->wm_period);
    }
    // Drops the reference of the lookup; an armed watchdog has another one from arm_watchdog.
    sysmon_wdog_release(smw);
    return error;
}

static int tell_armed(wdog_mode *wm)
{
    mutex_guard guard(sysmon_wdog_mtx);
    const sysmon_wdog *smw = sysmon_armed_wdog;
    if (!smw)
        return ESRCH;
    *wm = {};
    strlcpy(wm->wm_name, smw->smw_name, sizeof(wm->wm_name));
    wm->wm_mode = smw->smw_mode;
    wm->wm_period = smw->smw_period;
    return 0;
}

static int tickle(lwp *l)
{
    mutex_guard guard(sysmon_wdog_mtx);
    sysmon_wdog *smw = sysmon_armed_wdog;
    if (!smw)
        return ESRCH;
    int error = smw->smw_tickle(smw);
    // Remembered for WDOGIOC_GTICKLER. Tickles by the kernel do not change it, so it is -1 until a
    // program has succeeded.
    if (error == 0)
        smw->smw_tickler = l->l_proc->p_pid;
    return error;
}

/* As many names as there is room for. */
static int list_watchdogs(wdog_conf *wc)
{
    struct watchdog_name {
        char text[WDOG_NAMESIZE];
    };
    const int present = read_unlocked(sysmon_wdog_count); /* others may come and go */
    // Without a buffer the caller just asks how many there are, to know how much room to provide.
    if (wc->wc_names == 0) {
        wc->wc_count = present;
        return 0;
    }
    // The caller's count is not taken as it is: 10 with 3 watchdogs present gives 3, and -1 gives
    // 0.
    const int room = max(min(wc->wc_count, present), 0);
    // Allocated before the lock is taken. One more than needed avoids an allocation of size zero,
    // and zeroed memory keeps old kernel data behind the short names from being copied out.
    auto *names = kmem_zalloc_array<watchdog_name>(room + 1);
    int count = 0;
    {
        mutex_guard guard(sysmon_wdog_list_mtx);
        // The list may have grown since the count was read, so room is checked for each name.
        for (const sysmon_wdog &smw : sysmon_wdog_list)
            if (count < room)
                strlcpy(names[count++].text, smw.smw_name, WDOG_NAMESIZE);
    }
    // Copied after the lock is released, as touching user memory may fault and sleep.
    const int error = copyout(names, user_ptr<void>(wc->wc_names), count * sizeof(*names));
    kmem_free_array(names, room + 1);
    wc->wc_count = count;
    return error;
}

static int sysmonioctl_wdog(dev_t, unsigned long command, void *data, int flags, lwp *l)
{
    // Arming, disarming and tickling need a descriptor open for writing; the queries do not.
    if ((command == WDOGIOC_SMODE || command == WDOGIOC_TICKLE) && !(flags & FWRITE))
        return EPERM;
    switch (command) {
    case WDOGIOC_GMODE:
        return get_mode(static_cast<wdog_mode *>(data));
    case WDOGIOC_SMODE:
        return set_mode(static_cast<wdog_mode *>(data));
    case WDOGIOC_WHICH:
        return tell_armed(static_cast<wdog_mode *>(data));
    case WDOGIOC_TICKLE:
        return tickle(l);
    case WDOGIOC_GTICKLER: {
        mutex_guard guard(sysmon_wdog_mtx);
        if (!sysmon_armed_wdog)
            return ESRCH;
        *static_cast<pid_t *>(data) = sysmon_armed_wdog->smw_tickler;
        return 0;
    }
    case WDOGIOC_GWDOGS:
        return list_watchdogs(static_cast<wdog_conf *>(data));
    default:
        return ENOTTY;
    }
}

// Reading, polling and filters are left null: sysmon.cc calls them for the power minor alone.
static constinit const sysmon_opvec sysmon_wdog_opvec = {
    .so_open = sysmonopen_wdog,
    .so_close = sysmonclose_wdog,
    .so_ioctl = sysmonioctl_wdog,
};

static int sysmon_wdog_init()
{
    mutex_init(&sysmon_wdog_list_mtx, MUTEX_DEFAULT, IPL_NONE);
    // The callout takes this lock, hence the level of the soft clock.
    mutex_init(&sysmon_wdog_mtx, MUTEX_DEFAULT, IPL_SOFTCLOCK);
    cv_init(&sysmon_wdog_cv, "wdogref");
    callout_init(&sysmon_wdog_callout, 0);
    callout_setfunc(&sysmon_wdog_callout, sysmon_wdog_ktickle, nullptr);

    shutdown_hook = shutdownhook_establish(sysmon_wdog_shutdown, nullptr);
    if (!shutdown_hook)
        printf("WARNING: unable to register watchdog shutdown hook\n");
    critpoll_hook = critpollhook_establish(sysmon_wdog_critpoll, nullptr);
    if (!critpoll_hook)
        printf("WARNING: unable to register watchdog critpoll hook\n");
    // Comes last, since programs can open the service from here on and need the locks and the
    // callout ready.
    return sysmon_attach_minor(SYSMON_MINOR_WDOG, &sysmon_wdog_opvec);
}

static int sysmon_wdog_fini()
{
    {
        mutex_guard guard(sysmon_wdog_list_mtx);
        // With none registered none can be armed either, because an armed one holds up its
        // unregistering.
        if (sysmon_wdog_count > 0)
            return EBUSY;
    }
    // Fails with EBUSY while the device is open. It precedes the teardown, so after a refusal
    // everything still works.
    if (int error = sysmon_attach_minor(SYSMON_MINOR_WDOG, nullptr))
        return error;
    callout_destroy(&sysmon_wdog_callout);
    if (critpoll_hook)
        critpollhook_disestablish(critpoll_hook);
    if (shutdown_hook)
        shutdownhook_disestablish(shutdown_hook);
    cv_destroy(&sysmon_wdog_cv);
    mutex_destroy(&sysmon_wdog_mtx);
    mutex_destroy(&sysmon_wdog_list_mtx);
    return 0;
}

static int sysmon_wdog_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
        return sysmon_wdog_init();
    case MODULE_CMD_FINI:
        return sysmon_wdog_fini();
    default:
        return ENOTTY;
    }
}

// Requires sysmon, whose init sets up the lock that sysmon_attach_minor takes.
constinit const modinfo sysmon_wdog_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_DRIVER,
    .mi_modcmd = sysmon_wdog_modcmd,
    .mi_name = "sysmon_wdog",
    .mi_required = "sysmon",
};
