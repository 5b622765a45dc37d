/*
 * Loads a fingerprint for /bin/exec in a second thread while the test thread holds the sysctl
 * lock, then looks at the status that the entry ends up with. The lock stops the loader at a known
 * point, so that a write to the file, or a reset of its mount, falls into the middle of the load.
 * An undisturbed load has to end in a mismatch, and a disturbed one in no evaluation at all.
 */
#include "vfs/veriexec/tables.h"

#include "abi/fcntl.h"
#include "abi/veriexec.h"
#include "kern/sysctl/sysctl.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/thread/lwp.h"
#include "libprop/prop.h"
#include "vfs/name/namei.h"
#include "vfs/veriexec/entry.h"
#include "vfs/veriexec/settings.h"
#include "vfs/vnode/vnode.h"

static constexpr char NAME[] = "/bin/exec";

/* A fingerprint that the file does not have, which is found out at once. */
static void load_fingerprint(void *vp)
{
    static constexpr char none[32] = {};
    prop_dictionary *keys = prop_dictionary_create();

    KCHECK(prop_dictionary_set_string(keys, "fp-type", "SHA256"));
    KCHECK(prop_dictionary_set_data(keys, "fp", none, sizeof(none)));
    KCHECK(prop_dictionary_set_bool(keys, "eval-on-load", true));
    KCHECK_EQ(veriexec_file_add(curlwp, static_cast<vnode *>(vp), NAME, keys), 0);
    prop_object_release(keys);
    kthread_exit(0);
}

static std::uint8_t status_of(vnode *vp)
{
    // Destroyed after the guard, so the lock is released before the entry is let go.
    const veriexec_entry_ref entry(vp);
    mutex_guard guard(veriexec_op_lock);
    return veriexec_known_status(entry);
}

KTEST(who_writes_while_a_fingerprint_is_loaded_makes_its_status_worthless)
{
    const bool bypass = veriexec_bypass;
    vnode *vp;
    KREQUIRE(namei_simple_kernel(NAME, NSM_FOLLOW_NOEMULROOT, &vp) == 0);

    enum { NOBODY, TO_THE_FILE, TO_THE_DISK };
    for (const int writes : {NOBODY, TO_THE_FILE, TO_THE_DISK}) {
        vnode *opened = nullptr;
        veriexec_bypass = true;
        {
            test_threads threads;
            sysctl_lock(true); /* a new table has to wait for it */
            const lwp *loader = threads.start(load_fingerprint, vp);
            // Until the loader sleeps here, a write could come before the load has begun.
            KCHECK(wait_until_asleep_on(loader, &sysctl_treelock));
            if (writes == TO_THE_DISK)
                KCHECK(!veriexec_reset_mount(vp->v_mount));
            if (writes == TO_THE_FILE) {
                const path_guard path(pathbuf_create(NAME));
                KCHECK_EQ(vn_open(nullptr, path, 0, FWRITE, 0, &opened, nullptr, nullptr), 0);
                VOP_UNLOCK(opened);
            }
            sysctl_unlock();
        }
        KCHECK_EQ(status_of(vp), writes == NOBODY ? FINGERPRINT_NOMATCH : FINGERPRINT_NOTEVAL);
        if (opened)
            vn_close(opened, FWRITE, curlwp->l_cred);
        // The loader waits for the sysctl lock only when it needs a new table, so each round
        // removes its own.
        KCHECK_EQ(veriexec_table_delete(vp->v_mount), 0);
    }
    vrele(vp);
    veriexec_bypass = bypass;
}
