/*
 * The kernel's own symbols, by name and by address.
 *
 * A build step puts a small ELF file with the kernel's symbols into `db_symtab`; start-up
 * registers that table. Modules could bring tables of their own.
 *
 * Tables are added and removed under `ksyms_lock`, and the list changes with interrupts closed: the
 * debugger reads it without any lock, wherever it stopped the system. Others who look names up
 * read it in a read section.
 */
#pragma once

#include "abi/elf.h"
#include "lib/libkern/list.h"

/* How to search. */
enum : int {
    KSYMS_GLOBAL = 0,
    KSYMS_NEAREST = 0x1, /* by address: the nearest one below */
    KSYMS_EXACT = 0x2,
    KSYMS_FUNC = 0x40,
    KSYMS_ANYTYPE = 0x80, /* by name: those of single files, too */
};

struct ksyms_symtab {
    tailq_link<ksyms_symtab> kt_queue; /* in the order in which they came */
    const char *kt_name;
    elf32_symbol *kt_syms; /* the global ones first, each part by name */
    std::uint32_t kt_lowval;
    std::uint32_t kt_highval;
    char *kt_strings;
    std::int32_t kt_stroffset; /* of its strings, if those of all tables stood in a row */
    std::size_t kt_symsize;
    std::size_t kt_strsize;
    std::size_t kt_nglobal;
    std::uint32_t *kt_namemap; /* of modules; nothing uses it */
    std::size_t kt_namemapsize;
};

using ksyms_callback = int (*)(const char *name, int index, void *value, std::uint32_t size,
                               int info, void *argument);

extern "C" {
extern char db_symtab[];
extern const int db_symtabsize;

void ksyms_init();
bool ksyms_available();

/* An ELF file in memory, which the table goes on using. What is wrong with it is printed. */
void ksyms_addsyms_elf(int size, void *start, void *end);
void ksyms_addsyms_explicit(void *header, void *symbols, std::size_t symbol_size, void *strings,
                            std::size_t string_size);
void ksyms_modload(const char *name, void *symbols, std::size_t symbol_size, char *strings,
                   std::size_t string_size);
void ksyms_modunload(const char *name);

/* The value of a symbol, of one module or of any (null). ENOENT. */
int ksyms_getval(const char *module, const char *symbol, unsigned long *value, int flags);
int ksyms_getval_unlocked(const char *module, const char *symbol, elf32_symbol *found,
                          unsigned long *value, int flags);

/* The symbol at an address, or below it, and the table that has it. ENOENT. */
int ksyms_getname(const char **module, const char **symbol, vaddr_t, int flags);
/* Where that symbol begins, which its name does not tell: others may have the same. 0: none. */
vaddr_t ksyms_getstart(vaddr_t, int flags);

ksyms_symtab *ksyms_get_mod(const char *module);
int ksyms_mod_foreach(const char *module, ksyms_callback, void *argument); /* ENOENT */

/* Prints the names that contain the text; with the mode 'F', what each is. ENODEV: no module. */
int ksyms_sift(const char *module, const char *text, int mode);
}
