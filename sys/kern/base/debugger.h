/* The in-kernel debugger, as the rest of the kernel sees it. */
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {
extern int db_active;      /* the debugger runs, and takes no locks */
extern int db_fromconsole; /* may be entered from the console */
extern int db_tee_msgbuf;  /* the debugger's output goes to the message buffer too */

void cpu_Debugger(); /* enters the debugger through a breakpoint */
void db_panic();     /* enters the debugger if a panic shall */
void db_putchar(int c);
void db_read_bytes(std::uintptr_t address, std::size_t size, char *to);

/* What a person at the console asks for. Refused unless the debugger may be entered there. */
inline void console_debugger()
{
    if (db_fromconsole)
        cpu_Debugger();
}

/* Prints the calls that led to pc and sp, the first with these arguments. */
void stacktrace_subr(std::uint32_t a0, std::uint32_t a1, std::uint32_t a2, std::uint32_t a3,
                     std::uint32_t pc, std::uint32_t sp, std::uint32_t fp, std::uint32_t ra,
                     void (*print)(const char *, ...));

/* How db_symstr() names an address. */
enum : int {
    DB_STGY_ANY = 0x1,
    DB_STGY_NUMBER = 0x80, /* a number when no symbol fits */
};
/* Writes the address as symbol and offset. */
void db_symstr(char *buffer, std::size_t size, std::uintptr_t address, int strategy);
}
