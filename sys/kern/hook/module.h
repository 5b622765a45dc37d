/*
 * Modules: parts of the kernel that come and go as one.
 *
 * All of them are built in (kern/start/modules.cc lists them). A module is registered until its
 * initialisation succeeds, then loaded, and registered again when it is unloaded. Those that it
 * requires are loaded first and cannot go before it.
 *
 * The configuration lock guards all of this, and is held while a module's function runs.
 */
#pragma once

#include "kern/sync/kernconfig.h"
#include "lib/container/specificdata.h"
#include "lib/libkern/list.h"
#include <cstdint>

struct prop_dictionary;
struct sysctllog;

/* Start-up initialises modules by class, each when it has got as far as it needs. */
enum modclass : int {
    MODULE_CLASS_ANY = 0,
    MODULE_CLASS_MISC = 1,
    MODULE_CLASS_VFS = 2,
    MODULE_CLASS_DRIVER = 3,
    MODULE_CLASS_EXEC = 4,
    MODULE_CLASS_SECMODEL = 5,
    MODULE_CLASS_BUFQ = 6,
};

/* What a module is told to do. It answers ENOTTY to what it does not know. */
enum modcmd_t : int {
    MODULE_CMD_INIT = 0, /* with properties, or null */
    MODULE_CMD_FINI = 1,
    MODULE_CMD_AUTOUNLOAD = 3, /* 0: yes, it may go when nobody needs it */
};

inline constexpr std::uint32_t MODULE_VERSION = 1000000000; /* the system's */
inline constexpr std::size_t MAXMODNAME = 32;

struct modinfo {
    std::uint32_t mi_version;
    modclass mi_class;
    int (*mi_modcmd)(modcmd_t, void *argument);
    const char *mi_name;
    const char *mi_required; /* modules that come first, with commas between them; or null */
};

enum modsrc : int {
    MODULE_SOURCE_KERNEL = 0,
    MODULE_SOURCE_BOOT = 1,
    MODULE_SOURCE_FILESYS = 2,
};

enum : int {
    MODULE_FLAG_MUST_FORCE = 0x1, /* comes back only when it is insisted on */
    MODULE_FLAG_AUTOLOADED = 0x2, /* came because it was needed, and may go by itself */
};

struct module {
    unsigned mod_refcnt; /* modules that require it, and module_hold() */
    int mod_flags;
    const modinfo *mod_info;
    tailq_link<module> mod_chain;
    module **mod_required;
    unsigned mod_nrequired;
    modsrc mod_source;
    std::int64_t mod_autotime; /* in seconds; 0: no deadline */
    specificdata_reference mod_sdref;
};

struct module_callbacks;

extern "C" {
void module_init();
void module_init_class(modclass);
void module_builtin_require_force(); /* whatever has not been initialised by now */
void module_start_unload_thread();
void module_thread_kick();   /* memory is short: unload what nobody uses, now */
void module_load_vfs_init(); /* there are files now */

int module_builtin_add(const modinfo *const *, std::size_t count, bool init);
int module_builtin_remove(const modinfo *, bool fini);

/* EEXIST: it is loaded. The flags are those of abi/module.h. */
int module_load(const char *name, int flags, prop_dictionary *, modclass);
int module_autoload(const char *name, modclass); /* it would be needed. EPERM: nobody may */
int module_unload(const char *name);

module *module_lookup(const char *name) REQUIRES(kernconfig); /* null: not loaded */
module *module_kernel();                                      /* the kernel itself */
const char *module_name(const module *);
void module_whatis(std::uintptr_t address, void (*print)(const char *, ...));
modsrc module_source(const module *);
void module_hold(module *);
void module_rele(module *);
bool module_compatible(std::uint32_t version, std::uint32_t other);

/* Told of each module that is loaded and unloaded, and at first of all there are. */
module_callbacks *module_register_callbacks(void (*load)(module *), void (*unload)(module *));
void module_unregister_callbacks(module_callbacks *);

int module_specific_key_create(specificdata_key_t *, specificdata_dtor_t);
void module_specific_key_delete(specificdata_key_t);
void *module_getspecific(module *, specificdata_key_t);
void module_setspecific(module *, specificdata_key_t, void *);

void module_print_list(void (*print)(const char *, ...)); /* for the debugger */
}
