/*
 * The start of a program.
 *
 * A program format (execsw) looks at the first bytes of a file. One that knows it describes
 * the new address space in an exec_image. Up to there everything can fail and the old
 * program goes on. Then the space is replaced, the commands are carried out, the arguments
 * are copied to the new stack, and the thread's registers point to the program's entry.
 */
#pragma once

#include "abi/ps_strings.h"
#include "kern/exec/vmcmd.h"
#include "kern/hook/hooks.h"
#include "kern/process/limits/limits.h"
#include "vfs/vnode/vattr.h"

struct emul;
struct exec_image;
struct elf32_header;
struct pathbuf;
struct proc;
struct uidinfo;
enum uio_seg : int;

inline constexpr vaddr_t NO_ADDRESS = ~vaddr_t{0};
inline constexpr vsize_t MAXSSIZ = maxsmap;
inline constexpr vsize_t ARG_MAX = 0x40000; /* of all arguments and the environment */

enum exec_priority : int {
    EXECSW_PRIO_ANY = 0,
    EXECSW_PRIO_FIRST = 1,
    EXECSW_PRIO_LAST = 2,
};

/* A program format. */
struct execsw {
    std::size_t es_hdrsz; /* bytes at the start of a file that it needs to see */
    int (*es_makecmds)(lwp *, exec_image *);
    int (*es_probe)(lwp *, exec_image *, const elf32_header *, char *interpreter, vaddr_t *where);
    const emul *es_emul;
    exec_priority es_prio;
    std::size_t es_arglen; /* on the stack, between the environment and the strings */
    int (*es_copyargs)(lwp *, exec_image *, ps_strings *, vaddr_t *stack, const char *strings);
    void (*es_setregs)(lwp *, exec_image *, vaddr_t stack);
    int (*es_coredump)(lwp *, void *cookie);
    int (*es_setup_stack)(lwp *, exec_image *);
};

/* What an interpreter is told before the caller's own arguments. */
struct exec_prefix_args {
    char *fa_args[3]; /* null: no more */
};

struct exec_image {
    const char *ep_kname;  /* as it was asked for */
    char *ep_resolvedname; /* where it was found, in MAXPATHLEN bytes; empty: nobody knows */
    int ep_xfd;            /* the file is that of a descriptor; -1: it was named */
    const void *ep_hdr;    /* the start of the file */
    std::size_t ep_hdrlen;
    std::size_t ep_hdrvalid; /* bytes that the file has of it */
    vmcmd_set ep_vmcmds;
    vnode *ep_vp; /* referenced, and open for reading */
    vattr *ep_vap;
    vaddr_t ep_taddr;
    vsize_t ep_tsize;
    vaddr_t ep_daddr;
    vsize_t ep_dsize;
    vaddr_t ep_maxsaddr; /* the lowest that the stack can reach */
    vaddr_t ep_minsaddr; /* the stack's top */
    vsize_t ep_ssize;    /* what it may use; then the size of what it starts with */
    vaddr_t ep_entry;
    vaddr_t ep_entryoffset; /* how far a program that runs anywhere was moved */
    vaddr_t ep_vm_minaddr;
    vaddr_t ep_vm_maxaddr;
    unsigned ep_flags;
    exec_prefix_args ep_prefix_args;
    void *ep_emul_arg; /* the format's own, until the arguments are copied */
    void (*ep_emul_arg_free)(void *);
    const execsw *ep_esch;
    vnode *ep_emul_root;      /* where an emulated system's files are; referenced, as is the next */
    vnode *ep_interp;         /* the file of the program's interpreter, once it is found */
    int ep_osversion;         /* of the system it was built for */
    char ep_machine_arch[12]; /* the processor it names, or empty */
};

/* `ep_flags`. */
enum : unsigned {
    EXEC_INDIRECT = 0x1,          /* the file is run by the interpreter that it names */
    EXEC_UNREADABLE = 0x2,        /* the caller may run the file, but not read it */
    EXEC_SKIP_ARGV0 = 0x8,        /* others have taken the place of the caller's first argument */
    EXEC_HEADER_CLOBBERED = 0x10, /* a format has dealt with the file; no other one is to try */
    EXEC_FORCE_AUXV = 0x40,       /* tell a program about itself even without an interpreter */
    EXEC_TOPDOWN = 0x80,
};

/* One request to run a program. */
struct execve_data {
    exec_image ed_image;
    vattr ed_attributes;
    ps_strings ed_arginfo;  /* first only how many there are */
    char *ed_argp;          /* the strings, arguments first, each with its NUL */
    uidinfo *ed_user;       /* in whose name they have their room */
    std::size_t ed_strings; /* length of the arguments */
    pathbuf *ed_pathbuf;
};

extern "C" {
extern const execsw exec_elf32_execsw, exec_script_execsw;

/*
 * Find a file, see whether it may be run, and open it for the image. Without a path it is that of
 * `ep_xfd`. Then let the formats describe it; if none can, the image is without it again.
 */
int exec_find_program(lwp *, exec_image *, pathbuf *);
int exec_describe_program(lwp *, exec_image *) REQUIRES_SHARED(exec_lock);
/* May the file run? It is open, and unlocked; nothing of it has been read yet. */
int exec_check_fingerprint(lwp *, vnode *, const char *name, int access);

/*
 * For a format that knows the file, whose vnode is locked: it is a program now. Only from then on
 * do its attributes tell whose rights it lends, since a file that others write to loses them.
 */
int exec_mark_program(lwp *, exec_image *);

/* A path as it can be looked up from anywhere. `offset`: where the given one begins in it. */
int exec_makepathbuf(lwp *, const char *path, uio_seg, pathbuf **, std::size_t *offset);

/* Exactly that many bytes of a file. ENOEXEC: it ends before. */
int exec_read(lwp *, vnode *, off_t, void *, std::size_t, int ioflags);

/* A file is odd: shall the console hear of it? Now and then it may. */
bool exec_may_complain();

int exec_setup_stack(lwp *, exec_image *);
void exec_free_emul_arg(exec_image *);

/* The vnode of a program's interpreter, or of the root of its emulated system, into the image. */
int emul_find_interp(lwp *, exec_image *, const char *path);
int emul_find_root(lwp *, exec_image *);

/*
 * Copy as many arguments and environment strings to the new stack as the record counts, and
 * enter there where they are. Leaves `stack` where the format's own data goes.
 */
int copyargs(lwp *, exec_image *, ps_strings *, vaddr_t *stack, const char *strings);
}

/* The size of what the stack starts with, into `ep_ssize`. ENOMEM: more than it may use. */
int exec_size_stack(execve_data *);

/* What the format put behind the environment. The caller frees it. EIO: the program has lost it. */
int proc_getauxv(proc *, char **vector, std::size_t *length);

/*
 * An empty address space for the program, then the commands' stack, and then all else that they put
 * there, which may come from a file server.
 */
void exec_replace_space(lwp *, const exec_image *);
int exec_map_stack(lwp *, const exec_image *);
int exec_run_vmcmds(lwp *, exec_image *);

/* Move the arguments to the new stack, which then starts at `stack`. */
int exec_move_arguments(lwp *, execve_data *, vaddr_t *stack);
void exec_drop_arguments(execve_data *); /* if they are still there */
