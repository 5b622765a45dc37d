/* What becomes of the words that a process held when it ended. */
#include "abi/futex.h"
#include "kern/futex/syscalls.h"
#include "kern/sched/switch.h"
#include "kern/test/model_file.h"
#include "kern/test/processes.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include "uvm/mman/mmap.h"
#include "uvm/object/aobj.h"
#include "uvm/page/page.h"
#include <cstddef>
#include <utility>

// The kernel adds futex_offset to the address of an entry to reach its word, so the list head has
// to tell the distance between these two members.
struct robust_lock {
    robust_list link;
    std::uint32_t word;
};

static constexpr vaddr_t FILE = 4 * PAGE_SIZE, SHAREABLE = 1 << 24;
static constexpr int FILE_PAGES = 2, OWN_PAGES = 200, MAPPINGS = 4000;
// In ticks. The ending process sets it just before it ends, and the one that watches compares it
// with the time.
static unsigned end_began;

struct list_place {
    model_file *file;
    bool is_in_file;
};

/* Others could share it, but nobody does. */
static void use_shareable_memory()
{
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    vaddr_t at = SHAREABLE;

    KREQUIRE(uvm_map(&curproc()->p_vmspace->vm_map_, &at, ptoa(OWN_PAGES),
                     uao_create(ptoa(OWN_PAGES), 0), 0, 0,
                     UVM_MAPFLAG(rw, rw, UVM_INHERIT_SHARE, UVM_ADVICE_NORMAL, UVM_FLAG_FIXED)) ==
             0);
    // Pages get memory when they are touched; without these writes there would be nothing to come
    // back.
    for (int i = 0; i < OWN_PAGES; i++)
        KCHECK_EQ(copyout(1, user_ptr<int>(at + ptoa(i))), 0);
}

/* Whatever is to be found out about each of them, thousands must not keep the memory for long. */
static void make_many_mappings()
{
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    vm_map *map = &curproc()->p_vmspace->vm_map_;
    vaddr_t at = 2 * SHAREABLE;

    KREQUIRE(uvm_map(map, &at, ptoa(MAPPINGS), uao_create(ptoa(MAPPINGS), 0), 0, 0,
                     UVM_MAPFLAG(rw, rw, UVM_INHERIT_SHARE, UVM_ADVICE_NORMAL, UVM_FLAG_FIXED)) ==
             0);
    // Every second page becomes read-only, so that no two neighbours have the same protection and
    // the map needs an entry for each of the 4000 pages.
    for (int i = 0; i < MAPPINGS; i += 2)
        KCHECK_EQ(uvm_map_protect(map, at + ptoa(i), at + ptoa(i + 1), VM_PROT_READ, false), 0);
}

/*
 * One lock in each page of the file. The list of them begins there, too, or in the process's own
 * memory, and then with a lock that is there.
 */
static void end_with_locks(void *argument)
{
    const auto [file, is_in_file] = *static_cast<const list_place *>(argument);
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    vaddr_t shared = FILE, own = 0;

    KREQUIRE(
        uvm_map(&curproc()->p_vmspace->vm_map_, &shared, ptoa(FILE_PAGES), file->reference(), 0, 0,
                UVM_MAPFLAG(rw, rw, UVM_INHERIT_SHARE, UVM_ADVICE_NORMAL, UVM_FLAG_FIXED)) == 0);
    use_shareable_memory();
    make_many_mappings();
    KREQUIRE(uvm_mmap_anon(curproc(), &own, ptoa(OWN_PAGES)) == 0);
    for (int i = 0; i < OWN_PAGES; i++)
        KCHECK_EQ(copyout(1, user_ptr<int>(own + ptoa(i))), 0);

    // In the middle of a page, so that it lies clear of the lock at the beginning of the same
    // page.
    const vaddr_t head = (is_in_file ? FILE : own) + PAGE_SIZE / 2;
    // Each lock links to the one after it, and the last to the head, where the walk ends. A list
    // in the file begins at index 1 and so leaves out the lock in the process's own memory.
    const vaddr_t locks[] = {own, FILE, FILE + PAGE_SIZE, head};
    const robust_list_head list = {{locks[is_in_file]}, offsetof(robust_lock, word), 0};
    KCHECK_EQ(copyout(list, user_ptr<robust_list_head>(head)), 0);
    for (int i = 0; i < 3; i++)
        KCHECK_EQ(copyout(robust_lock{{locks[i + 1]}, std::uint32_t(curlwp->l_lid)},
                          user_ptr<robust_lock>(locks[i])),
                  0);
    const sys___futex_set_robust_list_args args = {user_ptr<robust_list_head>(head), sizeof(list)};
    KCHECK_EQ(sys___futex_set_robust_list(curlwp, &args, nullptr), 0);

    file->flush();
    // Set to zero before the file falls silent: the watcher waits for both, and requests from the
    // preparations above must not count.
    file->gets = 0;
    file->silent = true;
    end_began = getticks();
    end_process(0);
}

static void find_locks_of_dead(bool list_is_in_file)
{
    model_file file(FILE_PAGES);
    list_place place = {&file, list_is_in_file};
    const int before = uvm_availmem(false);
    const pid_t pid = start_process(end_with_locks, &place);

    // Once the silent file has been asked for a page, the walk has come to a word that it cannot
    // reach.
    while (!file.silent || file.gets == 0)
        kpause("test", false, 1, nullptr);
    KCHECK(getticks() - end_began < 2 * unsigned(hz));
    // The process touched 200 pages in each of two areas; fewer than 100 may still be missing
    // while the file is silent.
    KCHECK(before - uvm_availmem(false) < OWN_PAGES / 2);
    // The file has to answer before the wait below, as the words in it are still to be marked.
    file.silent = false;
    KCHECK_EQ(wait_for(P_PID, pid).status, 0);

    file.flush();
    // The word held the id of the thread, which is expected to equal the pid. Nobody waited, so
    // the mark is the only bit added.
    for (int i = 0; i < FILE_PAGES; i++)
        KCHECK_EQ(reinterpret_cast<const robust_lock *>(file.stored() + ptoa(i))->word,
                  pid | FUTEX_OWNER_DIED);
}

KTEST(memory_comes_back_before_words_of_a_silent_file)
{
    run_process([] {
        // Here the walk gets through the head and one lock before it meets the file; in the second
        // case the head itself has to be fetched.
        find_locks_of_dead(false);
        find_locks_of_dead(true);
    });
}
