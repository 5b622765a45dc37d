#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"
#include "kern/test/model_file.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/map/map.h"
#include "uvm/pager/ubc.h"
#include "uvm/uio.h"

/* A request of one buffer, the kernel's unless the address is a program's. */
static int move(model_file &file, uio_rw direction, void *buffer, std::size_t length, voff_t offset,
                int flags, vmspace *vm = &vmspace0)
{
    iovec piece = {as_user_ptr(buffer), std::uint32_t(length)};
    uio uio = {.uio_iov = &piece,
               .uio_iovcnt = 1,
               .uio_offset = offset,
               .uio_resid = length,
               .uio_rw = direction,
               .uio_vmspace = vm};
    flags |= direction == UIO_READ ? UBC_READ : UBC_WRITE;
    return ubc_uiomove(file.object(), &uio, length, UVM_ADVICE_NORMAL, flags);
}

KTEST(files_hold_what_was_written)
{
    constexpr unsigned PAGES = 37, SIZE = PAGES * PAGE_SIZE;
    auto model = kmem_zalloc_array<char>(SIZE);
    auto buffer = kmem_alloc_array<char>(SIZE);
    {
        model_file file(PAGES);
        for (int round = 0; round < 600; round++) {
            unsigned at = ktest_random() % SIZE;
            unsigned length = 1 + ktest_random() % min(SIZE - at, 5 * unsigned{PAGE_SIZE});
            int flags = ktest_random() % 4 == 0 ? UBC_DROPMAP : 0;

            switch (ktest_random() % 8) {
            case 0:
                file.flush();
                break;
            case 1:
                KREQUIRE(ubc_zerorange(file.object(), at, length, flags) == 0);
                memset(model + at, 0, length);
                break;
            case 2: /* whole pages, which need not be read */
                at = trunc_page(at);
                length = round_page(length);
                flags |= UBC_BUSYPAGES;
                [[fallthrough]];
            case 3:
            case 4:
                length = min(length, SIZE - at);
                for (unsigned i = 0; i < length; i++)
                    buffer[i] = char(round + i * 7);
                KREQUIRE(move(file, UIO_WRITE, buffer, length, at, flags) == 0);
                memcpy(model + at, buffer, length);
                break;
            default:
                KREQUIRE(move(file, UIO_READ, buffer, length, at, flags) == 0);
                KREQUIRE(memcmp(buffer, model + at, length) == 0);
            }
        }
        file.flush();
        KCHECK(memcmp(file.stored(), model, SIZE) == 0);
    }
    kmem_free_array(buffer, SIZE);
    kmem_free_array(model, SIZE);
}

KTEST(windows_are_found_again_and_go_round)
{
    constexpr unsigned PAGES = 2200; /* more than all windows show */
    static constinit std::uint32_t words[4096];
    model_file file(PAGES);
    auto first_word = [](unsigned page) { return page * 2654435761u; };

    for (unsigned i = 0; i < PAGES; i++)
        *reinterpret_cast<std::uint32_t *>(file.stored() + ptoa(i)) = first_word(i);
    for (int round = 0; round < 2; round++) {
        for (unsigned i = 0; i < PAGES; i += 2) {
            KREQUIRE(move(file, UIO_READ, words, sizeof(words), voff_t(ptoa(i)), 0) == 0);
            KREQUIRE(words[0] == first_word(i) && words[2048] == first_word(i + 1));
        }
    }
    KCHECK_EQ(file.reads, PAGES);

    const int gets = file.gets;
    KCHECK_EQ(move(file, UIO_READ, words, sizeof(words), voff_t(ptoa(PAGES - 2)), 0), 0);
    KCHECK_EQ(file.gets, gets); /* the last window is still mapped */
}

KTEST(errors_are_told_and_harm_nothing)
{
    constexpr unsigned SIZE = 4 * PAGE_SIZE;
    static constinit char buffer[SIZE];
    model_file file(4);

    memset(file.stored(), 'a', SIZE);
    file.unreadable = 2;
    KCHECK_EQ(move(file, UIO_READ, buffer, SIZE, 0, UBC_STOPONERR), EIO);
    KCHECK_EQ(buffer[2 * PAGE_SIZE - 1], 'a');
    KCHECK_EQ(ubc_zerorange(file.object(), 2 * PAGE_SIZE + 5, 10, 0), EIO);
    file.unreadable = -1;

    /* A write from memory that the program does not have leaves what was there. */
    vmspace *vm = uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false);
    void *nowhere = reinterpret_cast<void *>(0x400000);
    KCHECK_EQ(move(file, UIO_READ, buffer, SIZE, 0, 0), 0);
    KCHECK(move(file, UIO_WRITE, nowhere, SIZE, 0, UBC_BUSYPAGES, vm) != 0);
    KCHECK(move(file, UIO_WRITE, nowhere, 100, 50, 0, vm) != 0);
    uvmspace_free(vm);
    KCHECK_EQ(move(file, UIO_READ, buffer, SIZE, 0, 0), 0);
    for (char byte : buffer)
        KREQUIRE(byte == 'a');
}
