/*
 * Lets an administrator load, forget, query and dump the fingerprints of files through ioctls.
 * Opening needs authorization and claims the device until close; the commands then depend on the
 * read or write mode of the open, and changes are authorized once more. Requests come in as
 * property dictionaries, and those that name a file go through for_file, which finds the vnode
 * that the tables work on. Answers go back as a dictionary or an array.
 */
#include "dev/veriexec.h"

#include "abi/errno.h"
#include "abi/veriexec.h"
#include "dev/switch/devsw.h"
#include "io/descriptor/prop_copy.h"
#include "kern/auth/kauth.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "libprop/prop.h"
#include "machine/atomic.h"
#include "vfs/name/namei.h"
#include "vfs/veriexec/tables.h"
#include "vfs/vnode/vnode.h"

/* One administrator at a time. */
static constinit volatile unsigned veriexec_dev_usage = 0;

static int authorize_veriexec(lwp *l, int request, unsigned long command)
{
    return kauth_authorize_system(l->l_cred, KAUTH_SYSTEM_VERIEXEC, request, KAUTH_ARG(command));
}

static int veriexecopen(dev_t, int, int, lwp *l)
{
    // Comes before the claim, so that a refused caller doesn't leave the device busy.
    if (authorize_veriexec(l, KAUTH_REQ_SYSTEM_VERIEXEC_ACCESS, 0))
        return EPERM;
    // Test and claim are one atomic step: of two openers at the same time, one finds 0 and the
    // other gets EBUSY.
    return atomic_cas_uint(&veriexec_dev_usage, 0, 1) == 0 ? 0 : EBUSY;
}

static int veriexecclose(dev_t, int, int, lwp *)
{
    veriexec_dev_usage = 0;
    return 0;
}

/* What is asked for, with the file that the request names. */
template <class Function>
static int for_file(prop_dictionary *request, Function function)
{
    const char *path;
    vnode *vp;
    if (!prop_dictionary_get_string(request, "file", &path))
        return EINVAL;
    if (strlen(path) >= MAXPATHLEN)
        return ENAMETOOLONG;
    if (int error = namei_simple_kernel(path, NSM_FOLLOW_NOEMULROOT, &vp))
        return error;
    // The reference from the lookup lasts until vrele, which runs whether function succeeds or
    // fails.
    const int error = function(vp, path);
    vrele(vp);
    return error;
}

static int load_fingerprint(lwp *l, prop_dictionary *request)
{
    return for_file(request, [=](vnode *vp, const char *path) {
        return veriexec_file_add(l, vp, path, request);
    });
}

static int veriexec_ioctl_forget(prop_dictionary *request)
{
    return for_file(request, [](vnode *vp, const char *) {
        // A regular file loses its own entry, but a directory stands for its mount, whose whole
        // table goes. Other types succeed with nothing done.
        return vp->v_type == VREG   ? veriexec_file_delete(vp)
               : vp->v_type == VDIR ? veriexec_table_delete(vp->v_mount)
                                    : 0;
    });
}

static int change_fingerprints(lwp *l, unsigned long command, const prop_xml_ref *ref)
{
    if (int error = authorize_veriexec(l, KAUTH_REQ_SYSTEM_VERIEXEC_MODIFY, command))
        return error;
    // Accepted without effect once authorized; its argument is not even copied in.
    if (command == VERIEXEC_TABLESIZE)
        return 0;
    if (command == VERIEXEC_FLUSH)
        return veriexec_flush();
    prop_dictionary *request;
    if (int error = prop_dictionary_copyin_ioctl(ref, command, &request))
        return error;
    const int error =
        command == VERIEXEC_LOAD ? load_fingerprint(l, request) : veriexec_ioctl_forget(request);
    prop_object_release(request);
    return error;
}

static int answer_query(unsigned long command, prop_xml_ref *ref)
{
    prop_dictionary *request, *answer = prop_dictionary_create();
    if (!answer)
        return ENOMEM;
    // On failure there is no request to release, hence the release inside the branch below; answer
    // exists already and is released either way.
    int error = prop_dictionary_copyin_ioctl(ref, command, &request);
    if (error == 0) {
        error = for_file(request,
                         [=](vnode *vp, const char *) { return veriexec_convert(vp, answer); });
        prop_object_release(request);
    }
    if (error == 0)
        error = prop_dictionary_copyout_ioctl(ref, command, answer);
    prop_object_release(answer);
    return error;
}

static int veriexec_ioctl_dump(unsigned long command, prop_xml_ref *ref)
{
    prop_array *all = prop_array_create();
    if (!all)
        return ENOMEM;
    int error = veriexec_dump(all);
    if (error == 0)
        error = prop_array_copyout_ioctl(ref, command, all);
    prop_object_release(all);
    return error;
}

static int veriexecioctl(dev_t, unsigned long command, void *data, int flags, lwp *l)
{
    auto *ref = static_cast<prop_xml_ref *>(data);
    switch (command) {
    case VERIEXEC_LOAD:
    case VERIEXEC_TABLESIZE:
    case VERIEXEC_DELETE:
    case VERIEXEC_FLUSH:
        // Without FWRITE a change ends here with EPERM, before kauth is asked or the argument is
        // read.
        return flags & FWRITE ? change_fingerprints(l, command, ref) : EPERM;
    case VERIEXEC_QUERY:
        return flags & FREAD ? answer_query(command, ref) : EPERM;
    case VERIEXEC_DUMP:
        return flags & FREAD ? veriexec_ioctl_dump(command, ref) : EPERM;
    default:
        return ENODEV;
    }
}

constinit const cdevsw veriexec_cdevsw = {
    .d_open = veriexecopen,
    .d_close = veriexecclose,
    .d_read = no_entry,
    .d_write = no_entry,
    .d_ioctl = veriexecioctl,
    .d_stop = nostop,
    .d_poll = seltrue,
    .d_mmap = nommap,
    .d_kqfilter = seltrue_kqfilter,
    .d_discard = no_entry,
    .d_flag = D_OTHER,
};
