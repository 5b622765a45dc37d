#include "abi/errno.h"
#include "arch/mips/mmu/user_page.h"
#include "arch/mips/trap/copy.h"
#include "kern/test/ktest.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include <initializer_list>

static constexpr vaddr_t UVA = 0x00400000;
static constexpr vaddr_t LAST_PAGE = VM_MAXUSER_ADDRESS - PAGE_SIZE;

alignas(PAGE_SIZE) static char page[PAGE_SIZE];

static user_ptr<char> user(vaddr_t address)
{
    return user_ptr<char>(address);
}

static void *&onfault()
{
    return static_cast<pcb *>(curlwp->l_addr)->pcb_onfault;
}

KTEST(copies_reach_user_memory)
{
    user_page mapping(page, UVA);
    char buffer[16] = {};

    KCHECK_EQ(copyout("0123456789", user(UVA + 3), 11), 0);
    KCHECK_EQ(strcmp(page + 3, "0123456789"), 0);
    KCHECK_EQ(copyin(user(UVA + 5), buffer, 4), 0);
    KCHECK_EQ(memcmp(buffer, "2345\0", 5), 0);
    KCHECK_EQ(onfault(), nullptr);
}

KTEST(ranges_outside_user_memory_are_refused_untouched)
{
    static constexpr struct {
        vaddr_t start;
        std::size_t length;
    } cases[] = {
        {VM_MAXUSER_ADDRESS - 16, 32},
        {VM_MAXUSER_ADDRESS, 1},
        {VM_MAXUSER_ADDRESS, 0},
        {UVA, VM_MAXUSER_ADDRESS},
        {UVA, SIZE_MAX}, /* the end wraps around */
        {0xffffffff, 2},
    };
    user_page mapping(page, LAST_PAGE);
    char buffer[33] = "untouched";

    for (auto &c : cases) {
        KCHECK_EQ(copyin(user(c.start), buffer, c.length), EFAULT);
        KCHECK_EQ(copyout(buffer, user(c.start), c.length), EFAULT);
    }
    KCHECK_EQ(strcmp(buffer, "untouched"), 0);
    KCHECK_EQ(copyin(user(VM_MAXUSER_ADDRESS - 16), buffer, 16), 0);
}

KTEST(a_fault_in_the_middle_is_an_error)
{
    user_page mapping(page, UVA);
    char buffer[64];

    KCHECK_EQ(copyin(user(UVA + PAGE_SIZE - 32), buffer, 64), EFAULT);
    KCHECK_EQ(copyout(buffer, user(UVA + PAGE_SIZE - 32), 64), EFAULT);
    KCHECK_EQ(copyin(user(UVA + PAGE_SIZE - 32), buffer, 32), 0);
    KCHECK_EQ(onfault(), nullptr);

    /* Inside a routine that expects faults itself. */
    void *outer = buffer;
    onfault() = outer;
    int failed = kcopy(user(UVA + PAGE_SIZE).pointer(), buffer, 4);
    void *after_fault = onfault();
    int copied = kcopy(page, buffer, 4);
    void *after_copy = onfault();
    onfault() = nullptr;
    KCHECK_EQ(failed, EFAULT);
    KCHECK_EQ(copied, 0);
    KCHECK_EQ(after_fault, outer);
    KCHECK_EQ(after_copy, outer);
}

KTEST(copies_that_do_not_wait)
{
    user_page mapping(page, UVA);
    char buffer[9] = {};

    for (std::size_t length : {1, 8}) {
        KCHECK_EQ(copyout_now("abcdefgh", user(UVA + 1), length), 0);
        KCHECK_EQ(copyin_now(user(UVA + 1), buffer, length), 0);
        KCHECK_EQ(memcmp(buffer, "abcdefgh", length), 0);
        for (vaddr_t bad : {UVA + PAGE_SIZE, VM_MAXUSER_ADDRESS, vaddr_t(page)}) {
            KCHECK_EQ(copyin_now(user(bad), buffer, length), EFAULT);
            KCHECK_EQ(copyout_now(buffer, user(bad), length), EFAULT);
        }
    }
    KCHECK_EQ(onfault(), nullptr);
}

/* Whole pieces of the loop, and all that is nearly one: a length, a word, a page or an end off. */
KTEST(copies_of_file_data)
{
    static constexpr struct {
        vaddr_t at;
        std::size_t length;
        int kernel_offset, error;
    } cases[] = {
        {UVA, 1024, 0, 0},
        {UVA + 4, 3072, 8, 0},
        {UVA + 4, 512, 4, 0},
        {UVA, 1536, 8, 0},
        {UVA + PAGE_SIZE - 2048, 2048, 0, 0},
        {UVA, 0, 0, 0},
        {UVA, 1, 0, 0},
        {UVA, 1028, 0, 0},
        {UVA + 1, 1024, 0, 0},
        {UVA, 1024, 3, 0},
        {UVA + 2, 2048, 2, 0},
        {UVA + PAGE_SIZE - 1024, 2048, 0, EFAULT},
        {UVA + PAGE_SIZE - 512, 1536, 0, EFAULT},
        {UVA + PAGE_SIZE, 1024, 0, EFAULT},
        {VM_MAXUSER_ADDRESS - 1024, 2048, 0, EFAULT},
        {VM_MAXUSER_ADDRESS, 1024, 0, EFAULT},
        {UVA, 0x80000000, 0, EFAULT},
        {1024, 0xfffffc00, 0, EFAULT}, /* the end wraps around */
    };
    alignas(4) static char data[4096];
    user_page mapping(page, UVA);

    for (auto &c : cases) {
        char *kernel = data + c.kernel_offset;
        for (std::size_t i = 0; i < sizeof(data); i++)
            data[i] = char(i / 4 + i);
        memset(page, 0, sizeof(page));
        KCHECK_EQ(copyout_file_now(kernel, user(c.at), c.length), c.error);
        KCHECK_EQ(onfault(), nullptr);
        if (c.error == 0) {
            const char *there = page + (c.at - UVA);
            KCHECK_EQ(memcmp(there, kernel, c.length), 0);
            KCHECK(there + c.length == page + PAGE_SIZE || there[c.length] == 0);
            memset(data, 0, sizeof(data));
        }
        KCHECK_EQ(copyin_file_now(user(c.at), kernel, c.length), c.error);
        KCHECK_EQ(onfault(), nullptr);
        if (c.error == 0) {
            KCHECK_EQ(memcmp(page + (c.at - UVA), kernel, c.length), 0);
            KCHECK_EQ(kernel[c.length], 0);
        }
    }
}

KTEST(strings_end_at_their_zero_or_their_limit)
{
    user_page mapping(page, UVA);
    char buffer[8];
    std::size_t done;

    strlcpy(page, "abcd", sizeof page);
    KCHECK_EQ(copyinstr(user(UVA), buffer, sizeof buffer, &done), 0);
    KCHECK_EQ(done, 5);
    KCHECK_EQ(strcmp(buffer, "abcd"), 0);
    KCHECK_EQ(copyinstr(user(UVA), buffer, 5, nullptr), 0);
    KCHECK_EQ(copyinstr(user(UVA), buffer, 4, &done), ENAMETOOLONG);
    KCHECK_EQ(done, 4);
    KCHECK_EQ(copyinstr(user(UVA), buffer, 0, &done), ENAMETOOLONG);
    KCHECK_EQ(done, 0);

    KCHECK_EQ(copyoutstr("xyz", user(UVA + 1), 9, &done), 0);
    KCHECK_EQ(done, 4);
    KCHECK_EQ(strcmp(page, "axyz"), 0);

    done = 77;
    memset(page + PAGE_SIZE - 4, 'e', 4);
    KCHECK_EQ(copyinstr(user(UVA + PAGE_SIZE - 4), buffer, 8, &done), EFAULT);
    KCHECK_EQ(done, 77);
    KCHECK_EQ(onfault(), nullptr);
}

/* Whatever lies where, and with all kinds of bytes in it. */
KTEST(strings_arrive_from_anywhere)
{
    user_page mapping(page, UVA);
    static constexpr char text[] = "a/\x01\x80\xff./b\x7f\x81long/name";
    for (unsigned from = 0; from < 4; from++)
        for (unsigned to = 0; to < 4; to++)
            for (std::size_t length = 0; length < sizeof text; length++) {
                char buffer[32];
                std::size_t done;
                memset(buffer, '#', sizeof buffer);
                memset(page, '?', 32);
                memcpy(page + from, text, length);
                page[from + length] = '\0';
                KCHECK_EQ(copyinstr(user(UVA + from), buffer + to, 24, &done), 0);
                KCHECK_EQ(done, length + 1);
                KCHECK_EQ(memcmp(buffer + to, page + from, length + 1), 0);
                KCHECK_EQ(buffer[to + length + 1], '#');
                KCHECK_EQ(copyinstr(user(UVA + from), buffer, length, &done), ENAMETOOLONG);
                KCHECK_EQ(done, length);
            }
    KCHECK_EQ(onfault(), nullptr);
}

KTEST(a_string_cannot_run_into_the_kernel)
{
    user_page mapping(page, LAST_PAGE);
    char buffer[8];
    std::size_t done = 77;

    memcpy(page + PAGE_SIZE - 4, "end", 4);
    KCHECK_EQ(copyinstr(user(VM_MAXUSER_ADDRESS - 4), buffer, 8, &done), 0);
    KCHECK_EQ(done, 4);
    done = 77;
    page[PAGE_SIZE - 1] = '!';
    KCHECK_EQ(copyinstr(user(VM_MAXUSER_ADDRESS - 4), buffer, 8, &done), EFAULT);
    KCHECK_EQ(copyinstr(user(VM_MAXUSER_ADDRESS), buffer, 8, &done), EFAULT);
    KCHECK_EQ(done, 77);
    KCHECK_EQ(copyinstr(user(VM_MAXUSER_ADDRESS - 4), buffer, 4, &done), ENAMETOOLONG);
    KCHECK_EQ(done, 4);
}

KTEST(single_words)
{
    user_page mapping(page, UVA);
    std::uint8_t byte;
    std::uint16_t half;
    std::uint32_t word = 77;

    KCHECK_EQ(_ustore_32(user_ptr<std::uint32_t>(UVA + 4), 0x81828384), 0);
    KCHECK_EQ(_ufetch_8(user_ptr<const std::uint8_t>(UVA + 5), &byte), 0);
    KCHECK_EQ(byte, 0x82);
    KCHECK_EQ(_ustore_16(user_ptr<std::uint16_t>(UVA + 4), 0xf1f2), 0);
    KCHECK_EQ(_ustore_8(user_ptr<std::uint8_t>(UVA + 7), 0xff), 0);
    KCHECK_EQ(_ufetch_16(user_ptr<const std::uint16_t>(UVA + 4), &half), 0);
    KCHECK_EQ(half, 0xf1f2);
    KCHECK_EQ(mips_ufetch32(UVA + 4), 0xf1f283ff);

    for (vaddr_t bad : {UVA + 5, UVA + PAGE_SIZE, VM_MAXUSER_ADDRESS, vaddr_t(page)}) {
        KCHECK_EQ(_ufetch_32(user_ptr<const std::uint32_t>(bad), &word), EFAULT);
        KCHECK_EQ(_ustore_32(user_ptr<std::uint32_t>(bad), 0), EFAULT);
        KCHECK_EQ(mips_ufetch32(bad), 0xffffffff);
        KCHECK_EQ(mips_ustore32_isync(bad, 0), -1);
    }
    KCHECK_EQ(word, 77);
    KCHECK_EQ(onfault(), nullptr);

    KCHECK_EQ(kfetch_32(vaddr_t(page + 4), 1), 0xf1f283ff);
    KCHECK_EQ(kfetch_32(UVA + 4, 1), 1);
}

KTEST(probing_for_devices)
{
    constexpr vaddr_t NOBODY = 0xbd000000;

    for (int size : {1, 2, 4}) {
        KCHECK_EQ(badaddr(page, size), 0);
        KCHECK_EQ(badaddr(reinterpret_cast<void *>(NOBODY), size), -1);
        KCHECK_EQ(badaddr(user(UVA).pointer(), size), -1);
    }
    KCHECK_EQ(kfetch_32(NOBODY, 0x12345678), 0x12345678);
    KCHECK_EQ(onfault(), nullptr);
}
