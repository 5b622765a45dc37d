/* The names of threads. They are changed with the thread locked, so that readers see whole ones. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/process/proc.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/thread/syscalls.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include <utility>

/* 0: the caller. */
static lwp *find_target(lwp *l, lwpid_t target) REQUIRES(l->l_proc->p_lock)
{
    return target == 0 ? l : lwp_find(l->l_proc, target);
}

static void free_name(char *name)
{
    if (name)
        kmem_free_array(name, LWP_NAME_SIZE);
}

/* What is to be freed afterwards: the old name, or the new one if there is no such thread. */
static int change_name(lwp *l, lwpid_t target, char **name)
{
    mutex_guard guard(*l->l_proc->p_lock);

    lwp *named = find_target(l, target);
    if (!named)
        return ESRCH;
    lwp_lock(named);
    std::swap(named->l_name, *name);
    lwp_unlock(named);
    return 0;
}

int sys__lwp_setname(lwp *l, const sys__lwp_setname_args *uap, register_t *)
{
    auto *name = kmem_alloc_array<char>(LWP_NAME_SIZE);

    int error = copyinstr(uap->name, name, LWP_NAME_SIZE, nullptr);
    if (error == ENAMETOOLONG) {
        name[LWP_NAME_SIZE - 1] = '\0';
        error = 0;
    }
    if (error == 0)
        error = change_name(l, uap->target, &name);
    free_name(name);
    return error;
}

int sys__lwp_getname(lwp *l, const sys__lwp_getname_args *uap, register_t *)
{
    char name[LWP_NAME_SIZE] = "";
    {
        mutex_guard guard(*l->l_proc->p_lock);
        lwp *named = find_target(l, uap->target);
        if (!named)
            return ESRCH;
        lwp_lock(named);
        if (named->l_name)
            strlcpy(name, named->l_name, sizeof(name));
        lwp_unlock(named);
    }
    return copyoutstr(name, uap->name, uap->len < sizeof(name) ? uap->len : sizeof(name), nullptr);
}
