#include "cli/host_terminal.h"

#include <csignal>
#include <cstdlib>
#include <poll.h>
#include <unistd.h>

namespace board
{

/* For the signal handler: a killed program leaves a usable terminal behind. */
static termios terminal_to_restore;

static void restore_and_die(int signal)
{
    tcsetattr(STDIN_FILENO, TCSANOW, &terminal_to_restore);
    std::signal(signal, SIG_DFL);
    std::raise(signal);
}

host_terminal::host_terminal(bool use_keyboard, int screen)
    : interactive_(use_keyboard && tcgetattr(STDIN_FILENO, &usual_) == 0), closed_(!use_keyboard),
      plain_screen_(!isatty(screen)), screen_(screen)
{
    if (!interactive_)
        return;
    terminal_to_restore = usual_;
    for (const int signal : {SIGTERM, SIGHUP, SIGINT})
        std::signal(signal, restore_and_die);
    termios raw = usual_;
    cfmakeraw(&raw);
    tcsetattr(STDIN_FILENO, TCSANOW, &raw);
}

host_terminal::~host_terminal()
{
    flush();
    if (interactive_)
        tcsetattr(STDIN_FILENO, TCSADRAIN, &usual_);
}

std::string host_terminal::read_keys(std::chrono::milliseconds patience)
{
    pollfd keyboard{STDIN_FILENO, POLLIN, 0};
    if (closed_ || poll(&keyboard, 1, int(patience.count())) <= 0)
        return {};
    char keys[256];
    const ssize_t length = read(STDIN_FILENO, keys, sizeof(keys));
    if (length <= 0) {
        closed_ = true;
        return {};
    }
    return std::string(keys, length);
}

void host_terminal::show(char c)
{
    if (plain_screen_ && c == '\r')
        return;
    unseen_ += c;
    if (unseen_.size() >= 4096)
        flush();
}

void host_terminal::flush()
{
    std::string_view text = unseen_;
    while (!text.empty()) {
        const ssize_t written = write(screen_, text.data(), text.size());
        if (written <= 0)
            break;
        text.remove_prefix(written);
    }
    unseen_.clear();
}

} // namespace board
