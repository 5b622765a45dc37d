/*
 * Programs that together use more memory than there is: files are written back and read again, and
 * everybody finds what he has written.
 */
#include "kern/base/printf.h"
#include "kern/print/kprintf.h"
#include "kern/test/ktest.h"
#include "kern/test/model_file.h"
#include "kern/test/pages.h"
#include "kern/test/threads.h"
#include "kern/test/user_memory.h"
#include "kern/time/clock/ticks.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/victim.h"
#include <utility>

static constexpr int PROGRAMS = 6;
static constexpr int FILE_PAGES = 300;
static constexpr int OWN_PAGES = 16;
static constexpr int FREE_PAGES = 400;
static constexpr int STEPS = 1500;

/* Where each program has its own memory, the file as all see it, and a part of the file copied. */
static constexpr vaddr_t OWN = 0x400000, SHARED = 0x1000000, COPIED = 0x2000000;

namespace
{

struct pressed_program {
    int number;
    model_file *file;
    vmspace *vm;
    std::uint8_t own[OWN_PAGES];
    std::uint8_t shared[FILE_PAGES]; /* the program's own byte of each page */
    std::uint8_t copied[OWN_PAGES];
    int wrong;

    void map(vaddr_t va, int pages, uvm_object *object, uvm_flag_t flags, int inherit)
    {
        const int error =
            uvm_map(&vm->vm_map_, &va, ptoa(pages), object, object ? 0 : UVM_UNKNOWN_OFFSET, 0,
                    UVM_MAPFLAG(VM_PROT_READ | VM_PROT_WRITE, VM_PROT_ALL, inherit,
                                UVM_ADVICE_NORMAL, UVM_FLAG_FIXED | flags));
        KASSERT(error == 0);
    }

    vaddr_t byte_of(vaddr_t area, int page) const
    {
        return area + ptoa(page) + vaddr_t(number) * 64;
    }

    void use(vmspace *space, vaddr_t area, int page, std::uint8_t *value)
    {
        wrong += user_load(space, byte_of(area, page)) != *value;
        if (ktest_random() % 2) {
            const auto next = std::uint8_t(ktest_random());
            wrong += !user_store(space, byte_of(area, page), next);
            *value = next;
        }
    }

    /* A child has the same memory, and what it writes to its copy is not the parent's. */
    void fork()
    {
        vmspace *child = uvmspace_fork(vm);
        for (int page = 0; page < OWN_PAGES; page += 3) {
            std::uint8_t value = own[page];
            use(child, OWN, page, &value);
            use(child, OWN, page, &value);
        }
        uvmspace_free(child);
    }

    void keep_some(bool unwire)
    {
        const vaddr_t start = SHARED + ptoa(number * 20);
        wrong += uvm_map_pageable(&vm->vm_map_, start, start + ptoa(3), unwire, 0) != 0;
    }

    void run()
    {
        vm = uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false);
        map(OWN, OWN_PAGES, nullptr, UVM_FLAG_COW, UVM_INHERIT_COPY);
        map(SHARED, FILE_PAGES, file->reference(), 0, UVM_INHERIT_SHARE);
        map(COPIED, OWN_PAGES, file->reference(), UVM_FLAG_COW, UVM_INHERIT_COPY);
        /* Whatever the others write there: a page that was written to is one's own. */
        for (int page = 0; page < OWN_PAGES; page++)
            wrong += !user_store(vm, byte_of(COPIED, page), 0);

        for (int step = 0; step < STEPS; step++) {
            const int page = int(ktest_random() % FILE_PAGES);
            use(vm, SHARED, page, &shared[page]);
            use(vm, OWN, page % OWN_PAGES, &own[page % OWN_PAGES]);
            use(vm, COPIED, page % OWN_PAGES, &copied[page % OWN_PAGES]);
            if (step % 256 == 100)
                fork();
            if (step % 256 == 20 || step % 256 == 200)
                keep_some(step % 256 == 200);
        }
        for (int page = 0; page < FILE_PAGES; page++)
            wrong += user_load(vm, byte_of(SHARED, page)) != shared[page];
        uvmspace_free(vm);
    }
};

constinit pressed_program programs[PROGRAMS] = {};

} // namespace

/* Nobody else is there to wake it when the pages that it waits for have been written. */
KTEST(a_lone_program_gets_its_own_pages_back)
{
    constexpr int PAGES = 120;
    model_file file(PAGES);
    vmspace *vm = uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false);
    vaddr_t va = SHARED;
    KREQUIRE(uvm_map(&vm->vm_map_, &va, ptoa(PAGES), file.reference(), 0, 0,
                     UVM_MAPFLAG(VM_PROT_READ | VM_PROT_WRITE, VM_PROT_ALL, UVM_INHERIT_SHARE,
                                 UVM_ADVICE_NORMAL, UVM_FLAG_FIXED)) == 0);
    {
        page_hog hog(PAGES / 2);
        for (int round = 0; round < 3; round++)
            for (int page = 0; page < PAGES; page++)
                KREQUIRE(user_store(vm, va + ptoa(page), std::uint8_t(page + round)));
    }
    for (int page = 0; page < PAGES; page++)
        KCHECK_EQ(user_load(vm, va + ptoa(page)), std::uint8_t(page + 2));
    uvmspace_free(vm);
}

/* What thousands had who have just gone is there for others at once. */
KTEST(pools_do_not_keep_much)
{
    struct one_page {
        one_page *next;
        char rest[PAGE_SIZE - sizeof(one_page *)];
    };
    pool_cache_of<one_page> *cache = pool_cache_init<one_page>({.name = "onepage"});
    const int many = uvmexp.npages / 8;
    one_page *all = nullptr;

    for (int i = 0; i < many; i++) {
        one_page *page = pool_cache_get(cache, PR_WAITOK);
        page->next = all;
        all = page;
    }
    while (all)
        pool_cache_put(cache, std::exchange(all, all->next));
    {
        const page_hog others(uvmexp.freemin / 2);
        uvm_kick_pdaemon();
        kpause("test", false, hz / 10, nullptr);
        KCHECK(uvm_availmem(false) >= many / 2);
    }
    pool_cache_destroy(cache);
}

/* It is not memory that is missing, and whoever has it runs only if the others sleep. */
KTEST(who_waits_though_there_is_memory_lets_others_run)
{
    static constinit volatile bool given;
    test_threads threads;

    given = false;
    settled_free_pages();
    page_hog hog(uvmexp.resv_kernel + 5);
    threads.start(
        [](void *) {
            given = true;
            kthread_exit(0);
        },
        nullptr, PRI_USER);
    for (const unsigned start = getticks(); !given && getticks() - start < unsigned(hz);)
        uvm_wait("test");
    KCHECK(given);
}

KTEST(memory_that_is_short_goes_round)
{
    model_file file(FILE_PAGES);
    const int anon_pages = count_anon_pages();
    const int wired = uvmexp.wired;
    {
        page_hog hog(FREE_PAGES);
        test_threads threads;
        for (int i = 0; i < PROGRAMS; i++) {
            programs[i] = {.number = i, .file = &file};
            threads.start(
                [](void *program) {
                    static_cast<pressed_program *>(program)->run();
                    kthread_exit(0);
                },
                &programs[i]);
        }
    }
    printf("%d reads, %d writes, %d scans\n", file.reads, file.writes, uvmexp.revs);
    KCHECK(file.reads > 2 * FILE_PAGES);
    KCHECK(file.writes > FILE_PAGES);
    KCHECK(wait_until([] { return uvmexp.paging == 0; })); /* some are still on their way */
    KCHECK_EQ(uvmexp.wired, wired);
    KCHECK_EQ(count_anon_pages(), anon_pages);

    file.flush();
    for (const pressed_program &program : programs) {
        KCHECK_EQ(program.wrong, 0);
        for (int page = 0; page < FILE_PAGES; page++)
            KREQUIRE(std::uint8_t(file.stored()[program.byte_of(0, page)]) == program.shared[page]);
    }
}

static constinit int lines_shown = 0;

/* A user whose processes end one after the other may not keep the console busy. */
KTEST(few_hear_of_many_victims)
{
    console_putc *const console = v_putc;
    lines_shown = 0;
    v_putc = [](int c) { lines_shown += c == '\n'; };
    for (int i = 0; i < 20; i++)
        uvm_tell_victim(curlwp);
    v_putc = console;
    KCHECK(lines_shown >= 1 && lines_shown <= 4);
}
