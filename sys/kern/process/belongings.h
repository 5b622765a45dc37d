/*
 * What processes and threads have that rooms above the core look after: open files, the file of
 * the program, a place in the tree of files. Each such room fills a record with functions for the
 * moments that concern it, and kern/start/upward.cc lists the records. The core calls them in that
 * order, without locks unless a line says more.
 */
#pragma once

#include <type_traits>

struct lwp;
struct proc;

struct belonging {
    void (*fork)(proc *parent, proc *child, int flags); /* by the parent; FORK_ flags */
    void (*lwp_fork)(lwp *);                            /* another thread of the same process */
    void (*lwp_cleanup)(lwp *); /* it leaves its program, whose memory is still there */
    void (*lwp_exit)(lwp *);    /* its share of what the threads of a process have together */
    void (*exit)(proc *);       /* of the last thread: what the process has */
    void (*lwp_dtor)(lwp *);    /* it uses no file any more */
    void (*free)(proc *);       /* by whoever collects the process */
};

extern const belonging *const belongings[]; /* the last one is null */

template <class... Arguments>
inline void tell_belongings(void (*belonging::*moment)(Arguments...),
                            std::type_identity_t<Arguments>... arguments)
{
    for (const belonging *const *b = belongings; *b; b++)
        if (auto function = (*b)->*moment)
            function(arguments...);
}
