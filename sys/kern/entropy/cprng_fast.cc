/*
 * Numbers for everything else: a stream of ChaCha with 8 rounds for each CPU, made in batches. Its
 * key comes from the strong generator, and changes when the entropy pool has got something new.
 */
#include "crypto/chacha/chacha.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/evcnt.h"
#include "kern/cpu/info.h"
#include "kern/entropy/cprng.h"
#include "kern/entropy/pool.h"
#include "kern/sync/percpu.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/ipl.h"

static constexpr unsigned ROUNDS = 8;

namespace
{

// One CPU's stream. `i` runs from 0 to 256; at 256 the next request makes a new batch. Who takes
// bytes or changes the key raises the level to IPL_SOFTSERIAL first, or a soft interrupt could
// hand out the same bytes.
struct fast_generator {
    std::uint8_t buf[256];
    std::uint8_t key[32];
    std::uint8_t nonce[12]; /* counts the batches, little-endian */
    std::uint32_t i;        /* bytes of the batch that are used up */
    evcnt *reseed_evcnt;
    std::uint32_t epoch; /* 0: no key yet */
};

} // namespace

static constinit percpu *cprng_fast_percpu = nullptr;

static void cprng_fast_init_cpu(void *copy, void *, cpu_info *ci)
{
    auto *cprng = static_cast<fast_generator *>(copy);
    // entropy_notify() skips 0 when it sets an epoch, so 0 makes the first request on this CPU
    // draw a key.
    cprng->epoch = 0;
    cprng->reseed_evcnt = kmem_new<evcnt>();
    evcnt_attach_dynamic(cprng->reseed_evcnt, EVCNT_TYPE_MISC, nullptr, ci->ci_data.cpu_name,
                         "cprng_fast reseed");
}

void cprng_fast_init()
{
    cprng_fast_percpu =
        percpu_create(sizeof(fast_generator), cprng_fast_init_cpu, nullptr, nullptr);
}

/* Before there are generators for each CPU, the strong one serves. */
static bool too_early(void *buffer, std::size_t length)
{
    if (cprng_fast_percpu != nullptr)
        return false;
    cprng_strong(kern_cprng, buffer, length, 0);
    return true;
}

[[gnu::noinline]] static void cprng_fast_rekey()
{
    /* Read first: what the pool gets while the key is drawn asks for the next one. */
    const std::uint32_t epoch = entropy_epoch();
    std::uint8_t key[32];
    // Drawn before the CPU's storage is taken, as cprng_strong() may have to reseed, which takes
    // the pool's lock. The key goes to whichever CPU the thread is on afterwards.
    cprng_strong(kern_cprng, key, sizeof(key), 0);
    auto *cprng = static_cast<fast_generator *>(percpu_getref(cprng_fast_percpu));
    {
        spl_guard spl(IPL_SOFTSERIAL);
        memset(cprng->buf, 0, sizeof(cprng->buf));
        memcpy(cprng->key, key, sizeof(key));
        memset(cprng->nonce, 0, sizeof(cprng->nonce));
        // The batch counts as used up, so the next request makes one with the new key before it
        // takes a byte.
        cprng->i = sizeof(cprng->buf);
        cprng->epoch = epoch;
        cprng->reseed_evcnt->ev_count++;
    }
    percpu_putref(cprng_fast_percpu);
    explicit_memset(key, 0, sizeof(key));
}

static void refill(fast_generator *cprng)
{
    // Adds one with carry in the low 8 bytes: ff 00 becomes 00 01, and the loop ends at the first
    // byte that does not wrap. Under one key a nonce would come back only after 2^64 batches.
    for (int i = 0; i < 8 && ++cprng->nonce[i] == 0; i++)
        ;
    chacha_stream(cprng->buf, sizeof(cprng->buf), 0, cprng->nonce, cprng->key, ROUNDS);
    cprng->i = 0;
}

// `length` must not exceed one batch, since at most one refill follows. With 252 bytes used and 8
// wanted, 4 come from the old batch and 4 from the new, and `i` becomes 4.
static void cprng_fast_buf_short(void *buffer, std::size_t length)
{
    KASSERT(!cpu_intr_p());
    auto *to = static_cast<std::uint8_t *>(buffer);
    for (;;) {
        auto *cprng = static_cast<fast_generator *>(percpu_getref(cprng_fast_percpu));
        const int saved = splsoftserial();
        const bool current = cprng->epoch == entropy_epoch();
        if (current) {
            const std::size_t first = min(length, sizeof(cprng->buf) - cprng->i);
            memcpy(to, cprng->buf + cprng->i, first);
            cprng->i += first;
            if (first < length) {
                refill(cprng);
                memcpy(to + first, cprng->buf, length - first);
                cprng->i = std::uint32_t(length - first);
            }
        }
        splx(saved);
        percpu_putref(cprng_fast_percpu);
        if (current)
            return;
        // The level is down here and the thread may change CPUs, so the loop checks the epoch anew
        // before it takes bytes.
        cprng_fast_rekey();
    }
}

std::uint32_t cprng_fast32()
{
    std::uint32_t number;
    if (!too_early(&number, sizeof(number)))
        cprng_fast_buf_short(&number, sizeof(number));
    return number;
}

std::uint64_t cprng_fast64()
{
    std::uint64_t number;
    if (!too_early(&number, sizeof(number)))
        cprng_fast_buf_short(&number, sizeof(number));
    return number;
}

std::size_t cprng_fast(void *buffer, std::size_t length)
{
    if (too_early(buffer, length))
        return length;
    if (length <= sizeof(fast_generator::buf)) {
        cprng_fast_buf_short(buffer, length);
        return length;
    }
    // A long request takes only a key from the CPU's stream and spreads it over the buffer, so a
    // big buffer does not prolong the raised level. The nonce can be fixed because the key serves
    // for this one stream.
    static constexpr std::uint8_t nonce[12] = {};
    std::uint8_t key[32];
    cprng_fast_buf_short(key, sizeof(key));
    chacha_stream(static_cast<std::uint8_t *>(buffer), length, 0, nonce, key, ROUNDS);
    explicit_memset(key, 0, sizeof(key));
    return length;
}
