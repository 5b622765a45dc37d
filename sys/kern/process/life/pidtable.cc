#include "kern/process/life/pidtable.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/sync/pserialize.h"
#include "kern/thread/lwp.h"
#include "machine/atomic.h"

/*
 * What a slot holds, told by the two low bits of the word. A free slot's word is its place in
 * the queue: the index of the next free slot, and above the table's mask the generation, which
 * the slot gave out last.
 */
enum slot_tag : std::uintptr_t {
    TAG_LWP = 0, /* null: kept for process 1 */
    TAG_FREE = 1,
    TAG_PROC = 2,
    TAG_MASK = 3,
};

struct pid_slot {
    std::uintptr_t pt_slot;
    pgrp *pt_pgrp;
    pid_t pt_pid; /* 0 when free */
};

static constexpr std::uintptr_t RESERVED = TAG_LWP;
static constexpr unsigned INITIAL_SIZE = 32;
static constexpr unsigned INITIAL_PID_MAX = 30000;

constinit pid_slot *pid_table = nullptr;
constinit unsigned pid_tbl_mask = 0;
constinit unsigned pid_max = INITIAL_PID_MAX;
constinit pserialize *proc_psz = nullptr;
static constinit unsigned next_free_pt = 0;
static constinit unsigned last_free_pt = 0;
static constinit unsigned pid_alloc_cnt = 0;
static constinit unsigned pid_alloc_lim = 0; /* the table doubles when it is reached */

static inline slot_tag slot_tag_of(std::uintptr_t word)
{
    /* A free slot's word uses the second bit for its number. */
    return word & TAG_FREE ? TAG_FREE : slot_tag(word & TAG_MASK);
}
static inline std::uintptr_t free_word(unsigned link)
{
    return std::uintptr_t{link} << 1 | TAG_FREE;
}
static inline unsigned link_of(std::uintptr_t word)
{
    return word >> 1;
}
static inline std::uintptr_t slot_word_of(lwp *l)
{
    return reinterpret_cast<std::uintptr_t>(l) | TAG_LWP;
}
static inline std::uintptr_t slot_word_of(proc *p)
{
    return reinterpret_cast<std::uintptr_t>(p) | TAG_PROC;
}
static inline lwp *lwp_of(std::uintptr_t word)
{
    return slot_tag_of(word) == TAG_LWP ? reinterpret_cast<lwp *>(word) : nullptr;
}
static inline proc *proc_of(std::uintptr_t word)
{
    return slot_tag_of(word) == TAG_PROC ? reinterpret_cast<proc *>(word & ~TAG_MASK) : nullptr;
}

static inline pid_slot *pid_slot_of(unsigned id)
{
    return &pid_table[id & pid_tbl_mask];
}

void pid_table_enter_first(proc *p, lwp *l, pgrp *group)
{
    KASSERT(p->p_pid == 0 && l->l_lid == 0);
    pid_table[0] = {slot_word_of(l), group, 0};
}

/*
 * Copy a slot to the larger table. Its number decides in which half it lands; the slot in the
 * other half is new and goes to the head of the free queue.
 */
static void spread(const pid_slot &old, unsigned index, unsigned old_size, pid_slot *table)
{
    const unsigned mask = 2 * old_size - 1;
    pid_slot copy = old;
    unsigned id = old.pt_pid;

    if (slot_tag_of(old.pt_slot) == TAG_FREE) {
        if (old.pt_pgrp) {
            id = old.pt_pgrp->pg_id;
            copy.pt_slot = free_word(id & ~mask);
        } else {
            id = (link_of(old.pt_slot) + old_size) & ~old_size;
            copy.pt_slot = free_word(id);
            id = (id & ~mask) | index;
        }
    }
    table[id & mask] = copy;

    const unsigned other = id ^ old_size;
    table[other & mask] = {free_word((other & ~mask) | next_free_pt), nullptr, 0};
    next_free_pt = other & mask;
}

static void expand_pid_table() LETS_GO(proc_lock)
{
    const unsigned old_size = pid_tbl_mask + 1;

    mutex_exit(&proc_lock);
    auto table = kmem_alloc_array<pid_slot>(2 * old_size);
    mutex_enter(&proc_lock);
    if (pid_tbl_mask + 1 != old_size) {
        /* Another thread was faster. */
        mutex_exit(&proc_lock);
        kmem_free_array(table, 2 * old_size);
        mutex_enter(&proc_lock);
        return;
    }

    pid_slot *old_table = pid_table;
    for (unsigned i = old_size; i-- > 0;)
        spread(old_table[i], i, old_size, table);

    /* A reader without the lock may combine the new table with the old mask, never reversed. */
    membar_producer();
    pid_table = table;
    membar_producer();
    pid_tbl_mask = 2 * old_size - 1;
    KASSERT(pid_tbl_mask <= 0x0fffffff);

    if (pid_tbl_mask > INITIAL_PID_MAX) {
        pid_max = 2 * pid_tbl_mask + 1;
        pid_alloc_lim |= pid_alloc_lim << 1;
    } else {
        pid_alloc_lim <<= 1;
    }

    mutex_exit(&proc_lock);
    pserialize_perform(proc_psz);
    kmem_free_array(old_table, old_size);
    mutex_enter(&proc_lock);
}

static pid_t alloc_slot(std::uintptr_t word, bool for_proc0) LETS_GO(proc_lock)
{
    KASSERT(mutex_owned(&proc_lock));
    for (;;) {
        if (pid_alloc_cnt >= pid_alloc_lim) {
            expand_pid_table();
            continue;
        }

        /* The first process gets number 1, however many threads process 0 has. */
        if (pid_table[1].pt_slot == RESERVED && !for_proc0) {
            KASSERT(slot_tag_of(word) == TAG_PROC);
            pid_table[1].pt_slot = word;
            return 1;
        }

        pid_slot *slot = &pid_table[next_free_pt];
        if (slot_tag_of(slot->pt_slot) != TAG_FREE || slot->pt_pgrp)
            panic("proc_alloc: slot busy");
        const unsigned link = link_of(slot->pt_slot);
        if ((link & pid_tbl_mask) == 0) { /* the queue is never left empty */
            expand_pid_table();
            continue;
        }

        unsigned id = (link & ~pid_tbl_mask) + pid_tbl_mask + 1 + next_free_pt;
        if (id > pid_max)
            id = next_free_pt;
        next_free_pt = link & pid_tbl_mask;
        slot->pt_slot = word;
        slot->pt_pid = id;
        pid_alloc_cnt++;
        return id;
    }
}

void pid_table_init()
{
    /* Slot 0 is process 0's. The first numbers would pass the limit, so they start over. */
    constexpr unsigned generation = (INITIAL_PID_MAX + INITIAL_SIZE) & ~(INITIAL_SIZE - 1);

    pid_table = kmem_alloc_array<pid_slot>(INITIAL_SIZE);
    pid_tbl_mask = INITIAL_SIZE - 1;
    for (unsigned i = 0; i < INITIAL_SIZE; i++)
        pid_table[i] = {free_word(generation | ((i + 1) & pid_tbl_mask)), nullptr, 0};
    next_free_pt = 1;
    last_free_pt = pid_tbl_mask;
    pid_alloc_lim = INITIAL_SIZE - 2;

    mutex_guard guard(proc_lock);
    if (alloc_slot(RESERVED, true) != 1)
        panic("failed to reserve PID 1 for init(8)");
}

/* To the end of the queue. */
static void append_free(pid_slot *slot)
{
    const unsigned index = slot - pid_table;
    pid_slot *last = &pid_table[last_free_pt];

    KASSERT((link_of(last->pt_slot) & pid_tbl_mask) == 0);
    last->pt_slot = free_word(link_of(last->pt_slot) | index);
    last_free_pt = index;
    pid_alloc_cnt--;
}

static void pid_free_slot(unsigned id, slot_tag tag) REQUIRES(proc_lock)
{
    pid_slot *slot = pid_slot_of(id);

    KASSERT(mutex_owned(&proc_lock));
    KASSERT(slot_tag_of(slot->pt_slot) == tag);
    KASSERT(slot->pt_pid == pid_t(id));
    slot->pt_pid = 0;
    slot->pt_slot = free_word(id & ~pid_tbl_mask);
    if (!slot->pt_pgrp)
        append_free(slot);
}

pid_t proc_alloc_pid(proc *p)
{
    return p->p_pid = alloc_slot(slot_word_of(p), p == &proc0);
}

void proc_free_pid(pid_t pid)
{
    pid_free_slot(pid, TAG_PROC);
}

int proc_alloc_lwpid(proc *p, lwp *l)
{
    mutex_guard guard(proc_lock);
    pid_slot *slot = pid_slot_of(p->p_pid);

    /* Lookups without the lock must see all of a thread that they find. */
    if (slot->pt_slot == slot_word_of(p)) {
        KASSERT(slot->pt_pid == p->p_pid);
        l->l_lid = p->p_pid;
        membar_producer();
        slot->pt_slot = slot_word_of(l);
    } else {
        membar_producer();
        l->l_lid = alloc_slot(slot_word_of(l), p == &proc0);
    }
    return l->l_lid;
}

void proc_free_lwpid(proc *p, lwpid_t lid)
{
    if (lid != p->p_pid) {
        pid_free_slot(lid, TAG_LWP);
        return;
    }
    pid_slot *slot = pid_slot_of(lid);
    KASSERT(slot_tag_of(slot->pt_slot) == TAG_LWP && slot->pt_pid == lid);
    slot->pt_slot = slot_word_of(p);
}

/* The process that the number belongs to, or that a thread of the number belongs to. */
static proc *find_process(pid_t id, bool any_thread)
{
    if (id < 0)
        return nullptr;
    const pid_slot *slot = pid_slot_of(id);

    if (proc *p = proc_of(slot->pt_slot))
        return p->p_pid == id ? p : nullptr;
    lwp *l = lwp_of(slot->pt_slot);
    if (!l || slot->pt_pid != id)
        return nullptr;
    return any_thread || l->l_proc->p_pid == id ? l->l_proc : nullptr;
}

static proc *if_alive(proc *p)
{
    return p && (p->p_stat == SACTIVE || p->p_stat == SSTOP) ? p : nullptr;
}

proc *proc_find_raw(pid_t pid)
{
    KASSERT(mutex_owned(&proc_lock));
    return find_process(pid, false);
}

proc *proc_find(pid_t pid)
{
    return if_alive(proc_find_raw(pid));
}

proc *proc_find_lwpid(lwpid_t lid)
{
    KASSERT(mutex_owned(&proc_lock));
    return if_alive(find_process(lid, true));
}

/* In a read section of proc_psz. The thread may be anybody's, and gone at any moment. */
static lwp *find_thread(lwpid_t lid)
{
    const unsigned mask = *const_cast<volatile unsigned *>(&pid_tbl_mask);

    membar_consumer();
    const pid_slot *slot = &pid_table[lid & mask];
    return lid < 0 ? nullptr : lwp_of(*const_cast<const volatile std::uintptr_t *>(&slot->pt_slot));
}

static bool is_thread_of(const lwp *l, const proc *p, lwpid_t lid)
{
    return l->l_stat != LSIDL && l->l_proc == p && l->l_lid == lid;
}

lwp *proc_find_lwp(proc *p, lwpid_t lid)
{
    KASSERT(mutex_owned(p->p_lock));
    pserialize_read_guard section;
    lwp *l = find_thread(lid);

    return l && is_thread_of(l, p, lid) ? l : nullptr;
}

/* The tool has no name for the lock of a thread that is found. */
lwp *proc_find_lwp_unlocked(proc *p, lwpid_t lid) UNCHECKED_LOCKS
{
    KASSERT(pserialize_in_read_section());
    lwp *l = find_thread(lid);

    if (!l)
        return nullptr;
    lwp_lock(l);
    if (is_thread_of(l, p, lid))
        return l;
    lwp_unlock(l);
    return nullptr;
}

pgrp *pid_table_group(pid_t id)
{
    KASSERT(mutex_owned(&proc_lock));
    return id < 0 ? nullptr : pid_slot_of(id)->pt_pgrp;
}

void pid_table_set_group(pid_t id, pgrp *group)
{
    pid_slot *slot = pid_slot_of(id);

    if (slot->pt_pgrp)
        panic("enterpgrp: pgrp table slot in use");
    slot->pt_pgrp = group;
}

pgrp *pgrp_find(pid_t id)
{
    pgrp *group = pid_table_group(id);
    return group && group->pg_id == id && !group->pg_members.empty() ? group : nullptr;
}

void pg_remove(pid_t id)
{
    pid_slot *slot = pid_slot_of(id);

    KASSERT(mutex_owned(&proc_lock));
    slot->pt_pgrp = nullptr;
    if (slot_tag_of(slot->pt_slot) == TAG_FREE)
        append_free(slot);
}

static void print_group(const pgrp *group) SYSTEM_STANDS_STILL
{
    const session *s = group->pg_session;

    db_printf("\tsession %p, sid %d, count %d, login %s\n", (const void *)s, s->s_sid, s->s_count,
              s->s_login);
    db_printf("\tpgrp %p, pg_id %d, pg_jobc %d, members %p\n", (const void *)group, group->pg_id,
              group->pg_jobc, (void *)group->pg_members.first());
    for (const proc &p : group->pg_members)
        db_printf("\t\tpid %d addr %p pgrp %p %s\n", p.p_pid, (const void *)&p, (void *)p.p_pgrp,
                  p.p_comm);
}

void pidtbl_dump()
{
    db_printf("pid table %p size %x, next %x, last %x\n", (void *)pid_table, pid_tbl_mask + 1,
              next_free_pt, last_free_pt);
    for (unsigned i = 0; i <= pid_tbl_mask; i++) {
        const pid_slot &slot = pid_table[i];
        const bool is_free = slot_tag_of(slot.pt_slot) == TAG_FREE;
        if (is_free && !slot.pt_pgrp)
            continue;
        db_printf("  id %x: ", i);
        if (is_free) {
            db_printf("next %x use %x\n", link_of(slot.pt_slot) & pid_tbl_mask,
                      link_of(slot.pt_slot) & ~pid_tbl_mask);
        } else {
            const lwp *l = lwp_of(slot.pt_slot);
            const proc *p = l ? l->l_proc : proc_of(slot.pt_slot);
            db_printf("slotpid %d proc %p id %d (0x%x) %s\n", slot.pt_pid, (const void *)p,
                      p ? p->p_pid : 0, p ? p->p_pid : 0, p ? p->p_comm : "");
        }
        if (slot.pt_pgrp)
            print_group(slot.pt_pgrp);
    }
}
