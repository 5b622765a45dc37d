/*
 * Files that are all open at once are written to at random, and hardly ever synced before the end.
 */
#include "check.h"
#include "random.h"
#include <fcntl.h>
#include <unistd.h>

// Of 400 steps on eight files about one in twenty syncs, one in twenty sets a new length, and the
// others write up to 30000 bytes. The random state starts from a constant. Only the results of the
// calls are checked, not the contents.
static constexpr int FILES = 8, STEPS = 400, LONGEST = 30000;
static char data[LONGEST];

int main()
{
    unsigned state = 2026;
    int files[FILES];

    for (int i = 0; i < FILES; i++) {
        const char name[] = {char('a' + i), 0};
        files[i] = open(name, O_RDWR | O_CREAT | O_TRUNC, 0644);
    }
    for (int step = 0; step < STEPS; step++) {
        const int fd = files[next_below(state, FILES)];
        const unsigned what = next_below(state, 20), offset = next_below(state, 200000);
        if (what == 0) {
            CHECK(fsync(fd) == 0);
        } else if (what == 1) {
            CHECK(ftruncate(fd, offset) == 0);
        } else {
            const unsigned count = 1 + next_below(state, LONGEST);
            // Without i >> 8 the pattern would repeat every 256 bytes.
            for (unsigned i = 0; i < count; i++)
                data[i] = char(step + i * 7 + (i >> 8));
            CHECK(pwrite(fd, data, count, offset) == int(count));
        }
    }
    for (int fd : files)
        CHECK(close(fd) == 0);
    return failed_checks;
}
