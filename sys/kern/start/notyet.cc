/*
 * What finished code calls and nobody has built yet. Each function refuses honestly: with an
 * error number where its callers can live with one, with a panic that names it where they
 * cannot. This file only ever shrinks.
 */
#include "abi/errno.h"
#include "kern/base/default_entries.h"
#include "kern/base/printf.h"
#include "kern/process/accounting.h"
#include "kern/start/steps.h"
#include "kern/syscall/sysent.h"
#include "kern/time/timer/profclock.h"
#include "kern/trace/ktrace.h"
#include "net/capture/tap.h"
#include "io/socket/socket.h"
#include "vfs/vnode/vnode.h"

/* clang-format off */

/*
 * Steps of main() whose subsystem is missing: there is nothing to set up. Whoever builds a
 * step deletes its line.
 */

/* Symbols. */

/* Processes and descriptors. */
void acct_init() {}
void ktrinit() {}

/* The network. */
void bpf_setops() {}

/* Nobody captures packets. */
static void bpf_none_attach(ifnet *, int, unsigned, bpf_if **) {}
static void bpf_none_detach(ifnet *) {}
static constinit const struct bpf_ops bpf_none = {.bpf_attach = bpf_none_attach, .bpf_detach = bpf_none_detach};
constinit const struct bpf_ops *bpf_ops = &bpf_none;


/* Tracing and accounting: nobody asks for any. */
bool ktr_point(unsigned) { return false; }
void ktr_genio(int, int, user_ptr<const void>, std::size_t, int) {}
void ktr_geniov(int, int, const iovec *, std::size_t, int) {}
void ktr_execarg(const char *, std::size_t, bool) {}
void ktr_execfd(int, unsigned) {}
void ktr_kuser(const char *, const void *, std::size_t) {}
int ktruser(const char *, user_ptr<const void>, std::size_t) { return ENOSYS; }
int acct_process(lwp *) { return 0; }

/* No program has a profile. */
void addupc_intr(lwp *, vaddr_t) { panic("addupc_intr"); }

/* System calls of missing subsystems answer like numbers without a call. */
extern "C" {
[[gnu::used]] static int missing_call(lwp *l, const not_built *, register_t *results)
{
    return sys_nosys(l, nullptr, results);
}

#define NOT_BUILT(call)                                                                            \
    int sys_##call(lwp *, const not_built *, register_t *) __attribute__((alias("missing_call")));
#include "kern/start/notyet_calls.def"
#undef NOT_BUILT
}
/* clang-format on */
