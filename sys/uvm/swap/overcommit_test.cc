/* Programs want three times the memory that is left to them; the first disk is their swap. */
#include "kern/test/pages.h"
#include "kern/test/processes.h"
#include "kern/test/programs.h"
#include "kern/thread/kthread.h"
#include "uvm/glue.h"

KTEST(programs_use_more_memory_than_there_is)
{
    KREQUIRE(kthread_create({.function = [](void *) { uvm_scheduler(); }}, nullptr, "uvm") == 0);
    run_process([] {
        static constexpr const char *arguments[] = {"overcommitted", "200", nullptr};
        page_hog hog(200);
        KCHECK_EQ(run_program(find_program(arguments[0]), arguments, arguments + 2), 0);
    });
}
