/*
 * Program files and what a program is told when it starts. Everything is big-endian, as the
 * processor is.
 */
#pragma once

#include "abi/types.h"

enum : std::uint16_t {
    ET_EXEC = 2,
    ET_DYN = 3, /* runs at any address */
    ET_CORE = 4,
    EM_MIPS = 8,
};

inline constexpr char ELF_MAGIC[] = {0x7f, 'E', 'L', 'F'};
inline constexpr std::uint8_t ELFCLASS32 = 1;
inline constexpr std::uint8_t ELFDATA2MSB = 2; /* big-endian */

/* More segments than `e_phnum` can say: the first section's `sh_info` has their number. */
inline constexpr std::uint16_t PN_XNUM = 0xffff;

struct elf32_header {
    std::uint8_t e_ident[16]; /* the magic number, the class, the byte order */
    std::uint16_t e_type;
    std::uint16_t e_machine;
    std::uint32_t e_version;
    vaddr_t e_entry;
    std::uint32_t e_phoff;
    std::uint32_t e_shoff;
    std::uint32_t e_flags;
    std::uint16_t e_ehsize;
    std::uint16_t e_phentsize;
    std::uint16_t e_phnum;
    std::uint16_t e_shentsize;
    std::uint16_t e_shnum;
    std::uint16_t e_shstrndx;
};

enum : std::uint32_t {
    PT_LOAD = 1,
    PT_INTERP = 3,
    PT_NOTE = 4,
    PT_PHDR = 6,

    PF_X = 1,
    PF_W = 2,
    PF_R = 4,
};

struct elf32_segment {
    std::uint32_t p_type;
    std::uint32_t p_offset;
    vaddr_t p_vaddr;
    vaddr_t p_paddr;
    std::uint32_t p_filesz;
    std::uint32_t p_memsz;
    std::uint32_t p_flags;
    std::uint32_t p_align;
};

struct elf32_section {
    std::uint32_t sh_name;
    std::uint32_t sh_type;
    std::uint32_t sh_flags;
    vaddr_t sh_addr;
    std::uint32_t sh_offset;
    std::uint32_t sh_size;
    std::uint32_t sh_link; /* of symbols: the section with their names */
    std::uint32_t sh_info;
    std::uint32_t sh_addralign;
    std::uint32_t sh_entsize;
};

enum : std::uint32_t {
    SHT_PROGBITS = 1,
    SHT_SYMTAB = 2,
    SHT_STRTAB = 3,
    SHT_NOBITS = 8,
};

struct elf32_symbol {
    std::uint32_t st_name;
    vaddr_t st_value;
    std::uint32_t st_size;
    std::uint8_t st_info; /* the binding, and the type in the lower half */
    std::uint8_t st_other;
    std::uint16_t st_shndx;
};

enum : std::uint8_t {
    STT_NOTYPE = 0,
    STT_OBJECT = 1,
    STT_FUNC = 2,
    STT_SECTION = 3,
    STT_FILE = 4,
    STB_GLOBAL = 1,
};

enum : std::uint16_t {
    SHN_UNDEF = 0,
    SHN_ABS = 0xfff1,
};

/* Followed by the name and the description, each padded to 4 bytes. */
struct elf32_note {
    std::uint32_t n_namesz;
    std::uint32_t n_descsz;
    std::uint32_t n_type;
};

static_assert(sizeof(elf32_header) == 52 && sizeof(elf32_segment) == 32 &&
              sizeof(elf32_section) == 40 && sizeof(elf32_symbol) == 16);

/* The auxiliary vector: pairs that stand behind the environment. */
enum : std::uint32_t {
    AT_NULL = 0, /* the last one */
    AT_PHDR = 3,
    AT_PHENT = 4,
    AT_PHNUM = 5,
    AT_PAGESZ = 6,
    AT_BASE = 7, /* of the interpreter; 0: none */
    AT_FLAGS = 8,
    AT_ENTRY = 9,
    AT_STACKBASE = 13,
    AT_EUID = 2000,
    AT_RUID = 2001,
    AT_EGID = 2002,
    AT_RGID = 2003,
    AT_EXECPATH = 2014,
};

struct elf32_auxiliary {
    std::uint32_t a_type;
    std::uint32_t a_v;
};
