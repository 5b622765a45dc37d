/*
 * The inside of the processor, shared by its source files: execute.cc runs operations,
 * blocks.cc arranges them, memory.cc finds addresses, system.cc is coprocessor 0.
 */
#pragma once

#include "cpu/cache.h"
#include "cpu/code.h"
#include "cpu/processor.h"
#include "cpu/tlb.h"
#include "machine/random.h"

#include <array>
#include <set>

namespace board
{

enum exception_code : std::uint8_t {
    exc_interrupt = 0,
    exc_modified = 1,
    exc_tlb_load = 2,
    exc_tlb_store = 3,
    exc_address_load = 4,
    exc_address_store = 5,
    exc_fetch_bus = 6,
    exc_data_bus = 7,
    exc_syscall = 8,
    exc_breakpoint = 9,
    exc_reserved = 10,
    exc_coprocessor = 11,
    exc_overflow = 12,
    exc_trap = 13,
    exc_watch = 23,
    exc_dsp = 26,
};

namespace status
{
inline constexpr std::uint32_t ie = 1, exl = 2, erl = 4, user = 0x10, masks = 0xff00,
                               bev = 1u << 22, mx = 1u << 24, cu0 = 1u << 28;
}
namespace cause
{
inline constexpr std::uint32_t code = 0x7c, software = 0x300, lines = 0xff00, timer = 1u << 15,
                               iv = 1u << 23, coprocessor = 3u << 28, delay_slot = 1u << 31;
}

/* Where a virtual page lies in the host's memory. Tags that match no address mean "ask". */
struct data_window {
    static constexpr std::uint32_t closed = 0x800;

    std::uint32_t read_tag = closed;
    std::uint32_t write_tag = closed;
    std::uint8_t *host = nullptr; /* of the page's first byte, less its virtual address */
};

struct fetch_window {
    static constexpr std::uint32_t closed = 4;

    std::uint32_t tag = closed;
    code_page *page = nullptr;
};

/* What one mode (kernel or user) reaches without asking. */
struct view {
    std::array<data_window, 256> data;
    std::array<fetch_window, 64> fetch;

    data_window &data_at(std::uint32_t address) { return data[address / page_size % 256]; }
    fetch_window &fetch_at(std::uint32_t address) { return fetch[address / page_size % 64]; }
};

/* Numbered as the enable bits of a watch register pair. */
enum class access { store = 1, load = 2, fetch = 4 };

/* `synci` is a cache operation with a code of its own. */
inline constexpr unsigned cache_synci = 32;

/* How an operation that left the fast path ended. */
enum class outcome {
    done,   /* go on with the next operation */
    attend, /* done, but time, interrupts or mappings may have changed: look before going on */
    raised, /* an exception was taken */
};

struct processor::core final : memory_user {
    core(const cpu_identity &, memory_map &, clock &, const cpu_options &);
    ~core();

    /* execute.cc: run from pc until the budget is spent or something wants attention. */
    void execute() { interpret(this); }
    static const void *const *interpret(core *);

    /* blocks.cc: the block to run for this slot, or null when the budget is spent. */
    block *enter(block **slot);
    block_memory build(code_page &, std::uint32_t start, unsigned limit, bool &lasting);
    block **exit_to(std::uint32_t target, code_page &from, far_exit &);
    void keep(code_page &, const block &);
    bool has_breakpoint(std::uint32_t address, bool is_branch) const;

    /* memory.cc */
    struct place {
        static constexpr int found = -1, twice = -2;

        std::uint32_t physical = 0;
        int fault = found; /* or an exception_code, or `twice` */
        bool writable = false;
        bool refill = false;
        bool cached = true;
    };
    place translate(std::uint32_t address, access) const;
    code_page &code_at(std::uint32_t address, std::uint32_t frame);
    block **locate();
    outcome read(std::uint32_t address, unsigned size, std::uint32_t &value);
    outcome read_part(std::uint32_t address, std::uint32_t &word);
    outcome write(std::uint32_t address, unsigned size, std::uint32_t value);
    outcome write_part(std::uint32_t address, std::uint32_t value, std::uint32_t mask);
    outcome cache_operation(unsigned operation, std::uint32_t address);
    void flush_line(std::uint32_t physical, bool write_back, bool invalidate);
    void forget_instructions(std::uint32_t physical);
    const std::uint8_t *instruction_bytes(std::uint32_t address, std::uint32_t physical);
    outcome fetch_fault(std::uint32_t address);
    void open_window(std::uint32_t address, const place &);
    void remember_mapped(std::uint32_t address);
    void close_windows();
    void close_all_windows();
    void close_windows(const tlb_entry &);
    void close_windows_to(const std::uint8_t *host_page, bool reading);
    void code_written(std::uint32_t frame) override;
    void bus_master_writes(std::uint32_t frame) override;
    bool cache_is_ahead(std::uint32_t address, std::uint32_t size) const override
    {
        return data_lines && data_lines->is_ahead(address, size);
    }
    bool watched(std::uint32_t address, access) const;
    void stop_at_watchpoint(std::uint32_t address, unsigned size, access) const;
    bool watches_page_of(std::uint32_t address, access) const;

    /* system.cc */
    std::uint32_t read_cp0(cp0_name, cycles now) const;
    outcome write_cp0(cp0_name, std::uint32_t value, cycles now);
    outcome tlb_operation(unsigned function);
    outcome read_hardware(unsigned number, std::uint32_t &value);
    void return_from_exception();
    /* At the current operation, or at pc when none is running. */
    outcome raise(exception_code, unsigned coprocessor = 0, bool refill = false);
    outcome raise_at(std::uint32_t address, const place &);
    outcome write_status(std::uint32_t value);
    std::uint32_t count_at(cycles now) const { return std::uint32_t(now / 2) + count_offset; }
    void start_timer(cycles now);
    void update_lines();
    outcome mapping_changed() const;
    bool user_mode() const
    {
        return (status_word & (status::user | status::exl | status::erl)) == status::user;
    }
    bool interrupt_ready() const
    {
        return (status_word & cause_word & status::masks) &&
               (status_word & (status::ie | status::exl | status::erl)) == status::ie;
    }
    [[noreturn]] void kernel_bug(const std::string &what) const;

    /* processor.cc */
    pause_reason run(cycles until);
    bool sleep(cycles until);
    void settle();
    void reset(std::uint32_t start, std::uint32_t sp);
    std::string describe() const;

    /* The moment at which the current operation's instruction started. */
    cycles moment() const
    {
        return deadline - left - (current ? current->count - current_op->at : 0);
    }
    void cut_short(unsigned instructions)
    {
        left += instructions;
        current->unspent += instructions;
    }

    std::uint32_t r[reg::count] = {};
    std::uint32_t pc = 0;

    /*
     * Time inside a run: `left` instructions fit before the deadline, after the current
     * block. While operations run, execute() holds the live copies of these.
     */
    cycles deadline = 0;
    std::int64_t left = 0;
    block *current = nullptr;
    const op *current_op = nullptr;
    view *seen = nullptr;

    std::uint32_t status_word = 0, cause_word = 0, epc = 0, error_epc = 0, bad_address = 0;
    std::uint32_t index = 0, random = 0, wired = 0, page_mask = 0, entry_hi = 0, context = 0;
    std::uint32_t entry_lo[2] = {}, hwrena = 0, user_local = 0, compare = 0;
    std::uint32_t watch_lo[4] = {}, watch_hi[4] = {};
    std::uint32_t count_offset = 0;
    std::uint32_t lines = 0; /* Cause bits as the devices hold them */
    bool timer_fired = false;
    bool linked = false; /* between ll and sc */
    bool sleeping = false;
    bool at_breakpoint = false;
    static constexpr std::uint32_t nowhere = 1;
    std::uint32_t passing = nowhere; /* the run starts at this breakpoint, so do not stop at once */

    const cpu_identity identity;
    memory_map &memory;
    clock &time;
    const cpu_options options;
    event timer;
    tlb translations;
    code_cache code;
    std::unique_ptr<line_cache> instruction_lines, data_lines; /* null: always up to date */
    block_memory single; /* one instruction, where a whole block does not fit or cannot stay */
    view views[2];       /* kernel, user */
    std::vector<std::pair<view *, std::uint32_t>> mapped; /* open windows that depend on the TLB */

    std::set<std::uint32_t> breakpoints;
    std::vector<watchpoint> watchpoints;
    std::optional<watchpoint> watchpoint_hit;
    call_tracer *tracer = nullptr;
    bool profiling = false;
    mutable cpu_statistics statistics;
};

} // namespace board
