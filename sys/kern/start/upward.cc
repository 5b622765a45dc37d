/* What the core calls in the rooms above it, each list in the order of the calls. */
#include "kern/cpu/cpu.h"
#include "kern/descriptor/filedesc.h"
#include "kern/exec/exec.h"
#include "kern/process/belongings.h"
#include "kern/start/steps.h"

constinit const belonging *const belongings[] = {
    &open_files,
    &text_file,
    nullptr,
};

constinit cpu_attach_step *const cpu_attach_steps[] = {
    selsysinit,
    cache_cpu_init,
    nullptr,
};
