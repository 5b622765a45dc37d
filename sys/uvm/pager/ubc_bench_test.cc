/* What it costs to read from a file that is in memory, beside the copy. */
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/model_file.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "machine/cpu_counter.h"
#include "uvm/map/map.h"
#include "uvm/pager/ubc.h"
#include "uvm/uio.h"

static constexpr unsigned SIZE = 64 * 1024;
static constinit char buffer[SIZE];

static unsigned cycles_since(std::uint32_t start)
{
    return (cpu_counter32() - start) * CYCLES_PER_COUNT;
}

static unsigned read_all(model_file &file, unsigned piece, int flags)
{
    const std::uint32_t start = cpu_counter32();
    for (unsigned at = 0; at < SIZE; at += piece) {
        iovec iov = {as_user_ptr<void>(buffer + at), piece};
        uio uio = {.uio_iov = &iov,
                   .uio_iovcnt = 1,
                   .uio_offset = at,
                   .uio_resid = piece,
                   .uio_rw = UIO_READ,
                   .uio_vmspace = &vmspace0};
        ubc_uiomove(file.object(), &uio, piece, UVM_ADVICE_NORMAL, UBC_READ | flags);
    }
    return cycles_since(start);
}

KTEST(reading_cached_data)
{
    model_file file(SIZE / PAGE_SIZE);

    read_all(file, SIZE, 0);
    const std::uint32_t start = cpu_counter32();
    kcopy(file.stored(), buffer, SIZE);
    const unsigned copy = cycles_since(start);
    for (unsigned piece = SIZE; piece >= 1024; piece /= 8)
        printf("64 KiB in pieces of %u: %u cycles, a copy alone: %u\n", piece,
               read_all(file, piece, 0), copy);
    read_all(file, SIZE, UBC_DROPMAP);
    printf("the same when no window is mapped: %u cycles\n", read_all(file, SIZE, 0));
}
