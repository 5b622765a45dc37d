/*
 * Decides whether a file may be run, opened, removed or renamed, from its entry and the level of
 * strictness. Each check first returns if nothing was ever loaded and the level is 0; otherwise it
 * takes a reference to the entry for its duration, logs what it finds, and returns 0 or an error.
 * Violations are logged at low levels too, if the verbosity and the limits on messages permit, and
 * refused from a level that depends on the operation. veriexec_purge() refuses nothing, but makes
 * the next use read the file again.
 */
#include "vfs/veriexec/veriexec.h"

#include "abi/errno.h"
#include "abi/fcntl.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "kern/thread/lwp.h"
#include "kern/time/timer/ratecheck.h"
#include "vfs/veriexec/entry.h"
#include "vfs/veriexec/settings.h"
#include "vfs/vnode/vnode.h"

static bool is_off()
{
    // With a level above 0 the checks matter even without entries, as unlisted files can then be
    // refused.
    return veriexec_bypass && veriexec_strict == 0;
}

/* The name that the file was loaded under, else the one by which it is used now. */
static const char *name_of(const veriexec_file_entry *entry, const char *name)
{
    if (!entry || !entry->filename)
        return name;
    mutex_guard guard(veriexec_op_lock);
    // The name belongs to the entry, so it may be used only as long as the caller has its
    // reference.
    return entry->renamed ? name : entry->filename;
}

/* Whoever uses files can cause these. What becomes of a listed one has limits there. */
static constinit message_limit notes = {}, alarms = {};

static void note_violation(const veriexec_file_entry *entry, const char *name, const char *message,
                           message_limit &limit, int verbosity = 0)
{
    name = name_of(entry, name);
    // The limit is asked last, only for a message that would otherwise be printed. A null name
    // suppresses the message altogether.
    if (name && verbosity <= veriexec_verbose && limit.allows())
        log(LOG_NOTICE, "Veriexec: %s [%s]\n", message, name);
}

static void raise_alarm(lwp *l, const veriexec_file_entry *entry, const char *name,
                        const char *message, message_limit &limit)
{
    const proc *p = proc_of(l);
    name = name_of(entry, name);
    if (name && veriexec_verbose >= 0 && limit.allows())
        log(LOG_ALERT, "Veriexec: %s [%s, prog=%s pid=%u, uid=%u, gid=%u]\n", message, name,
            p->p_comm, unsigned(p->p_pid), kauth_cred_getuid(l->l_cred),
            kauth_cred_getgid(l->l_cred));
}

static int check_unlisted(const char *name, int access)
{
    note_violation(nullptr, name, "No entry.", notes, 1);
    // At level 2 an unlisted file may be opened, as 2 is not above VERIEXEC_IPS, but not run, as 2
    // is above VERIEXEC_IDS. At level 3 both are refused.
    const int tolerated = access == VERIEXEC_FILE ? VERIEXEC_IPS : VERIEXEC_IDS;
    return veriexec_strict > tolerated ? EPERM : 0;
}

static int check_status(veriexec_file_entry *entry, const char *name, std::uint8_t status)
{
    if (status == FINGERPRINT_VALID) {
        note_violation(entry, name, "Match.", notes, 1);
        return 0;
    }
    note_violation(entry, name, "Mismatch.", entry->mismatches);
    // At level 0 a mismatch is only reported.
    return veriexec_strict >= VERIEXEC_IDS ? EPERM : 0;
}

static int veriexec_file_verify(lwp *l, vnode *vp, const char *name, int access, bool locked,
                                veriexec_file_entry *entry)
{
    if (!entry)
        return check_unlisted(name, access);

    std::uint8_t status;
    bool steady;
    // An error is returned at each level, even at 0, since without a digest there is no status to
    // judge.
    if (int error = veriexec_fp_status(l, vp, locked, entry, &status, &steady)) {
        note_violation(entry, name, "Fingerprint calculation error.", entry->mismatches);
        return error;
    }
    // Below level 2 the wrong kind of use raises an alarm only, and the fingerprint is still
    // checked.
    if (!(entry->type & access)) {
        raise_alarm(l, entry, name, "Incorrect access type.", alarms);
        if (veriexec_strict >= VERIEXEC_IPS)
            return EPERM;
    }
    /* What runs is not what was read if somebody writes to it. */
    if (!steady && access != VERIEXEC_FILE)
        status = FINGERPRINT_NOMATCH;
    return check_status(entry, name, status);
}

int veriexec_verify(lwp *l, vnode *vp, const char *name, int access, bool *found)
{
    if (found)
        *found = false;
    if (is_off() || vp->v_type != VREG)
        return 0;
    const veriexec_entry_ref entry(vp);
    // Set before the check, so it tells whether there is an entry even if the use is then refused.
    if (found)
        *found = entry != nullptr;
    return veriexec_file_verify(l, vp, name, access, false, entry);
}

bool veriexec_lookup(vnode *vp)
{
    // The reference ends with this expression, so the answer holds for the moment only.
    return !is_off() && vp->v_type == VREG && veriexec_entry_ref(vp) != nullptr;
}

static int check_creation(const char *path, int flags)
{
    // There is no file yet. Without O_CREAT nothing would be made, so there is nothing to refuse.
    if (!(flags & O_CREAT) || veriexec_strict < VERIEXEC_LOCKDOWN)
        return 0;
    if (alarms.allows())
        log(LOG_ALERT, "Veriexec: Preventing new file creation in `%s'.\n", path);
    return EPERM;
}

[[gnu::noinline]] static int check_opening(lwp *l, vnode *vp, const char *path, int flags)
{
    if (!vp)
        return check_creation(path, flags);
    if (vp->v_type != VREG)
        return 0;
    const veriexec_entry_ref entry(vp);
    // Comes before the question of writing, so from level 1 a file that does not match cannot be
    // opened for reading either.
    if (int error = veriexec_file_verify(l, vp, path, VERIEXEC_FILE, true, entry))
        return error;
    // O_TRUNC is tested as well because it changes the contents even where FWRITE is not set.
    if (!entry || !(flags & (FWRITE | int{O_TRUNC})))
        return 0;
    /* Who may not write does not hide who may. */
    message_limit &limit = VOP_ACCESS(vp, VWRITE, l->l_cred) ? alarms : entry->changes;
    raise_alarm(l, entry, path, "Write access request.", limit);
    // Below level 2 the opening succeeds, and the matter is left to veriexec_purge() and the next
    // evaluation.
    return veriexec_strict >= VERIEXEC_IPS ? EPERM : 0;
}

int veriexec_openchk(lwp *l, vnode *vp, const char *path, int flags)
{
    return is_off() ? 0 : check_opening(l, vp, path, flags);
}

void veriexec_purge(vnode *vp)
{
    if (is_off())
        return;
    const veriexec_entry_ref entry(vp);
    if (entry)
        veriexec_reset(entry);
}

[[gnu::noinline]] static int check_removal(lwp *l, vnode *vp, const char *path)
{
    const veriexec_entry_ref entry(vp);
    // Unlisted files are kept from removal at level 3 only, listed ones from level 1. Nothing is
    // done to the entry here.
    if (!entry)
        return veriexec_strict >= VERIEXEC_LOCKDOWN ? EPERM : 0;
    raise_alarm(l, entry, path, "Remove request.", entry->changes);
    return veriexec_strict >= VERIEXEC_IDS ? EPERM : 0;
}

int veriexec_removechk(lwp *l, vnode *vp, const char *path)
{
    return is_off() ? 0 : check_removal(l, vp, path);
}

static int refuse_rename(const lwp *l, const char *from, const char *to, const char *reason,
                         message_limit &limit)
{
    if (limit.allows())
        log(LOG_ALERT, "Veriexec: Preventing rename of `%s' to `%s', uid=%u, pid=%u: %s.\n", from,
            to, kauth_cred_geteuid(l->l_cred), unsigned(proc_of(l)->p_pid), reason);
    return EPERM;
}

int veriexec_renamechk(lwp *l, vnode *vp, const char *from, vnode *target, const char *to)
{
    if (is_off())
        return 0;
    // Refused before any entry is looked up, so this holds for unlisted files too.
    if (veriexec_strict >= VERIEXEC_LOCKDOWN)
        return refuse_rename(l, from, to, "Lockdown mode", alarms);
    // There may be no target: a null vnode gives an empty reference.
    const veriexec_entry_ref moved(vp), replaced(target);
    if (!moved && !replaced)
        return 0;
    // If both files are listed, the one that moves supplies the limit.
    message_limit &limit = (moved ? moved : replaced)->changes;
    if (veriexec_strict >= VERIEXEC_IPS)
        return refuse_rename(
            l, from, to,
            moved && replaced ? "IPS mode, files monitored" : "IPS mode, file monitored", limit);
    if (moved) {
        mutex_guard guard(veriexec_op_lock);
        // The entry hangs on the file and moves with it, so the fingerprint still applies. Only
        // the kept name is given up, in messages as well as in dumps.
        moved->renamed = true;
    }
    if (limit.allows())
        log(LOG_NOTICE, "Veriexec: %s file `%s' renamed to %s file `%s', uid=%u, pid=%u.\n",
            moved ? "Monitored" : "Non-monitored", from, replaced ? "monitored" : "non-monitored",
            to, kauth_cred_geteuid(l->l_cred), unsigned(proc_of(l)->p_pid));
    return 0;
}
