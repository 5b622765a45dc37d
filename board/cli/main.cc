/* The program `board`: a kernel on a simulated router board. */
#include "cli/session.h"

#include <cstdio>

int main(int count, char **arguments)
{
    using namespace board;

    open_missing_streams();
    try {
        const options wanted = parse_options({arguments + 1, arguments + count});
        if (wanted.help) {
            std::fputs(help_text, stdout);
            return 0;
        }
        return session(wanted).run();
    } catch (const std::exception &error) {
        std::fprintf(stderr, "board: %s\n", error.what());
        return 2;
    }
}
