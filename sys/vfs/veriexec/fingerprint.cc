/*
 * Takes the SHA-2 digest of a file, reading it through its vnode in pieces. Each algorithm is a
 * row of function pointers with the length of its digest; veriexec_fpops_lookup() finds the row by
 * name. veriexec_fingerprint() then runs it in the order init, update for each piece, finish, and
 * skips the last if a read failed or the process is being killed.
 */
#include "vfs/veriexec/fingerprint.h"

#include "abi/errno.h"
#include "abi/signal.h"
#include "kern/alloc/kmem.h"
#include "kern/sched/switch.h"
#include "kern/signal/signal.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "libc/hash/sha2.h"
#include "uvm/uio.h"
#include "vfs/vnode/vnode.h"

// The hash functions are template arguments, so the lambdas capture nothing and convert to plain
// function pointers, while each still gets its context with the right type.
template <class Context, auto Init, auto Update, auto Final>
static constexpr veriexec_fpops sha2(const char *name, std::size_t length)
{
    return {.name = name,
            .length = length,
            .init = [](void *context) { Init(static_cast<Context *>(context)); },
            .update = [](void *context, const void *data,
                         std::size_t size) { Update(static_cast<Context *>(context), data, size); },
            .finish = [](std::uint8_t *result,
                         void *context) { Final(result, static_cast<Context *>(context)); }};
}

static constexpr veriexec_fpops types[] = {
    sha2<sha256_context, SHA256_Init, SHA256_Update, SHA256_Final>("SHA256", 32),
    sha2<sha384_context, SHA384_Init, SHA384_Update, SHA384_Final>("SHA384", 48),
    sha2<sha512_context, SHA512_Init, SHA512_Update, SHA512_Final>("SHA512", 64),
};
// Has to be kept in step with `types` by hand; sysctl shows it as the list of algorithms.
constinit const char veriexec_fp_names[] = "SHA256 SHA384 SHA512";

const veriexec_fpops *veriexec_fpops_lookup(const char *name)
{
    for (const veriexec_fpops &type : types)
        if (strcasecmp(type.name, name) == 0)
            return &type;
    return nullptr;
}

namespace
{
struct workspace {
    // One context is in use at a time. It must be large enough for each row of `types`, so an
    // algorithm with a larger context needs a member here.
    union {
        sha256_context sha256;
        sha512_context sha512;
    } context;
    char buffer[8192];
};
} // namespace

static int update_from_file(lwp *l, vnode *vp, bool locked, std::uint64_t size,
                            const veriexec_fpops *type, workspace *work)
{
    for (std::uint64_t offset = 0; offset < size;) {
        // A file of 20000 bytes is read as 8192, 8192 and 3616. An empty one is not read at all
        // and gets the digest of no data.
        const std::size_t length = min(size - offset, std::uint64_t{sizeof(work->buffer)});
        if (int error = vn_rdwr({.rw = UIO_READ,
                                 .vp = vp,
                                 .base = work->buffer,
                                 .length = length,
                                 .offset = off_t(offset),
                                 .segment = UIO_SYSSPACE,
                                 .flags = locked ? IO_NODELOCKED : 0,
                                 .cred = l->l_cred},
                                nullptr, l))
            return error;
        type->update(&work->context, work->buffer, length);
        offset += length;
        // A large file can take long, so other threads get their turn after each piece, and a
        // killed process does not have to wait for the end.
        preempt_point();
        if (sigispending(l, SIGKILL))
            return EINTR;
    }
    return 0;
}

int veriexec_fingerprint(lwp *l, vnode *vp, bool locked, std::uint64_t size,
                         const veriexec_fpops *type, std::uint8_t (&result)[FINGERPRINT_MAX])
{
    auto *work = kmem_new<workspace>();
    type->init(&work->context);
    const int error = update_from_file(l, vp, locked, size, type, work);
    // After an error `result` is left as it was, and the caller must not compare it.
    if (error == 0)
        type->finish(result, &work->context);
    kmem_delete(work);
    return error;
}
