/*
 * Numbers for keys: for each CPU a generator of its own, seeded from the entropy pool whenever that
 * has got something new.
 */
#include "crypto/nist_hash_drbg/nist_hash_drbg.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/evcnt.h"
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "kern/entropy/cprng.h"
#include "kern/entropy/pool.h"
#include "kern/sync/percpu.h"
#include "kern/sysctl/sysctl.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/ipl.h"

// The level is raised to `ipl` while a CPU's generator is in use, so that no interrupt handler up
// to that level finds it half changed.
struct cprng_strong_t {
    percpu *per_cpu;
    int ipl;
};

namespace
{

constexpr std::size_t SEED_LENGTH = sizeof(nist_hash_drbg::V);

/* Storage of CPUs may move: the secret stands elsewhere. */
struct cprng_strong_cpu {
    nist_hash_drbg *drbg;
    evcnt *reseed_evcnt;
    std::uint32_t seen_epoch; /* 0: not seeded yet */
};

} // namespace

constinit cprng_strong_t *kern_cprng = nullptr;
constinit cprng_strong_t *user_cprng = nullptr;

static void cprng_init_cpu(void *copy, void *name, cpu_info *ci)
{
    static constexpr std::uint8_t zeroes[SEED_LENGTH] = {};
    auto *cc = static_cast<cprng_strong_cpu *>(copy);
    char personal[64];
    // Gives each generator its own personalization, such as "kern/0". snprintf() returns the
    // length that the whole text needs, so the name must be short enough to fit.
    const int length = snprintf(personal, sizeof(personal), "%s/%u",
                                static_cast<const char *>(name), ci->ci_data.cpu_index);
    cc->drbg = kmem_new<nist_hash_drbg>();
    cc->reseed_evcnt = kmem_new<evcnt>();
    // Marks the generator as stale, so cprng_strong() seeds it from the pool before the first
    // output.
    cc->seen_epoch = 0;
    if (nist_sha256_hash_drbg_instantiate(cc->drbg, zeroes, sizeof(zeroes), nullptr, 0, personal,
                                          length))
        panic("nist_hash_drbg_instantiate");
    evcnt_attach_dynamic(cc->reseed_evcnt, EVCNT_TYPE_MISC, nullptr,
                         ci->ci_data.cpu_name[0] ? ci->ci_data.cpu_name : "cpu0",
                         "cprng_strong reseed");
}

static void cprng_fini_cpu(void *copy, void *, cpu_info *)
{
    auto *cc = static_cast<cprng_strong_cpu *>(copy);
    evcnt_detach(cc->reseed_evcnt);
    if (nist_sha256_hash_drbg_destroy(cc->drbg))
        panic("nist_hash_drbg_destroy");
    kmem_delete(cc->reseed_evcnt);
    kmem_delete(cc->drbg);
}

cprng_strong_t *cprng_strong_create(const char *name, int ipl, int)
{
    auto *cprng = kmem_new<cprng_strong_t>();
    cprng->ipl = ipl;
    cprng->per_cpu = percpu_create(sizeof(cprng_strong_cpu), cprng_init_cpu, cprng_fini_cpu,
                                   const_cast<char *>(name));
    return cprng;
}

void cprng_strong_destroy(cprng_strong_t *cprng)
{
    percpu_free(cprng->per_cpu, sizeof(cprng_strong_cpu));
    kmem_delete(cprng);
}

namespace
{

/* This CPU's generator, with its level raised. */
class generator
{
public:
    explicit generator(const cprng_strong_t *cprng) : cprng_(cprng) { take(); }
    ~generator() { give_back(); }
    generator(const generator &) = delete;
    generator &operator=(const generator &) = delete;

    // The test is for a different epoch, not a greater one, because the count wraps to 1.
    bool is_stale() const { return cc_->seen_epoch != entropy_epoch(); }
    void reseed();
    int generate(void *to, std::size_t length)
    {
        return nist_sha256_hash_drbg_generate(cc_->drbg, to, length, nullptr, 0);
    }

private:
    // The reference keeps the thread on this CPU, so it comes before the level is raised;
    // give_back() undoes both in reverse.
    void take()
    {
        cc_ = static_cast<cprng_strong_cpu *>(percpu_getref(cprng_->per_cpu));
        saved_ = splraise(cprng_->ipl);
    }
    void give_back()
    {
        splx(saved_);
        percpu_putref(cprng_->per_cpu);
    }

    const cprng_strong_t *cprng_;
    cprng_strong_cpu *cc_ = nullptr;
    int saved_ = 0;
};

} // namespace

/* The pool has a lock of its own, so the thread may come back on another CPU. */
void generator::reseed()
{
    std::uint8_t seed[SEED_LENGTH];
    // Read before the extraction: should the pool get something new in between, seen_epoch is
    // already behind and the next request reseeds again. Read afterwards, it would hide that news.
    const std::uint32_t epoch = entropy_epoch();
    give_back();
    // Without flags this does not wait, and when the pool falls short the seed is filled all the
    // same.
    entropy_extract(seed, sizeof(seed), 0);
    // From here on cc_ may point to another CPU's generator; the seed goes to that one.
    take();
    cc_->reseed_evcnt->ev_count++;
    if (nist_sha256_hash_drbg_reseed(cc_->drbg, seed, sizeof(seed), nullptr, 0))
        panic("nist_hash_drbg_reseed");
    explicit_memset(seed, 0, sizeof(seed));
    cc_->seen_epoch = epoch;
}

std::size_t cprng_strong(cprng_strong_t *cprng, void *buffer, std::size_t length,
                         [[maybe_unused]] int flags)
{
    KASSERT(flags == 0);
    KASSERT_TEXT(length <= CPRNG_MAX_LEN, "len <= CPRNG_MAX_LEN");
    KASSERT(!cpu_intr_p());
    generator g(cprng);
    if (g.is_stale())
        g.reseed();
    // Hash_DRBG refuses to go on when too many requests have passed since its last seed. A new
    // seed must cure that, so a second failure is a panic.
    if (g.generate(buffer, length)) {
        g.reseed();
        if (g.generate(buffer, length))
            panic("nist_hash_drbg_generate");
    }
    return length;
}

static int sysctl_kern_urandom(const sysctl_request *r, const sysctlnode *node)
{
    int value;
    cprng_strong(user_cprng, &value, sizeof(value), 0);
    const int error = sysctl_lookup_in(r, node, value);
    // No copy of what the program got stays on the stack.
    explicit_memset(&value, 0, sizeof(value));
    return error;
}

static int sysctl_kern_arandom(const sysctl_request *r, const sysctlnode *node)
{
    std::uint8_t bytes[256];
    // A buffer of 1000 bytes gets 256, one of 16 gets 16. With no buffer the length is the full
    // 256.
    const std::size_t length = r->oldp ? min(*r->oldlenp, sizeof(bytes)) : sizeof(bytes);
    cprng_strong(user_cprng, bytes, length, 0);
    const int error = sysctl_lookup_memory(r, node, bytes, length);
    explicit_memset(bytes, 0, sizeof(bytes));
    return error;
}

void cprng_init()
{
    // The self-test comes first, as cprng_strong_create() sets up its generators with this
    // algorithm.
    if (nist_sha256_hash_drbg_initialize())
        panic("NIST Hash_DRBG failed self-test");
    kern_cprng = cprng_strong_create("kern", IPL_SOFTSERIAL, 0);
    // This one is for threads only: at IPL_NONE no interrupt is held off while its state changes.
    user_cprng = cprng_strong_create("user", IPL_NONE, 0);
    enum : int { KERN_URND = 61, KERN_ARND = 81 };
    static constexpr sysctl_item items[] = {
        {.number = KERN_URND,
         .name = "urandom",
         .type = CTLTYPE_INT,
         .handler = sysctl_kern_urandom},
        {.number = KERN_ARND,
         .name = "arandom",
         .type = CTLTYPE_INT,
         .handler = sysctl_kern_arandom},
    };
    sysctl_create_items(CTL_KERN, items);
}
