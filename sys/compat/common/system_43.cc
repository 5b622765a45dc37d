/* Processes, limits, memory and the system itself, as up to release 4.3. */
#include "abi/mman.h"
#include "compat/common/emulation.h"
#include "compat/common/modules.h"
#include "compat/common/records.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/system.h"
#include "kern/base/version.h"
#include "kern/base/vm_param.h"
#include "kern/cpu/cpu.h"
#include "kern/cpu/model.h"
#include "kern/process/life/exit.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/syscall/module_call.h"
#include "kern/sysctl/base.h"
#include "kern/sysctl/sysctl.h"
#include "kern/sysctl/tree.h"
#include "kern/thread/head.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/mman/syscalls.h"

enum : int {
    KERN_HOSTNAME = 10,
    KERN_HOSTID = 11,
};

static int compat_43_sys_wait(lwp *, const void *, register_t *retval)
{
    // -1 asks for any child, and do_sys_wait puts the id of the one it found in its place.
    int pid = -1, status = 0;
    const int error = do_sys_wait(&pid, &status, 0, nullptr);

    // The program passes no pointer for the status, so it travels in the second return register.
    retval[0] = pid;
    retval[1] = status;
    return error;
}

static int compat_43_sys_getdtablesize(lwp *l, const void *, register_t *retval)
{
    proc *p = proc_of(l);
    // The limit is read under the process's lock, since another thread may be changing it. The
    // smaller number counts: a soft limit of 1024 with a maxfiles of 772 gives 772.
    mutex_guard guard(*p->p_lock);

    *retval = min(maxfiles, unsigned(p->p_limit->pl_rlimit[RLIMIT_NOFILE].rlim_cur));
    return 0;
}

static int compat_43_sys_gethostid(lwp *, const void *, register_t *retval)
{
    *retval = hostid;
    return 0;
}

struct compat_43_sys_sethostid_args {
    std::int32_t id;
};

static int compat_43_sys_sethostid(lwp *l, const compat_43_sys_sethostid_args *uap, register_t *)
{
    static constexpr int name[] = {CTL_KERN, KERN_HOSTID};

    /* The value is the kernel's, and so is the request then. */
    if (int error = sysctl_authorize(l, KAUTH_REQ_SYSTEM_SYSCTL_MODIFY))
        return error;
    // The last argument is null because the new value lies in kernel memory. The host name calls
    // below pass l instead, as their buffers belong to the program.
    return old_sysctl(name, 2, nullptr, nullptr, &uap->id, sizeof(uap->id), nullptr);
}

struct compat_43_hostname_args {
    user_ptr<char> name;
    std::uint32_t length;
};

static constexpr int hostname_path[] = {CTL_KERN, KERN_HOSTNAME};

static int compat_43_sys_gethostname(lwp *l, const compat_43_hostname_args *uap, register_t *)
{
    // The resulting length stays in this variable; the program gets the name alone.
    std::size_t length = uap->length;
    return old_sysctl(hostname_path, 2, uap->name.pointer(), &length, nullptr, 0, l);
}

static int compat_43_sys_sethostname(lwp *l, const compat_43_hostname_args *uap, register_t *)
{
    return old_sysctl(hostname_path, 2, nullptr, nullptr, uap->name.pointer(), uap->length, l);
}

/* What the system is, with the texts behind the record. ENOMEM: there is no room for all of it. */
static int tell_sysinfo(user_ptr<void> to, std::size_t *size)
{
    static constexpr struct {
        std::int32_t sysinfo43::*place;
        const char *text; /* null: the processor's name */
    } texts[] = {
        {&sysinfo43::machine, machine}, {&sysinfo43::model, nullptr},
        {&sysinfo43::ostype, ostype},   {&sysinfo43::osrelease, osrelease},
        {&sysinfo43::version, version}, {&sysinfo43::hostname, hostname},
    };
    std::size_t lengths[std::size(texts)], needed = sizeof(sysinfo43);
    const auto text_of = [](const auto &row) { return row.text ? row.text : cpu_getmodel(); };
    timeval boot;

    for (std::size_t i = 0; i < std::size(texts); i++) {
        // Measured once and used again for the copying, so that a text which changes in between,
        // as hostname may, cannot outgrow the space counted for it.
        lengths[i] = strlen(text_of(texts[i]));
        needed += lengths[i] + 1;
    }
    const std::size_t room = std::exchange(*size, needed);
    // A null pointer asks for the size alone.
    if (!to)
        return 0;
    if (room < needed)
        return ENOMEM;

    getmicroboottime(&boot);
    const auto memory = std::uint32_t(physmem * PAGE_SIZE);
    // The zeroed memory supplies the terminators, which the memcpy below leaves out.
    auto *answer = kmem_zalloc_array<char>(needed);
    auto *info = reinterpret_cast<sysinfo43 *>(answer);
    *info = {
        .ncpu = ncpu,
        .cpuspeed = 40,
        .physmem = memory,
        .usermem = memory,
        .pagesize = PAGE_SIZE,
        .osrevision = 199905,
        .posix1_version = 200112,
        .hz = hz,
        .profhz = stathz ?: hz,
        .ngroups = 16,
        .arg_max = 262144,
        .open_max = 128,
        .child_max = 160,
        .boottime = to_old<timeval50>(boot),
    };
    std::size_t at = sizeof(sysinfo43);
    // The places must be filled in after the assignment to *info, which sets them to 0. If machine
    // is "i386", its place is sizeof(sysinfo43) and that of model is sizeof(sysinfo43) + 5, for
    // four letters and a terminator.
    for (std::size_t i = 0; i < std::size(texts); i++) {
        info->*texts[i].place = int(at);
        memcpy(answer + at, text_of(texts[i]), lengths[i]);
        at += lengths[i] + 1;
    }
    // The error is kept until the buffer has been freed, with the same size it was allocated with.
    const int error = copyout(answer, to, needed);
    kmem_free_array(answer, needed);
    return error;
}

struct compat_43_sys_getkerninfo_args {
    std::int32_t op;
    user_ptr<void> buffer;
    user_ptr<std::int32_t> size;
    std::int32_t argument;
};

// Bits 8 to 15 of op choose the subject and the lowest byte a variety of it. What it calls gets
// the caller's size pointer, with the room on the way in and the answer's length on the way out.
static int tell_kerninfo(lwp *l, const compat_43_sys_getkerninfo_args *uap, std::size_t *size)
{
    const int op = uap->op;
    const auto sysctl = [=](std::initializer_list<int> name) {
        return old_sysctl(name.begin(), name.size(), uap->buffer.pointer(), size, nullptr, 0, l);
    };

    switch (op & 0xff00) {
    case 0x0000: /* processes */
        // Variety 0 takes no argument, so its name is one part shorter. op 3 with argument 7 gives
        // {CTL_KERN, 14, 3, 7}, while op 0 gives {CTL_KERN, 14, 0}.
        if ((op & 0xff) == 0)
            return sysctl({CTL_KERN, 14, 0});
        return sysctl({CTL_KERN, 14, op & 0xff, uap->argument});
    case 0x0100: /* routes */
        // Bits 16 to 23 supply one more part here: op 0x20103 gives {CTL_NET, 34, 0, 2, 3,
        // argument}.
        return sysctl({CTL_NET, 34, 0, op >> 16 & 0xff, op & 0xff, uap->argument});
    case 0x0200: /* vnodes */
        return sysctl({CTL_KERN, 13});
    case 0x0300: /* open files */
        return sysctl({CTL_KERN, 15});
    case 0x0400: /* load */
        return sysctl({CTL_VM, 1});
    case 0x0500: /* use of memory */
        return sysctl({CTL_VM, 2});
    case 0x0600: /* clock rates */
        return sysctl({CTL_KERN, 12});
    case 0x6500:
        return tell_sysinfo(uap->buffer, size);
    default:
        return EOPNOTSUPP;
    }
}

static int compat_43_sys_getkerninfo(lwp *l, const compat_43_sys_getkerninfo_args *uap,
                                     register_t *retval)
{
    std::int32_t room;

    // The size is required even when the buffer is null, because the length of the answer is
    // written there.
    if (!uap->size)
        return EINVAL;
    if (int error = copyin(uap->size, &room))
        return error;
    // Tested while still signed: converted to size_t, a negative number would pass for an enormous
    // room.
    if (room < 0 || room > 4096)
        return EINVAL;
    std::size_t size = room;
    // After an error the program's size is left as it was, even if tell_sysinfo has worked out how
    // much it needs.
    if (int error = tell_kerninfo(l, uap, &size))
        return error;
    *retval = int(size);
    // The length goes back twice, as the value of the call and in the program's variable.
    return copyout(int(size), uap->size);
}

struct compat_43_rlimit_args {
    std::int32_t which;
    user_ptr<rlimit43> limit;
};

static int compat_43_sys_getrlimit(lwp *l, const compat_43_rlimit_args *uap, register_t *)
{
    proc *p = proc_of(l);
    rlimit limit;

    // This has to come before which is used as an index; the cast makes negative numbers fail as
    // well.
    if (unsigned(uap->which) >= RLIM_NLIMITS)
        return EINVAL;
    {
        // The lock covers only the copy into limit. Writing to the program's memory can fault and
        // sleep, so that waits until the lock is released.
        mutex_guard guard(*p->p_lock);
        limit = p->p_limit->pl_rlimit[uap->which];
    }
    return copyout_old(limit, uap->limit);
}

static int compat_43_sys_setrlimit(lwp *l, const compat_43_rlimit_args *uap, register_t *)
{
    rlimit limit;
    // The old record is widened into a current one first, so dosetrlimit works on today's form
    // only.
    const int error = copyin_old<rlimit43>(uap->limit, &limit);
    return error ? error : dosetrlimit(l, proc_of(l), uap->which, &limit);
}

static int compat_43_sys_getpagesize(lwp *, const void *, register_t *retval)
{
    *retval = PAGE_SIZE;
    return 0;
}

struct compat_43_sys_mmap_args {
    user_ptr<void> address;
    std::uint32_t length;
    std::int32_t protection;
    std::int32_t flags;
    std::int32_t fd;
    std::int32_t offset;
};

static int compat_43_sys_mmap(lwp *l, const compat_43_sys_mmap_args *uap, register_t *retval)
{
    // Each row holds a mask, the value expected under it and the flag it adds; the empty row ends
    // the table. Read and execute have changed places since, so 0x6 becomes PROT_WRITE | PROT_READ
    // and does not mean the same today.
    static constexpr emul_flags_xtab protections[] = {
        {0x1, 0x1, PROT_EXEC},
        {0x2, 0x2, PROT_WRITE},
        {0x4, 0x4, PROT_READ},
        {},
    };
    // The first two rows test the same bit for 0 and 1, so one of them applies to whatever comes:
    // 0x12 gives MAP_SHARED | MAP_ANON, and 0x102 gives MAP_PRIVATE | MAP_ANON | MAP_FIXED.
    static constexpr emul_flags_xtab flags[] = {
        {0x10, 0x0, MAP_PRIVATE},
        {0x10, 0x10, MAP_SHARED},
        {0x20, 0x20, MAP_PRIVATE},
        {0x2, 0x2, MAP_ANON},
        {0x100, 0x100, MAP_FIXED},
        {0x800, 0x800, 0x80},
        {},
    };
    const sys_mmap_args now = {
        .addr = uap->address,
        .len = uap->length,
        .prot = int(emul_flags_translate(protections, uap->protection, nullptr)),
        .flags = int(emul_flags_translate(flags, uap->flags, nullptr)),
        .fd = uap->fd,
        .pad = 0,
        .pos = uap->offset,
    };
    return sys_mmap(l, &now, retval);
}

// This table and those below pair the number of a call with its function above; the empty entry
// marks the end, so it must stay last.
constinit const syscall_patch kern_exit_43_syscalls[] = {
    module_call<SYS_compat_43_wait, compat_43_sys_wait>,
    {},
};

constinit const syscall_patch kern_info_43_syscalls[] = {
    module_call<SYS_compat_43_getdtablesize, compat_43_sys_getdtablesize>,
    module_call<SYS_compat_43_gethostid, compat_43_sys_gethostid>,
    module_call<SYS_compat_43_gethostname, compat_43_sys_gethostname>,
    module_call<SYS_compat_43_getkerninfo, compat_43_sys_getkerninfo>,
    module_call<SYS_compat_43_sethostid, compat_43_sys_sethostid>,
    module_call<SYS_compat_43_sethostname, compat_43_sys_sethostname>,
    {},
};

constinit const syscall_patch kern_resource_43_syscalls[] = {
    module_call<SYS_compat_43_getrlimit, compat_43_sys_getrlimit>,
    module_call<SYS_compat_43_setrlimit, compat_43_sys_setrlimit>,
    {},
};

constinit const syscall_patch vm_43_syscalls[] = {
    module_call<SYS_compat_43_getpagesize, compat_43_sys_getpagesize>,
    module_call<SYS_compat_43_mmap, compat_43_sys_mmap>,
    {},
};
