/* Modules by name, asked for or needed, and those that leave when nobody uses them any more. */
#include "abi/errno.h"
#include "abi/module.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/module/module_impl.h"
#include "kern/process/proc.h"
#include "kern/sync/condvar.h"
#include "kern/thread/head.h"
#include "kern/thread/kthread.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/string.h"
#include "uvm/page/page.h"
#include "uvm/uvm.h"

static constinit kmutex module_thread_lock = {};
static constinit kcondvar module_thread_cv = {};
static constinit int module_thread_ticks = 0; /* to the next look; 0: when somebody kicks */

/* What a name that is not built in gets: no code is read from files. */
static constinit int from_file = EOPNOTSUPP;

// From here on a name that is not built in is answered with ENOSYS instead of EOPNOTSUPP.
void module_load_vfs_init()
{
    from_file = ENOSYS;
    aprint_normal("kern.module.path=%s\n", module_base);
}

// A hit in module_builtins is registered but not running, and can be started here. An autoload
// comes with flags 0, so a module marked MODULE_FLAG_MUST_FORCE gets EPERM then.
static int module_do_load(const char *name, int flags, prop_dictionary *properties, bool autoload)
    REQUIRES(kernconfig)
{
    KASSERT(kernconfig_is_held());
    if (module *mod = find_module(module_builtins, name)) {
        if ((mod->mod_flags & MODULE_FLAG_MUST_FORCE) && !(flags & MODCTL_LOAD_FORCE)) {
            if (!autoload)
                module_error("use -f to reinstate builtin module `%s'", name);
            return EPERM;
        }
        return module_do_builtin(mod, name, nullptr, properties);
    }
    // module_load has looked already, but module_autoload has not: its EEXIST arises here.
    if (find_module(module_list, name)) {
        module_print("%s module `%s' already loaded", "requested", name);
        return EEXIST;
    }
    module_print("Cannot %sload kernel object `%s' error=%d", autoload ? "auto" : "", name,
                 from_file);
    return from_file;
}

int module_load(const char *name, int flags, prop_dictionary *properties, modclass)
{
    kernconfig_guard guard;
    // This look comes before the authorization, so a loaded name gives EEXIST even to a caller
    // without the right to load.
    if (module_lookup(name)) {
        module_print("%s module `%s' already loaded", "requested", name);
        return EEXIST;
    }
    if (int error = kauth_authorize_system(kauth_cred_get(), KAUTH_SYSTEM_MODULE))
        return error;
    return module_do_load(name, flags, properties, false);
}

int module_autoload(const char *name, modclass)
{
    kernconfig_guard guard;
    if (!module_autoload_on || strchr(name, '/') || strchr(name, '@') || strchr(name, '.'))
        return EPERM;
    // The non-null last argument is what module_listener_cb takes as the mark of an autoload and
    // allows. module_load passes none, so that listener defers there.
    int error = kauth_authorize_system(kauth_cred_get(), KAUTH_SYSTEM_MODULE, 0, nullptr,
                                       reinterpret_cast<void *>(1));
    if (error == 0)
        error = module_do_load(name, 0, nullptr, true);
    module_print("Autoload for `%s' requested by pid %d (%s), status %d", name,
                 int(curproc()->p_pid), curproc()->p_comm, error);
    return error;
}

// If the thread is busy in unload_unused, the broadcast wakes nobody, but the ticks left here make
// its next wait end after a second.
void module_thread_kick()
{
    mutex_guard guard(module_thread_lock);
    module_thread_ticks = hz;
    cv_broadcast(&module_thread_cv);
}

/* Is it time for a module that came by itself? Later: the thread looks again in a second. */
static bool may_go(module *mod)
{
    // When memory is short the module's time does not count, not even a mod_autotime of 0.
    if (uvm_availmem(false) < uvmexp.freemin) {
        module_thread_ticks = hz;
        return true;
    }
    if (module_autotime == 0 || mod->mod_autotime == 0)
        return false;
    // mod_autotime is a point in time: with 100 in it, the module stays at second 99 and may go at
    // 100.
    if (time_second < mod->mod_autotime) {
        module_thread_ticks = hz;
        return false;
    }
    // Cleared before the module is asked, so one that declines is not asked again on account of
    // time, only when memory is short.
    mod->mod_autotime = 0;
    return true;
}

static void unload_unused()
{
    kernconfig_guard guard;
    for (module &mod : module_list) {
        if (mod.mod_source == MODULE_SOURCE_KERNEL || !(mod.mod_flags & MODULE_FLAG_AUTOLOADED) ||
            !may_go(&mod))
            continue;
        // ENOTTY means that the module does not know the question; it then goes only if
        // module_autounload_unsafe says so. Passing false leaves it loadable without force later.
        int error = mod.mod_info->mi_modcmd(MODULE_CMD_AUTOUNLOAD, nullptr);
        if (error == 0 || (error == ENOTTY && module_autounload_unsafe))
            module_do_unload(mod.mod_info->mi_name, false);
        else
            module_print("module `%s' declined to be auto-unloaded error=%d", mod.mod_info->mi_name,
                         error);
    }
}

static void module_thread(void *)
{
    for (;;) {
        // The configuration lock is released on return, before module_thread_lock is taken for the
        // wait.
        unload_unused();
        mutex_guard guard(module_thread_lock);
        cv_timedwait(&module_thread_cv, &module_thread_lock, module_thread_ticks);
        // Without this the thread would wake each second for ever; a kick or may_go has to ask for
        // the next timed look.
        module_thread_ticks = 0;
    }
}

void module_start_unload_thread()
{
    mutex_init(&module_thread_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&module_thread_cv, "mod_unld");
    if (int error = kthread_create(
            {.function = module_thread, .priority = PRI_XCALL - 2, .flags = KTHREAD_MPSAFE},
            nullptr, "modunload"))
        panic("%s: %d", __func__, error);
}
