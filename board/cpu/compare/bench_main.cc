/* How fast the board's processor runs a few loops, beside qemu on the same host. */
#include "cpu/compare/bare_board.h"

#include <chrono>
#include <cstdio>
#include <string>
#include <utility>
#include <vector>

using namespace board;

/* Notes the moment at which each line ends. */
class stopwatch
{
public:
    struct mark {
        std::string line;
        std::chrono::steady_clock::time_point when;
    };

    // A newline stores the text gathered so far with the current time and leaves line_ empty for
    // the next one. Carriage returns are left out of the names.
    void operator()(char c)
    {
        if (c == '\n')
            marks.push_back({std::exchange(line_, {}), std::chrono::steady_clock::now()});
        else if (c != '\r')
            line_ += c;
    }

    std::vector<mark> marks;

private:
    std::string line_;
};

int main()
{
    stopwatch ours, theirs;
    // std::ref makes the marks land in this object; std::function would otherwise fill a copy.
    const bare_run run = run_bare(BARE_IMAGES "/loops.bin", ar7161_cpu, {}, std::ref(ours));
    if (!run.trouble.empty() || ours.marks.size() < 2) {
        std::fprintf(stderr, "bench: %s\n", run.trouble.c_str());
        return 1;
    }
    // The loop below uses one index for both lists, so they must be equally long.
    if (!run_qemu(BARE_IMAGES "/loops.elf", "24Kc", std::ref(theirs)) ||
        theirs.marks.size() != ours.marks.size()) {
        std::fprintf(stderr, "bench: qemu-system-mips did not run the same image\n");
        return 1;
    }

    std::printf("%-20s %10s %10s %10s\n", "", "board", "qemu", "qemu/board");
    double totals[2] = {};
    // Lines come in pairs: the first names a loop and starts its time, the second ends it. With
    // five marks i is 0 and 2, and the last mark is left over.
    for (std::size_t i = 0; i + 1 < ours.marks.size(); i += 2) {
        double seconds[2];
        for (int who = 0; who < 2; who++) {
            const auto &marks = (who ? theirs : ours).marks;
            seconds[who] = std::chrono::duration<double>(marks[i + 1].when - marks[i].when).count();
            totals[who] += seconds[who];
        }
        // Above 1 means that qemu was faster: 3 s here against 1.5 s there prints 2.00.
        std::printf("%-20s %8.3f s %8.3f s %10.2f\n", ours.marks[i].line.c_str(), seconds[0],
                    seconds[1], seconds[0] / seconds[1]);
    }
    std::printf("%-20s %8.3f s %8.3f s %10.2f\n", "all", totals[0], totals[1],
                totals[0] / totals[1]);
    std::printf("%.0f million instructions a second on the board, %.0f in qemu\n",
                run.instructions / totals[0] / 1e6, run.instructions / totals[1] / 1e6);
    return 0;
}
