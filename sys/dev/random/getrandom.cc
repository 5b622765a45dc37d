/* Random bytes for programs, by a call or from the devices. */
#include "abi/errno.h"
#include "abi/ioctl.h"
#include "abi/random.h"
#include "crypto/nist_hash_drbg/nist_hash_drbg.h"
#include "dev/random/random.h"
#include "dev/random/syscalls.h"
#include "dev/switch/devsw.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/entropy/cprng.h"
#include "kern/entropy/pool_impl.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/signal.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"
#include "vfs/vnode/vnode.h"

// The most that one pass copies out. A request no longer than this can also be served whole from
// the shared generator in dogetrandom.
static constexpr std::size_t RANDOM_BUFSIZE = 512;
static constexpr std::size_t SEED_LENGTH = sizeof(nist_hash_drbg::V);

namespace
{

/* Memory for secrets, which is erased when it is given back. */
class secret_buffer
{
public:
    secret_buffer() : data_(kmem_alloc_array<std::uint8_t>(RANDOM_BUFSIZE)) {}
    ~secret_buffer()
    {
        // explicit_memset is kept although the memory is freed right after it; a plain memset
        // could be dropped as a dead store and leave the secrets in freed memory.
        explicit_memset(data_, 0, RANDOM_BUFSIZE);
        kmem_free_array(data_, RANDOM_BUFSIZE);
    }
    secret_buffer(const secret_buffer &) = delete;
    secret_buffer &operator=(const secret_buffer &) = delete;
    std::uint8_t *data() const { return data_; }

private:
    std::uint8_t *data_;
};

/* One request's own generator. */
class request_generator
{
public:
    request_generator() = default;
    ~request_generator() { explicit_memset(&drbg_, 0, sizeof(drbg_)); }
    request_generator(const request_generator &) = delete;
    request_generator &operator=(const request_generator &) = delete;

    int seed(int flags, bool must_be_good);
    int generate(void *to, std::size_t length);

private:
    nist_hash_drbg drbg_ = {};
};

} // namespace

// Must succeed before generate is called. With must_be_good false, an error from entropy_extract
// does not stop the request, so GRND_INSECURE gets its bytes even when the pool has too little.
int request_generator::seed(int flags, bool must_be_good)
{
    std::uint8_t seed[SEED_LENGTH];
    if (int error = entropy_extract(seed, sizeof(seed), flags); error && must_be_good)
        return error;
    if (nist_sha256_hash_drbg_instantiate(&drbg_, seed, sizeof(seed), nullptr, 0, nullptr, 0))
        panic("nist_hash_drbg_instantiate");
    explicit_memset(seed, 0, sizeof(seed));
    return 0;
}

// When the generator refuses, it gets a fresh seed and one more attempt, which has to succeed. The
// new seed is asked for without ENTROPY_EXTRACT_WAIT, so a request already under way ends with an
// error here rather than sleeping.
int request_generator::generate(void *to, std::size_t length)
{
    if (nist_sha256_hash_drbg_generate(&drbg_, to, length, nullptr, 0) == 0)
        return 0;
    std::uint8_t seed[SEED_LENGTH];
    if (int error = entropy_extract(seed, sizeof(seed), ENTROPY_EXTRACT_NOFILL))
        return error;
    if (nist_sha256_hash_drbg_reseed(&drbg_, seed, sizeof(seed), nullptr, 0))
        panic("nist_hash_drbg_reseed");
    explicit_memset(seed, 0, sizeof(seed));
    if (nist_sha256_hash_drbg_generate(&drbg_, to, length, nullptr, 0))
        panic("nist_hash_drbg_generate");
    return 0;
}

// Callers check the flags first: an unknown one, or GRND_RANDOM together with GRND_INSECURE, trips
// the assertions. After an error, uio_resid still tells how much was copied before it.
int dogetrandom(uio *uio, unsigned flags)
{
    KASSERT((flags & ~(GRND_RANDOM | GRND_INSECURE | GRND_NONBLOCK)) == 0);
    KASSERT((flags & (GRND_RANDOM | GRND_INSECURE)) != (GRND_RANDOM | GRND_INSECURE));
    secret_buffer buffer;
    const bool any_will_do = flags & GRND_INSECURE;
    // A short request, say 32 bytes without flags once entropy_ready holds, is served from the
    // shared user_cprng and needs no seed of its own. GRND_RANDOM never goes this way.
    if (uio->uio_resid <= RANDOM_BUFSIZE && !(flags & GRND_RANDOM) &&
        (entropy_ready() || any_will_do)) {
        const std::size_t length = uio->uio_resid;
        cprng_strong(user_cprng, buffer.data(), length, 0);
        return uiomove(buffer.data(), length, uio);
    }

    request_generator generator;
    // Only a request with neither GRND_NONBLOCK nor GRND_INSECURE may sleep for its seed, and a
    // signal can end that sleep.
    const int patience =
        flags & (GRND_NONBLOCK | GRND_INSECURE) ? 0 : ENTROPY_EXTRACT_WAIT | ENTROPY_EXTRACT_INTR;
    if (int error = generator.seed(patience | (any_will_do ? 0 : int{ENTROPY_EXTRACT_NOFILL}),
                                   !any_will_do))
        return error;
    const std::size_t most = flags & GRND_RANDOM ? ENTROPY_BATCH : RANDOM_BUFSIZE;
    // Without GRND_RANDOM, a request for 1200 bytes goes out as 512, 512 and 176.
    while (uio->uio_resid > 0) {
        const std::size_t length = min(uio->uio_resid, most);
        if (int error = generator.generate(buffer.data(), length))
            return error;
        if (int error = uiomove(buffer.data(), length, uio))
            return error;
        // One batch is all that GRND_RANDOM gives, even if more was asked for; the next call seeds
        // a new generator.
        if (flags & GRND_RANDOM)
            return 0;
        // A long request gives way between chunks, so that it can be preempted, killed or
        // interrupted. EINTR may therefore come after bytes were copied.
        if (killed_at_preempt_point() || sigispending(curlwp, 0))
            return EINTR;
    }
    return 0;
}

int sys_getrandom(lwp *l, const sys_getrandom_args *args, register_t *retval)
{
    const unsigned flags = args->flags;
    // These are the conditions that dogetrandom asserts, so a program's bad flags end as EINVAL
    // and not as a failed assertion.
    if (flags & ~(GRND_NONBLOCK | GRND_RANDOM | GRND_INSECURE) ||
        (flags & (GRND_RANDOM | GRND_INSECURE)) == (GRND_RANDOM | GRND_INSECURE))
        return EINVAL;
    buffer_uio uio(UIO_READ, args->buffer.pointer(), args->length, 0);
    uio.uio_vmspace = l->l_proc->p_vmspace;
    const int error = dogetrandom(&uio, flags);
    *retval = register_t(args->length - uio.uio_resid);
    // Bytes already copied outweigh an error: if a signal comes after 512 of 1200 bytes, the call
    // reports 512 and no EINTR.
    return *retval ? 0 : error;
}

enum : unsigned { DEV_RANDOM = 0, DEV_URANDOM = 1 };

static constinit rndsource user_rndsource = {};

void random_device_init()
{
    entropy_control_init();
    rnd_attach_source(&user_rndsource, "/dev/random", RND_TYPE_UNKNOWN, RND_FLAG_TAKE_VALUE);
}

static int random_open(dev_t dev, int, int, lwp *)
{
    return minor(dev) <= DEV_URANDOM ? 0 : ENXIO;
}

static int random_read(dev_t dev, uio *uio, int ioflag)
{
    return dogetrandom(uio, (minor(dev) == DEV_RANDOM ? GRND_RANDOM : GRND_INSECURE) |
                                (ioflag & IO_NDELAY ? unsigned{GRND_NONBLOCK} : 0));
}

static int random_write(dev_t, uio *uio, int)
{
    kauth_cred *cred = curlwp->l_cred;
    auto ask = [cred](kauth_device_action action) { return kauth_authorize_device(cred, action); };
    if (int error = ask(KAUTH_DEVICE_ENTROPY_ADD))
        return error;
    // Lacking this second permission does not fail the write; the data still goes to the pool, but
    // counts as 0 bits.
    const bool credited = ask(KAUTH_DEVICE_ENTROPY_ADD_CREDIT) == 0;
    secret_buffer buffer;
    int error = 0;
    bool any = false;
    while (uio->uio_resid > 0 && error == 0) {
        const std::uint32_t length = std::uint32_t(min(uio->uio_resid, RANDOM_BUFSIZE));
        if ((error = uiomove(buffer.data(), length, uio)))
            break;
        // With credit, each byte counts as 8 bits, so a full buffer of 512 bytes adds 4096.
        rnd_add_data(&user_rndsource, buffer.data(), length, credited ? length * 8 : 0);
        any = true;
        if (killed_at_preempt_point() || sigispending(curlwp, 0))
            error = EINTR;
    }
    // Done once after the loop, and also when a later chunk failed, because the earlier chunks are
    // already in.
    if (any)
        entropy_consolidate();
    return error;
}

static int random_ioctl(dev_t, unsigned long command, void *data, int, lwp *)
{
    // Both commands succeed without any work: random_read learns from ioflag on each call whether
    // it may wait.
    return command == FIONBIO || command == FIOASYNC ? 0 : entropy_ioctl(command, data);
}

static int random_poll(dev_t dev, int events, lwp *l)
{
    return minor(dev) == DEV_RANDOM ? entropy_poll(events) : seltrue(dev, events, l);
}

static int random_kqfilter(dev_t dev, knote *kn)
{
    return minor(dev) == DEV_RANDOM ? entropy_kqfilter(kn) : seltrue_kqfilter(dev, kn);
}

constinit const cdevsw rnd_cdevsw = {
    .d_open = random_open,
    .d_close = null_entry,
    .d_read = random_read,
    .d_write = random_write,
    .d_ioctl = random_ioctl,
    .d_stop = nostop,
    .d_poll = random_poll,
    .d_mmap = nommap,
    .d_kqfilter = random_kqfilter,
    .d_discard = no_entry,
    .d_flag = D_OTHER | D_MPSAFE,
};
