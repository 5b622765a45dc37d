/* The in-kernel debugger, as the rest of the kernel sees it. */
#pragma once

#include <cstddef>
#include <cstdint>

struct label_t;

/* A command's function: its argument and whether there was one, the count or -1, the modifiers. */
using db_command_function = void(std::uint32_t address, bool have_address, std::uint32_t count,
                                 const char *modifier);

enum : std::uint16_t {
    DB_CMD_OWN = 0x1,        /* reads all of its arguments itself */
    DB_CMD_MORE = 0x2,       /* and this one what follows the usual ones */
    DB_CMD_SAME_LIST = 0x4,  /* a word that only leads to the next one of the list */
    DB_CMD_SHOW = 0x8,       /* the next word is one of the list "show" */
    DB_CMD_MACH = 0x10,      /* or of "machine" */
    DB_CMD_SET_DOT = 0x100,  /* leaves the current address where it looked last */
    DB_CMD_NOREPEAT = 0x200, /* an empty line does not run it again */
};

/* Tables end with a row that has no name. */
struct db_cmd_entry {
    const char *name;
    db_command_function *function = nullptr;
    std::uint16_t flags = 0;
};

enum : std::uint8_t {
    DB_BASE_CMD = 0,
    DB_SHOW_CMD = 1,
    DB_MACH_CMD = 2,
};

/* Which symbols may name an address. */
enum db_strategy : int {
    DB_STGY_DATA = 0x1,  /* data and functions */
    DB_STGY_XTRN = 0x81, /* whatever has a name */
};

extern "C" {
extern int db_active;                /* the debugger runs: nothing waits for a lock, or sleeps */
extern label_t *volatile db_recover; /* where an error inside a command goes on; null: nowhere */
extern int db_fromconsole;           /* may be entered from the console */
extern int db_onpanic;               /* and is, by a panic */
extern int db_tee_msgbuf;            /* the debugger's output goes to the message buffer too */

void cpu_Debugger(); /* enters the debugger through a breakpoint */
void db_panic();     /* enters the debugger if a panic shall */
void db_putchar(int c);
void db_read_bytes(std::uintptr_t address, std::size_t size, char *to);

/* Gives up the current command, with a message or none. */
[[noreturn]] void db_error(const char *message);

/* Commands of other rooms. ENOMEM, ENOENT: no such list or table; EINVAL. */
int db_register_tbl(std::uint8_t list, const db_cmd_entry *table);
int db_unregister_tbl(std::uint8_t list, const db_cmd_entry *table);

/* Prints the calls that led to pc and sp, the first with these arguments. */
void stacktrace_subr(std::uint32_t a0, std::uint32_t a1, std::uint32_t a2, std::uint32_t a3,
                     std::uint32_t pc, std::uint32_t sp, std::uint32_t fp, std::uint32_t ra,
                     void (*print)(const char *, ...));

void print_callers(); /* of the current function, on the console */

/* Writes the address as symbol and offset. */
void db_symstr(char *buffer, std::size_t size, std::uintptr_t address, int strategy);
}

/* What a person at the console asks for. Refused unless the debugger may be entered there. */
inline void console_debugger()
{
    if (db_fromconsole)
        cpu_Debugger();
}
