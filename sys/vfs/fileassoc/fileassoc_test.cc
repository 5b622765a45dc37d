/*
 * Tests file associations in two ways. One test makes random changes to 300 files and compares the
 * results with a plain array that records what each file should hold. The other makes system calls
 * in a process and checks that a datum survives while its file has a name left and goes with the
 * last one. Data are small numbers dressed as pointers, so the cleanup can add them up and the sum
 * shows what was cleaned.
 */
#include "vfs/fileassoc/fileassoc.h"

#include "abi/errno.h"
#include "abi/stat.h"
#include "kern/alloc/kmem.h"
#include "kern/test/memfs.h"
#include "kern/test/processes.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include "vfs/calls/syscalls.h"
#include "vfs/name/namei.h"
#include <initializer_list>

static constinit unsigned cleaned = 0; /* the sum of all data that were cleaned up */

static void clean(void *datum)
{
    cleaned += unsigned(reinterpret_cast<vaddr_t>(datum));
}

// Zero becomes the null pointer, so a model entry of 0 compares equal to a lookup that finds
// nothing. Real data therefore start at 1.
static void *datum_of(unsigned number)
{
    return reinterpret_cast<void *>(vaddr_t{number});
}

static void sum_up(void *datum, void *cookie)
{
    *static_cast<unsigned *>(cookie) += unsigned(reinterpret_cast<vaddr_t>(datum));
}

/* What the tables should say of a file. */
struct modelled_file {
    vnode *vp;
    bool present;
    unsigned data[2];
};

/* More files than a new table has room for. */
static constexpr unsigned FILES = 300;

// Picks one of 16 actions: 0 deletes the file's entry, 1 to 3 clear one kind, and 4 to 15 add.
// Additions are twelve times as likely as deletions, so the table fills up.
static void change_at_random(modelled_file &file, fileassoc *const *kinds, unsigned number,
                             unsigned *gone)
{
    const unsigned k = ktest_random() % 2, action = ktest_random() % 16;
    unsigned &datum = file.data[k];
    if (action == 0) {
        KCHECK_EQ(fileassoc_file_delete(file.vp), file.present ? 0 : ENOENT);
        *gone += file.data[0] + file.data[1];
        file.present = false;
        file.data[0] = file.data[1] = 0;
    } else if (action < 4) {
        KCHECK_EQ(fileassoc_clear(file.vp, kinds[k]), file.present ? 0 : ENOENT);
        *gone += datum;
        datum = 0;
    } else {
        KCHECK_EQ(fileassoc_add(file.vp, kinds[k], datum_of(number)), datum ? EEXIST : 0);
        file.present = true;
        // A refused addition keeps the old number and adds nothing to gone, since the refused
        // datum is not cleaned up.
        datum = datum ? datum : number;
    }
}

KTEST(tables_do_what_a_model_does)
{
    auto *files = kmem_zalloc_array<modelled_file>(FILES);
    fileassoc *kinds[2];
    for (fileassoc *&kind : kinds)
        KCHECK_EQ(fileassoc_register("test", clean, &kind), 0);
    for (unsigned i = 0; i < FILES; i++)
        files[i].vp = memfs_file(nullptr, 0);
    // One mount stands for all the files here; the counts below hold only if they share it.
    mount *mp = files[0].vp->v_mount;
    KCHECK_EQ(fileassoc_lookup(files[0].vp, kinds[0]), nullptr);
    KCHECK_EQ(fileassoc_table_clear(mp, kinds[0]), EEXIST);

    unsigned gone = 0;
    cleaned = 0;
    for (unsigned step = 1; step <= 4000; step++) {
        change_at_random(files[ktest_random() % FILES], kinds, step, &gone);
        const modelled_file &any = files[ktest_random() % FILES];
        for (unsigned k = 0; k < 2; k++)
            KCHECK_EQ(fileassoc_lookup(any.vp, kinds[k]), datum_of(any.data[k]));
    }
    KCHECK_EQ(cleaned, gone);

    unsigned present = 0, sums[2] = {}, told[2] = {};
    for (unsigned i = 0; i < FILES; i++) {
        present += files[i].present;
        for (unsigned k = 0; k < 2; k++)
            sums[k] += files[i].data[k];
    }
    // Entries come one at a time, so more than 128 at the end means that the count has passed
    // through 128, the size at which a new table grows.
    KCHECK(present > 128);
    KCHECK_EQ(fileassoc_files, present);
    for (unsigned k = 0; k < 2; k++) {
        KCHECK_EQ(fileassoc_table_run(mp, kinds[k], sum_up, &told[k]), 0);
        KCHECK_EQ(told[k], sums[k]);
    }
    KCHECK_EQ(fileassoc_table_clear(mp, kinds[0]), 0);
    KCHECK_EQ(cleaned, gone + sums[0]);
    KCHECK_EQ(fileassoc_table_delete(mp), 0);
    KCHECK_EQ(cleaned, gone + sums[0] + sums[1]);
    KCHECK_EQ(fileassoc_files, 0u);
    for (fileassoc *kind : kinds)
        fileassoc_deregister(kind);
    for (unsigned i = 0; i < FILES; i++)
        vrele(files[i].vp);
    kmem_free_array(files, FILES);
}

/* Names, where a program would have them in its memory. */
static constexpr vaddr_t NAMES = 0x10000000;
static constexpr char names[3][16] = {"/tmp/watched", "/tmp/second", "/tmp/other"};

enum name : int { WATCHED, SECOND, OTHER };
enum deed : int { MAKE, LINK, UNLINK, MOVE, FIX, LOOSEN };

// Fills in the arguments of all the calls but makes just one. Each name takes 16 bytes, so SECOND
// is read at 0x10000010. A deed that needs a single name ignores the second.
static int call(deed what, name from, name to)
{
    const user_ptr<const char> path(NAMES + from * sizeof(names[0]));
    const user_ptr<const char> other(NAMES + to * sizeof(names[0]));
    const sys___mknod50_args make = {path, S_IFREG | 0644, 0};
    const sys_link_args link = {path, other};
    const sys_unlink_args unlink = {path};
    const sys_rename_args rename = {path, other};
    const sys_chflags_args flags = {path, what == FIX ? std::uint32_t{UF_IMMUTABLE} : 0};
    switch (what) {
    case MAKE:
        return sys___mknod50(curlwp, &make, nullptr);
    case LINK:
        return sys_link(curlwp, &link, nullptr);
    case UNLINK:
        return sys_unlink(curlwp, &unlink, nullptr);
    case MOVE:
        return sys_rename(curlwp, &rename, nullptr);
    default:
        return sys_chflags(curlwp, &flags, nullptr);
    }
}

static void change_names()
{
    // Moving OTHER over SECOND leaves the watched file with WATCHED alone, and the immutable flag
    // makes the next two removals fail with the datum kept. With the flag gone, moving SECOND over
    // WATCHED takes the last name. The final UNLINK removes the other file, so that the second
    // round can make WATCHED afresh.
    static constexpr struct {
        deed what;
        name from, to;
        int error;
        bool kept;
    } steps[] = {
        {LINK, WATCHED, SECOND, 0, true},
        {UNLINK, WATCHED, {}, 0, true}, /* one of two names */
        {MOVE, SECOND, WATCHED, 0, true},
        {LINK, WATCHED, SECOND, 0, true},
        {MAKE, OTHER, {}, 0, true},
        {MOVE, OTHER, SECOND, 0, true}, /* over one of two names */
        {FIX, WATCHED, {}, 0, true},
        {UNLINK, WATCHED, {}, EPERM, true},
        {MOVE, SECOND, WATCHED, EPERM, true},
        {LOOSEN, WATCHED, {}, 0, true},
        {MOVE, SECOND, WATCHED, 0, false}, /* over the last name */
        {UNLINK, WATCHED, {}, 0, false},
    };
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    vaddr_t address = NAMES;
    KREQUIRE(uvm_map(&curproc()->p_vmspace->vm_map_, &address, PAGE_SIZE, nullptr, 0, 0,
                     UVM_MAPFLAG(rw, rw, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL,
                                 UVM_FLAG_FIXED | UVM_FLAG_COW)) == 0);
    KREQUIRE(copyout(names, user_ptr<void>(NAMES), sizeof(names)) == 0);

    fileassoc *kind;
    fileassoc_register("test", clean, &kind);
    /* Once by rename(), and once by unlink(). */
    for (const bool by_unlink : {false, true}) {
        vnode *vp;
        KREQUIRE(call(MAKE, WATCHED, {}) == 0);
        // This reference keeps the vnode usable after its last name is gone, so the loop can still
        // look it up.
        KREQUIRE(namei_simple_kernel(names[WATCHED], NSM_FOLLOW_NOEMULROOT, &vp) == 0);
        KCHECK_EQ(fileassoc_add(vp, kind, datum_of(1)), 0);
        cleaned = 0;
        if (by_unlink) {
            KCHECK_EQ(call(UNLINK, WATCHED, {}), 0);
        } else {
            for (const auto &step : steps) {
                KCHECK_EQ(call(step.what, step.from, step.to), step.error);
                KCHECK_EQ(fileassoc_lookup(vp, kind), step.kept ? datum_of(1) : nullptr);
            }
        }
        KCHECK_EQ(cleaned, 1u);
        // Zero shows that the entry itself went, not just its datum.
        KCHECK_EQ(fileassoc_files, 0u);
        vrele(vp);
    }
    // Deleting files leaves the empty table with the mount, so it is removed here.
    fileassoc_table_delete(rootvnode->v_mount);
    fileassoc_deregister(kind);
}

KTEST(a_file_is_forgotten_with_its_last_name)
{
    run_process(change_names);
}
