/*
 * Keeps the set of media an interface supports, which one is selected, and the ioctls that read
 * and change the selection. Drivers fill the set after ifmedia_init() or ifmedia_init_with_lock()
 * and empty it with ifmedia_fini(). A set uses either the driver's mutex or its own; ifm_legacy is
 * nonzero for its own, and media_guard picks the way of locking by it. Selecting matches a word
 * against the entries, stores the match and calls the driver back, undoing the change if that
 * fails. Memory is allocated and freed outside the lock.
 */
#include "net/interface/ioctl/media.h"
#include "abi/errno.h"
#include "abi/if.h"
#include "abi/sockio.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "kern/sched/preempt.h"
#include "lib/libkern/minmax.h"
#include "machine/copy.h"
#include "net/interface/if.h"
#include <utility>

/* The set's lock for a scope: its own, which may be held already, or the driver's. */
class SCOPED_GUARD media_guard
{
public:
    explicit media_guard(ifmedia *ifm) ACQUIRES(ifm->ifm_mtx) : ifm_(ifm)
    {
        // A set's own lock may be taken again by its holder. The driver's mutex is taken plainly,
        // so a nested guard on such a set would deadlock.
        if (ifm->ifm_legacy)
            ifmedia_lock_for_legacy(ifm);
        else
            mutex_enter(ifm->ifm_mtx);
    }
    ~media_guard() RELEASES()
    {
        if (ifm_->ifm_legacy)
            ifmedia_unlock_for_legacy(ifm_);
        else
            mutex_exit(ifm_->ifm_mtx);
    }
    media_guard(const media_guard &) = delete;
    media_guard &operator=(const media_guard &) = delete;

private:
    ifmedia *ifm_;
};

/*
 * Whoever else holds the mutex does so on this CPU only if the word says so. It is taken once and
 * counted from then on.
 */
void ifmedia_lock_for_legacy(ifmedia *ifm) UNCHECKED_LOCKS
{
    const auto cpu = reinterpret_cast<std::uintptr_t>(curcpu());
    std::uintptr_t count = 1;

    // Success means nobody held it, and the count starts at 1. Failure leaves two cases: this CPU
    // holds it further up the call chain, or another one does.
    if (!mutex_tryenter(ifm->ifm_mtx)) {
        // Keeps the thread on this CPU while the word is compared with it.
        const kpreempt_guard on_this_cpu;
        if ((ifm->ifm_legacy & IFM_L_CPU_MASK) == cpu) {
            count = (ifm->ifm_legacy & IFM_L_COUNT_MASK) + 1;
            KASSERT(count <= IFM_L_COUNT_MASK);
        } else {
            mutex_enter(ifm->ifm_mtx);
        }
    }
    // Written with the mutex held. The word joins the owner's CPU and the depth: a second entry on
    // the same CPU leaves cpu | 2, and the first unlock makes that cpu | 1.
    ifm->ifm_legacy = cpu | count;
}

/* See ifmedia_lock_for_legacy(). */
void ifmedia_unlock_for_legacy(ifmedia *ifm) UNCHECKED_LOCKS
{
    const std::uintptr_t count = ifm->ifm_legacy & IFM_L_COUNT_MASK;

    KASSERT((ifm->ifm_legacy & IFM_L_CPU_MASK) == reinterpret_cast<std::uintptr_t>(curcpu()));
    KASSERT(count != 0);
    if (count > 1) {
        ifm->ifm_legacy--;
        return;
    }
    // Must come before mutex_exit(), after which another CPU may write its own mark here. The
    // value is nonzero, so the set still counts as one with its own lock.
    ifm->ifm_legacy = IFM_L_OWNLOCK;
    mutex_exit(ifm->ifm_mtx);
}

void ifmedia_init_with_lock(ifmedia *ifm, int dontcare, int (*change)(ifnet *),
                            void (*status)(ifnet *, if_media_request *), kmutex *lock) HAS_IT_ALONE
{
    ifm->ifm_mtx = lock ? lock : mutex_obj_alloc(MUTEX_DEFAULT, IPL_VM);
    ifm->ifm_dontcare = dontcare;
    ifm->ifm_word = IFM_NONE;
    ifm->ifm_current = nullptr;
    ifm->ifm_entries.init();
    ifm->ifm_change_cb = change;
    ifm->ifm_status_cb = status;
    // Records who owns the mutex: ifmedia_fini() frees it if this is nonzero, and leaves a
    // driver's mutex alone.
    ifm->ifm_legacy = lock ? 0 : std::uintptr_t{IFM_L_OWNLOCK};
}

void ifmedia_init(ifmedia *ifm, int dontcare, int (*change)(ifnet *),
                  void (*status)(ifnet *, if_media_request *))
{
    ifmedia_init_with_lock(ifm, dontcare, change, status, nullptr);
}

void ifmedia_fini(ifmedia *ifm)
{
    // Needs the lock, and therefore comes before the mutex is freed.
    ifmedia_removeall(ifm);
    if (ifm->ifm_legacy) {
        KASSERT(ifm->ifm_legacy == IFM_L_OWNLOCK);
        mutex_obj_free(ifm->ifm_mtx);
    }
    ifm->ifm_legacy = 0;
    ifm->ifm_mtx = nullptr;
}

static unsigned instance_of(int word)
{
    // Made unsigned before the shift: in a word with its top bit set, the sign would otherwise be
    // drawn into the number and no instance would compare equal.
    return unsigned(word) >> IFM_INST_SHIFT;
}

static ifmedia_entry *create_entry(int word, int data, void *aux)
{
    auto entry = kmem_new<ifmedia_entry>();
    entry->ifme_word = word;
    entry->ifme_data = data;
    entry->ifme_aux = aux;
    return entry;
}

void ifmedia_add(ifmedia *ifm, int word, int data, void *aux)
{
    // Allocated before the lock is taken, as the allocation may sleep.
    ifmedia_entry *entry = create_entry(word, data, aux);
    const media_guard guard(ifm);
    ifm->ifm_entries.push_back(entry);
}

void ifmedia_list_add(ifmedia *ifm, const ifmedia_entry *array, int count)
{
    // The entries are copied, so the array remains the caller's. The lock is taken anew for each,
    // and others can see a partly filled set.
    for (int i = 0; i < count; i++)
        ifmedia_add(ifm, array[i].ifme_word, array[i].ifme_data, array[i].ifme_aux);
}

void ifmedia_delete_instance(ifmedia *ifm, int instance)
{
    // Collects the removed entries, so that they are freed after the guard has released the lock.
    decltype(ifmedia::ifm_entries) gone;
    {
        const media_guard guard(ifm);
        for (ifmedia_entry &entry : ifm->ifm_entries) {
            if (instance != IFM_INST_ANY && instance_of(entry.ifme_word) != unsigned(instance))
                continue;
            // ifm_current points into the list and must not outlive its entry. The word is reset
            // with it.
            if (ifm->ifm_current == &entry) {
                ifm->ifm_current = nullptr;
                ifm->ifm_word = IFM_NONE;
            }
            ifm->ifm_entries.remove(&entry);
            gone.push_back(&entry);
        }
    }
    while (ifmedia_entry *entry = gone.pop_front())
        kmem_delete(entry);
}

void ifmedia_removeall(ifmedia *ifm)
{
    ifmedia_delete_instance(ifm, IFM_INST_ANY);
}

/* Of several that match, the first one. */
static ifmedia_entry *match_media(const ifmedia *ifm, int word, int dontcare) REQUIRES(ifm->ifm_mtx)
{
    ifmedia_entry *found = nullptr;
    for (ifmedia_entry &entry : ifm->ifm_entries) {
        // The exclusive or leaves the bits in which the two differ; those in dontcare are then
        // forgiven. 0x25 and 0x26 differ in 0x3, so they match only if dontcare covers both of
        // these bits.
        if ((word ^ entry.ifme_word) & ~dontcare)
            continue;
        // A second match is merely reported; the entry found first is still returned.
        if (found) {
            printf("ifmedia_match: multiple match for 0x%x/0x%x, selected instance %d\n", word,
                   ~dontcare, int(instance_of(found->ifme_word)));
            break;
        }
        found = &entry;
    }
    return found;
}

ifmedia_entry *ifmedia_match(ifmedia *ifm, int word, int dontcare)
{
    const media_guard guard(ifm);
    // The lock is released on return, so the entry is valid just as long as nobody deletes it from
    // the set.
    return match_media(ifm, word, dontcare);
}

static bool select_medium(ifmedia *ifm, int word) REQUIRES(ifm->ifm_mtx)
{
    // Without a match the former selection stays. ifm_word is not touched here; set_medium()
    // records the word that was asked for.
    ifmedia_entry *found = match_media(ifm, word, ifm->ifm_dontcare);
    if (found)
        ifm->ifm_current = found;
    return found;
}

/* An interface always has a medium, if need be none of its type. */
void ifmedia_set(ifmedia *ifm, int word)
{
    {
        const media_guard guard(ifm);
        if (select_medium(ifm, word))
            return;
    }
    printf("ifmedia_set: no match for 0x%x/0x%x\n", word, ~ifm->ifm_dontcare);

    // Keeps the type of the requested word and replaces the rest with IFM_NONE. The lock is not
    // held during the allocation.
    ifmedia_entry *none = create_entry((word & IFM_TYPE_MASK) | IFM_NONE, 0, nullptr);
    {
        const media_guard guard(ifm);
        // The set may hold such an entry already, or have gained one while it was unlocked. Then
        // that one is selected and the new one is freed below.
        if (!select_medium(ifm, none->ifme_word)) {
            ifm->ifm_entries.push_back(none);
            // The list owns the entry now; the null keeps it from being freed at the end.
            ifm->ifm_current = std::exchange(none, nullptr);
        }
    }
    if (none)
        kmem_delete(none);
}

int ifmedia_change(ifmedia *ifm, ifnet *ifp)
{
    // A set without a callback cannot be changed; set_medium() takes the -1 as a failure and
    // restores the old selection.
    if (!ifm->ifm_change_cb)
        return -1;
    if (!ifm->ifm_legacy) {
        // With a driver's mutex the caller must hold it already.
        KASSERT(mutex_owned(ifm->ifm_mtx));
        return ifm->ifm_change_cb(ifp);
    }
    // set_medium() comes here with its own guard in place, so the lock is entered a second time
    // and its count goes to 2.
    const media_guard guard(ifm);
    return ifm->ifm_change_cb(ifp);
}

/* What kind of medium a word names, without the connector and other properties. */
static int subtype_of(int word)
{
    // Ethernet has subtype bits in IFM_ETH_XTYPE as well; without them, different media could look
    // alike.
    const bool ethernet = (word & IFM_TYPE_MASK) == IFM_ETHER;
    return word & (ethernet ? IFM_SUBTYPE_MASK | IFM_ETH_XTYPE : int{IFM_SUBTYPE_MASK});
}

static int set_medium(ifnet *ifp, ifmedia *ifm, int word)
{
    const media_guard guard(ifm);
    ifmedia_entry *wanted = match_media(ifm, word, ifm->ifm_dontcare);
    if (!wanted)
        return EINVAL;
    // Nothing to do if word and entry are both unchanged. A word of subtype 0 goes to the driver
    // even then.
    if (subtype_of(word) != 0 && word == ifm->ifm_word && wanted == ifm->ifm_current)
        return 0;

    // Stored before the callback, so that the driver finds the new selection in the set. Both old
    // values are kept to undo it.
    ifmedia_entry *const old = std::exchange(ifm->ifm_current, wanted);
    const int old_word = std::exchange(ifm->ifm_word, word);
    int error = ifmedia_change(ifm, ifp);
    if (error) {
        ifm->ifm_current = old;
        ifm->ifm_word = old_word;
    }
    return error;
}

/* Up to `room` of the words, and how many there are. */
static int list_words(ifmedia *ifm, std::int32_t *words, int room)
{
    const media_guard guard(ifm);
    int count = 0;
    for (const ifmedia_entry &entry : ifm->ifm_entries) {
        // Goes on counting past the room, so a null array with room 0 gives the number alone.
        if (count < room)
            words[count] = entry.ifme_word;
        count++;
    }
    return count;
}

/* Others configure the interface meanwhile: the caller has a reference to it. */
static int copy_words_out(ifnet *ifp, const std::int32_t *words, int count, user_ptr<void> to)
    LETS_GO(ifp->if_ioctl_lock)
{
    // copyout() may sleep on a page fault and must not hold up others on this lock. It is taken
    // again after a failure too, as callers expect it held.
    mutex_exit(ifp->if_ioctl_lock);
    const int error = copyout(words, to, count * sizeof(*words));
    mutex_enter(ifp->if_ioctl_lock);
    return error;
}

static int get_media(ifnet *ifp, ifmedia *ifm, if_media_request *request)
    LETS_GO(ifp->if_ioctl_lock)
{
    // Saved now, because ifm_count is overwritten with the number of words below.
    const int room = request->ifm_count;
    if (room < 0)
        return EINVAL;
    {
        const media_guard guard(ifm);
        request->ifm_current = ifm->ifm_current ? ifm->ifm_current->ifme_word : int{IFM_NONE};
        // The defaults are set before the driver's callback, which may replace them with the real
        // state.
        request->ifm_active = request->ifm_current;
        request->ifm_mask = ifm->ifm_dontcare;
        request->ifm_status = 0;
        if (ifm->ifm_status_cb)
            ifm->ifm_status_cb(ifp, request);
    }
    const int count = list_words(ifm, nullptr, 0);
    request->ifm_count = count;
    // With room 0 the caller just learns the count, and may ask again with a buffer of that size.
    const int listed = min(room, count);
    if (listed == 0)
        return 0;

    // Zeroed: if the set shrinks before the second pass, the words left over are 0 in the copy.
    auto words = kmem_zalloc_array<std::int32_t>(listed);
    request->ifm_count = list_words(ifm, words, listed);
    const int error = copy_words_out(ifp, words, listed, user_ptr<void>(request->ifm_ulist));
    kmem_free_array(words, listed);
    // E2BIG says that the set grew between the two passes, say from 3 words to 4. A small buffer
    // is no error: room for 2 of 3 words gets 2, and ifm_count says 3.
    return error == 0 && request->ifm_count > count ? E2BIG : error;
}

int ifmedia_ioctl(ifnet *ifp, ifreq *request, ifmedia *ifm, unsigned long command)
{
    if (!ifp || !request || !ifm)
        return EINVAL;
    switch (command) {
    case IFIOC_SETMEDIA:
        return set_medium(ifp, ifm, request->ifr_media);
    case IFIOC_GETMEDIA:
        return get_media(ifp, ifm, reinterpret_cast<if_media_request *>(request));
    default:
        return EINVAL;
    }
}

struct ifmedia_baudrate_description {
    int word;
    std::uint64_t rate;
};

static constexpr std::uint64_t MBIT = 1000000;
static constexpr std::uint64_t GBIT = 1000 * MBIT;

// Searched from the top, first match wins. Types need their own entries because subtype numbers
// repeat: 0x23 and 0x43 differ in the type alone.
static constexpr ifmedia_baudrate_description ifmedia_baudrate_descriptions[] = {
    /* Ethernet */
    {0x23, 10 * MBIT},
    {0x24, 10 * MBIT},
    {0x25, 10 * MBIT},
    {0x26, 100 * MBIT},
    {0x27, 100 * MBIT},
    {0x28, 100 * MBIT},
    {0x29, 100 * MBIT},
    {0x2a, 100 * MBIT},
    {0x2b, GBIT},
    {0x31, MBIT},
    {0x32, 10 * GBIT},
    {0x35, 2500 * MBIT},
    {0x3e, 5 * GBIT},
    {0x2036, 40 * GBIT},
    {0x2037, 40 * GBIT},
    {0x2038, 40 * GBIT},
    {0x2039, 40 * GBIT},
    {0x203a, 40 * GBIT},
    {0x203b, 40 * GBIT},
    {0x203c, 40 * GBIT},
    {0x203d, 40 * GBIT},
    {0x203e, 40 * GBIT},
    {0x6020, 400 * GBIT},
    /* Token ring */
    {0x43, 4 * MBIT},
    {0x44, 16 * MBIT},
    /* FDDI */
    {0x63, 100 * MBIT},
    /* Radio */
    {0x83, MBIT},
    {0x86, 5500000},
    {0x87, 11 * MBIT},
    {0x91, 54 * MBIT},
    {0x92, 72 * MBIT},
};

std::uint64_t ifmedia_baudrate(int word)
{
    for (const auto &one : ifmedia_baudrate_descriptions) {
        // Connector and option bits are ignored: 0x26 gives 100 * MBIT, with or without them.
        if (((word ^ one.word) & IFM_TYPE_MASK) == 0 && subtype_of(word) == subtype_of(one.word))
            return one.rate;
    }
    // No entry, so the rate is not known.
    return 0;
}
