/*
 * Writes all symbol tables into one ELF file in memory and shares it among those who ask. The
 * first to ask measures the tables under ksyms_lock, marks itself as the one at work, and writes
 * without the lock; others who ask meanwhile sleep and then look again. The current snapshot holds
 * one reference to itself and each user another. A change of the tables takes the current one
 * away, and the last release frees it.
 */
#include "kern/ksyms/snapshot.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/hook/module.h"
#include "kern/ksyms/ksyms_impl.h"
#include "lib/libkern/string.h"
#include "uvm/map/map.h"
#include "uvm/object/aobj.h"
#include "uvm/pager/ubc.h"
#include "uvm/uio.h"
#include <utility>

static constinit ksyms_snapshot *ksyms_current GUARDED_BY(ksyms_lock) = nullptr;
static constinit std::uint64_t ksyms_snapshot_gen GUARDED_BY(ksyms_lock) = 0;

namespace
{

// The sh_name numbers in fill_header() are offsets into this string and have to change with it:
// the first name begins at 1, takes 18 bytes and a NUL, and so the next begins at 20.
constexpr char SECTION_NAMES[64] =
    "\0.note.quarix.ident\0.symtab\0.strtab\0.shstrtab\0.bss\0.SUNW_ctf";

enum : std::uint32_t { SHT_NOTE = 7, SHF_ALLOC = 2, SHF_EXECINSTR = 4 };

/* Everything that comes before the symbols. */
struct ksyms_hdr {
    elf32_header kh_ehdr;
    elf32_segment kh_phdr;
    elf32_section kh_shdr[7];
    char kh_strtab[sizeof(SECTION_NAMES)];
    elf32_note kh_note;
    char kh_name[8];
    std::uint32_t kh_version;
};
// The struct is written out as it is, so its layout is that of the file: 52 + 32 + 7 * 40 + 64 +
// 12 + 8 + 4 = 452, with no padding.
static_assert(sizeof(ksyms_hdr) == 452);

/* How long the parts are. As in every such file, the first symbol is none. */
struct ksyms_sizes {
    std::uint32_t symbols;
    std::uint32_t strings;
};

/* A file that grows, part by part. */
struct snapshot_writer {
    uvm_object *object;
    off_t offset;

    int write(const void *data, std::size_t length)
    {
        buffer_uio uio(UIO_WRITE, const_cast<void *>(data), length, offset);
        const int error =
            ubc_uiomove(object, &uio, length, UVM_ADVICE_SEQUENTIAL, UBC_WRITE | UBC_STOPONERR);
        offset += length;
        return error;
    }
};

} // namespace

static void fill_header(ksyms_hdr *hdr, const ksyms_sizes &sizes)
{
    constexpr std::uint32_t start = sizeof(*hdr);
    // With three symbols besides the empty one, the symbols take 4 * 16 = 64 bytes from 452 on,
    // and the strings begin at 516.
    const std::uint32_t strings = start + sizes.symbols;

    // Fields such as the machine type are kept from the kernel's own file; those that describe the
    // layout are replaced below.
    hdr->kh_ehdr = ksyms_ehdr;
    hdr->kh_ehdr.e_phoff = offsetof(ksyms_hdr, kh_phdr);
    hdr->kh_ehdr.e_shoff = offsetof(ksyms_hdr, kh_shdr);
    hdr->kh_ehdr.e_ehsize = sizeof(elf32_header);
    hdr->kh_ehdr.e_phentsize = sizeof(elf32_segment);
    hdr->kh_ehdr.e_phnum = 1;
    hdr->kh_ehdr.e_shentsize = sizeof(elf32_section);
    hdr->kh_ehdr.e_shnum = std::size(hdr->kh_shdr);
    hdr->kh_ehdr.e_shstrndx = 4;
    hdr->kh_phdr = {.p_type = PT_LOAD, .p_memsz = ~std::uint32_t{0}, .p_flags = PF_R | PF_W | PF_X};

    elf32_section *sections = hdr->kh_shdr; /* the first one is empty */
    sections[1] = {.sh_name = 1,
                   .sh_type = SHT_NOTE,
                   .sh_offset = offsetof(ksyms_hdr, kh_note),
                   .sh_size = start - offsetof(ksyms_hdr, kh_note),
                   .sh_addralign = 4};
    sections[2] = {.sh_name = 20,
                   .sh_type = SHT_SYMTAB,
                   .sh_offset = start,
                   .sh_size = sizes.symbols,
                   .sh_link = 3,
                   .sh_info = sizes.symbols / sizeof(elf32_symbol),
                   .sh_addralign = 4,
                   .sh_entsize = sizeof(elf32_symbol)};
    sections[3] = {.sh_name = 28,
                   .sh_type = SHT_STRTAB,
                   .sh_offset = strings,
                   .sh_size = sizes.strings,
                   .sh_addralign = 1};
    sections[4] = {.sh_name = 36,
                   .sh_type = SHT_STRTAB,
                   .sh_offset = offsetof(ksyms_hdr, kh_strtab),
                   .sh_size = sizeof(hdr->kh_strtab),
                   .sh_addralign = 1};
    // compact() has put this index into the symbols, so the section must stay at SHBSS. It has no
    // contents in the file, whatever its size says.
    sections[SHBSS] = {.sh_name = 46,
                       .sh_type = SHT_NOBITS,
                       .sh_flags = SHF_ALLOC | SHF_EXECINSTR,
                       .sh_size = ~std::uint32_t{0},
                       .sh_addralign = PAGE_SIZE};
    sections[6] = {.sh_name = 51,
                   .sh_type = SHT_PROGBITS,
                   .sh_offset = strings + sizes.strings,
                   .sh_link = 2,
                   .sh_addralign = 1};
    memcpy(hdr->kh_strtab, SECTION_NAMES, sizeof(SECTION_NAMES));
    // The name is 7 bytes with its NUL and is padded to 8 by kh_name, as notes are aligned to 4.
    hdr->kh_note = {.n_namesz = 7, .n_descsz = 4, .n_type = 1};
    strlcpy(hdr->kh_name, "Quarix", sizeof(hdr->kh_name));
    hdr->kh_version = MODULE_VERSION;
}

static int write_snapshot(uvm_object *object, const ksyms_sizes &sizes)
{
    // The parts must follow in the order and with the sizes that fill_header() has announced,
    // since each is simply appended.
    snapshot_writer file = {object, 0};
    auto hdr = kmem_new<ksyms_hdr>();
    fill_header(hdr, sizes);
    int error = file.write(hdr, sizeof(*hdr));
    kmem_delete(hdr);
    const elf32_symbol none = {};
    if (error == 0)
        error = file.write(&none, sizeof(none));

    // The list is read without the lock; ksyms_snapshotting keeps it from changing.
    for (const ksyms_symtab *st = ksyms_symtabs.first(); st && !error; st = ksyms_symtabs.next(st))
        error = file.write(st->kt_syms, st->kt_symsize);
    // The same order of tables as in ksyms_sizes_calc(), so each st_name is already right for the
    // joined strings: if the first table has 100 bytes, byte 1 of the second lands at 101.
    for (const ksyms_symtab *st = ksyms_symtabs.first(); st && !error; st = ksyms_symtabs.next(st))
        error = file.write(st->kt_strings, st->kt_strsize);
    return error;
}

static void free_snapshot(ksyms_snapshot *ks)
{
    uao_detach(ks->ks_object);
    kmem_delete(ks);
}

/* Make a new one the current one. */
static int take_snapshot(dev_t dev) LETS_GO(ksyms_lock)
{
    // Starts with the size of the empty symbol that write_snapshot() puts before those of the
    // tables.
    ksyms_sizes sizes = {.symbols = sizeof(elf32_symbol)};
    for (const ksyms_symtab &st : ksyms_symtabs) {
        sizes.symbols += st.kt_symsize;
        sizes.strings += st.kt_strsize;
    }
    auto *ks = kmem_new<ksyms_snapshot>();
    *ks = {.ks_refs = 1,
           .ks_gen = ksyms_snapshot_gen++,
           .ks_size = sizeof(ksyms_hdr) + sizes.symbols + sizes.strings,
           .ks_dev = dev,
           .ks_maxlen = ksyms_maxlen};
    // Set before the lock is dropped, so the sizes measured above stay true while the file is
    // written.
    ksyms_snapshotting = curlwp;
    mutex_exit(&ksyms_lock);

    ks->ks_object = uao_create(round_page(ks->ks_size), 0);
    const int error = write_snapshot(ks->ks_object, sizes);
    if (error)
        free_snapshot(ks);

    mutex_enter(&ksyms_lock);
    KASSERT(ksyms_snapshotting == curlwp);
    ksyms_snapshotting = nullptr;
    // Wakes those who want a snapshot and those who load or unload a module, after a failure too:
    // someone still without a snapshot then tries to make one.
    cv_broadcast(&ksyms_cv);
    if (error)
        return error;
    // Nobody else can have made one meanwhile, as ksyms_snapshot_get() waits while the mark is
    // set.
    KASSERT_TEXT(!ksyms_current, "ksyms_snapshot == NULL");
    ksyms_current = ks;
    return 0;
}

int ksyms_snapshot_get(dev_t dev, ksyms_snapshot **result)
{
    if (!ksyms_available())
        return ENXIO;
    mutex_guard guard(ksyms_lock);
    // Checked again after each wait, because the work may have failed or the tables may have
    // changed before this thread got the lock back.
    while (!ksyms_current) {
        const int error =
            ksyms_snapshotting ? cv_wait_sig(&ksyms_cv, &ksyms_lock) : take_snapshot(dev);
        if (error)
            return error;
    }
    ksyms_current->ks_refs++;
    *result = ksyms_current;
    return 0;
}

void ksyms_snapshot_release(ksyms_snapshot *ks)
{
    {
        mutex_guard guard(ksyms_lock);
        // The count changes under the lock, but the memory is freed after it is dropped. The
        // caller must not hold ksyms_lock.
        if (--ks->ks_refs > 0)
            return;
    }
    free_snapshot(ks);
}

ksyms_snapshot *ksyms_snapshot_outdated()
{
    // The reference of the current one passes to the caller, who has to release it after
    // unlocking. With two users the count stays at 3 until then.
    return std::exchange(ksyms_current, nullptr);
}
