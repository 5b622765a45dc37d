/*
 * Connects the user's terminal with the board: keys are read as they are typed, and output is
 * collected until 4096 characters or a flush. The constructor saves the terminal's settings before
 * it changes them, and either the destructor or the signal handler puts them back.
 */
#include "cli/host_terminal.h"

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

namespace board
{

void open_missing_streams()
{
    // The rising order matters: lower streams are open by the time a higher one is tested, so the
    // lowest free number is its own.
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (fcntl(stream, F_GETFD) < 0)
            open("/dev/null", O_RDWR); /* gets the lowest number, which is this one */
}

void write_all(int stream, std::string_view text)
{
    while (!text.empty()) {
        const ssize_t written = write(stream, text.data(), text.size());
        if (written > 0) {
            text.remove_prefix(written);
        } else if (written < 0 && errno == EAGAIN) {
            // Sleeps until the reader has made room, without a time limit, instead of trying again
            // in a busy loop.
            pollfd reader{stream, POLLOUT, 0};
            poll(&reader, 1, -1);
        } else if (written == 0 || errno != EINTR) {
            return;
        }
    }
}

/* For the signal handler: a killed program leaves a usable terminal behind. */
static termios terminal_to_restore;

static void restore_and_die(int signal)
{
    tcsetattr(STDIN_FILENO, TCSANOW, &terminal_to_restore);
    // With the default action back in place, the second signal ends the process, and its parent
    // sees the true cause.
    std::signal(signal, SIG_DFL);
    std::raise(signal);
}

host_terminal::host_terminal(bool use_keyboard, int screen)
    : interactive_(use_keyboard && tcgetattr(STDIN_FILENO, &usual_) == 0), closed_(!use_keyboard),
      plain_screen_(!isatty(screen)), screen_(screen)
{
    if (!interactive_)
        return;
    // Has to come before the handlers are installed, as a signal may arrive right after.
    terminal_to_restore = usual_;
    for (const int signal : {SIGTERM, SIGHUP, SIGINT, SIGPIPE})
        std::signal(signal, restore_and_die);
    termios raw = usual_;
    cfmakeraw(&raw);
    if (plain_screen_) /* what goes elsewhere may still end at this terminal, by way of tee */
        raw.c_oflag = usual_.c_oflag;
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
    // A timeout and an interrupted wait return no keys either, but leave the keyboard open;
    // closed() tells the difference.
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
    write_all(screen_, unseen_);
    unseen_.clear();
}

} // namespace board
