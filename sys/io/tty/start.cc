/* The start of terminals: locks, who may open one, and what sysctl shows. */
#include "io/tty/start.h"
#include "abi/errno.h"
#include "io/tty/impl.h"
#include "kern/auth/kauth.h"
#include "kern/print/kprintf.h"
#include "kern/sync/pserialize.h"
#include "kern/sysctl/sysctl.h"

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
    const unsigned exclusive = TS_ISOPEN | TS_XCLUDE;
    const bool taken = (static_cast<tty *>(terminal)->t_state & exclusive) == exclusive;
    return taken ? KAUTH_RESULT_DEFER : KAUTH_RESULT_ALLOW;
}

static int sysctl_kern_tty_qsize(const sysctl_request *request, const sysctlnode *asked)
{
    sysctlnode node = *asked;
    int size = tty_qsize;

    node.sysctl_data = &size;
    int error = sysctl_lookup(request, &node);
    if (error != 0 || !request->newp)
        return error;
    return tty_get_qsize(&tty_qsize, size);
}

static void create_nodes()
{
    const sysctlnode *parent;

    sysctl_createv({.created = &parent,
                    .path = {CTL_KERN, KERN_TKSTAT},
                    .name = "tkstat",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT});
    static constexpr struct {
        const char *name;
        std::uint64_t *count;
    } counts[] = {{"nin", &tk_nin}, {"nout", &tk_nout}, {"cancc", &tk_cancc}, {"rawcc", &tk_rawcc}};
    int number = 1;
    for (const auto &count : counts)
        sysctl_createv({.path = {CTL_KERN, KERN_TKSTAT, number++},
                        .name = count.name,
                        .type = CTLTYPE_QUAD,
                        .flags = CTLFLAG_PERMANENT,
                        .data = count.count});

    sysctl_createv({.created = &parent,
                    .path = {CTL_KERN, CTL_CREATE},
                    .name = "tty",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT});
    sysctl_createv({.parent = &parent,
                    .path = {CTL_CREATE},
                    .name = "qsize",
                    .type = CTLTYPE_INT,
                    .flags = CTLFLAG_PERMANENT | CTLFLAG_READWRITE,
                    .handler = sysctl_kern_tty_qsize});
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
