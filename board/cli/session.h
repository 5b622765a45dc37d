/*
 * One run of the program: a board with a kernel, the user's terminal or a script at its
 * console, and whatever watches the kernel.
 *
 * The board runs in short slices. Between two of them come the user's keys, a debugger's
 * wish to stop, and the question whether the kernel still gets anywhere.
 */
#pragma once

#include "cli/console_watch.h"
#include "cli/escape_keys.h"
#include "cli/host_terminal.h"
#include "cli/options.h"
#include "cli/pace.h"
#include "debug/gdb_server.h"
#include "debug/profile.h"
#include "machine/board.h"
#include "usb/devices.h"

#include <memory>

namespace board
{

class session
{
public:
    explicit session(const options &);

    /* Until the end; the program's exit status. */
    int run();

    router_board &board() { return board_; }

private:
    void start_tracing();
    void start_profile();
    void start_debugger();

    void run_until_stopped();
    void debug_until_stopped();
    gdb_server::signal run_for_debugger(gdb_server::request);
    pause_reason run_slice();
    void boot_again(const std::string &reason);

    void console_printed(std::uint8_t byte);
    void type_script();
    void obey_user();
    void obey(const key_press &);
    void check_progress();
    int finish(const run_stopped &);
    void print(std::string text);
    void tell(const std::string &);

    const options options_;
    const kernel_image image_;
    router_board board_;
    usb_devices usb_;
    host_terminal terminal_;
    escape_keys escape_keys_;
    script script_;
    event script_turn_;
    console_watch watch_;
    bool prompted_ = false; /* by the kernel, for the first time */
    bool last_return_typed_ = false;
    pace pace_;

    std::unique_ptr<gdb_target> debugged_;
    std::unique_ptr<gdb_server> debugger_;
    std::unique_ptr<call_follower> follower_;
    std::unique_ptr<function_profile> profile_;
    std::unique_ptr<std::FILE, int (*)(std::FILE *)> trace_{nullptr, std::fclose};
};

} // namespace board
