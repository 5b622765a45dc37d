#include "abi/ioctl.h"
#include "dev/mem.h"
#include "kern/base/system.h"
#include "kern/test/ktest.h"
#include "kern/test/model_file.h"
#include "lib/libkern/string.h"
#include "machine/physical.h"
#include "uvm/map/km.h"
#include "uvm/pager/ubc.h"
#include "uvm/uio.h"
#include <initializer_list>

static constexpr std::size_t MUCH = 20000; /* more than two pages */
static constinit char buffer[MUCH] = {};

/* Of so many bytes from `buffer`, in two pieces with an empty one between them. */
static int transfer(unsigned which, uio_rw direction, off_t offset, std::size_t length,
                    std::size_t *rest)
{
    const std::uint32_t first = length / 3;
    iovec pieces[] = {{as_user_ptr(buffer), first},
                      {nullptr, 0},
                      {as_user_ptr(buffer + first), std::uint32_t(length - first)}};
    uio uio = {.uio_iov = pieces,
               .uio_iovcnt = 3,
               .uio_offset = offset,
               .uio_resid = length,
               .uio_rw = direction};
    uio_setup_sysspace(&uio);
    const int error = direction == UIO_READ ? cdev_read(makedev(2, which), &uio, 0)
                                            : cdev_write(makedev(2, which), &uio, 0);
    *rest = uio.uio_resid;
    return error;
}

KTEST(files_that_are_always_empty)
{
    static constexpr struct {
        unsigned which;
        uio_rw direction;
        int error;
        std::size_t rest;
    } cases[] = {
        {DEV_NULL, UIO_READ, 0, MUCH},
        {DEV_NULL, UIO_WRITE, 0, 0},
        {DEV_ZERO, UIO_READ, 0, 0},
        {DEV_ZERO, UIO_WRITE, 0, 0},
        {DEV_FULL, UIO_READ, 0, 0},
        {DEV_FULL, UIO_WRITE, ENOSPC, MUCH},
        {DEV_FULL + 2, UIO_READ, ENXIO, MUCH},
        {3, UIO_WRITE, ENXIO, MUCH},
    };
    for (const auto &c : cases) {
        std::size_t rest;
        memset(buffer, 1, MUCH);
        KCHECK_EQ(transfer(c.which, c.direction, INT64_MAX - 1, MUCH, &rest), c.error);
        KCHECK_EQ(rest, c.rest);
        const char expected = c.direction == UIO_READ && rest == 0 ? 0 : 1;
        for (char byte : buffer)
            if (byte != expected) {
                KCHECK_EQ(byte, expected);
                break;
            }
    }
}

KTEST(memory_is_read_and_written_where_it_is)
{
    const vaddr_t mapped = uvm_km_alloc(kernel_map, 3 * PAGE_SIZE, 0, UVM_KMF_WIRED);
    auto *text = reinterpret_cast<char *>(mapped + PAGE_SIZE - 5);
    std::size_t rest;

    strlcpy(text, "over the page", 20);
    KCHECK_EQ(transfer(DEV_KMEM, UIO_READ, vaddr_t(text), 14, &rest), 0);
    KCHECK_EQ(strcmp(buffer, "over the page"), 0);
    strlcpy(buffer, "and", 4);
    KCHECK_EQ(transfer(DEV_KMEM, UIO_WRITE, vaddr_t(text) + 5, 3, &rest), 0);
    KCHECK_EQ(strcmp(text, "over and page"), 0);

    KCHECK_EQ(transfer(DEV_MEM, UIO_READ, off_t(kvtophys(vaddr_t(text))), 5, &rest), 0);
    KCHECK_EQ(strncmp(buffer, "over ", 5), 0);
    strlcpy(buffer, "page", 5);
    KCHECK_EQ(transfer(DEV_MEM, UIO_WRITE, off_t(kvtophys(vaddr_t(text) + 5)), 3, &rest), 0);
    KCHECK_EQ(strcmp(text, "over pag page"), 0);
    uvm_km_free(kernel_map, mapped, 3 * PAGE_SIZE, UVM_KMF_WIRED);
}

KTEST(there_is_no_memory_elsewhere)
{
    const off_t end = off_t(ptoa(physmem));
    model_file file(1);
    vsize_t length = PAGE_SIZE;
    const vaddr_t window =
        ubc_alloc(file.object(), 0, &length, UVM_ADVICE_NORMAL, UBC_READ, nullptr, nullptr);
    ubc_release(window, UBC_READ, nullptr, 0);
    static constexpr off_t GIB4 = off_t{1} << 32;
    const struct {
        unsigned which;
        off_t offset;
    } cases[] = {
        {DEV_MEM, end},         {DEV_MEM, GIB4},        {DEV_MEM, -1},
        {DEV_KMEM, 0x1000},     {DEV_KMEM, 0xa0001000}, {DEV_KMEM, 0x80000000 + end},
        {DEV_KMEM, 0xfffff000}, {DEV_KMEM, GIB4},       {DEV_KMEM, off_t(window)},
    };
    for (const auto &c : cases)
        for (uio_rw direction : {UIO_READ, UIO_WRITE}) {
            std::size_t rest;
            KCHECK_EQ(transfer(c.which, direction, c.offset, 4, &rest), EFAULT);
            KCHECK_EQ(rest, 4u);
        }
    /* Up to the last byte. */
    std::size_t rest;
    KCHECK_EQ(transfer(DEV_MEM, UIO_READ, end - 4, 8, &rest), EFAULT);
    KCHECK_EQ(rest, 4u);
    KCHECK_EQ(transfer(DEV_KMEM, UIO_READ, 0x80000000 + end - 4, 4, &rest), 0);

    KCHECK_EQ(cdev_mmap(makedev(2, DEV_MEM), 3 * PAGE_SIZE, VM_PROT_READ), 3);
    KCHECK_EQ(cdev_mmap(makedev(2, DEV_MEM), end, VM_PROT_READ), -1);
    KCHECK_EQ(cdev_mmap(makedev(2, DEV_KMEM), 0, VM_PROT_READ), -1);
}
