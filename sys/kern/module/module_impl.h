/* What the files of the module framework share. All of it belongs to the configuration lock. */
#pragma once

#include "kern/base/user_ptr.h"
#include "kern/hook/module.h"
#include "kern/module/hook.h"
#include "kern/sync/kernconfig.h"
#include <span>

using module_queue = tailq<module, &module::mod_chain>;

extern const std::span<const modinfo *const> builtin_modules;
extern module_queue module_list GUARDED_BY(kernconfig);     /* loaded, the newest first */
extern module_queue module_builtins GUARDED_BY(kernconfig); /* registered only */
extern unsigned module_count GUARDED_BY(kernconfig);
extern unsigned module_gen GUARDED_BY(kernconfig); /* rises with each load and unload */

/* Lists modules in an older form. */
extern module_hook<int(int command, user_ptr<void>)> compat_modstat_80_hook;

extern "C" {
extern bool module_verbose_on;
extern bool module_autoload_on;
extern bool module_autounload_unsafe;
extern int module_autotime; /* seconds that a module which came by itself stays unused */
extern char module_base[64];
}

struct module *find_module(const module_queue &, const char *name);
int module_do_builtin(const module *parent, const char *name, module **, prop_dictionary *)
    REQUIRES(kernconfig);
int module_do_unload(const char *name, bool require_force) REQUIRES(kernconfig);

void module_error(const char *format, ...) __attribute__((format(printf, 1, 2)));
void module_print(const char *format, ...) __attribute__((format(printf, 1, 2))); /* verbose */
