/*
 * Running programs, in two halves. The first one prepares everything that can fail while the old
 * program is still there; the second one replaces it, and there is no way back from that.
 *
 * In between the process's `p_reflock` is held for writing, which keeps debuggers out, and
 * `exec_lock` for reading, which keeps the formats as they are. Lock order: `p_reflock`,
 * `exec_lock`. The program may come from a file server that is silent, so nobody waits for either:
 * see `exec_lock_alone`.
 */
#pragma once

#include "kern/base/user_ptr.h"
#include "kern/hook/hooks.h"
#include "kern/thread/head.h"

struct execsw;
struct execve_data;
struct lwp;
struct modinfo;
struct proc;
struct uidinfo;

struct exec_request {
    bool has_path = true;
    user_ptr<const char> path = nullptr;
    int fd = -1; /* the program is this file, when there is no path */
    user_ptr<const user_ptr<const char>> argv;
    user_ptr<const user_ptr<const char>> envp; /* null: no environment */
};

inline constexpr int maxexec = 16; /* programs that can be starting at once; others wait */

extern "C" {
void exec_init(int first);

/* Formats come and go in groups. EEXIST; EBUSY: a program of that format runs. */
int exec_add(const execsw *, int count);
int exec_remove(const execsw *, int count);

int execve1(lwp *, const exec_request &); /* EJUSTRETURN: the new program can begin */

/*
 * The first half: find the program and open it, then look at it and copy the arguments. The second
 * step takes both locks, and keeps them when it succeeds. execve_free_data() gives back what they
 * have come to, whether they failed or not; the locks stay.
 */
int execve_find(lwp *, const exec_request &, execve_data *);
int execve_loadvm(lwp *l, const exec_request &, execve_data *)
    TRY_ACQUIRES(false, proc_of(l)->p_reflock) TRY_ACQUIRES_SHARED(false, exec_lock);
void execve_free_data(execve_data *);
void execve_unlock(lwp *l) RELEASES(proc_of(l)->p_reflock) RELEASES_SHARED(exec_lock);

/*
 * The second half, by the process's only thread. Releases everything. 0: the new program can begin;
 * an error: there is none, and the process must end.
 */
int execve_runproc(lwp *l, execve_data *) RELEASES(proc_of(l)->p_reflock)
    RELEASES_SHARED(exec_lock);

/* Its debugger, or whoever asked for it, sees the process before its first instruction. */
void exec_show_process(lwp *, bool is_spawn);

/* Descriptors 0 to 2 are open from now on: on /dev/null, if there was nothing. */
int fd_checkstd();
}

extern const modinfo exec_elf32_modinfo, exec_script_modinfo;

/* The formats, those to be asked first at the front. Null ends them. */
extern const execsw **exec_formats GUARDED_BY(exec_lock);
/* What they need to see of a file. */
extern std::size_t exec_maxhdrsz WRITES_GUARDED_BY(exec_lock);

/*
 * Room for the strings of one program: ARG_MAX bytes, in the name of the real user. Waits until
 * another program has its strings; EINTR.
 */
int exec_get_arguments(lwp *, char **strings, uidinfo **user);
void exec_put_arguments(char *strings, uidinfo *user);

/* The file of its program is a process's for as long as it has a record. */
void text_file_fork(proc *parent, proc *child, int flags);
void text_file_free(proc *);
