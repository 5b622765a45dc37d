/* Modules: parts of the kernel that come and go as one. */
#pragma once

/* Built-in modules are initialised by class, each when start-up has got as far as it needs. */
enum modclass : int {
    MODULE_CLASS_ANY = 0,
    MODULE_CLASS_VFS = 2,
    MODULE_CLASS_DRIVER = 3,
    MODULE_CLASS_SECMODEL = 5,
    MODULE_CLASS_BUFQ = 6,
};

extern "C" void module_init_class(modclass);
