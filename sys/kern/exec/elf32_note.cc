/* What the notes in a program's file tell: whose program it is, and for which processor. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/exec/elf32.h"
#include "lib/libkern/string.h"

// Size of the buffer for one note segment; a larger segment is passed over, not cut short.
static constexpr std::size_t MAXNOTESIZE = 1024;
static constexpr char SYSTEM_NAME[] = "Quarix";

enum : std::uint32_t {
    NOTE_TYPE_OSTAG = 1,
    NOTE_TYPE_OLD_TAG = 2,
    NOTE_TYPE_PAX = 3,
    NOTE_TYPE_CORE = 4,
    NOTE_TYPE_MARCH = 5,
    NOTE_TYPE_MCMODEL = 6,
    NOTE_TYPE_SUSE = 0x45537553,
    NOTE_TYPE_GO = 0xcafe1a7e,
};

static bool is_named(const elf32_note *note, const char *there, const char *name, unsigned size)
{
    // Sizes count the closing NUL, so "Quarix" has 7. Comparing them first keeps memcmp() within
    // the name that the note declares.
    return note->n_namesz == size && memcmp(there, name, size) == 0;
}

/* Null for a note that is known, otherwise what is odd about it. */
static const char *judge_elf_note(exec_image *epp, const elf32_note *note, const char *name,
                                  const char *desc, bool *tagged)
{
    const bool ours = is_named(note, name, SYSTEM_NAME, sizeof(SYSTEM_NAME));

    switch (note->n_type) {
    case NOTE_TYPE_OSTAG:
        // This is the one note that marks the file as ours; the others never set `tagged`.
        if (ours && note->n_descsz == sizeof(epp->ep_osversion)) {
            memcpy(&epp->ep_osversion, desc, sizeof(epp->ep_osversion));
            *tagged = true;
            return nullptr;
        }
        // Other systems use the same type number under these names, which is no reason to
        // complain.
        if (is_named(note, name, "SuSE", 5) || is_named(note, name, "01.01\0\0", 8))
            return nullptr;
        return "Quarix tag";
    case NOTE_TYPE_PAX:
        return is_named(note, name, "PaX", 4) && note->n_descsz == 4 ? nullptr : "PaX tag";
    case NOTE_TYPE_MARCH:
        if (!ours)
            return "march tag";
        if (note->n_descsz > sizeof(epp->ep_machine_arch))
            return "description size limit";
        // The text must fill the description exactly, with its one NUL at the end: "mips" needs a
        // size of 5, where strnlen() gives 4.
        if (note->n_descsz == 0 || strnlen(desc, note->n_descsz) != note->n_descsz - 1)
            return "description size";
        strlcpy(epp->ep_machine_arch, desc, sizeof(epp->ep_machine_arch));
        return nullptr;
    // Accepted under any name, and nothing is taken from them.
    case NOTE_TYPE_OLD_TAG:
    case NOTE_TYPE_CORE:
    case NOTE_TYPE_MCMODEL:
    case NOTE_TYPE_SUSE:
    case NOTE_TYPE_GO:
        return nullptr;
    default:
        return "unknown tag";
    }
}

int quarix_elf32_note(exec_image *epp, const elf32_note *note, const char *name, const char *desc)
{
    bool tagged = false;
    const char *oddity = judge_elf_note(epp, note, name, desc, &tagged);

    // An odd note is reported but does not stop the program. The name need not end in a NUL, so
    // the format limits it by its size.
    if (oddity && !is_named(note, name, "GNU", 4) && exec_may_complain())
        printf("%s: Unknown elf note type %d (%s): [namesz=%d, descsz=%d name=%-*.*s]\n",
               epp->ep_kname, note->n_type, oddity, note->n_namesz, note->n_descsz, note->n_namesz,
               note->n_namesz, name);
    return tagged;
}

static bool examine_notes(exec_image *epp, const char *notes, std::size_t size)
{
    // Names and descriptions are padded to four bytes: 7 becomes 8. The sum is done in 64 bits
    // because a length of 0xfffffffd would wrap to 0 in 32 and pass the size check below.
    auto padded = [](std::uint32_t length) { return (std::uint64_t{length} + 3) & ~3ull; };
    bool tagged = false;

    // `size` counts what is left behind `notes`. A note with a 7-byte name and a 4-byte
    // description takes 12 + 8 + 4 = 24 bytes.
    while (size >= sizeof(elf32_note)) {
        elf32_note note;
        memcpy(&note, notes, sizeof(note));
        const char *name = notes + sizeof(note);
        size -= sizeof(note);
        // A note that reaches past the segment ends the search, but a tag found before it still
        // counts.
        if (padded(note.n_namesz) + padded(note.n_descsz) > size)
            break;
        const char *desc = name + padded(note.n_namesz);
        tagged |= quarix_elf32_note(epp, &note, name, desc);
        notes = desc + padded(note.n_descsz);
        size -= padded(note.n_namesz) + padded(note.n_descsz);
    }
    return tagged;
}

int quarix_elf32_signature(lwp *l, exec_image *epp, const elf32_header *eh)
{
    elf32_segments segments;
    bool tagged = false;

    // Fails before the buffer exists, so there is nothing to free.
    if (int error = segments.read(l, epp, epp->ep_vp, eh))
        return error;
    auto notes = kmem_alloc_array<char>(MAXNOTESIZE);
    for (const elf32_segment &ph : segments) {
        if (ph.p_type != PT_NOTE || ph.p_filesz > MAXNOTESIZE)
            continue;
        // A segment that cannot be read is skipped; another one may still hold the tag.
        if (elf32_read(l, epp, epp->ep_vp, ph.p_offset, notes, ph.p_filesz) == 0)
            tagged |= examine_notes(epp, notes, ph.p_filesz);
    }
    kmem_free_array(notes, MAXNOTESIZE);
    // One valid tag in any note segment is enough. Without one the file is not for this format.
    return tagged ? 0 : ENOEXEC;
}

int quarix_elf32_probe(lwp *l, exec_image *epp, const elf32_header *eh, char *interpreter,
                       vaddr_t *where)
{
    // The signature comes first, so the processor's probe sees none but tagged files.
    if (int error = quarix_elf32_signature(l, epp, eh))
        return error;
    if (int error = mips_quarix_elf32_probe(l, epp, eh, interpreter, where))
        return error;
    // Set once both probes have agreed, so a rejected file leaves the flag as it was.
    epp->ep_flags |= EXEC_FORCE_AUXV;
    return 0;
}
