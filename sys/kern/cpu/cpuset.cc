/*
 * Implements CPU sets as bit words, each preceded in memory by a hidden record with a reference
 * count and a chain link. Callers hold a pointer to the bits, and the record is found by stepping
 * back from it. Until kcpuset_sysinit() has run, sets come from a static reserve without records,
 * so the checks on count and link apply only afterwards. A set then lives from kcpuset_create()
 * until its last kcpuset_unuse() or a direct kcpuset_destroy().
 */
#include "kern/cpu/cpuset.h"

#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/base/system.h"
#include "machine/atomic.h"
#include "machine/cache_line.h"
#include "machine/copy.h"
#include "machine/ipl.h"
#include <bit>

/* What lies before the bits that callers hold. */
struct kcpuset_record {
    // Starts at 1 for the creator; kcpuset_use() and kcpuset_unuse() change it atomically.
    unsigned kc_refcnt;
    kcpuset *kc_next; /* only once it is to be destroyed */
    kcpuset kc_set;
};

static constexpr unsigned KC_SAVE_NITEMS = 8;

static constinit pool_cache_of<kcpuset_record> *kc_cache = nullptr;
static constinit bool kc_initialised = false;

/* The reserve, and the variables that name its sets. */
static constinit kcpuset kc_bits_early[KC_SAVE_NITEMS] = {};
static constinit kcpuset **kc_noted_early[KC_SAVE_NITEMS] = {};
static constinit unsigned kc_last_idx = 0;

// Valid only for sets that lie inside a kcpuset_record. For one from the reserve, or a copy on the
// stack, the result would point at unrelated memory.
static kcpuset_record *KC_GETSTRUCT(const kcpuset *kcp)
{
    auto *bytes = reinterpret_cast<char *>(const_cast<kcpuset *>(kcp));
    return reinterpret_cast<kcpuset_record *>(bytes - offsetof(kcpuset_record, kc_set));
}

// The order of the test matters: before kc_initialised is set there is no record to look at.
static void check_unchained(const kcpuset *kcp)
{
    KASSERT(!kc_initialised || KC_GETSTRUCT(kcp)->kc_next == NULL);
}

static void check_live(const kcpuset *kcp)
{
    KASSERT(!kc_initialised || KC_GETSTRUCT(kcp)->kc_refcnt > 0);
    check_unchained(kcp);
}

/* The word of a CPU, and its bit there. */
struct cpu_bit {
    unsigned j;
    std::uint32_t mask;

    // CPU 5 gives word 0 and mask 0x20. With KC_NFIELDS at 1, CPU 32 would give word 1 and trips
    // the assertion.
    explicit cpu_bit(unsigned cpu) : j(cpu / 32), mask(1u << cpu % 32)
    {
        KASSERT_TEXT(j < KC_NFIELDS, "j < kc_nfields");
    }
};

// May sleep, and leaves the bits as the pool had them; the caller has to fill them in.
static kcpuset *kcpuset_allocate()
{
    kcpuset_record *kc = pool_cache_get(kc_cache, PR_WAITOK);
    kc->kc_refcnt = 1;
    kc->kc_next = nullptr;
    return &kc->kc_set;
}

void kcpuset_sysinit()
{
    KASSERT(mp_online == false);
    kc_cache = pool_cache_init<kcpuset_record>({.name = "kcpuset", .align = coherency_unit});

    kcpuset *moved[KC_SAVE_NITEMS];
    // All memory is obtained before the interrupt level is raised, because a PR_WAITOK allocation
    // may sleep.
    for (unsigned i = 0; i < kc_last_idx; i++)
        moved[i] = kcpuset_allocate();

    // Other CPUs are not running yet, so blocking interrupts is enough to keep the copying, the
    // redirected pointers and the switch to the pool together.
    spl_guard guard(IPL_HIGH);
    for (unsigned i = 0; i < kc_last_idx; i++) {
        *moved[i] = kc_bits_early[i];
        *kc_noted_early[i] = moved[i];
    }
    kc_last_idx = 0;
    kc_initialised = true;
}

// Keeps the address of the caller's variable, which must therefore stay valid until
// kcpuset_sysinit() stores the new pointer there. Other copies of the pointer are not updated and
// would go on naming the reserve.
static kcpuset *take_early(kcpuset **retkcp)
{
    spl_guard guard(IPL_HIGH);
    if (kc_last_idx >= KC_SAVE_NITEMS)
        panic("kcpuset(9): all early-use entries exhausted; increase KC_SAVE_NITEMS\n");
    kc_noted_early[kc_last_idx] = retkcp;
    kcpuset *kcp = &kc_bits_early[kc_last_idx++];
    *kcp = {};
    return kcp;
}

// Without `zero`, a set from the pool has undefined contents; one from the reserve is cleared
// either way.
void kcpuset_create(kcpuset **retkcp, bool zero)
{
    if (!kc_initialised) {
        *retkcp = take_early(retkcp);
        return;
    }
    kcpuset *kcp = kcpuset_allocate();
    if (zero)
        *kcp = {};
    *retkcp = kcp;
}

void kcpuset_clone(kcpuset **retkcp, const kcpuset *kcp)
{
    kcpuset_create(retkcp, false);
    **retkcp = *kcp;
}

// Ignores the reference count, so the caller must be the only one left using the sets. The link is
// read before its record goes back to the pool.
void kcpuset_destroy(kcpuset *kcp)
{
    KASSERT(kc_initialised);
    KASSERT(kcp != NULL);
    while (kcp) {
        kcpuset_record *kc = KC_GETSTRUCT(kcp);
        kcp = kc->kc_next;
        pool_cache_put(kc_cache, kc);
    }
}

// The caller must already hold a reference or otherwise keep the set alive; the increment cannot
// revive a set whose last user has gone.
void kcpuset_use(kcpuset *kcp)
{
    KASSERT(kc_initialised);
    atomic_inc_uint(&KC_GETSTRUCT(kcp)->kc_refcnt);
}

void kcpuset_unuse(kcpuset *kcp, kcpuset **list)
{
    kcpuset_record *kc = KC_GETSTRUCT(kcp);

    KASSERT(kc_initialised);
    KASSERT(kc->kc_refcnt > 0);
    // Makes this user's earlier accesses to the set visible before its reference is given up.
    membar_release();
    if (atomic_dec_uint_nv(&kc->kc_refcnt) != 0)
        return;
    // Pairs with the release of the other users, so that all their accesses come before the set is
    // chained or freed.
    membar_acquire();
    KASSERT(kc->kc_next == NULL);
    if (list) {
        // Pushed at the front: after A and then B are released, the list is B, A.
        kc->kc_next = *list;
        *list = kcp;
    } else {
        kcpuset_destroy(kcp);
    }
}

// A shorter length replaces only the first bytes and leaves the others as they were.
int kcpuset_copyin(user_ptr<const void> user, kcpuset *kcp, std::size_t length)
{
    check_live(kcp);
    return length > sizeof(kcpuset) ? EINVAL : copyin(user, kcp, length);
}

int kcpuset_copyout(const kcpuset *kcp, user_ptr<void> user, std::size_t length)
{
    check_live(kcp);
    return length > sizeof(kcpuset) ? EINVAL : copyout(kcp, user, length);
}

// Unlike the copies to and from user space, a length that is too large is cut to the size of a
// set; words beyond it are left untouched, so the caller should clear them first.
void kcpuset_export_u32(const kcpuset *kcp, std::uint32_t *words, std::size_t length)
{
    __builtin_memcpy(words, kcp, length < sizeof(kcpuset) ? length : sizeof(kcpuset));
}

void kcpuset_zero(kcpuset *kcp)
{
    check_live(kcp);
    *kcp = {};
}

// Sets the bits of all KC_CPUS possible CPUs, whether they exist or not.
void kcpuset_fill(kcpuset *kcp)
{
    check_live(kcp);
    for (std::uint32_t &word : kcp->bits)
        word = ~0u;
}

void kcpuset_copy(kcpuset *to, const kcpuset *from)
{
    check_live(to);
    *to = *from;
}

// A plain read, change and write: two of these at once on one word could lose a CPU.
void kcpuset_set(kcpuset *kcp, unsigned cpu)
{
    check_unchained(kcp);
    cpu_bit bit(cpu);
    kcp->bits[bit.j] |= bit.mask;
}

void kcpuset_clear(kcpuset *kcp, unsigned cpu)
{
    check_unchained(kcp);
    cpu_bit bit(cpu);
    kcp->bits[bit.j] &= ~bit.mask;
}

bool kcpuset_isset(const kcpuset *kcp, unsigned cpu)
{
    KASSERT(kcp != NULL);
    check_live(kcp);
    cpu_bit bit(cpu);
    return kcp->bits[bit.j] & bit.mask;
}

bool kcpuset_isotherset(const kcpuset *kcp, unsigned cpu)
{
    cpu_bit bit(cpu);
    // The copy on the stack has no record in front of it, so it may only go to functions that do
    // not check the count or link, as kcpuset_iszero() does not.
    kcpuset others = *kcp;
    others.bits[bit.j] &= ~bit.mask;
    return !kcpuset_iszero(&others);
}

bool kcpuset_iszero(const kcpuset *kcp)
{
    return kcpuset_ffs(kcp) == 0;
}

bool kcpuset_match(const kcpuset *a, const kcpuset *b)
{
    return __builtin_memcmp(a, b, sizeof(kcpuset)) == 0;
}

bool kcpuset_intersecting_p(const kcpuset *a, const kcpuset *b)
{
    return kcpuset_ffs_intersecting(a, b) != 0;
}

unsigned kcpuset_countset(const kcpuset *kcp)
{
    unsigned count = 0;
    for (std::uint32_t word : kcp->bits)
        count += std::popcount(word);
    return count;
}

unsigned kcpuset_ffs(const kcpuset *kcp)
{
    return kcpuset_ffs_intersecting(kcp, kcp);
}

// Sets 0x6 and 0xc share bit 2, so the answer is 3. Adding one leaves 0 free to mean that they
// share nothing.
unsigned kcpuset_ffs_intersecting(const kcpuset *a, const kcpuset *b)
{
    for (unsigned j = 0; j < KC_NFIELDS; j++) {
        if (std::uint32_t both = a->bits[j] & b->bits[j])
            return j * 32 + std::countr_zero(both) + 1;
    }
    return 0;
}

void kcpuset_merge(kcpuset *a, const kcpuset *b)
{
    for (unsigned j = 0; j < KC_NFIELDS; j++)
        a->bits[j] |= b->bits[j];
}

void kcpuset_intersect(kcpuset *a, const kcpuset *b)
{
    for (unsigned j = 0; j < KC_NFIELDS; j++)
        a->bits[j] &= b->bits[j];
}

void kcpuset_remove(kcpuset *a, const kcpuset *b)
{
    for (unsigned j = 0; j < KC_NFIELDS; j++)
        a->bits[j] &= ~b->bits[j];
}

void kcpuset_atomic_set(kcpuset *kcp, unsigned cpu)
{
    cpu_bit bit(cpu);
    atomic_or_uint(&kcp->bits[bit.j], bit.mask);
}

void kcpuset_atomic_clear(kcpuset *kcp, unsigned cpu)
{
    cpu_bit bit(cpu);
    atomic_and_uint(&kcp->bits[bit.j], ~bit.mask);
}

void kcpuset_atomicly_merge(kcpuset *a, const kcpuset *b)
{
    // Words that would add nothing are skipped, which saves an atomic write to shared memory.
    for (unsigned j = 0; j < KC_NFIELDS; j++) {
        if (b->bits[j])
            atomic_or_uint(&a->bits[j], b->bits[j]);
    }
}

void kcpuset_atomicly_intersect(kcpuset *a, const kcpuset *b)
{
    // No word may be skipped here: a zero word in `b` has to clear the one in `a`.
    for (unsigned j = 0; j < KC_NFIELDS; j++)
        atomic_and_uint(&a->bits[j], b->bits[j]);
}

void kcpuset_atomicly_remove(kcpuset *a, const kcpuset *b)
{
    for (unsigned j = 0; j < KC_NFIELDS; j++) {
        if (b->bits[j])
            atomic_and_uint(&a->bits[j], ~b->bits[j]);
    }
}
