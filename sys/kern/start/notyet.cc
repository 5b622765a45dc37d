/*
 * What finished code calls and nobody has built yet. Each function refuses honestly: with an
 * error number where its callers can live with one, with a panic that names it where they
 * cannot. This file only ever shrinks.
 */
#include "abi/errno.h"
#include "kern/base/default_entries.h"
#include "kern/base/printf.h"
#include "kern/start/steps.h"
#include "net/capture/tap.h"
#include "io/socket/socket.h"
#include "vfs/vnode/vnode.h"

/* clang-format off */

/*
 * Steps of main() whose subsystem is missing: there is nothing to set up. Whoever builds a
 * step deletes its line.
 */

/* The network. */
void bpf_setops() {}

/* Nobody captures packets. */
static void bpf_none_attach(ifnet *, int, unsigned, bpf_if **) {}
static void bpf_none_detach(ifnet *) {}
static constinit const struct bpf_ops bpf_none = {.bpf_attach = bpf_none_attach, .bpf_detach = bpf_none_detach};
constinit const struct bpf_ops *bpf_ops = &bpf_none;

/* clang-format on */
