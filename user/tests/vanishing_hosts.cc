/* Virtual hosts and their wire come and go while all kinds of frames come in. */
#include "virtual_host.h"
#include <signal.h>
#include <sys/wait.h>

int main()
{
    const both_wires wires;
    const pid_t sender = fork();

    if (sender == 0) {
        for (;;)
            command("nonsense 1 1000");
    }
    for (int i = 0; i < 60; i++) {
        virtual_host vh(wires.network(), 1);
        vh.wanted.carpr_advbase = 0; /* master at once */
        vh.wanted.carpr_advskew = 1;
        vh.set();
        poll(nullptr, 0, i * 7 % 50);
        if (i % 3 == 0) {
            wires.destroy(1);
            CHECK(vh.state() == CARP_INIT);
            poll(nullptr, 0, i % 5);
            wires.make(1);
        }
    }
    CHECK(kill(sender, SIGKILL) == 0);
    CHECK(waitpid(sender, nullptr, 0) == sender);
    return failed_checks;
}
