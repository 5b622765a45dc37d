#include "uvm/pager/readahead.h"

#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "lib/libkern/minmax.h"
#include "uvm/map/map.h"
#include "uvm/page/page.h"
#include "uvm/pager/pager.h"

struct ra_window {
    bool ra_valid;
    voff_t ra_winstart;     /* behind the last request */
    std::size_t ra_winsize; /* how far from there a request may begin and still follow it */
    voff_t ra_next;         /* all before it has been asked for */
};

/* Who changes one part of a file while he reads another one has both read ahead. */
struct uvm_ractx {
    ra_window read, changed;
};

static constexpr std::size_t RA_WINSIZE_INIT = MAXPHYS;
static constexpr std::size_t RA_WINSIZE_MAX = 1024 * 1024;
static constexpr std::size_t RA_MINSIZE = 2 * MAXPHYS; /* less is not worth a transfer */
static constexpr std::size_t RA_IOCHUNK = MAXPHYS;

static constinit pool_cache_of<uvm_ractx> *ractx_cache = nullptr;

void uvm_ra_init()
{
    ractx_cache = pool_cache_init<uvm_ractx>({.name = "ractx"});
}

uvm_ractx *uvm_ra_allocctx()
{
    uvm_ractx *ra = pool_cache_get(ractx_cache, PR_NOWAIT);
    if (ra)
        ra->read.ra_valid = ra->changed.ra_valid = false;
    return ra;
}

void uvm_ra_freectx(uvm_ractx *ra)
{
    KASSERT_TEXT(ra, "ra != NULL");
    pool_cache_put(ractx_cache, ra);
}

/* Ask for a part without waiting for it; returns how far that went. */
static voff_t read_part(uvm_object *uobj, voff_t offset, std::size_t size) LETS_GO(uobj->vmobjlock)
{
    const voff_t end = offset + size;
    KASSERT(rw_write_held(uobj->vmobjlock));
    if (uvm_pagelookup(uobj, trunc_page(end - 1)))
        return end;
    offset = trunc_page(offset);
    while (offset < end) {
        const std::size_t chunk = RA_IOCHUNK - std::size_t(offset & (RA_IOCHUNK - 1));
        int npages = chunk / PAGE_SIZE;
        KASSERT(npages != 0);
        const int error = uvm_obj_get(uobj, offset, nullptr, &npages, VM_PROT_READ,
                                      UVM_ADVICE_RANDOM, PGO_NOTIMES);
        rw_enter(uobj->vmobjlock, RW_WRITER);
        if (error && error != EBUSY)
            break;
        offset += chunk;
    }
    return offset;
}

int uvm_readahead(uvm_object *uobj, voff_t offset, std::size_t size)
{
    if (size == 0 || !uobj->pgops->pgo_get)
        return 0; /* a device is not read */
    rw_write_guard guard(*uobj->vmobjlock);
    read_part(uobj, offset, min(size, RA_WINSIZE_MAX));
    return 0;
}

/*
 * False: the request is out of the window, which may begin anew behind it. Whoever changes pages
 * and leaves some out has written those whole: they need not be read.
 */
static bool follows_window(ra_window *ra, voff_t offset, std::size_t size, bool changes)
{
    if (ra->ra_valid && offset >= ra->ra_winstart) {
        const voff_t skipped = offset - ra->ra_winstart;
        /* What is in memory is read without a request: all up to here has been. */
        if (offset == ra->ra_next)
            ra->ra_winsize = min(ra->ra_winsize + std::size_t(skipped), RA_WINSIZE_MAX);
        if (skipped <= (changes ? 0 : voff_t(ra->ra_winsize)) || offset <= ra->ra_next)
            return true;
    }
    const voff_t end = offset + size;
    if (!ra->ra_valid || end != ra->ra_winstart) /* else somebody reads backwards */
        *ra = {true, end, RA_WINSIZE_INIT, end};
    return false;
}

void uvm_ra_request(uvm_ractx *ctx, int advice, uvm_object *uobj, voff_t offset, std::size_t size,
                    bool changes)
{
    KASSERT(rw_write_held(uobj->vmobjlock));
    if (!ctx || advice == UVM_ADVICE_RANDOM)
        return;
    ra_window *ra = changes ? &ctx->changed : &ctx->read;
    if (advice == UVM_ADVICE_SEQUENTIAL) {
        if (!ra->ra_valid)
            *ra = {true, 0, RA_WINSIZE_MAX, 0};
        if (offset < ra->ra_winstart)
            ra->ra_next = offset;
        ra->ra_winsize = RA_WINSIZE_MAX;
    } else if (!follows_window(ra, offset, size, changes)) {
        return;
    }

    if (ra->ra_next < offset)
        ra->ra_next = offset;
    const voff_t wanted = offset + ra->ra_winsize - ra->ra_next;
    if (wanted >= voff_t(RA_MINSIZE)) {
        if (wanted > voff_t(RA_WINSIZE_MAX))
            printf("%s: corrupted context", __func__);
        ra->ra_next = read_part(uobj, ra->ra_next, min(wanted, voff_t(RA_WINSIZE_MAX)));
    }
    ra->ra_winstart = offset + size;
    ra->ra_winsize = min(ra->ra_winsize + size, RA_WINSIZE_MAX);
}
