/* The start of terminals: locks, who may open one, and what sysctl shows. */
#include "io/tty/start.h"
#include "io/tty/impl.h"
#include "kern/auth/kauth.h"
#include "kern/print/kprintf.h"
#include "kern/sync/pserialize.h"
#include "kern/sysctl/sysctl.h"

// Sets up what the terminals share. tty_init() prepares the locks, the serialization object and
// the condition variable first, then has tty_signals_init() establish the soft interrupt that
// takes tty_lock, and registers the open listener and the sysctl nodes last. Those two callbacks
// run later, when somebody opens a terminal or asks for the queue size.
constinit kmutex constty_lock = {};
constinit pserialize *constty_psz = nullptr;
constinit kcondvar ttyref_cv = {};
constinit std::uint64_t tk_nin = 0, tk_nout = 0, tk_cancc = 0, tk_rawcc = 0;

static constexpr int KERN_TKSTAT = 59;

/* Everybody may open a terminal, unless it is open for somebody alone. */
static int may_open(kauth_cred *, std::uint64_t action, void *, void *terminal, void *, void *,
                    void *)
{
    if (action != KAUTH_DEVICE_TTY_OPEN)
        return KAUTH_RESULT_DEFER;
    // Both bits are needed to count as taken: 0x400 alone is still allowed, 0x440 is not.
    // Deferring instead of denying leaves the decision to other listeners.
    const unsigned exclusive = TS_ISOPEN | TS_XCLUDE;
    const bool taken = (static_cast<tty *>(terminal)->t_state & exclusive) == exclusive;
    return taken ? KAUTH_RESULT_DEFER : KAUTH_RESULT_ALLOW;
}

static int sysctl_kern_tty_qsize(const sysctl_request *request, const sysctlnode *asked)
{
    // A copy, so that a new value gets into tty_qsize only through tty_get_qsize(), which rounds
    // or refuses it.
    int size = tty_qsize, error;

    return sysctl_new_int(request, asked, &size, &error) ? tty_get_qsize(&tty_qsize, size) : error;
}

static void create_nodes()
{
    static constexpr sysctl_item counts[] = {
        {.number = 1, .name = "nin", .type = CTLTYPE_QUAD, .data = &tk_nin},
        {.number = 2, .name = "nout", .type = CTLTYPE_QUAD, .data = &tk_nout},
        {.number = 3, .name = "cancc", .type = CTLTYPE_QUAD, .data = &tk_cancc},
        {.number = 4, .name = "rawcc", .type = CTLTYPE_QUAD, .data = &tk_rawcc},
    };
    static constexpr sysctl_item settings[] = {
        sysctl_setting(CTL_CREATE, "qsize", nullptr, sysctl_kern_tty_qsize)};

    sysctl_create_group({.path = {CTL_KERN, KERN_TKSTAT}, .name = "tkstat"}, counts);
    sysctl_create_group({.path = {CTL_KERN, CTL_CREATE}, .name = "tty"}, settings);
}

void tty_init()
{
    mutex_init(&tty_lock, MUTEX_DEFAULT, IPL_VM);
    mutex_init(&constty_lock, MUTEX_DEFAULT, IPL_NONE);
    constty_psz = pserialize_create();
    cv_init(&ttyref_cv, "ttyref");
    tty_signals_init();
    kauth_listen_scope("org.quarix.kauth.device", may_open, nullptr);
    create_nodes();
}
