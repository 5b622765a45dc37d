/*
 * Words that a thread holds when it ends. The program keeps a list of them in its own memory, so
 * nothing there is to be trusted: what makes no sense is left alone, and the walk has an end.
 */
#include "kern/base/printf.h"
#include "kern/futex/futex.h"
#include "kern/futex/futex_impl.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "kern/time/timer/ratecheck.h"
#include "machine/copy.h"
#include "uvm/uio.h"
#include <utility>

static constexpr int FUTEX_ROBUST_LIST_LIMIT = 2048; /* a list may be a ring */

/* Wake one who waits for the word. Words that outlive their owner are found by all who share it. */
static void wake_next_owner(futex_word word)
{
    futex_key key;

    if (key.find(word, true) == 0)
        futex_wake_at(key, 1, FUTEX_BITSET_MATCH_ANY);
}

/* False: the word is not the thread's. */
static bool mark_owner_died(futex_word word, std::uint32_t owner, std::uint32_t *before)
{
    if (ufetch_32(word, before))
        return false;
    while ((*before & FUTEX_TID_MASK) == owner) {
        std::uint32_t found;
        if (ucas_32(word, *before, *before | FUTEX_OWNER_DIED, &found))
            return false;
        if (found == *before)
            return true;
        *before = found;
    }
    return false;
}

static void release_futex(futex_word word, std::uint32_t owner, bool pending)
{
    std::uint32_t value;

    if (word.address() % sizeof(value) != 0 || ufetch_32(word, &value))
        return;
    /* Released already, but perhaps nobody was woken. */
    if (pending && (value & ~FUTEX_WAITERS) == 0) {
        wake_next_owner(word);
        return;
    }
    if (mark_owner_died(word, owner, &value) && (value & FUTEX_WAITERS))
        wake_next_owner(word);
}

static vaddr_t without_mark(std::uint32_t link)
{
    return link & ~std::uint32_t{1};
}

static void complain_of_list(const lwp *l, const char *what)
{
    static constexpr timeval interval = {10, 0};
    static constinit timeval last_complaint = {};
    const proc *p = l->l_proc;

    if (!ratecheck(&last_complaint, &interval))
        return;
    printf("WARNING: pid %d (%s) lwp %d: %s\n", p->p_pid, p->p_comm, l->l_lid, what);
}

void futex_release_all_lwp(lwp *l)
{
    const vaddr_t address = std::exchange(l->l_robust_head, 0);
    robust_list_head head;

    if (address == 0)
        return;
    KASSERT((l->l_lid & FUTEX_TID_MASK) == std::uint32_t(l->l_lid));
    if (copyin(user_ptr<const robust_list_head>(address), &head)) {
        complain_of_list(l, "unmapped robust futex list head");
        return;
    }

    const vaddr_t pending = without_mark(head.pending_list);
    vaddr_t entry = without_mark(head.list.next);
    int left = FUTEX_ROBUST_LIST_LIMIT;
    for (; entry != address && left > 0; left--) {
        /* First: the next owner may take the entry into a list of his own at once. */
        std::uint32_t next;
        const bool is_last = ufetch_32(futex_word(entry), &next) != 0;
        if (entry != pending)
            release_futex(futex_word(entry + head.futex_offset), l->l_lid, false);
        if (is_last)
            break;
        entry = without_mark(next);
        preempt_point();
    }
    if (left == 0)
        complain_of_list(l, "exhausted robust futex limit");
    if (pending)
        release_futex(futex_word(pending + head.futex_offset), l->l_lid, true);
}
