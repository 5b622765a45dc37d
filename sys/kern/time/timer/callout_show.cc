/* The debugger's list of pending callouts, read as memory that may be damaged. */
#include "kern/base/debugger.h"
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/callout_cpu.h"

// Divided by the bucket count it gives -1, so the work list shows as wheel -1.
static constexpr int WORK_LIST = -int{CALLOUT_BUCKETS}; /* in place of a bucket's number */

// Copies through db_read_bytes() instead of following the pointer directly.
template <class T>
static T read(const void *from)
{
    T copy;
    db_read_bytes(reinterpret_cast<std::uintptr_t>(from), sizeof(copy),
                  reinterpret_cast<char *>(&copy));
    return copy;
}

static void show_list(const callout_cpu *cc, const callout_link *head, int bucket)
{
    const unsigned now = read<unsigned>(&cc->cc_ticks);

    // The ring ends where it comes back to the head, which is compared by its address and not by
    // the copy.
    for (auto at = read<callout_link>(head).next; at != head;) {
        const auto c = read<callout>(at);
        char name[40] = "?";
        db_symstr(name, sizeof(name), reinterpret_cast<std::uintptr_t>(c.c_func), DB_STGY_DATA);
        // Shows the ticks left, negative when overdue, then wheel and bucket. Entry 291 appears as
        // 1/291: the bucket number counts across all wheels.
        db_printf("%9d %2d/%-4d %16lx  %s\n", int(c.c_time - now), bucket / int{CALLOUT_BUCKETS},
                  bucket, reinterpret_cast<unsigned long>(c.c_arg), name);
        at = c.c_list.next;
    }
}

void db_show_callout(std::uint32_t, bool, std::uint32_t, const char *)
{
    const callout_cpu *cc = cpu_info_store.ci_data.cpu_callout;

    db_printf("hardclock_ticks now: %d\n", getticks());
    db_printf("    ticks  wheel               arg  func\n");
    // Callouts scheduled since the last tick are still here, not yet on the wheel.
    show_list(cc, &cc->cc_todo, WORK_LIST);
    for (unsigned bucket = 0; bucket < CALLOUT_WHEELS * CALLOUT_BUCKETS; bucket++)
        show_list(cc, &cc->cc_wheel[bucket], bucket);
}
