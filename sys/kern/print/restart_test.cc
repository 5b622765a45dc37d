/* Resets the board. CMake starts it twice in one run, the second time on what the first left. */
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/print/msgbuf.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

KTEST(messages_of_the_run_before_are_found)
{
    static constexpr char last_words[] = "the run before\n";
    constexpr std::size_t length = sizeof(last_words) - 1;

    for (std::int32_t at = 0; at + length <= std::size_t(msgbufp->mb_size); at++)
        if (memcmp(msgbufp->mb_text + at, last_words, length) == 0)
            return;
    printf("%s", last_words);
    kern_reboot(HOWTO_NOSYNC, nullptr);
}
