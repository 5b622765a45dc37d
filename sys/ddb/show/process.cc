/*
 * Shows processes and their threads, finds a process by its number, and lists the threads that
 * wait in turnstiles together with the holder of the lock. The commands walk the kernel's own
 * lists through each_process and each_thread, which both rest on each_record and hand each record
 * to a function. Fields of the records are fetched with db_read and texts are copied with
 * read_text, because a pointer found in a damaged system may lead anywhere. No locks are taken on
 * the way: the lists are expected to stand still while the debugger runs.
 */
#include "arch/mips/ddb/machine.h"
#include "ddb/access.h"
#include "ddb/show/show.h"
#include "kern/alloc/pool.h"
#include "kern/alloc/vmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "kern/hook/module.h"
#include "kern/process/life/emul.h"
#include "kern/process/proc.h"
#include "kern/signal/signal.h"
#include "kern/sync/mutex.h"
#include "kern/sync/rwlock.h"
#include "kern/sync/turnstile.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "uvm/map/map.h"

/* More records than there can be: the list is damaged. */
static constexpr int LONGEST_LIST = 50000;

/*
 * Calls the function for each record, until it returns false. The records may lie anywhere, so each
 * link is fetched by the way that reports a wrong address.
 */
template <class Record, class Link, class Function>
static void each_record(const Record *record, Link link, Function function)
{
    // The function sees the record before its link is fetched, so a search that returns false does
    // not touch the rest of the list. An empty list calls nothing.
    for (int count = 0; record && function(record); count++) {
        if (count == LONGEST_LIST) {
            db_printf("the list has no end\n");
            return;
        }
        // The link function has to return a reference. Only the address of the field is formed
        // here, and db_read does the load; a link returned by value would be loaded directly from
        // a record that may be bad.
        record = db_read(&link(record));
    }
}

template <class Function>
static void each_process(Function function)
{
    each_record(
        db_first(allproc),
        [](const proc *p) SYSTEM_STANDS_STILL -> auto & { return p->p_list.next; },
        [&](const proc *p) {
            /* Somebody may have left his place in the list. */
            return db_read(&p->p_flag) & PK_MARKER ? true : function(p);
        });
}

// Starts at the thread it is given and not at the head of the process's list, so a caller may
// begin in the middle. Its function has no say in when to stop.
template <class Function>
static void each_thread(const lwp *first, Function function)
{
    each_record(
        first, [](const lwp *l) -> auto & { return l->l_sibling.next; },
        [&](const lwp *l) {
            function(l);
            return true;
        });
}

proc *db_proc_find(int pid)
{
    const proc *found = nullptr;

    each_process([&](const proc *p) {
        if (db_read(&p->p_pid) == pid)
            found = p;
        // False ends the walk at the first match.
        return !found;
    });
    return const_cast<proc *>(found);
}

/* Up to its end, or the end of the buffer. */
template <std::size_t N>
static const char *read_text(const char *from, char (&text)[N])
{
    text[0] = '\0';
    // A null pointer gives an empty text. The zero is written behind each character before the
    // next one is read, so the buffer holds a proper string at every step. With N = 17 at most 16
    // characters are copied, which is the width of the columns below.
    for (std::size_t i = 0; from && i < N - 1; i++) {
        text[i] = db_read(from + i);
        text[i + 1] = '\0';
        if (text[i] == '\0')
            break;
    }
    return text;
}

/* ps */

static void print_process(const proc *p)
{
    char command[17], wait[17] = "";
    const lwp *first = db_first(p->p_lwps);
    const int threads = db_read(&p->p_nlwps);
    const proc *parent = db_read(&p->p_pptr);
    const pgrp *group = db_read(&p->p_pgrp);

    // There is one column for the wait but possibly many threads, so a star stands for more than
    // one. A single thread shows its message if it has a wait channel; otherwise the text stays
    // empty.
    if (threads > 1)
        strlcpy(wait, "*", sizeof(wait));
    else if (first && db_read(&first->l_wchan))
        read_text(db_read(&first->l_wmesg), wait);
    // A process without a parent or a group shows -1 there, as these pointers are tested before
    // they are followed.
    db_printf("%5d %5d %5d %5d %1d %8x %4d %16s %s\n", db_read(&p->p_pid),
              parent ? db_read(&parent->p_pid) : -1, group ? db_read(&group->pg_id) : -1,
              int(kauth_cred_getuid(db_read(&p->p_cred))), db_read(&p->p_stat), db_read(&p->p_flag),
              threads, read_text(p->p_comm, command), wait);
}

static void print_places(const proc *p)
{
    char command[17];

    db_printf("%5d %16s %10p %10p\n", db_read(&p->p_pid), read_text(p->p_comm, command),
              static_cast<const void *>(p), static_cast<void *>(db_read(&p->p_vmspace)));
}

static void print_waits(const proc *p)
{
    char command[17], emulation[17], wait[17];
    const emul *e = db_read(&p->p_emul);

    each_thread(db_first(p->p_lwps), [&](const lwp *l) {
        const void *channel = db_read(&l->l_wchan);
        db_printf("%5d %5d %16s %8s %3d %8s ", db_read(&p->p_pid), db_read(&l->l_lid),
                  read_text(p->p_comm, command), e ? read_text(db_read(&e->e_name), emulation) : "",
                  db_read(&l->l_priority), channel ? read_text(db_read(&l->l_wmesg), wait) : "");
        // The channel is the last column because db_printsym prints it itself, with no width to
        // keep.
        if (channel)
            db_printsym(reinterpret_cast<std::uint32_t>(channel), DB_STGY_XTRN, db_printf);
        db_printf("\n");
    });
}

static void print_threads(const proc *p)
{
    char name[17], wait[17];

    each_thread(db_first(p->p_lwps), [&](const lwp *l) {
        // A thread without a name of its own is shown under the command of its process. The >
        // between the two numbers marks a thread with LP_RUNNING set, and CPU -1 one with no
        // processor assigned.
        const char *own = db_read(&l->l_name);
        const cpu_info *ci = db_read(&l->l_cpu);
        db_printf("%5d%c%5d %1d %3d %9x %10p %16s %s\n", db_read(&p->p_pid),
                  db_read(&l->l_pflag) & LP_RUNNING ? '>' : ' ', db_read(&l->l_lid),
                  db_read(&l->l_stat), ci ? int(db_read(&ci->ci_data.cpu_index)) : -1,
                  db_read(&l->l_flag), static_cast<const void *>(l),
                  read_text(own ? own : p->p_comm, name),
                  db_read(&l->l_wchan) ? read_text(db_read(&l->l_wmesg), wait) : "");
    });
}

void db_show_all_procs(std::uint32_t, bool, std::uint32_t, const char *modifier)
{
    static constexpr struct {
        char letter;
        const char *header;
        void (*print)(const proc *);
    } views[] = {
        {'l', "  PID   LID S CPU     FLAGS        LWP             NAME WAIT\n", print_threads},
        {'a', "  PID          COMMAND       PROC    VMSPACE\n", print_places},
        {'n', "  PID  PPID  PGRP   UID S    FLAGS LWPS          COMMAND WAIT\n", print_process},
        {'w', "  PID   LID          COMMAND     EMUL PRI     WAIT CHANNEL\n", print_waits},
    };
    // Only the first letter counts: /wa is the same as /w. A letter that no view has falls through
    // the loop to the usage.
    const char letter = modifier[0] != '\0' ? modifier[0] : 'l';

    for (const auto &view : views) {
        if (view.letter != letter)
            continue;
        db_printf("%s", view.header);
        each_process([&](const proc *p) {
            view.print(p);
            return true;
        });
        return;
    }
    db_printf("usage: show all procs [/a] [/l] [/n] [/w]\n"
              "\t/a == show process address info\n"
              "\t/l == show LWP info [default]\n"
              "\t/n == show normal process info\n"
              "\t/w == show process wait/emul info\n");
}

/* show proc */

static void describe_thread(const lwp *l)
{
    // Serves for the name and later for the wait message. That works because the name is printed
    // before the buffer is filled again.
    char text[32];
    const cpu_info *ci = db_read(&l->l_cpu);

    db_printf("%slwp %d", db_read(&l->l_pflag) & LP_RUNNING ? "> " : "  ", db_read(&l->l_lid));
    if (const char *name = db_read(&l->l_name))
        db_printf(" [%s]", read_text(name, text));
    db_printf(" %lx pcb %lx\n", reinterpret_cast<unsigned long>(l),
              reinterpret_cast<unsigned long>(db_read(&l->l_addr)));
    db_printf("    stat %d flags %x cpu %d pri %d ref %d\n", db_read(&l->l_stat),
              db_read(&l->l_flag), ci ? int(db_read(&ci->ci_data.cpu_index)) : -1,
              db_read(&l->l_priority), int(db_read(&l->l_refcnt)));
    const void *channel = db_read(&l->l_wchan);
    const char *message = db_read(&l->l_wmesg);
    if (channel && message)
        db_printf("    wmesg %s wchan %lx\n", read_text(message, text),
                  reinterpret_cast<unsigned long>(channel));
}

void db_show_proc(std::uint32_t address, bool have_address, std::uint32_t, const char *modifier)
{
    const char letter = modifier[0] != '\0' ? modifier[0] : 'p';
    const proc *p;
    const lwp *first;
    char command[17];

    if (!have_address || (letter != 'a' && letter != 'p')) {
        db_printf("usage: show proc [/a] [/p] address|pid\n"
                  "\t/a == argument is an address of any lwp\n"
                  "\t/p == argument is a pid [default]\n");
        return;
    }
    // With /a the process is found through the thread, and the list below starts at that thread,
    // so those before it are not shown. With /p it starts at the head of the process's list.
    if (letter == 'a') {
        first = reinterpret_cast<const lwp *>(address);
        db_printf("lwp_t %lx\n", static_cast<unsigned long>(address));
        p = db_read(&first->l_proc);
    } else {
        p = db_proc_find(int(address));
        // Null goes with a null process, which is turned away below before first is used.
        first = p ? db_first(p->p_lwps) : nullptr;
    }
    if (!p) {
        db_printf("bad address\n");
        return;
    }
    db_printf("%s: pid %d proc %lx vmspace/map %lx flags %x\n", read_text(p->p_comm, command),
              db_read(&p->p_pid), reinterpret_cast<unsigned long>(p),
              reinterpret_cast<unsigned long>(db_read(&p->p_vmspace)), db_read(&p->p_flag));
    each_thread(first, describe_thread);
}

/* show tstiles */

/* Who holds the lock that a thread waits for; 0: nobody knows. */
static std::uint32_t db_syncobj_owner(const syncobj *kind, const void *lock)
{
    // Both kinds of lock are judged by their first word, which holds the owner's address mixed
    // with flag bits. The masks take the flags off.
    const auto word = db_read(static_cast<const std::uint32_t *>(lock));

    if (kind == &mutex_syncobj)
        return word & MTX_THREAD;
    // Without RW_WRITE_LOCKED the word is not taken for a thread: a lock held by readers has no
    // single owner to name, and the answer is 0.
    if (kind == &rw_syncobj && (word & RW_WRITE_LOCKED))
        return word & RW_THREAD;
    return 0;
}

// Prints a line if the thread sleeps in a turnstile, known by its wait message "tstile", and
// nothing otherwise. The wait channel is then the lock itself, and the kind of sync object tells
// how to read its owner.
static void print_tstile(const proc *p, const lwp *l, bool trace)
{
    char wait[17], command[17], channel[128];
    const void *lock = db_read(&l->l_wchan);
    const syncobj *kind = db_read(&l->l_syncobj);

    if (!lock || strcmp(read_text(db_read(&l->l_wmesg), wait), "tstile") != 0)
        return;
    // Made into a text first, so that it can be padded to the column. A plain db_printsym could
    // not do that.
    db_symstr(channel, sizeof(channel), reinterpret_cast<std::uintptr_t>(lock), DB_STGY_XTRN);
    read_text(p->p_comm, command);
    if (!kind) {
        db_printf("%5ld %5ld %16s %16s %16s\n", long{db_read(&p->p_pid)}, long{db_read(&l->l_lid)},
                  command, "(unknown)", channel);
        return;
    }
    const std::uint32_t owner = db_syncobj_owner(kind, lock);
    db_printf("%5ld %5ld %16s %16lx %16s\n", long{db_read(&p->p_pid)}, long{db_read(&l->l_lid)},
              command, static_cast<unsigned long>(owner), channel);
    // An owner of 0 is printed as such but has no stack to follow.
    if (trace && owner != 0)
        db_stack_trace_print(owner, true, UINT32_MAX, "a", db_printf);
}

void db_show_tstiles(std::uint32_t, bool, std::uint32_t, const char *modifier)
{
    const bool trace = strchr(modifier, 't');

    db_printf("%5s %5s %16s %16s %16s\n", "PID", "LID", "COMMAND", "WAITING-FOR", "WAIT-CHANNEL");
    each_process([&](const proc *p) {
        each_thread(db_first(p->p_lwps), [&](const lwp *l) { print_tstile(p, l, trace); });
        return true;
    });
}

void db_whatis_cmd(std::uint32_t address, bool, std::uint32_t, const char *)
{
    // Each of them is asked, whatever the others found, so one address may get several answers,
    // such as a pool and the map its page lies in.
    lwp_whatis(address, db_printf);
    pool_whatis(address, db_printf);
    vmem_whatis(address, db_printf);
    uvm_whatis(address, db_printf);
    module_whatis(address, db_printf);
}
