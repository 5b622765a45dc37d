/* How pipes come and go. */
#include "io/pipe/pipe.h"

#include "abi/errno.h"
#include "abi/fcntl.h"
#include "abi/siginfo.h"
#include "io/pipe/operations.h"
#include "kern/alloc/pool.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/time/clock/timecounter.h"
#include "machine/atomic.h"
#include "uvm/map/km.h"
#include <utility>

// Makes and unmakes pipes and keeps account of their buffers. Two object caches hold ready-built
// ends, and one from the reading cache keeps a PIPE_SIZE buffer in pipe_kmem as long as the object
// lives. pipe1() and pipe_create() fill a pipe_pair, link its two ends and then empty it; whatever
// is still in the pair at a return is closed. Closing goes through pipeclose(), which parts the
// ends, drops a reference on the shared mutex and puts the object back in its cache. pipe_init()
// has to run before the first pipe is made.
static constinit pool_cache_of<pipe> *pipe_wr_cache = nullptr;
static constinit pool_cache_of<pipe> *pipe_rd_cache = nullptr;

static constinit unsigned maxbigpipes = 32;
static constinit volatile unsigned nbigpipe = 0;
// Bytes, including the buffers of reading ends that lie idle in their cache.
static constinit volatile unsigned amountpipekva = 0;

static vaddr_t alloc_buffer(unsigned size, uvm_flag_t how)
{
    const vaddr_t va = uvm_km_alloc(kernel_map, size, 0, UVM_KMF_PAGEABLE | how);
    if (va != 0)
        atomic_add_int(&amountpipekva, size);
    return va;
}

static void free_buffer(vaddr_t va, unsigned size)
{
    uvm_km_free(kernel_map, va, size, UVM_KMF_PAGEABLE);
    // The counter is unsigned, so adding the negated size subtracts by wrapping: 65536 and -16384
    // give 49152.
    atomic_add_int(&amountpipekva, -int(size));
}

// Runs when the cache builds an object, not each time one is handed out. What is set here must
// therefore hold again when pipeclose() puts an end back.
static int pipe_ctor(void *reads, void *object, unsigned) HAS_IT_ALONE
{
    auto end = new (object) pipe{};

    if (reads) {
        const vaddr_t va = alloc_buffer(PIPE_SIZE, UVM_KMF_WAITVA);
        KASSERT(va != 0);
        end->pipe_kmem = va;
    }
    cv_init(&end->pipe_rcv, "pipe_rd");
    cv_init(&end->pipe_wcv, "pipe_wr");
    cv_init(&end->pipe_draincv, "pipe_drn");
    cv_init(&end->pipe_lkcv, "pipe_lk");
    selinit(&end->pipe_sel);
    end->pipe_state = PIPE_SIGNALR;
    return 0;
}

static void pipe_dtor(void *, void *object)
{
    auto end = static_cast<pipe *>(object);

    cv_destroy(&end->pipe_rcv);
    cv_destroy(&end->pipe_wcv);
    cv_destroy(&end->pipe_draincv);
    cv_destroy(&end->pipe_lkcv);
    seldestroy(&end->pipe_sel);
    if (end->pipe_kmem)
        free_buffer(end->pipe_kmem, PIPE_SIZE);
}

void pipe_init()
{
    static constinit char reads; /* only its address counts */

    pipe_wr_cache = pool_cache_init<pipe>({.name = "pipewr", .ctor = pipe_ctor, .dtor = pipe_dtor});
    KASSERT(pipe_wr_cache != NULL);
    pipe_rd_cache = pool_cache_init<pipe>(
        {.name = "piperd", .ctor = pipe_ctor, .dtor = pipe_dtor, .argument = &reads});
    KASSERT(pipe_rd_cache != NULL);
}

// The buffer in pipe_kmem is only detached, for the object keeps it; a different one is unmapped.
// An end without a buffer is left as it is.
static void pipe_free_kmem(pipe *end) REQUIRES(lock_of(end))
{
    pipebuf &buffer = end->pipe_buffer;
    const auto va = vaddr_t(buffer.buffer);

    if (va == 0)
        return;
    // The size is still that of the old buffer here, because pipe_install_buffer() writes the new
    // description afterwards.
    if (buffer.size > PIPE_SIZE)
        atomic_dec_uint(&nbigpipe);
    if (va != end->pipe_kmem)
        free_buffer(va, buffer.size);
    buffer.buffer = nullptr;
}

// The old buffer goes only once the new one is there. Bytes in it are not carried over, since cnt,
// in and out start again at 0, so the ring has to be empty.
int pipe_install_buffer(pipe *end, unsigned size)
{
    vaddr_t va = size == PIPE_SIZE ? end->pipe_kmem : 0;
    if (va != 0)
        uvm_km_drop_swapped(va, size);
    else
        va = alloc_buffer(size, UVM_KMF_NOWAIT);
    if (va == 0)
        return ENOMEM;
    pipe_free_kmem(end);
    end->pipe_buffer = {.size = size, .buffer = reinterpret_cast<char *>(va)};
    return 0;
}

void pipe_grow(pipe *end)
{
    // Counting before comparing keeps two threads from both taking the last place: with 31 counted
    // and a limit of 32, one gets 32 and goes on, the other gets 33 and takes its count back. On
    // failure the pipe simply keeps its smaller buffer.
    if (atomic_inc_uint_nv(&nbigpipe) > maxbigpipes || pipe_install_buffer(end, BIG_PIPE_SIZE) != 0)
        atomic_dec_uint(&nbigpipe);
}

/* Nobody comes in any more, and who is inside leaves. */
static void drain_pipe(pipe *end) LETS_GO(lock_of(end))
{
    end->pipe_state |= PIPE_EOF;
    pipeselwakeup(end, end, POLL_HUP);
    // Writers asleep for room in this end are counted in its pipe_busy. The last thread to leave
    // wakes pipe_draincv, and the wait releases the mutex so that it can.
    while (end->pipe_busy > 0) {
        cv_broadcast(&end->pipe_wcv);
        cv_wait(&end->pipe_draincv, lock_of(end));
    }
}

static void leave_peer(pipe *end) REQUIRES(lock_of(end))
{
    pipe *peer = end->pipe_peer;
    if (!peer)
        return;
    peer->pipe_state |= PIPE_EOF;
    pipeselwakeup(peer, peer, POLL_HUP);
    cv_broadcast(&peer->pipe_rcv);
    // The end that closes second finds no peer and has nobody to tell.
    peer->pipe_peer = nullptr;
}

static void part_ends(pipe *end)
{
    const mutex_guard guard(*lock_of(end));

    drain_pipe(end);
    leave_peer(end);
    /* What the peer's descriptors watch here finds no way back to this end. */
    end->pipe_sel.sel_klist = {};
    // Whoever has the turn is also counted in pipe_busy, so after draining nobody can have it.
    KASSERT((end->pipe_state & PIPE_LOCKFL) == 0);
}

static void pipeclose(pipe *end) HAS_IT_ALONE
{
    if (!end)
        return;
    // Without a mutex the end was never linked, as when create() fails, and there is nobody to
    // wait for. The mutex is released inside part_ends() before the reference goes, since the last
    // reference frees it.
    if (kmutex *lock = end->pipe_lock) {
        part_ends(end);
        mutex_obj_free(lock);
    }

    end->pipe_pgid = 0;
    end->pipe_state = PIPE_SIGNALR;
    end->pipe_peer = nullptr;
    end->pipe_lock = nullptr;
    pipe_free_kmem(end);
    // pipe_kmem tells the caches apart, as only reading ends have it.
    pool_cache_put(end->pipe_kmem ? pipe_rd_cache : pipe_wr_cache, end);
}

int pipe_close(file *fp)
{
    pipeclose(static_cast<pipe *>(std::exchange(fp->f_data, nullptr)));
    return 0;
}

/* Both ends, closed again unless somebody takes them. */
struct pipe_pair {
    pipe *reading = nullptr;
    pipe *writing = nullptr;

    pipe_pair() = default;
    ~pipe_pair()
    {
        pipeclose(writing);
        pipeclose(reading);
    }
    pipe_pair(const pipe_pair &) = delete;
    pipe_pair &operator=(const pipe_pair &) = delete;

    int create() HAS_IT_ALONE
    {
        reading = new_end(pipe_rd_cache);
        writing = new_end(pipe_wr_cache);
        writing->pipe_buffer = {};
        if (int error = pipe_install_buffer(reading, PIPE_SIZE))
            return error;

        kmutex *lock = mutex_obj_alloc(MUTEX_DEFAULT, IPL_NONE);
        // One reference for each end; each pipeclose() gives one back.
        mutex_obj_hold(lock);
        reading->pipe_lock = writing->pipe_lock = lock;
        return 0;
    }

private:
    static pipe *new_end(pool_cache_of<pipe> *cache) HAS_IT_ALONE
    {
        pipe *end = pool_cache_get(cache, PR_WAITOK);
        KASSERT_TEXT(end, "pipe != NULL");
        end->pipe_mtime.set_now();
        end->pipe_atime = end->pipe_mtime;
        end->pipe_btime = end->pipe_mtime;
        return end;
    }
};

int pipe_create(pipe **reading, pipe **writing) HAS_IT_ALONE
{
    pipe_pair ends;
    if (int error = ends.create())
        return error;
    ends.reading->pipe_peer = ends.writing;
    ends.writing->pipe_peer = ends.reading;
    *reading = std::exchange(ends.reading, nullptr);
    *writing = std::exchange(ends.writing, nullptr);
    return 0;
}

void pipe_destroy(pipe *reading, pipe *writing)
{
    pipeclose(writing);
    pipeclose(reading);
}

static void set_up_file(new_file &fp, pipe *end, unsigned mode, int flags)
{
    // Close-on-exec belongs to the descriptor and not to the open file, so it is kept out of
    // f_flag and set separately below.
    fp->f_flag = mode | (flags & ~O_CLOEXEC);
    fp->f_type = DTYPE_PIPE;
    fp->f_ops = &pipeops;
    fp->f_data = end;
    fp.set_exclose(flags & O_CLOEXEC);
}

int pipe1(lwp *, int *fildes, int flags) HAS_IT_ALONE
{
    if (flags & ~(O_NONBLOCK | O_CLOEXEC | O_NOSIGPIPE))
        return EINVAL;

    pipe_pair ends;
    new_file input, output;
    if (int error = ends.create())
        return error;
    if (int error = input.allocate())
        return error;
    if (int error = output.allocate())
        return error;

    set_up_file(input, ends.reading, FREAD, flags);
    set_up_file(output, ends.writing, FWRITE, flags);
    ends.reading->pipe_peer = ends.writing;
    ends.writing->pipe_peer = ends.reading;
    // The files own the ends now. Left in the pair, they would be closed on return.
    ends.reading = ends.writing = nullptr;
    fildes[0] = input.publish();
    fildes[1] = output.publish();
    return 0;
}

void sysctl_kern_pipe_setup(sysctllog **)
{
    static constexpr int KERN_PIPE = 56;
    // Lowering maxbigpipes takes no buffer away, as only pipe_grow() compares with it.
    static const sysctl_item items[] = {
        {.number = 3,
         .name = "maxbigpipes",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_READWRITE,
         .data = const_cast<unsigned *>(&maxbigpipes)},
        {.number = 4,
         .name = "nbigpipes",
         .type = CTLTYPE_INT,
         .data = const_cast<unsigned *>(&nbigpipe)},
        {.number = 5,
         .name = "kvasize",
         .type = CTLTYPE_INT,
         .data = const_cast<unsigned *>(&amountpipekva)},
    };

    sysctl_create_group({.path = {CTL_KERN, KERN_PIPE}, .name = "pipe"}, items);
}
