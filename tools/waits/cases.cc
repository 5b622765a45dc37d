/*
 * A kernel for cases_test. Somebody waits for memory with each of the locks; those without whom
 * none comes free need some of them, in different ways. And soft interrupts do what is for threads.
 */
#include "kern/hook/moments.h"

struct kmutex {
    int owner;
};

extern "C" {
void mutex_enter(kmutex *);
void mutex_exit(kmutex *);
bool mutex_tryenter(kmutex *);
void *kmem_alloc(unsigned size, unsigned flags);
void *kmem_intr_alloc(unsigned size, unsigned flags);
void kmem_free(void *, unsigned size);
int copyin(const void *user, void *kernel, unsigned length);
void *softint_establish(unsigned flags, void (*function)(void *), void *argument);
}

static kmutex taken, taken_by_list, taken_by_pointer, taken_by_fault, behind, far_behind;
static kmutex after_release, tried, beside, only_held;

static void take(kmutex *lock)
{
    mutex_enter(lock);
    mutex_exit(lock);
}

/* Those who end. */

static void look_upward(proc *)
{
    take(&taken_by_list);
}

static void look_at_thread()
{
    take(&taken_by_pointer);
}

constinit process_call *const at_exit[] = {look_upward, nullptr};
constinit plain_call *const thread_looker = look_at_thread;

extern "C" int uvm_fault_internal()
{
    take(&taken_by_fault);
    return 0;
}

static void release_memory() {}

void exit1(proc *p)
{
    int word;

    take(&taken);
    if (mutex_tryenter(&tried))
        mutex_exit(&tried);
    call_all(at_exit, p);
    thread_looker();
    copyin(p, &word, sizeof(word));
    release_memory();
    take(&after_release);
}

/* Who has the first lock waits for the second one, and who has that, for the third. */

void go_behind()
{
    mutex_enter(&taken);
    take(&behind);
    mutex_exit(&taken);
    take(&beside);
}

void go_further()
{
    mutex_enter(&behind);
    take(&far_behind);
    mutex_exit(&behind);
}

/* Somebody waits for memory with each of these. */

#define WAITS_WITH(lock)                                                                           \
    void wait_with_##lock()                                                                        \
    {                                                                                              \
        mutex_enter(&lock);                                                                        \
        kmem_alloc(1, 1);                                                                          \
        mutex_exit(&lock);                                                                         \
    }
WAITS_WITH(taken)
WAITS_WITH(taken_by_list)
WAITS_WITH(taken_by_pointer)
WAITS_WITH(taken_by_fault)
WAITS_WITH(far_behind)
WAITS_WITH(after_release)
WAITS_WITH(tried)
WAITS_WITH(beside)
WAITS_WITH(only_held)

/* In soft interrupts. */

static void free_there(void *p)
{
    kmem_free(p, 1);
}

static void free_below(void *p)
{
    free_there(p);
}

static void wait_there(void *)
{
    kmem_intr_alloc(1, 1);
}

static void try_there(void *)
{
    kmem_intr_alloc(1, 2);
}

static void *allocate(unsigned flags)
{
    return kmem_intr_alloc(1, flags);
}

static void wait_by_another(void *)
{
    allocate(1);
}

static void try_by_another(void *)
{
    allocate(2);
}

static void establish(void (*function)(void *))
{
    softint_establish(0, function, nullptr);
}

void establish_all()
{
    softint_establish(0, free_below, nullptr);
    softint_establish(0, try_there, nullptr);
    softint_establish(0, wait_by_another, nullptr);
    softint_establish(0, try_by_another, nullptr);
    establish(wait_there);
}
