/* Users who fill the kernel's memory lose it, and nobody else does. */
#include "kern/test/pages.h"
#include "kern/test/processes.h"
#include "kern/test/programs.h"
#include "kern/thread/kthread.h"
#include "lib/libkern/string.h"
#include "uvm/glue.h"

static void run_hoarder(const char *kind)
{
    // The lambda below captures nothing, so the kind reaches it through this static array. The
    // last null ends the arguments, and its address serves as an empty list of its own.
    static constinit const char *arguments[] = {"hoarders", nullptr, nullptr};

    arguments[1] = kind;
    settled_free_pages();
    run_process([] {
        const bool much = strcmp(arguments[1], "maps") == 0 || strcmp(arguments[1], "tables") == 0;
        page_hog hog(much ? 8000 : 300);
        KCHECK_EQ(run_program(find_program(arguments[0]), arguments, arguments + 2), 0);
    });
}

KTEST(who_fills_kernel_memory_loses_it)
{
    // Started once, ahead of the first hoarder, and it stays for all five kinds.
    KREQUIRE(kthread_create({.function = [](void *) { uvm_scheduler(); }}, nullptr, "uvm") == 0);
    for (const char *kind : {"maps", "tables", "events", "messages", "pieces"})
        run_hoarder(kind);
}
