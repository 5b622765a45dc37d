/*
 * Checks how bytes move between a kernel buffer and the pieces of a uio, and how words and whole
 * ranges are moved to and from programs. The tests of uios build one over local arrays with
 * kernel_uio(), then look at both the bytes and the position left in the uio. The last test needs
 * real address spaces, so it runs in a process of its own, whose child runs reach_into_parent()
 * while the parent waits.
 */
#include "abi/errno.h"
#include "kern/test/processes.h"
#include "kern/test/user_memory.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include "uvm/uio.h"
#include <initializer_list>

// The result only points at the caller's array, which has to outlive it and is changed by
// transfers.
static uio kernel_uio(iovec *iov, int count, uio_rw direction)
{
    uio uio = {.uio_iov = iov, .uio_iovcnt = count, .uio_rw = direction};
    // The initializer left `uio_resid` at 0; it has to equal the sum of the pieces before anything
    // is moved.
    for (int i = 0; i < count; i++)
        uio.uio_resid += iov[i].iov_len;
    uio_setup_sysspace(&uio);
    return uio;
}

KTEST(empty_pieces_are_skipped)
{
    char a[5], b[3];
    iovec iov[] = {{nullptr, 0}, {as_user_ptr(a), 5}, {nullptr, 0}, {as_user_ptr(b), 3}};
    uio uio = kernel_uio(iov, 4, UIO_READ);

    // Eight bytes fill a with "hello" and b with ", w"; the empty pieces before each are stepped
    // over.
    KCHECK_EQ(uiomove(const_cast<char *>("hello, world"), 8, &uio), 0);
    KCHECK_EQ(memcmp(a, "hello", 5), 0);
    KCHECK_EQ(memcmp(b, ", w", 3), 0);
    // The last piece stays the current one even when it is used up.
    KCHECK_EQ(uio.uio_iov, &iov[3]);
    KCHECK_EQ(uio.uio_iovcnt, 1);
    KCHECK_EQ(uio.uio_resid, 0);
    KCHECK_EQ(uio.uio_offset, 8);
}

KTEST(a_transfer_goes_on_where_the_last_one_ended)
{
    static char text[] = "the quick brown fox";
    char got[sizeof(text)] = {};
    iovec iov[] = {{as_user_ptr(text), 6},
                   {as_user_ptr(text + 6), 1},
                   {as_user_ptr(text + 7), sizeof(text) - 7}};
    uio uio = kernel_uio(iov, 3, UIO_WRITE);

    // The text has 20 bytes with its null, so five moves of 4 end exactly. The second one takes
    // bytes 4 to 7, from all three pieces: two, one and one.
    for (std::size_t done = 0; done < sizeof(text); done += 4)
        KCHECK_EQ(uiomove(got + done, 4, &uio), 0);
    KCHECK_EQ(strcmp(got, text), 0);
}

KTEST(under_a_lock_all_is_moved_or_nothing)
{
    char a[3] = {}, b[8] = {}, from[16] = "0123456789abcde";
    // Nothing can be stored at address 8, so only the first 11 of the 16 bytes have somewhere to
    // go.
    iovec iov[] = {{as_user_ptr(a), 3}, {nullptr, 0}, {as_user_ptr(b), 8}, {user_ptr<void>(8), 5}};
    uio uio = kernel_uio(iov, 4, UIO_READ);

    // The twelfth byte would fall into the bad piece, so the 11 before it must not count as moved
    // either.
    KCHECK_EQ(uiomove_under_lock(from, 12, &uio), EFAULT);
    KCHECK(uio.uio_iov == iov && uio.uio_resid == 16 && uio.uio_offset == 0);
    KCHECK_EQ(uio.uio_missing, 0); /* the kernel's memory is nobody's to bring */
    // Three bytes fill a and two begin b; the next six fill the rest of b and stop just short of
    // the bad piece.
    KCHECK_EQ(uiomove_under_lock(from, 5, &uio), 0);
    KCHECK_EQ(uiomove_under_lock(from + 5, 6, &uio), 0);
    KCHECK(memcmp(a, "012", 3) == 0 && memcmp(b, "3456789a", 8) == 0);
    KCHECK_EQ(uio.uio_resid, 5);
}

KTEST(a_fault_leaves_what_was_moved)
{
    char buffer[8] = {}, from[16] = "0123456789abcde";
    iovec iov[] = {{as_user_ptr(buffer), 8}, {user_ptr<void>(0x00400000), 8}};
    uio uio = kernel_uio(iov, 2, UIO_READ);

    // Unlike uiomove_under_lock(), this one keeps the first piece's 8 bytes, and the uio stands at
    // the start of the piece that failed.
    KCHECK_EQ(uiomove(from, 16, &uio), EFAULT);
    KCHECK_EQ(memcmp(buffer, from, 8), 0);
    KCHECK_EQ(uio.uio_resid, 8);
    KCHECK_EQ(uio.uio_offset, 8);
}

KTEST(reads_from_a_buffer_know_its_end)
{
    // The piece has room for 12 bytes and the buffer holds 10, so offset 7 gives 3. At the end or
    // past it a read succeeds with nothing. An offset of 1 << 32, cut to 32 bits, would look like
    // 0, but has to be refused.
    static constexpr struct {
        off_t offset;
        int error;
        std::size_t moved;
    } cases[] = {
        {0, 0, 10},     {7, 0, 3}, {10, 0, 0}, {0xffffffff, 0, 0}, {off_t{1} << 32, EINVAL, 0},
        {-1, EINVAL, 0}};
    char from[10] = "012345678", to[12];

    for (auto &c : cases) {
        iovec iov = {as_user_ptr(to), sizeof(to)};
        uio uio = kernel_uio(&iov, 1, UIO_READ);
        uio.uio_offset = c.offset;
        KCHECK_EQ(uiomove_frombuf(from, sizeof(from), &uio), c.error);
        KCHECK_EQ(sizeof(to) - uio.uio_resid, c.moved);
        // With nothing moved the offset may be far outside the buffer, so it is not added to the
        // pointer.
        KCHECK_EQ(memcmp(to, from + (c.moved ? c.offset : 0), c.moved), 0);
    }
}

KTEST(single_bytes)
{
    char to[4] = "xyz";
    iovec iov[] = {{as_user_ptr(to), 1}, {nullptr, 0}, {as_user_ptr(to + 2), 1}};
    uio uio = kernel_uio(iov, 3, UIO_READ);

    KCHECK_EQ(ureadc('a', &uio), 0);
    // The first piece is used up and the second empty, so 'b' lands in the third, and the 'y'
    // between them stays.
    KCHECK_EQ(ureadc('b', &uio), 0);
    KCHECK_EQ(strcmp(to, "ayb"), 0);
    KCHECK_EQ(uio.uio_resid, 0);
}

/* An address in the upper half is in no program, and an address space of others says nothing. */
KTEST(what_is_not_moved_is_a_fault)
{
    static vmspace other = {};
    char buffer[4] = "abc";
    auto above = user_ptr<void>(0x80000000);

    KCHECK_EQ(copyin_vmspace(&other, above, buffer, 4), EFAULT);
    KCHECK_EQ(copyout_vmspace(&other, buffer, above, 4), EFAULT);
    KCHECK_EQ(strcmp(buffer, "abc"), 0);
    // No bytes, no fault, even at an address that is refused otherwise.
    KCHECK_EQ(copyin_vmspace(&other, above, buffer, 0), 0);
    KCHECK_EQ(copyin_pid(29999, nullptr, buffer, 4), ESRCH);
}

KTEST(words_are_aligned)
{
    std::uint32_t word = 7;
    std::uint16_t half = 7;

    // The first address would do for a half word but not for a word, the second for neither.
    for (std::uintptr_t address : {0x00400002, 0x00400001}) {
        KCHECK_EQ(ufetch_32(user_ptr<const std::uint32_t>(address), &word), EFAULT);
        KCHECK_EQ(ustore_32(user_ptr<std::uint32_t>(address), 1), EFAULT);
        KCHECK_EQ(ucas_32(user_ptr<std::uint32_t>(address), 1, 2, &word), EFAULT);
    }
    KCHECK_EQ(ufetch_16(user_ptr<const std::uint16_t>(0x00400001), &half), EFAULT);
    // A refused fetch leaves the caller's variable as it was.
    KCHECK_EQ(word, 7);
    KCHECK_EQ(half, 7);
}

/* The child's memory is a copy of its parent's, and it reaches into the original too. */
static constexpr vaddr_t BASE = 0x10000000, TEXT = BASE + PAGE_SIZE - 5;

/* Have this process's pages in memory, so that the copies need no faults. */
static void touch_pages()
{
    // The second store falls on TEXT + 5, inside the text, so this has to run before a process
    // writes its text.
    vmspace *vm = curproc()->p_vmspace;
    for (vaddr_t page : {BASE, BASE + PAGE_SIZE})
        KCHECK(user_store(vm, page, 0));
}

// Parent and child use the same address for different memory: each step changes one side and then
// checks that the other kept its own.
static void reach_into_parent(void *)
{
    proc *parent = curproc()->p_pptr;
    auto text = user_ptr<char>(TEXT);
    char got[8];

    touch_pages();
    KCHECK_EQ(copyout("child", text, 6), 0);
    KCHECK_EQ(copyin_pid(parent->p_pid, text, got, sizeof(got)), 0);
    KCHECK_EQ(strcmp(got, "parent"), 0);
    // With its null this is 8 bytes, of which 5 end the first page and 3 begin the second.
    KCHECK_EQ(copyout_proc(parent, "CHANGED", text, 8), 0);
    KCHECK_EQ(copyin_vmspace(curproc()->p_vmspace, text, got, sizeof(got)), 0);
    KCHECK_EQ(strcmp(got, "child"), 0);

    /* What is not there, and what no program can have. */
    KCHECK(copyin_proc(parent, user_ptr<char>(BASE + 2 * PAGE_SIZE - 4), got, 8) != 0);
    KCHECK_EQ(copyin_proc(parent, user_ptr<char>(0x80000000), got, 8), EFAULT);
    KCHECK_EQ(copyout_proc(parent, got, user_ptr<char>(0x80000000), 8), EFAULT);
    end_process(0);
}

KTEST(memory_of_programs)
{
    run_process([] {
        vmspace *vm = curproc()->p_vmspace;
        vaddr_t start = BASE;
        constexpr vm_prot_t RW = VM_PROT_READ | VM_PROT_WRITE;
        // The address is fixed because the child uses the same constants, and UVM_INHERIT_COPY is
        // what gives it a copy.
        KCHECK_EQ(uvm_map(&vm->vm_map_, &start, 2 * PAGE_SIZE, nullptr, UVM_UNKNOWN_OFFSET, 0,
                          UVM_MAPFLAG(RW, RW, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL,
                                      UVM_FLAG_FIXED | UVM_FLAG_COW)),
                  0);

        touch_pages();
        char text[] = "parent?", got[8] = {};
        iovec iov[] = {{user_ptr<void>(TEXT), 3}, {user_ptr<void>(TEXT + 3), 4}};
        // uio_setup_sysspace() is not called here: the pieces are in the program's memory. The
        // page border lies two bytes into the second piece.
        uio uio = {
            .uio_iov = iov, .uio_iovcnt = 2, .uio_resid = 7, .uio_rw = UIO_READ, .uio_vmspace = vm};
        text[6] = 0;
        KCHECK_EQ(uiomove(text, 7, &uio), 0);

        // Only after the child has ended is its change sure to be there.
        KCHECK_EQ(wait_for(P_PID, start_process(reach_into_parent)).status, 0);
        KCHECK_EQ(copyin(user_ptr<void>(TEXT), got, 8), 0);
        KCHECK_EQ(strcmp(got, "CHANGED"), 0);
    });
}
