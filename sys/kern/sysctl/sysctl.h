/*
 * The sysctl tree: the kernel's named values, for programs to read and some to write.
 *
 * Every subsystem hangs its nodes into the tree from a set-up function, which stands in the
 * list of `functions.cc` and creates them with sysctl_createv(). A node has a value somewhere in
 * the kernel, or a handler that answers for it.
 *
 * One reader/writer lock guards the whole tree. Handlers run with it held; one that has to
 * sleep or to take other locks gives it up for a scope, with tree_unlocked, and gets it back as it
 * was. As a reader or as the writer is known only then, so the functions assert that it is held,
 * and no rule says so. Nodes move in memory when their siblings change, so a pointer to a node is
 * good only while the lock is held.
 */
#pragma once

#include "abi/sysctl.h"
#include "kern/base/user_ptr.h"
#include "kern/sync/mutex.h"
#include "kern/sync/rwlock.h"
#include <cstdint>
#include <initializer_list>
#include <span>
#include <type_traits>

/*
 * What is asked of a node. A handler that computes its value, or checks it before it is stored, has
 * it in a variable of its own, and hands that on to sysctl_lookup_in().
 */
struct sysctl_request {
    const int *name; /* the numbers behind the node's own */
    unsigned namelen;
    user_ptr<char> oldp; /* where the value goes; may be null */
    std::size_t *oldlenp;
    user_ptr<const char> newp; /* a new value, or null */
    std::size_t newlen;
    const int *oname; /* the whole path, as the caller gave it */
    lwp *l;           /* whose memory the buffers are in; null: the kernel's */
};

/* The nodes that somebody created and will remove again, newest first. */
struct sysctllog {
    const sysctlnode *log_root;
    int *log_num;
    int log_size;
    int log_left;
};

/*
 * A node to be created, at a path of numbers that starts below `parent`. With CTL_CREATE as the
 * last number, the node gets a number of its own.
 */
struct sysctl_node_setup {
    sysctllog **log = nullptr;            /* the log by which the node is removed again */
    const sysctlnode **parent = nullptr;  /* null: the root */
    const sysctlnode **created = nullptr; /* may be the same variable */
    std::initializer_list<int> path;
    const char *name;
    const char *description = nullptr;
    std::uint32_t type;
    std::uint32_t flags = 0;
    std::uint64_t value = 0; /* with CTLFLAG_IMMEDIATE */
    void *data = nullptr;
    std::size_t size = 0;
    sysctl_handler *handler = nullptr;
};

extern "C" {
extern sysctlnode sysctl_root;
extern krwlock sysctl_treelock;

/* Where the same node exists already, that is a success too. */
int sysctl_createv(const sysctl_node_setup &);
int sysctl_destroyv(const sysctlnode *start, std::initializer_list<int> path);
void sysctl_teardown(sysctllog **);
void sysctl_free(sysctlnode *);
void sysctl_log_print(const sysctllog *);

void sysctl_init();
void sysctl_finalize();
void sysctl_basenode_init();

void sysctl_lock(bool write);
void sysctl_unlock();
void sysctl_relock();

/* Without a thread, a request from the kernel itself, with its own buffers. */
int old_sysctl(const int *name, unsigned namelen, void *oldp, std::size_t *oldlenp,
               const void *newp, std::size_t newlen, lwp *);

/* With the tree locked. */
int sysctl_dispatch(const sysctl_request *, const sysctlnode *start);
int sysctl_locate(lwp *, const int *name, unsigned namelen, const sysctlnode **node,
                  unsigned *index);

/* The handlers behind all nodes and requests; any node's own handler may pass on to them. */
sysctl_handler sysctl_lookup; /* read and write the value */
sysctl_handler sysctl_query;
sysctl_handler sysctl_create;
sysctl_handler sysctl_destroy;
sysctl_handler sysctl_describe;
sysctl_handler sysctl_mmap;

sysctl_handler sysctl_needfunc;
sysctl_handler sysctl_notavail; /* exists, but is not available in this kernel */
sysctl_handler sysctl_null;

/* As sysctl_lookup(), with a value that is not where the node says. */
int sysctl_lookup_memory(const sysctl_request *, const sysctlnode *, void *value, std::size_t size);
int sysctl_report_text(const sysctl_request *, const sysctlnode *, const char *text);

/*
 * To and from the requester's memory. With the tree locked, an answer that cannot be given at once
 * is given later. After sysctl_unlock(), sysctl_copyout() waits for the program's buffer, which a
 * silent server may have: a handler that has anything in hand then collects sysctl_records.
 */
int sysctl_copyin(lwp *, user_ptr<const void> from, void *to, std::size_t length);
int sysctl_copyout(lwp *, const void *from, user_ptr<void> to, std::size_t length);
int sysctl_copyinstr(lwp *, user_ptr<const char> from, void *to, std::size_t length,
                     std::size_t *done);

/* Translate flag words by a table of pairs {source bits, result bits}, ended by a 0. */
std::uint32_t sysctl_map_flags(const std::uint32_t *table, std::uint32_t word);

/* Shows kernel addresses to programs as values that are stable but tell nothing. */
void hash_value(void *to, std::size_t tolen, const void *from, std::size_t fromlen);
}

/* While a handler sleeps or takes other locks, the tree is open for others. */
class tree_unlocked
{
public:
    tree_unlocked() { sysctl_unlock(); }
    ~tree_unlocked() { sysctl_relock(); }
    tree_unlocked(const tree_unlocked &) = delete;
    tree_unlocked &operator=(const tree_unlocked &) = delete;
};

/* A permanent node, for the tables of set-up functions. */
struct sysctl_item {
    int number; /* or CTL_CREATE */
    const char *name;
    std::uint32_t type;
    std::uint32_t flags = 0;
    std::uint64_t value = 0; /* with CTLFLAG_IMMEDIATE */
    void *data = nullptr;
    std::size_t size = 0;
    sysctl_handler *handler = nullptr;
    const char *description = nullptr;
};

/* An int that programs may change, and what its handler makes of a new value. */
constexpr sysctl_item sysctl_setting(int number, const char *name, int *variable,
                                     sysctl_handler *handler)
{
    return {.number = number,
            .name = name,
            .type = CTLTYPE_INT,
            .flags = CTLFLAG_READWRITE,
            .data = variable,
            .handler = handler};
}

/* Off when it is 0, and on, or the more so, with any other value. */
constexpr sysctl_item sysctl_switch(int number, const char *name, int *variable)
{
    return sysctl_setting(number, name, variable, nullptr);
}

/* For the handler of an int whose range is not always the same: EINVAL outside of it. */
int sysctl_lookup_between(const sysctl_request *, const sysctlnode *, int least, int most);

template <int Least, int Most>
int sysctl_in_range(const sysctl_request *request, const sysctlnode *node)
{
    return sysctl_lookup_between(request, node, Least, Most);
}

/* A number with the least and the most that the code which uses it can take. */
template <int Least, int Most = INT32_MAX>
constexpr sysctl_item sysctl_number(int number, const char *name, int *variable)
{
    return sysctl_setting(number, name, variable, sysctl_in_range<Least, Most>);
}

void sysctl_create_item(std::initializer_list<int> path, const sysctl_item &);

/* Create them all, in this order, below one of the tree's top nodes. */
void sysctl_create_items(int top, std::span<const sysctl_item>);

/*
 * Create a node that holds others, or find it, and the items in it, in this order, until one fails.
 * All are permanent, unless there is a log, which then has them all.
 */
int sysctl_create_group(const sysctl_node_setup &, std::span<const sysctl_item> = {});

inline std::uint32_t SYSCTL_TYPE(std::uint32_t flags)
{
    return flags & SYSCTL_TYPEMASK;
}

/* Read the variable and write to it, instead of the node's own value. */
template <class T>
inline int sysctl_lookup_in(const sysctl_request *request, const sysctlnode *node, T &variable)
{
    static_assert(!std::is_pointer_v<T>);
    return sysctl_lookup_memory(request, node, &variable, sizeof(variable));
}

/*
 * For the handler of an int that is checked before it is stored: true when `*value`, the old one at
 * first, is a new one. Otherwise the handler is done, and `*error` is its result.
 */
inline bool sysctl_new_int(const sysctl_request *request, const sysctlnode *node, int *value,
                           int *error)
{
    *error = sysctl_lookup_in(request, node, *value);
    return *error == 0 && request->newp;
}
