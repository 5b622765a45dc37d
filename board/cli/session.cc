#include "cli/session.h"

#include "debug/backtrace.h"
#include "debug/processor_target.h"

#include <cerrno>
#include <cstring>
#include <unistd.h>

namespace board
{

/* Some milliseconds of this program's time. */
static constexpr cycles slice = 1'000'000;

/* A prompt is out before the kernel listens; nobody answers faster than this. */
static constexpr unsigned answer_delay_us = 10'000;

/* Without a user: how long a kernel may be silent, and how often it may ask for a key. */
static constexpr unsigned longest_silence_seconds = 600;
static constexpr unsigned most_fruitless_polls = 200'000;

static const board_model &model_of(const options &o)
{
    std::string_view name = o.board;
    if (name.empty())
        name = o.image.find("RB433UAH") == o.image.npos ? "ri120" : "rb433uah";
    /* Its kernel knows, and does not ask the memory controller. */
    if (name == "rb433uah" && o.memory_mib == 64)
        throw std::runtime_error("--memory 64: an RB433UAH has 128 MiB");
    return *find_model(name);
}

/* The debugger may own the standard streams, then the console prints on the error stream. */
session::session(const options &o)
    : options_(o), image_(o.image),
      board_(model_of(o), {.memory_mib = o.memory_mib,
                           .cpu = {.seed = o.seed, .incoherent_caches = o.incoherent_caches}}),
      usb_(o.usb, board_.time),
      terminal_(o.gdb != "stdio" && (o.steps.empty() || isatty(STDIN_FILENO)),
                o.gdb == "stdio" ? STDERR_FILENO : STDOUT_FILENO),
      script_(o.steps), script_turn_([this] { type_script(); })
{
    board_.console.sent = [this](std::uint8_t byte) { console_printed(byte); };
    board_.console.report = [this](const std::string &text) { tell(text); };
    usb_.report = [this](const std::string &text) { tell(text); };
    usb_.plug_into(*board_.usb);
    board_.pci->plug(o.pci);
    if (o.real_line)
        board_.console.use_real_line();
    if (o.pulses)
        board_.console.pulse_every(board_.time.hz() +
                                   std::int64_t{*o.pulses} * board_.time.hz() / 1000000);
}

/* A terminal in raw mode takes a new line for nothing more than that. */
void session::print(std::string text)
{
    if (terminal_.interactive())
        for (std::size_t at = 0; (at = text.find('\n', at)) != text.npos; at += 2)
            text.insert(at, "\r");
    write_all(STDERR_FILENO, text);
}

void session::tell(const std::string &text)
{
    terminal_.flush();
    print("\n[board: " + text + "]\n");
}

void session::start_tracing()
{
    if (options_.trace) {
        follower_ = std::make_unique<call_follower>(image_, board_.cpu);
        const std::string path = options_.trace->empty() ? "/dev/stderr" : *options_.trace;
        trace_.reset(std::fopen(path.c_str(), "w"));
        if (!trace_)
            throw std::runtime_error(path + ": " + std::strerror(errno));
        follower_->entered = [this](const call_follower::call &call, std::size_t depth) {
            const processor &cpu = board_.cpu;
            std::fprintf(trace_.get(), "%12llu %*s%s(%#x, %#x, %#x, %#x)\n",
                         static_cast<unsigned long long>(cpu.now()), int(2 * depth), "",
                         image_.describe(call.function).c_str(), cpu.reg(4), cpu.reg(5), cpu.reg(6),
                         cpu.reg(7));
        };
        board_.cpu.trace_calls(follower_.get());
    }
    if (options_.profile)
        start_profile();
}

/* Counts from now on, so calls that are under way are none of its own. */
void session::start_profile()
{
    if (!follower_)
        follower_ = std::make_unique<call_follower>(image_, board_.cpu);
    follower_->finish();
    profile_ = std::make_unique<function_profile>(image_, board_.cpu, *follower_);
    board_.cpu.trace_calls(follower_.get());
}

void session::start_debugger()
{
    if (options_.gdb.empty())
        return;
    int in = STDIN_FILENO, out = STDOUT_FILENO;
    if (options_.gdb != "stdio") {
        tell("waiting for a debugger: gdb-multiarch " + options_.image +
             " -ex 'target remote :" + options_.gdb + "'");
        in = out = gdb_server::accept(std::uint16_t(std::stoul(options_.gdb)), [this] {
            for (const char key : terminal_.read_keys(std::chrono::milliseconds(0))) {
                constexpr char interrupt = 3;
                const auto press = escape_keys_.pressed(key);
                if (key == interrupt || (press && press->what == key_press::quit))
                    throw run_stopped(stop_reason::quit, "ended by the user");
            }
        });
    }
    debugged_ = std::make_unique<processor_target>(board_.cpu);
    debugger_ = std::make_unique<gdb_server>(in, out, *debugged_);
}

int session::run()
{
    start_tracing();
    board_.boot(image_);
    try {
        start_debugger();
    } catch (const run_stopped &stop) {
        return finish(stop);
    }
    type_script();

    for (unsigned reboots = 0;; reboots++) {
        try {
            if (debugger_)
                debug_until_stopped();
            run_until_stopped();
        } catch (const run_stopped &stop) {
            const bool wanted = terminal_.interactive() && !watch_.panicked();
            if (stop.why() != stop_reason::reset || (reboots == options_.reboots && !wanted))
                return finish(stop);
            boot_again("reset, booting again");
            if (debugger_)
                debugger_->report_stop(gdb_server::interrupted);
        }
    }
}

/* RAM keeps its contents; what was typed and what the last kernel said is forgotten. */
void session::boot_again(const std::string &reason)
{
    tell(reason);
    board_.keyboard.forget();
    watch_.rebooted(board_.time.now());
    last_return_typed_ = false;
    board_.boot(image_);
}

pause_reason session::run_slice()
{
    const cycles now = board_.time.now();
    if (now >= options_.limit)
        throw run_stopped(stop_reason::limit, "the limit of " + std::to_string(options_.limit) +
                                                  " instructions is reached");
    return board_.cpu.run(std::min(now + slice, options_.limit));
}

void session::run_until_stopped()
{
    for (;;) {
        run_slice();
        terminal_.flush();
        obey_user();
        check_progress();
    }
}

/* Returns when the debugger leaves the kernel alone. */
void session::debug_until_stopped()
{
    for (;;) {
        const gdb_server::request wanted = debugger_->serve();
        if (wanted == gdb_server::request::kill)
            throw run_stopped(stop_reason::quit, "ended by the debugger");
        if (wanted == gdb_server::request::detach) {
            /* One that was killed has left them, and nobody else gets the kernel past them. */
            board_.cpu.forget_watchpoints();
            debugger_.reset();
            return;
        }
        debugger_->report_stop(run_for_debugger(wanted));
        terminal_.flush();
    }
}

gdb_server::signal session::run_for_debugger(gdb_server::request wanted)
{
    try {
        if (wanted == gdb_server::request::step) {
            board_.cpu.step();
            return gdb_server::trapped;
        }
        while (!debugger_->wants_stop()) {
            if (run_slice() == pause_reason::breakpoint)
                return gdb_server::trapped;
            terminal_.flush();
            obey_user();
            check_progress();
        }
        return gdb_server::interrupted;
    } catch (const run_stopped &stop) {
        if (stop.why() != stop_reason::kernel_bug)
            throw;
        tell(stop.what()); /* and let the debugger look */
        return gdb_server::aborted;
    }
}

void session::console_printed(std::uint8_t byte)
{
    board_.keyboard.printed(byte);
    terminal_.show(char(byte));
    watch_.printed(char(byte), board_.time.now());
    if (!script_.printed(char(byte)))
        return;
    if (script_.finished())
        throw run_stopped(stop_reason::quit, "the last expected text has come");
    board_.time.after(board_.time.from_microseconds(answer_delay_us), script_turn_);
}

void session::type_script()
{
    for (const script_step &step : script_.take_due()) {
        if (step.what == script_step::send_break)
            board_.keyboard.send_break();
        else if (step.what == script_step::pause)
            board_.time.after(board_.time.from_microseconds(1000 * std::stoul(step.text)),
                              script_turn_);
        else if (step.what == script_step::usb)
            usb_.obey(step.text);
        else if (step.what == script_step::profile)
            start_profile();
        else
            board_.keyboard.type(step.text);
    }
}

void session::obey_user()
{
    using namespace std::chrono;

    /* What is piped in is for whoever prompts, not for a kernel that starts. */
    if (!terminal_.interactive() && !prompted_) {
        const cycles pause = board_.time.from_microseconds(1000);
        prompted_ = watch_.may_prompt() && board_.time.now() - watch_.last_output() > pause;
        if (!prompted_)
            return;
    }
    milliseconds patience{0};
    if (terminal_.interactive()) {
        const auto hz = std::int64_t(board_.time.hz());
        const auto now = std::int64_t(board_.time.now());
        const nanoseconds board = seconds(now / hz) + nanoseconds(now % hz * 1'000'000'000 / hz);
        patience =
            duration_cast<milliseconds>(pace_.ahead(board, steady_clock::now().time_since_epoch()));
        /* A kernel that asks for a key again and again, as its debugger does, needs no hurry. */
        if (board_.console.fruitless_polls() > most_fruitless_polls) {
            if (watch_.halted())
                throw run_stopped(stop_reason::quit, "halted");
            patience = std::max(patience, 10ms);
        }
    }
    for (const char key : terminal_.read_keys(patience)) {
        if (!terminal_.interactive())
            board_.keyboard.type({&key, 1});
        else if (const auto press = escape_keys_.pressed(key))
            obey(*press);
    }
}

void session::obey(const key_press &press)
{
    switch (press.what) {
    case key_press::type:
        board_.keyboard.type({&press.key, 1});
        break;
    case key_press::send_break:
        board_.keyboard.send_break();
        break;
    case key_press::reset:
        boot_again("reset by the user");
        break;
    case key_press::quit:
        throw run_stopped(stop_reason::quit, "ended by the user");
    case key_press::help:
        tell("Ctrl-A, then: x quit, b send a break, r reset, Ctrl-A Ctrl-A itself");
        break;
    }
}

/*
 * When nobody can type any more, a kernel that waits for a key would wait for ever. It
 * gets one Return, as from a user who leaves a halted machine, and then the run is over.
 */
void session::check_progress()
{
    if (!terminal_.closed() || !board_.keyboard.all_typed() || script_turn_.pending())
        return;

    const cycles silence = board_.time.now() - watch_.last_output();
    const bool asks = board_.console.fruitless_polls() > most_fruitless_polls;
    if (!asks && silence < cycles(longest_silence_seconds) * board_.time.hz())
        return;

    if (!script_.finished())
        throw run_stopped(stop_reason::limit, "the kernel waits for a key");
    if (!asks)
        throw run_stopped(stop_reason::limit, "the kernel has nothing more to say");
    if (last_return_typed_)
        throw run_stopped(stop_reason::limit, "the kernel waits for a key, but nobody is there");
    last_return_typed_ = true;
    board_.console.forget_polls();
    board_.keyboard.type("\r");
}

int session::finish(const run_stopped &stop)
{
    enum { good = 0, kernel_failed = 1, limit_reached = 3, power_cut = 4 };

    const bool ended_by_user = stop.why() == stop_reason::quit;
    const bool unanswered = !script_.finished() && !ended_by_user;
    int status = good;
    switch (stop.why()) {
    case stop_reason::reset:
    case stop_reason::quit:
        break;
    case stop_reason::limit:
        status = limit_reached;
        break;
    case stop_reason::power_cut:
        status = power_cut;
        break;
    default:
        status = kernel_failed;
    }
    if ((watch_.panicked() && !ended_by_user) || unanswered)
        status = kernel_failed;

    tell(stop.what());
    if (stop.why() != stop_reason::power_cut)
        if (const std::string disks = usb_.switch_off(); !disks.empty())
            tell(disks);
    if (unanswered && !script_.awaited().empty())
        tell("the console never printed \"" + std::string(script_.awaited()) + "\"");
    if (status != good && status != power_cut) {
        const processor &cpu = board_.cpu;
        std::string text;
        for (const std::uint32_t address : backtrace(
                 image_, [&](std::uint32_t at) { return cpu.debug_word(at); }, cpu.pc(),
                 cpu.reg(29), cpu.reg(31)))
            text += "  " + image_.describe(address) + "\n";
        print(text);
    }
    if (profile_) {
        follower_->finish();
        print(profile_->report());
    }
    if (debugger_)
        debugger_->report_exit(status);
    return status;
}

} // namespace board
