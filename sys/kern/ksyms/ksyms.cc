/*
 * Keeps a list of symbol tables and finds values by name and names by address. A new table is
 * worked on in place: unwanted symbols are dropped, the others are sorted with the globals first,
 * the table is linked into the list, and the names of all tables are numbered again. The searches
 * rely on that order and that numbering. A change to the list needs ksyms_lock, or happens at
 * start-up while `cold` is set; modules that come or go also wait until no snapshot is being
 * written. A table that leaves is freed only after the read sections that could see it have ended.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/ksyms/ksyms_impl.h"
#include "kern/ksyms/snapshot.h"
#include "kern/sync/pserialize.h"
#include "lib/libkern/bytes.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "machine/ipl.h"

static constexpr char MARKER[] = "|This is the symbol table!";
static constexpr std::size_t KSYMS_MAX_ID = 98304;

constinit tailq<ksyms_symtab, &ksyms_symtab::kt_queue> ksyms_symtabs = {};
constinit kmutex ksyms_lock = {};
constinit kcondvar ksyms_cv = {};
constinit lwp *ksyms_snapshotting = nullptr;
constinit std::size_t ksyms_maxlen = 0;
constinit elf32_header ksyms_ehdr = {};

static constinit pserialize *ksyms_psz = nullptr;
static constinit bool ksyms_initted = false;
static constinit bool ksyms_loaded = false;
// Static, so registering the kernel's own table allocates nothing; it has to start as zeroes
// because compact() counts kt_nglobal up from what is there.
static constinit ksyms_symtab kernel_symtab = {};

/* The sort knows two symbols and nothing else. */
static constinit const char *addsymtab_strstart = nullptr;

static const char *name_of(const ksyms_symtab *st, const elf32_symbol &symbol)
{
    // After registration st_name counts from the strings of the first table, so this table's
    // offset is taken off again: with kt_stroffset 100, st_name 101 is byte 1 of kt_strings.
    return st->kt_strings - st->kt_stroffset + symbol.st_name;
}

static int type_of(const elf32_symbol &symbol)
{
    return symbol.st_info & 15;
}

static bool is_global(const elf32_symbol &symbol)
{
    return symbol.st_info >> 4 == STB_GLOBAL;
}

/* Registration. */

static int compare_symbols(const void *a, const void *b)
{
    const auto &left = *static_cast<const elf32_symbol *>(a);
    const auto &right = *static_cast<const elf32_symbol *>(b);

    // Globals come before all others whatever their names, because findsym() halves its way
    // through the first part and walks the second.
    if (is_global(left) != is_global(right))
        return is_global(left) ? -1 : 1;
    return strcmp(addsymtab_strstart + left.st_name, addsymtab_strstart + right.st_name);
}

// One pass that spares a table already in order the sort. Equal neighbours count as sorted.
static bool is_sorted(std::span<const elf32_symbol> symbols)
{
    for (std::size_t i = 1; i < symbols.size(); i++)
        if (compare_symbols(&symbols[i - 1], &symbols[i]) > 0)
            return false;
    return true;
}

static bool is_wanted(const elf32_symbol &symbol, const char *name)
{
    // A search has no use for a symbol without a name, for one that is defined elsewhere, or for
    // the name of a source file.
    if (symbol.st_name == 0 || symbol.st_shndx == SHN_UNDEF || type_of(symbol) == STT_FILE)
        return false;
    return type_of(symbol) != STT_NOTYPE ||
           !((symbol.st_value == 0 && strcmp(name, "*ABS*") == 0) ||
             strcmp(name, "gcc2_compiled.") == 0);
}

/* Keep the symbols that somebody could ask for, at the start of their own table. */
static void compact(ksyms_symtab *st)
{
    // Reading and writing share one array. `kept` never gets ahead of the symbol being read, so
    // nothing is overwritten before it was looked at.
    std::size_t kept = 0;

    // The range starts empty, with the low end above the high one. A table without any typed
    // symbol stays that way, and symbol_at() passes over it for every address.
    st->kt_lowval = UINT32_MAX;
    st->kt_highval = 0;
    for (const elf32_symbol &symbol : symbols_of(st)) {
        const char *name = st->kt_strings + symbol.st_name;
        if (!is_wanted(symbol, name))
            continue;
        elf32_symbol &to = st->kt_syms[kept++];
        to = symbol;
        // Section numbers of the original file mean nothing in the snapshot, which has sections of
        // its own. Absolute symbols belong to no section and stay as they are.
        if (to.st_shndx != SHN_ABS)
            to.st_shndx = SHBSS;
        st->kt_nglobal += is_global(to);
        ksyms_maxlen = max(ksyms_maxlen, strlen(name) + 1);
        // symbol_at() never answers with an untyped symbol, so these do not widen the range. The
        // high end is where the last symbol begins, not where it ends.
        if (type_of(to) != STT_NOTYPE && strcmp(name, "*ABS*") != 0) {
            st->kt_lowval = to.st_value < st->kt_lowval ? to.st_value : st->kt_lowval;
            st->kt_highval = to.st_value > st->kt_highval ? to.st_value : st->kt_highval;
        }
    }
    st->kt_symsize = kept * sizeof(elf32_symbol);
}

/* Number the names as if the strings of all tables stood in a row. */
static void ksyms_sizes_calc()
{
    std::int32_t offset = 0;

    KASSERT(cold || mutex_owned(&ksyms_lock));
    for (ksyms_symtab &st : ksyms_symtabs) {
        if (st.kt_stroffset != offset) {
            // The difference may be negative; the unsigned sum wraps to the right number. If a
            // table of 100 bytes before this one goes, the offset falls from 100 to 0 and a
            // st_name of 101 becomes 1.
            for (elf32_symbol &symbol : symbols_of(&st))
                symbol.st_name += offset - st.kt_stroffset;
            st.kt_stroffset = offset;
        }
        offset += st.kt_strsize;
    }
}

static void addsymtab(ksyms_symtab *st, std::size_t limit)
{
    const std::size_t count = st->kt_symsize / sizeof(elf32_symbol);

    // One less than the limit is kept: a table of 98304 symbols with that limit goes on with its
    // first 98303, before any are dropped or sorted.
    if (count >= limit) {
        printf("kern_ksyms: ERROR %d > %d, increase KSYMS_MAX_ID\n", int(count), int(limit));
        st->kt_symsize = (limit - 1) * sizeof(elf32_symbol);
    }
    compact(st);
    // The comparison gets only two symbols, so the strings reach it through this variable. Two
    // sorts at once would mix up their names; the lock, or start-up, keeps them apart.
    addsymtab_strstart = st->kt_strings;
    if (!is_sorted(symbols_of(st))) {
        elf32_symbol spare;
        if (kheapsort(st->kt_syms, st->kt_symsize / sizeof(elf32_symbol), sizeof(elf32_symbol),
                      compare_symbols, &spare) != 0)
            panic("addsymtab");
    }
    KASSERT(cold || mutex_owned(&ksyms_lock));
    {
        // The debugger may stop this CPU at any point and read the list, so no interrupt may come
        // between the steps of linking.
        spl_guard guard(IPL_HIGH);
        // Whoever finds the table in the list must also see its sorted symbols, so those writes
        // have to be visible first.
        membar_producer();
        ksyms_symtabs.push_back(st);
    }
    // Only now does the table have a place in the row, and so an offset for its names.
    ksyms_sizes_calc();
    ksyms_loaded = true;
}

static void add_kernel_table(void *symbols, std::size_t symbol_size, void *strings,
                             std::size_t string_size)
{
    if (!symbols)
        printf("ksyms: Symbol table not found\n");
    if (!strings)
        printf("ksyms: String table not found\n");
    if (!symbols || !strings) {
        printf("ksyms: Perhaps the kernel is stripped?\n");
        return;
    }
    // There is just one entry for the kernel, so this may succeed only once: a second time would
    // link an entry that is already in the list.
    kernel_symtab.kt_name = "quarix";
    kernel_symtab.kt_syms = static_cast<elf32_symbol *>(symbols);
    kernel_symtab.kt_symsize = symbol_size;
    kernel_symtab.kt_strings = static_cast<char *>(strings);
    kernel_symtab.kt_strsize = string_size;
    addsymtab(&kernel_symtab, KSYMS_MAX_ID);
}

void ksyms_addsyms_elf(int size, void *start, void *)
{
    if (size <= 0) {
        printf("[ Kernel symbol table missing! ]\n");
        return;
    }
    if (reinterpret_cast<vaddr_t>(start) % sizeof(std::uint32_t) != 0) {
        printf("[ Kernel symbol table has bad start address %p ]\n", start);
        return;
    }
    auto *bytes = static_cast<char *>(start);
    const auto *header = static_cast<const elf32_header *>(start);
    if (memcmp(header->e_ident, ELF_MAGIC, sizeof(ELF_MAGIC)) != 0 ||
        header->e_ident[4] != ELFCLASS32 || header->e_version > 1) {
        printf("[ Kernel symbol table invalid! ]\n");
        return;
    }
    ksyms_ehdr = *header;
    const auto *sections = reinterpret_cast<const elf32_section *>(bytes + header->e_shoff);
    // Section 0 of an ELF file is always empty. The first symbol table that has both its symbols
    // and its strings in the file is taken, and the rest are ignored.
    for (int i = 1; i < header->e_shnum; i++) {
        const elf32_section &symbols = sections[i];
        if (symbols.sh_type != SHT_SYMTAB || symbols.sh_offset == 0 ||
            sections[symbols.sh_link].sh_offset == 0)
            continue;
        const elf32_section &strings = sections[symbols.sh_link];
        return add_kernel_table(bytes + symbols.sh_offset, symbols.sh_size,
                                bytes + strings.sh_offset, strings.sh_size);
    }
    add_kernel_table(nullptr, 0, nullptr, 0);
}

void ksyms_addsyms_explicit(void *header, void *symbols, std::size_t symbol_size, void *strings,
                            std::size_t string_size)
{
    ksyms_ehdr = *static_cast<const elf32_header *>(header);
    add_kernel_table(symbols, symbol_size, strings, string_size);
}

void ksyms_init()
{
    // The marker is still there if no build step has filled the array. A table registered earlier
    // by another call is not added again. This runs before mutex_init(), so it counts on `cold`.
    if (!ksyms_loaded && memcmp(db_symtab, MARKER, sizeof(MARKER)) != 0)
        ksyms_addsyms_elf(db_symtabsize, db_symtab, db_symtab + db_symtabsize);
    if (ksyms_initted)
        return;
    mutex_init(&ksyms_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&ksyms_cv, "ksyms");
    ksyms_psz = pserialize_create();
    ksyms_initted = true;
}

bool ksyms_available()
{
    return ksyms_loaded;
}

static ksyms_symtab *find_table(const char *module)
{
    // A null name matches the first table; of several with the same name, the one registered first
    // is found.
    for (ksyms_symtab &st : ksyms_symtabs)
        if (!module || strcmp(st.kt_name, module) == 0)
            return &st;
    return nullptr;
}

void ksyms_modload(const char *name, void *symbols, std::size_t symbol_size, char *strings,
                   std::size_t string_size)
{
    auto *st = kmem_new<ksyms_symtab>();

    // The name, symbols and strings are not copied, and the symbols get rearranged. All of them
    // must stay in place and writable until ksyms_modunload().
    st->kt_name = name;
    st->kt_syms = static_cast<elf32_symbol *>(symbols);
    st->kt_symsize = symbol_size;
    st->kt_strings = strings;
    st->kt_strsize = string_size;
    st->kt_namemapsize = symbol_size / sizeof(elf32_symbol);
    st->kt_namemap = kmem_zalloc_array<std::uint32_t>(st->kt_namemapsize);
    ksyms_snapshot *outdated;
    {
        mutex_guard guard(ksyms_lock);
        // A snapshot is written without the lock, from sizes added up beforehand. A table linked
        // in now would not fit them.
        while (ksyms_snapshotting)
            cv_wait(&ksyms_cv, &ksyms_lock);
        addsymtab(st, SIZE_MAX);
        outdated = ksyms_snapshot_outdated();
    }
    // Releasing takes ksyms_lock itself, so it has to wait until the guard is gone.
    if (outdated)
        ksyms_snapshot_release(outdated);
}

void ksyms_modunload(const char *name)
{
    ksyms_symtab *st;
    ksyms_snapshot *outdated;
    {
        mutex_guard guard(ksyms_lock);
        st = find_table(name);
        KASSERT(st != NULL);
        while (ksyms_snapshotting)
            cv_wait(&ksyms_cv, &ksyms_lock);
        {
            spl_guard closed(IPL_HIGH);
            ksyms_symtabs.remove(st);
        }
        // Readers that entered before the removal may still be using this table. They must leave
        // before the names are renumbered and the entry is freed.
        pserialize_perform(ksyms_psz);
        ksyms_sizes_calc();
        outdated = ksyms_snapshot_outdated();
    }
    if (outdated)
        ksyms_snapshot_release(outdated);
    kmem_free_array(st->kt_namemap, st->kt_namemapsize);
    kmem_delete(st);
}

/* Searches. */

static const elf32_symbol *findsym(const char *name, const ksyms_symtab *st, int flags)
{
    const std::span<const elf32_symbol> symbols = symbols_of(st);
    // Looks for the first global not less than the name. Among a, b, last, twin, a search for
    // "last" narrows 0..4 to 0..2, then 2..2, and checks index 2.
    std::size_t low = 0, high = st->kt_nglobal;

    while (low < high) {
        const std::size_t middle = (low + high) / 2;
        if (strcmp(name_of(st, symbols[middle]), name) < 0)
            low = middle + 1;
        else
            high = middle;
    }
    if (low < st->kt_nglobal && strcmp(name_of(st, symbols[low]), name) == 0)
        return &symbols[low];
    // Any flag other than 0 lets the search go on to symbols that are not global.
    if (flags == KSYMS_GLOBAL)
        return nullptr;
    for (const elf32_symbol &symbol : symbols.subspan(st->kt_nglobal))
        if (strcmp(name_of(st, symbol), name) == 0)
            return &symbol;
    return nullptr;
}

int ksyms_getval_unlocked(const char *module, const char *symbol, elf32_symbol *found,
                          unsigned long *value, int flags)
{
    // Keeps ksyms_modunload() from freeing a table during the search. The results are copied out
    // before the section ends.
    pserialize_read_guard guard;

    for (const ksyms_symtab &st : ksyms_symtabs) {
        if (module && strcmp(st.kt_name, module) != 0)
            continue;
        const elf32_symbol *sym = findsym(symbol, &st, flags);
        if (!sym)
            continue;
        if (found)
            *found = *sym;
        *value = sym->st_value;
        return 0;
    }
    return ENOENT;
}

int ksyms_getval(const char *module, const char *symbol, unsigned long *value, int flags)
{
    return ksyms_loaded ? ksyms_getval_unlocked(module, symbol, nullptr, value, flags) : ENOENT;
}

static bool is_of_kind(const elf32_symbol &symbol, int flags)
{
    const int type = type_of(symbol);

    // KSYMS_FUNC wins if KSYMS_ANYTYPE is set as well. Untyped symbols are refused in either case.
    if (flags & KSYMS_FUNC)
        return type == STT_FUNC;
    return type == STT_OBJECT || type == STT_FUNC ||
           ((flags & KSYMS_ANYTYPE) && type != STT_NOTYPE);
}

/* The symbol at an address, or the nearest one below; null: none. */
static const elf32_symbol *symbol_at(vaddr_t v, int flags, const ksyms_symtab **table)
{
    const elf32_symbol *best = nullptr;

    for (const ksyms_symtab &st : ksyms_symtabs) {
        if (v < st.kt_lowval || v > st.kt_highval)
            continue;
        for (const elf32_symbol &sym : symbols_of(&st)) {
            // The comparison is strict, so of several symbols at one address the first in table
            // order wins, a global before a local. One with the value 0 is never found, which
            // leaves 0 free to mean none in ksyms_getstart().
            if (sym.st_value > v || sym.st_value <= (best ? best->st_value : 0) ||
                !is_of_kind(sym, flags))
                continue;
            best = &sym;
            *table = &st;
        }
    }
    // The nearest symbol is looked for first and then refused if it does not begin at the address.
    // Without KSYMS_EXACT its size plays no part.
    return (flags & KSYMS_EXACT) && best && best->st_value != v ? nullptr : best;
}

int ksyms_getname(const char **module, const char **symbol, vaddr_t v, int flags)
{
    const ksyms_symtab *table;
    const elf32_symbol *found = symbol_at(v, flags, &table);

    if (!found)
        return ENOENT;
    if (module)
        *module = table->kt_name;
    // The name is a pointer into the table, not a copy, and no read section is entered here: the
    // caller has to see to it that the table stays.
    if (symbol)
        *symbol = name_of(table, *found);
    return 0;
}

vaddr_t ksyms_getstart(vaddr_t v, int flags)
{
    const ksyms_symtab *table;
    const elf32_symbol *found = symbol_at(v, flags, &table);

    return found ? found->st_value : 0;
}

ksyms_symtab *ksyms_get_mod(const char *module)
{
    pserialize_read_guard guard;
    return find_table(module);
}

int ksyms_mod_foreach(const char *module, ksyms_callback callback, void *argument)
{
    if (!ksyms_loaded)
        return ENOENT;
    // The lock is held during the callbacks, so a callback must not load or unload a table or ask
    // for a snapshot.
    mutex_guard guard(ksyms_lock);
    for (const ksyms_symtab &st : ksyms_symtabs) {
        if (module && strcmp(st.kt_name, module) != 0)
            continue;
        int index = 0;
        // The index starts at 0 in each table. A callback that returns non-zero ends the walk
        // through this table only; with a null module the next one follows.
        for (const elf32_symbol &sym : symbols_of(&st))
            if (callback(name_of(&st, sym), index++, reinterpret_cast<void *>(sym.st_value),
                         sym.st_size, sym.st_info, argument) != 0)
                break;
    }
    return 0;
}

static char mark_of(const elf32_symbol &symbol)
{
    switch (type_of(symbol)) {
    case STT_OBJECT:
        return '+';
    case STT_FUNC:
        return '*';
    case STT_SECTION:
        return '&';
    case STT_FILE:
        return '/';
    default:
        return ' ';
    }
}

int ksyms_sift(const char *module, const char *text, int mode)
{
    if (!ksyms_loaded)
        return 0;
    // With a null module this fails only if the list is empty.
    if (!find_table(module))
        return ENODEV;
    for (const ksyms_symtab &st : ksyms_symtabs) {
        if (module && strcmp(st.kt_name, module) != 0)
            continue;
        for (const elf32_symbol &sym : symbols_of(&st)) {
            const char *name = name_of(&st, sym);
            if (!strstr(name, text))
                continue;
            if (mode == 'F')
                db_printf("%s%c ", name, mark_of(sym));
            else
                db_printf("%s ", name);
        }
    }
    return 0;
}
