/*
 * Lets someone at the debugger prompt look at the running processor, change its watchpoints and
 * reset the machine. The commands share one signature and take what they need from the address and
 * the modifier letters; only the watch command goes on to parse more of the line itself.
 * Coprocessor registers are printed from tables that pair a name with a function that reads the
 * register. The watch commands share the processor's table ci_cpuwatch_tab, in which a slot with
 * none of the read, write and execute bits counts as empty, so listing and removal both pass over
 * it.
 */
#include "arch/mips/ddb/commands.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/options.h"
#include "arch/mips/ddb/reset.h"
#include "arch/mips/mmu/pte.h"
#include "arch/mips/mmu/tlb.h"
#include "arch/mips/trap/watchpoint.h"
#include "ddb/access.h"
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "kern/cpu/model.h"
#include "lib/libkern/string.h"
#include "machine/physical.h"

// Starts out null, and db_reset_cmd tests it before the call. With constinit the null is there
// before any code runs, so no late constructor can wipe out a value that was stored early.
constinit reset_function *cpu_reset_address = nullptr;

/* Registers of the system coprocessor, in a row each. */

template <unsigned Register, unsigned Select>
static std::uint32_t read_cp0()
{
    std::uint32_t value;
    // The instruction itself holds the register and select numbers, so they must be compile-time
    // constants: hence the template parameters and the "n" constraints. It is volatile because
    // registers such as count change by themselves, and a read must not be merged with an earlier
    // one.
    asm volatile("mfc0 %0, $%1, %2" : "=r"(value) : "n"(Register), "n"(Select));
    return value;
}

// A row holds a function rather than a value, so the register is read when it is printed, not when
// the table is built.
struct cp0_register {
    const char *name;
    std::uint32_t (*read)();
    std::uint32_t config = 0; /* exists where the processor's description has one of these bits */
};

// Register 7 is not among these: db_cp0dump_cmd prints it further down, as hwrena.
static constexpr cp0_register first_registers[] = {
    {"index", read_cp0<0, 0>},    {"random", read_cp0<1, 0>},   {"entrylo0", read_cp0<2, 0>},
    {"entrylo1", read_cp0<3, 0>}, {"context", read_cp0<4, 0>},  {"pagemask", read_cp0<5, 0>},
    {"wired", read_cp0<6, 0>},    {"badvaddr", read_cp0<8, 0>}, {"count", read_cp0<9, 0>},
    {"entryhi", read_cp0<10, 0>}, {"compare", read_cp0<11, 0>}, {"status", read_cp0<12, 0>},
    {"cause", read_cp0<13, 0>},   {"epc", read_cp0<14, 0>},     {"prid", read_cp0<15, 0>},
    {"ebase", read_cp0<15, 1>},   {"config", read_cp0<16, 0>},
};

/* From the second on, each says in its highest bit whether there is another. */
static constexpr cp0_register more_configs[] = {
    {"config1", read_cp0<16, 1>}, {"config2", read_cp0<16, 2>}, {"config3", read_cp0<16, 3>},
    {"config4", read_cp0<16, 4>}, {"config5", read_cp0<16, 5>}, {"config6", read_cp0<16, 6>},
    {"config7", read_cp0<16, 7>},
};

static constexpr cp0_register last_registers[] = {
    {"perfcnt0ctl", read_cp0<25, 0>}, {"perfcnt0cnt", read_cp0<25, 1>},
    {"ecc", read_cp0<26, 0>},         {"cacherr", read_cp0<27, 0>},
    {"cachelo", read_cp0<28, 0>},     {"cachehi", read_cp0<29, 0>},
    {"errorpc", read_cp0<30, 0>},
};

static void print_register(const cp0_register &r)
{
    // An empty string printed in a field of the remaining width lines the values up: "epc" gets 7
    // spaces, "context" gets 3.
    db_printf("  %s:%*s %#x\n", r.name, 10 - int(strlen(r.name)), "", r.read());
}

void db_cp0dump_cmd(std::uint32_t, bool, std::uint32_t, const char *)
{
    for (const cp0_register &r : first_registers)
        print_register(r);
    std::uint32_t config = read_cp0<16, 0>();
    for (const cp0_register &r : more_configs) {
        // Bit 31 of the register before decides whether this one may be read at all. If config has
        // it set and config1 has it clear, config1 is printed and the loop ends before config2.
        if (!(config & 0x80000000))
            break;
        print_register(r);
        // A second read, as print_register does not hand back the value; it now answers for the
        // next row.
        config = r.read();
    }
    print_register({"hwrena", read_cp0<7, 0>});
    // Register 4 with select 2 is there only on processors that have this flag, so it cannot stand
    // in one of the tables.
    if (mips_options.mips_cpu_flags & CPU_MIPS_HAVE_USERLOCAL)
        print_register({"userlocal", read_cp0<4, 2>});
    print_register({"lladdr", read_cp0<17, 0>});
    // Watch registers come in pairs, and the count of this processor bounds the index; with a
    // count of 0 nothing is printed.
    for (unsigned i = 0; i < curcpu()->ci_cpuwatch_count; i++) {
        db_printf("  %s%d:%*s %#x\t", "watchlo", i, 2, "", mipsNN_cp0_watchlo_read(i));
        db_printf("  %s%d:%*s %#x\n", "watchhi", i, 2, "", mipsNN_cp0_watchhi_read(i));
    }
    for (const cp0_register &r : last_registers)
        print_register(r);
}

void db_cpuinfo_cmd(std::uint32_t, bool, std::uint32_t, const char *)
{
    const cpu_info *ci = curcpu();
    const auto id = static_cast<unsigned long>(db_read(&ci->ci_data.cpu_id));

    db_printf("cpu_info=%p, cpu_name=%s\n", static_cast<const void *>(ci), cpu_getmodel());
    db_printf("%p cpu[%lu].ci_cpuid         = %lu\n",
              static_cast<const void *>(&ci->ci_data.cpu_id), id, id);
    db_printf("%p cpu[%lu].ci_curlwp        = %p\n", static_cast<const void *>(&ci->ci_curlwp), id,
              static_cast<void *>(db_read(&ci->ci_curlwp)));
    // The 4 must not exceed the length of ci_softlwps.
    for (int i = 0; i < 4; i++)
        db_printf("%p cpu[%lu].ci_softlwps[%d]   = %p\n",
                  static_cast<const void *>(&ci->ci_softlwps[i]), id, i,
                  static_cast<void *>(db_read(&ci->ci_softlwps[i])));
    // The field is volatile and %p wants a plain pointer, so the qualifier is cast away for the
    // address alone; the value is still read as volatile.
    db_printf("%p cpu[%lu].ci_want_resched  = %d\n",
              const_cast<const void *>(static_cast<const volatile void *>(&ci->ci_want_resched)),
              id, int(ci->ci_want_resched));
    db_printf("%p cpu[%lu].ci_cpl           = %d\n", static_cast<const void *>(&ci->ci_cpl), id,
              db_read(&ci->ci_cpl));
    db_printf("%p cpu[%lu].ci_softints      = 0x%08x\n",
              static_cast<const void *>(&ci->ci_softints), id, db_read(&ci->ci_softints));
    db_printf("%p cpu[%lu].ci_idepth        = %u\n", static_cast<const void *>(&ci->ci_idepth), id,
              unsigned(db_read(&ci->ci_idepth)));
}

void db_kvtophys_cmd(std::uint32_t address, bool have_address, std::uint32_t, const char *)
{
    if (!have_address)
        return;
    // Only mapped kernel addresses get as far as kvtophys(). One such as 0x80001000, in the
    // directly mapped segment, is refused here.
    if (address < MIPS_KSEG2_START || address >= 0xffffc000) {
        db_printf("not a kernel virtual address\n");
        return;
    }
    db_printf("0x%lx -> 0x%llx\n", static_cast<unsigned long>(address),
              static_cast<unsigned long long>(kvtophys(address)));
}

void db_reset_cmd(std::uint32_t, bool, std::uint32_t, const char *)
{
    if (cpu_reset_address)
        cpu_reset_address();
    else
        db_printf("cpu_reset_address is not set\n");
}

/* The TLB. */

static void print_tlb_half(const char *name, std::uint32_t lo)
{
    const unsigned long long address = pte_to_paddr(lo);

    // Bits 3 to 5 hold the cache attribute: a value of 0x1f shifted by 3 and masked with 7 gives
    // 3. The valid bit is not printed here; the dump shows it for the entry as a whole.
    db_printf("%s=0x%09llx %c%c attr %x ", name, address, lo & PTE_D ? 'D' : ' ',
              lo & PTE_G ? 'G' : ' ', lo >> 3 & 7);
}

void db_tlbdump_cmd(std::uint32_t, bool, std::uint32_t, const char *modifier)
{
    const unsigned count = mips_options.mips_num_tlb_entries;

    for (unsigned i = 0; i < count; i++) {
        tlbmask entry;
        tlb_read_entry(i, &entry);
        // An entry maps a pair of pages, and one valid half is enough to make it count as used.
        const bool used = (entry.tlb_lo0 | entry.tlb_lo1) & PTE_V;
        // Only the first modifier letter is looked at: "v" leaves out the unused entries, which
        // otherwise appear with a star.
        if (!used && modifier[0] == 'v')
            continue;
        db_printf("TLB%c%*d Hi 0x%08x ", used ? ' ' : '*', count > 100 ? 3 : 2, i, entry.tlb_hi);
        print_tlb_half("Lo0", entry.tlb_lo0);
        print_tlb_half("Lo1", entry.tlb_lo1);
        db_printf("sz=%x\n", entry.tlb_mask);
    }
}

/* Watch registers. */

static void list_watchpoints()
{
    const cpu_info *ci = curcpu();

    db_printf("%-3s %-5s %-16s %4s %4s\n", "#", "MODE", "ADDR", "MASK", "ASID");
    for (unsigned i = 0; i < ci->ci_cpuwatch_count; i++) {
        const cpu_watchpoint &watch = ci->ci_cpuwatch_tab[i];
        const std::uint32_t mode = watch.cw_mode;
        if (!(mode & CPUWATCH_RWX))
            continue;
        // Five fixed places, to fit the MODE column. A watch for reads and writes with a mask and
        // no address space reads "rw-mg"; the last place is never a dash.
        const char text[] = {mode & CPUWATCH_READ ? 'r' : '-', mode & CPUWATCH_WRITE ? 'w' : '-',
                             mode & CPUWATCH_EXEC ? 'x' : '-', mode & CPUWATCH_MASK ? 'm' : '-',
                             mode & CPUWATCH_ASID ? 'a' : 'g', '\0'};
        db_printf("%2u: %s %16x %4x %4x\n", i, text, unsigned(watch.cw_addr), watch.cw_mask,
                  watch.cw_asid);
    }
}

// The order of the letters does not matter and unknown ones are ignored. Without any known letter
// the result is 0, which db_watch_cmd turns down.
static std::uint32_t read_mode(const char *modifier)
{
    static constexpr struct {
        char letter;
        std::uint32_t bit;
    } letters[] = {
        {'r', CPUWATCH_READ}, {'w', CPUWATCH_WRITE}, {'x', CPUWATCH_EXEC},
        {'m', CPUWATCH_MASK}, {'a', CPUWATCH_ASID},
    };
    std::uint32_t mode = 0;

    for (const auto &l : letters)
        if (strchr(modifier, l.letter))
            mode |= l.bit;
    return mode;
}

/* watch[/rwxma] [address [mask] [asid]] */
void db_watch_cmd(std::uint32_t address, bool have_address, std::uint32_t, const char *modifier)
{
    // Both stay 0 unless their letter was given. They are cut to size when stored: a mask of 0xfff
    // becomes 0xff8, and an asid of 0x105 becomes 5.
    db_value mask = 0, asid = 0;

    if (!have_address) {
        list_watchpoints();
        return db_flush_lex();
    }
    cpu_watchpoint *watch = cpuwatch_alloc();
    if (!watch)
        return db_reject("no watchpoint available\n");
    const std::uint32_t mode = read_mode(modifier);
    if (!(mode & CPUWATCH_RWX))
        return db_reject("mode modifier(s) missing\n");
    // The expressions are taken from the line in this order, and only for the letters given: with
    // "ma" the mask comes first, while with "a" alone the first expression is already the asid.
    if ((mode & CPUWATCH_MASK) && !db_expression(&mask))
        return db_reject("mask missing\n");
    if ((mode & CPUWATCH_ASID) && !db_expression(&asid))
        return db_reject("asid missing\n");
    db_skip_to_eol();
    /* The register is written when the kernel goes on: the debugger may touch what it likes. */
    *watch = {.cw_addr = address,
              .cw_mask = std::uint32_t(mask) & 0xff8,
              .cw_asid = std::uint32_t(asid) & 0xff,
              .cw_mode = mode};
}

void db_unwatch_cmd(std::uint32_t address, bool have_address, std::uint32_t, const char *)
{
    cpu_info *ci = curcpu();
    bool found = false;

    for (unsigned i = 0; i < ci->ci_cpuwatch_count; i++) {
        cpu_watchpoint *watch = &ci->ci_cpuwatch_tab[i];
        // Without an address every slot in use is freed; with one, each slot whose address is
        // exactly equal, so several watches on one address go together.
        if (!(watch->cw_mode & CPUWATCH_RWX) || (have_address && watch->cw_addr != address))
            continue;
        cpuwatch_free(watch);
        found = true;
    }
    if (!found)
        db_printf("no watch found on address %#x\n", address);
}
