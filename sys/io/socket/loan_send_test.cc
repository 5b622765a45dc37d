/*
 * Sends a program's buffer through a socket pair with lending switched on, overwrites the buffer
 * and only then receives, so the old bytes must arrive. The thread works in an address space made
 * for the test and goes back to its own before that is freed.
 */
#include "io/socket/loan.h"
#include "io/socket/sockopt.h"
#include "kern/process/proc.h"
#include "kern/test/ktest.h"
#include "kern/test/test_sockets.h"
#include "kern/test/user_memory.h"
#include "uvm/glue.h"
#include "uvm/uio.h"

static constexpr int PAGES = 10;
static constexpr vaddr_t BUFFER = 0x400000;

/* What a program sent does not change with its memory, and the pages come back. */
KTEST(lent_pages_are_sent)
{
    constexpr std::size_t LENGTH = 70000, START = 1000;
    static char received[LENGTH];
    vmspace *const kernels = curproc()->p_vmspace;
    const int anon_pages = count_anon_pages();
    socket_pair pair(SOCK_STREAM);
    const int size = 128 * 1024;
    // One thread sends and receives, so all 70000 bytes must fit at once; nobody would make room
    // while sosend() waits.
    KCHECK_EQ(so_setsockopt(curlwp, pair.one, SOL_SOCKET, SO_SNDBUF, &size, sizeof(size)), 0);

    uvmspace_switch(curlwp, uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false));
    vmspace *vm = curproc()->p_vmspace;
    vaddr_t va = BUFFER;
    KCHECK_EQ(uvm_map(&vm->vm_map_, &va, ptoa(PAGES), nullptr, UVM_UNKNOWN_OFFSET, 0,
                      UVM_MAPFLAG(VM_PROT_READ | VM_PROT_WRITE, VM_PROT_ALL, UVM_INHERIT_COPY,
                                  UVM_ADVICE_RANDOM, UVM_FLAG_FIXED | UVM_FLAG_COW)),
              0);
    sock_loan_thresh = PAGE_SIZE;
    /* More rounds than there is address space for, if it did not come back. */
    for (int round = 0; round < 300; round++) {
        // Each page gets another number, and another one each round, so an old or misplaced page
        // shows.
        for (int page = 0; page < PAGES; page++)
            KCHECK(user_store(vm, BUFFER + ptoa(page) + START, round + page));
        iovec piece = {user_ptr<void>(BUFFER + START), LENGTH};
        uio from = {&piece, 1, 0, LENGTH, UIO_WRITE, vm};
        KREQUIRE(sosend(pair.one, {.uio = &from}) == 0 && from.uio_resid == 0);
        // Without this check the test would also pass if soloan() gave up and the data were
        // copied.
        KCHECK((pair.other->so_rcv.sb_mb->m_flags & M_EXT_PAGES) != 0);
        for (int page = 0; page < PAGES; page++)
            KCHECK(user_store(vm, BUFFER + ptoa(page) + START, 77));

        buffer_uio to(UIO_READ, received, LENGTH, 0);
        KREQUIRE(soreceive(pair.other, {.uio = &to}) == 0 && to.uio_resid == 0);
        for (int page = 0; page * PAGE_SIZE < LENGTH; page++)
            KCHECK_EQ(received[page * PAGE_SIZE], char(round + page));
    }
    sock_loan_thresh = -1;
    uvmspace_switch(curlwp, kernels);
    uvmspace_free(vm);
    KCHECK_EQ(count_anon_pages(), anon_pages);
}
