/* The kinds of fingerprints, and how one is taken of a file. */
#pragma once

#include <cstddef>
#include <cstdint>

struct lwp;
struct vnode;

inline constexpr std::size_t FINGERPRINT_MAX = 64;

struct veriexec_fpops {
    const char *name;
    std::size_t length;
    void (*init)(void *context);
    void (*update)(void *context, const void *data, std::size_t length);
    void (*finish)(std::uint8_t *fingerprint, void *context);
};

extern const char veriexec_fp_names[]; /* with blanks between them */

extern "C" {
const veriexec_fpops *veriexec_fpops_lookup(const char *name); /* in any case; null: unknown */

/* Of a whole file. `locked`: the caller has the vnode locked. EINTR: the process is killed. */
int veriexec_fingerprint(lwp *, vnode *, bool locked, std::uint64_t size, const veriexec_fpops *,
                         std::uint8_t (&result)[FINGERPRINT_MAX]);
}
