/* Modules: parts of the kernel that come and go as one. */
#pragma once

#include <cstdint>

/* Built-in modules are initialised by class, each when start-up has got as far as it needs. */
enum modclass : int {
    MODULE_CLASS_ANY = 0,
    MODULE_CLASS_MISC = 1,
    MODULE_CLASS_VFS = 2,
    MODULE_CLASS_DRIVER = 3,
    MODULE_CLASS_SECMODEL = 5,
    MODULE_CLASS_BUFQ = 6,
};

/* What a module is told to do. It answers ENOTTY to what it does not know. */
enum modcmd_t : int {
    MODULE_CMD_INIT = 0,
    MODULE_CMD_FINI = 1,
    MODULE_CMD_AUTOUNLOAD = 3, /* 0: yes, it may go when nobody needs it */
};

inline constexpr std::uint32_t MODULE_VERSION = 1000000000; /* the system's */

struct modinfo {
    std::uint32_t mi_version;
    modclass mi_class;
    int (*mi_modcmd)(modcmd_t, void *argument);
    const char *mi_name;
    const char *mi_required; /* modules that come first, with commas between them; or null */
};

extern "C" void module_init_class(modclass);
