/*
 * Tests the symbol tables with made-up modules at addresses where the kernel has no symbols. The
 * first test loads two tables, looks names and addresses up in them, and unloads them one after
 * the other. The second plays the part of a snapshot in progress and checks that a loading thread
 * waits for its end. Both leave the list as they found it.
 */
#include "abi/errno.h"
#include "kern/base/printf.h"
#include "kern/ksyms/ksyms_impl.h"
#include "kern/ksyms/snapshot.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/thread/kthread.h"
#include "lib/libkern/string.h"

/* Where no symbol of the kernel's own is. */
static constexpr vaddr_t BASE = 0xf0000000;

static constexpr std::uint8_t GLOBAL_FUNC = STB_GLOBAL << 4 | STT_FUNC, LOCAL_FUNC = STT_FUNC,
                              GLOBAL_OBJECT = STB_GLOBAL << 4 | STT_OBJECT,
                              LOCAL_OBJECT = STT_OBJECT, LOCAL_LABEL = STT_NOTYPE;

/* A module's table, as it would come from its file. */
struct module_table {
    char strings[200] = "";
    // Byte 0 is the empty name and symbol 0 is left blank, as in an ELF file; registration drops
    // that symbol because its st_name is 0.
    std::size_t length = 1;
    elf32_symbol symbols[12] = {};
    std::size_t count = 1;

    void add(const char *name, vaddr_t value, std::uint8_t info, std::uint16_t section = 1)
    {
        symbols[count++] = {.st_name = std::uint32_t(length),
                            .st_value = value,
                            .st_size = 4,
                            .st_info = info,
                            .st_shndx = section};
        // strlcpy() returns the length of the name, and 1 is added for the NUL: "twin" goes to
        // offset 1 and the next name to 1 + 4 + 1 = 6.
        length += strlcpy(strings + length, name, sizeof(strings) - length) + 1;
    }
    void load(const char *name)
    {
        ksyms_modload(name, symbols, count * sizeof(elf32_symbol), strings, length);
    }
};

static void check_value(const char *module, const char *name, int flags, vaddr_t wanted)
{
    unsigned long value = 0;
    // A wanted value of 0 stands for ENOENT; the value then has to keep the 0 it was given above.
    KCHECK_EQ(ksyms_getval(module, name, &value, flags), wanted ? 0 : ENOENT);
    KCHECK_EQ(value, wanted);
}

static void check_name(vaddr_t address, int flags, const char *wanted)
{
    const char *module = "", *name = "";
    KCHECK_EQ(ksyms_getname(&module, &name, address, flags), wanted ? 0 : ENOENT);
    // Both pointers are set here, so both checks fail. If nothing was found, the name is still ""
    // and differs as well.
    if (wanted && strcmp(name, wanted) != 0)
        KCHECK(!wanted), KCHECK(!name);
}

KTEST(symbols_by_name_and_by_address)
{
    // Static, because the tables are used in place for as long as they are loaded, and are sorted
    // there.
    static constinit module_table first = {}, second = {};
    first.add("twin", BASE + 0x20, LOCAL_FUNC);
    first.add("twin", BASE + 0x10, GLOBAL_FUNC);
    first.add("hidden", BASE + 0x30, LOCAL_OBJECT);
    first.add("b", BASE + 0x40, GLOBAL_FUNC);
    first.add("a", BASE + 0x40, GLOBAL_FUNC);
    first.add("label", BASE + 0x48, LOCAL_LABEL);
    first.add("last", BASE + 0x60, GLOBAL_FUNC);
    first.add("undefined_here", BASE + 0x50, GLOBAL_FUNC, SHN_UNDEF);
    second.add("twin", BASE + 0x100, GLOBAL_FUNC);
    second.add("module_data", BASE + 0x110, GLOBAL_OBJECT);

    ksyms_snapshot *before, *after;
    // The reference keeps the old snapshot alive while loading makes it outdated, so that the two
    // can be compared.
    KREQUIRE(ksyms_snapshot_get(0, &before) == 0);
    first.load("first");
    second.load("second");
    KREQUIRE(ksyms_snapshot_get(0, &after) == 0);
    KCHECK(after->ks_gen != before->ks_gen && after->ks_size > before->ks_size);
    ksyms_snapshot_release(before);
    ksyms_snapshot_release(after);

    // Both tables have a global "twin"; the one loaded first answers. Its local twin at 0x20 is
    // not considered.
    check_value(nullptr, "twin", KSYMS_GLOBAL, BASE + 0x10);
    check_value("second", "twin", KSYMS_GLOBAL, BASE + 0x100);
    check_value("first", "hidden", KSYMS_GLOBAL, 0);
    check_value("first", "hidden", KSYMS_ANYTYPE, BASE + 0x30);
    check_value(nullptr, "undefined_here", KSYMS_ANYTYPE, 0);

    check_name(BASE + 0x14, 0, "twin");
    // "a" and "b" both begin at 0x40. "a" was added later but sorts first, so it wins.
    check_name(BASE + 0x44, 0, "a");
    check_name(BASE + 0x4c, KSYMS_ANYTYPE, "a"); /* a label has no type */
    // The object at 0x30 is nearer but is no function, so the local twin at 0x20 is the answer.
    check_name(BASE + 0x38, KSYMS_FUNC, "twin");
    check_name(BASE + 0x44, KSYMS_EXACT, nullptr);
    check_name(BASE + 0x110, KSYMS_EXACT, "module_data");
    // The table's range ends where its last symbol begins, at 0x110, although that symbol is 4
    // bytes long.
    check_name(BASE + 0x111, 0, nullptr);
    check_name(BASE, 0, nullptr);
    // Both symbols are called "twin"; only the start tells them apart.
    KCHECK_EQ(ksyms_getstart(BASE + 0x14, KSYMS_NEAREST), BASE + 0x10);
    KCHECK_EQ(ksyms_getstart(BASE + 0x24, KSYMS_NEAREST), BASE + 0x20);
    KCHECK_EQ(ksyms_getstart(BASE, KSYMS_NEAREST), 0);

    /* The names of a table that stays are found after one before it has gone. */
    ksyms_modunload("first");
    check_value(nullptr, "twin", KSYMS_GLOBAL, BASE + 0x100);
    check_value("second", "module_data", KSYMS_GLOBAL, BASE + 0x110);
    ksyms_modunload("second");
    check_value(nullptr, "module_data", KSYMS_GLOBAL, 0);
    // The kernel's own table must still be searched after the modules have gone.
    check_value(nullptr, "printf", KSYMS_GLOBAL, reinterpret_cast<vaddr_t>(printf));
}

static void load_late(void *table)
{
    static_cast<module_table *>(table)->load("late");
    kthread_exit(0);
}

KTEST(no_table_comes_while_a_snapshot_is_made)
{
    static constinit module_table late = {};
    late.add("late", BASE, GLOBAL_FUNC);
    {
        // Does what take_snapshot() does before it lets go of the lock, so ksyms_modload() has to
        // wait.
        mutex_guard guard(ksyms_lock);
        ksyms_snapshotting = curlwp;
    }
    lwp *l;
    KREQUIRE(
        kthread_create(
            {.function = load_late, .argument = &late, .flags = KTHREAD_MPSAFE | KTHREAD_MUSTJOIN},
            &l, "loader") == 0);
    // Gives the loader time to reach its wait.
    kpause("test", false, 2, nullptr);
    check_value("late", "late", KSYMS_GLOBAL, 0);
    {
        mutex_guard guard(ksyms_lock);
        ksyms_snapshotting = nullptr;
        cv_broadcast(&ksyms_cv);
    }
    // The thread exits only after loading, so the table is in the list once the join returns.
    kthread_join(l);
    check_value("late", "late", KSYMS_GLOBAL, BASE);
    ksyms_modunload("late");
}
