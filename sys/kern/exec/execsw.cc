/*
 * The program formats, and the room for the arguments of programs that are about to start. Others
 * wait for that room, so it is only used between the old program's memory and the new one's stack;
 * and as the old memory may be a file of a server that is silent, no user can have all of it.
 *
 * `exec_lock` guards the formats: each exec holds it for reading from the first look at the file
 * until the program is there.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/auth/cred.h"
#include "kern/base/assert.h"
#include "kern/exec/exec.h"
#include "kern/exec/exec_image.h"
#include "kern/hook/hooks.h"
#include "kern/hook/module.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/list.h"
#include "lib/libkern/minmax.h"
#include "uvm/map/km.h"
#include <initializer_list>

namespace
{

struct exec_entry {
    list_link<exec_entry> ex_list;
    const execsw *ex_sw;
};

struct argument_area {
    char strings[ARG_MAX];
};

} // namespace

constinit const execsw **exec_formats = nullptr;
constinit std::size_t exec_maxhdrsz = sizeof(int);

/* The newest first. */
static constinit list<exec_entry, &exec_entry::ex_list> ex_head GUARDED_BY(exec_lock);
static constinit int nexecs GUARDED_BY(exec_lock) = 0;
static constinit vm_map *exec_map = nullptr;
static constinit pool_of<argument_area> exec_pool = {};

/* The last few are for the superuser alone, and no other user has more than this. */
static constexpr int AREAS_OF_SUPERUSER = 2, AREAS_OF_USER = maxexec / 2;
static constinit kmutex areas_lock = {};
static constinit kcondvar areas_cv = {};
static constinit int areas_used GUARDED_BY(areas_lock) = 0;

static void *exec_pool_alloc(pool *, unsigned flags)
{
    const uvm_flag_t wait = flags & PR_NOWAIT ? uvm_flag_t{UVM_KMF_NOWAIT} : UVM_KMF_WAITVA;
    return reinterpret_cast<void *>(
        uvm_km_alloc(exec_map, sizeof(argument_area), 0, UVM_KMF_PAGEABLE | wait));
}

static void exec_pool_free(pool *, void *area)
{
    uvm_km_free(exec_map, reinterpret_cast<vaddr_t>(area), sizeof(argument_area), UVM_KMF_PAGEABLE);
}

static constinit pool_allocator exec_palloc = {
    .pa_alloc = exec_pool_alloc, .pa_free = exec_pool_free, .pa_pagesz = sizeof(argument_area)};

static bool may_have_area(const uidinfo *user, bool is_superuser) REQUIRES(areas_lock)
{
    return is_superuser
               ? areas_used < maxexec
               : areas_used < maxexec - AREAS_OF_SUPERUSER && user->ui_execcnt < AREAS_OF_USER;
}

int exec_get_arguments(lwp *l, char **strings, uidinfo **user)
{
    const bool is_superuser = kauth_cred_geteuid(cred_of(l)) == 0;

    *user = uid_find(kauth_cred_getuid(cred_of(l)));
    {
        mutex_guard guard(areas_lock);
        while (!may_have_area(*user, is_superuser))
            if (int error = cv_wait_sig(&areas_cv, &areas_lock))
                return error;
        areas_used++;
        (*user)->ui_execcnt++;
    }
    *strings = pool_get(&exec_pool, PR_WAITOK)->strings;
    uvm_km_drop_swapped(vaddr_t(*strings), ARG_MAX);
    return 0;
}

void exec_put_arguments(char *strings, uidinfo *user)
{
    pool_put(&exec_pool, reinterpret_cast<argument_area *>(strings));
    mutex_guard guard(areas_lock);
    areas_used--;
    user->ui_execcnt--;
    cv_broadcast(&areas_cv);
}

static void create_argument_areas()
{
    vaddr_t start = vm_map_min(kernel_map), end;

    rw_init(&exec_lock);
    mutex_init(&areas_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&areas_cv, "execargs");
    exec_map = uvm_km_suballoc(kernel_map, &start, &end, maxexec * sizeof(argument_area),
                               VM_MAP_PAGEABLE, false, nullptr);
    pool_init(&exec_pool,
              {.name = "execargs", .flags = PR_NOALIGN | PR_NOTOUCH, .allocator = &exec_palloc});
    pool_sethardlimit(&exec_pool, maxexec, "should not happen", 0);
}

static void sort_formats() REQUIRES(exec_lock)
{
    int count = 0;
    for (const exec_entry &entry : ex_head) {
        const exec_priority priority = entry.ex_sw->es_prio;
        if (priority != EXECSW_PRIO_ANY && priority != EXECSW_PRIO_FIRST &&
            priority != EXECSW_PRIO_LAST)
            panic("%s", __func__);
        count++;
    }

    /* From the back to the front, so that within a priority those come first that are older. */
    auto sorted = kmem_alloc_array<const execsw *>(count + 1);
    std::size_t header = sizeof(int);
    int place = count;
    for (exec_priority priority : {EXECSW_PRIO_LAST, EXECSW_PRIO_ANY, EXECSW_PRIO_FIRST})
        for (const exec_entry &entry : ex_head)
            if (entry.ex_sw->es_prio == priority) {
                sorted[--place] = entry.ex_sw;
                header = max(header, entry.ex_sw->es_hdrsz);
            }
    sorted[count] = nullptr;
    if (exec_formats)
        kmem_free_array(exec_formats, nexecs + 1);
    exec_formats = sorted;
    exec_maxhdrsz = header;
    nexecs = count;
}

/* The first time nobody else runs, and there is no lock yet. */
void exec_init(int first) UNCHECKED_LOCKS
{
    if (first)
        create_argument_areas();
    else
        KASSERT(rw_write_held(&exec_lock));
    sort_formats();
}

static bool is_registered(const execsw &format) REQUIRES(exec_lock)
{
    for (const exec_entry &entry : ex_head)
        if (entry.ex_sw->es_makecmds == format.es_makecmds &&
            entry.ex_sw->es_probe == format.es_probe && entry.ex_sw->es_emul == format.es_emul)
            return true;
    return false;
}

int exec_add(const execsw *formats, int count)
{
    if (count == 0)
        return 0;
    const exec_lock_alone guard;
    for (int i = 0; i < count; i++)
        if (is_registered(formats[i]))
            return EEXIST;
    for (int i = 0; i < count; i++) {
        auto entry = kmem_new<exec_entry>();
        entry->ex_sw = &formats[i];
        ex_head.push_front(entry);
    }
    exec_init(0);
    return 0;
}

static bool is_used(const execsw *formats, int count)
{
    mutex_guard guard(proc_lock);
    for (auto *processes : {&allproc, &zombproc})
        for (const proc &p : *processes)
            if ((p.p_flag & PK_MARKER) == 0 && p.p_execsw >= formats &&
                p.p_execsw < formats + count)
                return true;
    return false;
}

int exec_remove(const execsw *formats, int count)
{
    if (count == 0)
        return 0;
    const exec_lock_alone guard;
    if (is_used(formats, count))
        return EBUSY;
    for (exec_entry *entry = ex_head.first(), *next; entry; entry = next) {
        next = ex_head.next(entry);
        if (entry->ex_sw < formats || entry->ex_sw >= formats + count)
            continue;
        ex_head.remove(entry);
        kmem_delete(entry);
    }
    exec_init(0);
    return 0;
}

static int control_format(modcmd_t command, const execsw *format)
{
    switch (command) {
    case MODULE_CMD_INIT:
        return exec_add(format, 1);
    case MODULE_CMD_FINI:
        return exec_remove(format, 1);
    default:
        return ENOTTY;
    }
}

static int exec_elf32_modcmd(modcmd_t command, void *)
{
    return control_format(command, &exec_elf32_execsw);
}

/* Scripts have no processes of their own, so nobody would see that the format is needed. */
static int exec_script_modcmd(modcmd_t command, void *)
{
    return command == MODULE_CMD_AUTOUNLOAD ? EBUSY : control_format(command, &exec_script_execsw);
}

constinit const modinfo exec_elf32_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_EXEC,
    .mi_modcmd = exec_elf32_modcmd,
    .mi_name = "exec_elf32",
};
constinit const modinfo exec_script_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_EXEC,
    .mi_modcmd = exec_script_modcmd,
    .mi_name = "exec_script",
};
