/* Symbolic links: their text takes the place of the part of the path that led to them. */
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/base/version.h"
#include "kern/process/life/emul.h"
#include "kern/process/proc.h"
#include "kern/sysctl/base.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"
#include "vfs/mount/mount.h"
#include "vfs/name/namei_impl.h"
#include "vfs/vnode/vfs_impl.h"

static constexpr unsigned MAXSYMLINKS = 32;

namespace
{

// Gives the buffer back on every way out of a scope. A copy would give it back twice, hence none
// is allowed.
class path_buffer_guard
{
public:
    path_buffer_guard() : buffer_(pool_cache_get(pnbuf_cache, PR_WAITOK)) {}
    ~path_buffer_guard() { pool_cache_put(pnbuf_cache, buffer_); }
    path_buffer_guard(const path_buffer_guard &) = delete;
    path_buffer_guard &operator=(const path_buffer_guard &) = delete;

    char *text() { return buffer_->text; }

private:
    path_buffer *buffer_;
};

/* A name after '@' in a link, and what stands there for the process that follows it. */
struct magic_variable {
    const char *name;
    std::size_t (*value)(char *to, std::size_t room); /* its length, also when it does not fit */
};

} // namespace

static std::size_t put(char *to, std::size_t room, const char *text)
{
    // The length of the whole text, even if cut short, which is how substitute() learns that it
    // did not fit.
    return strlcpy(to, text, room);
}

// The text is bound by reference, so it is read when a link is followed, not when the table is
// built.
template <const auto &Text>
static std::size_t put_text(char *to, std::size_t room)
{
    return put(to, room, Text);
}

template <class Id, Id (*Get)(const kauth_cred *)>
static std::size_t put_id(char *to, std::size_t room)
{
    return snprintf(to, room, "%u", Get(curlwp->l_cred));
}

static constinit const magic_variable magic_variables[] = {
    {"machine_arch", put_text<machine_arch>},
    {"machine", put_text<machine>},
    {"hostname", put_text<hostname>},
    {"osrelease", put_text<osrelease>},
    {"emul",
     [](char *to, std::size_t room) { return put(to, room, curlwp->l_proc->p_emul->e_name); }},
    {"kernel_ident", put_text<kernel_ident>},
    {"domainname", put_text<domainname>},
    {"ostype", put_text<ostype>},
    {"uid", put_id<uid_t, kauth_cred_geteuid>},
    {"ruid", put_id<uid_t, kauth_cred_getuid>},
    {"gid", put_id<gid_t, kauth_cred_getegid>},
    {"rgid", put_id<gid_t, kauth_cred_getgid>},
};

/* Is it the variable, as "name" up to a slash or as "{name}"? Its length in the text, or 0. */
static std::size_t matches_name(const char *text, const char *end, const char *name)
{
    const std::size_t length = strlen(name);
    const bool braced = text < end && *text == '{';
    if (braced)
        text++;
    // The text has no NUL at its end, so its length is checked before the comparison.
    if (std::size_t(end - text) < length || memcmp(text, name, length) != 0)
        return 0;
    text += length;
    // The braces count: "{uid}" gives 5. Without the closing one it is no variable.
    if (braced)
        return text < end && *text == '}' ? length + 2 : 0;
    // The name must end here, so "machine" does not match "@machine_arch", and the order of the
    // table does not matter.
    return text == end || *text == '/' ? length : 0;
}

/* ENAMETOOLONG: the text is too long with what the variables stand for. */
static int substitute(char *text, std::size_t *length)
{
    if (!memchr(text, '@', *length))
        return 0;
    path_buffer_guard result;
    char *to = result.text(), *const limit = to + MAXPATHLEN;
    const char *const end = text + *length;
    // With an effective user 100, "a@{uid}" becomes "a100": 'a' is copied, then 5 characters match
    // after the '@', 3 are written, and `from` moves on by 6 to the end. An '@' without a known
    // name is copied as it is.
    for (const char *from = text; from < end;) {
        std::size_t matched = 0, written = 0;
        if (*from == '@')
            for (const magic_variable &variable : magic_variables)
                if ((matched = matches_name(from + 1, end, variable.name))) {
                    written = variable.value(to, limit - to);
                    break;
                }
        if (!matched) {
            if (to < limit)
                *to = *from;
            written = 1;
        }
        // Also catches a value that was cut short. The result stays below MAXPATHLEN, so it fits
        // when copied back over the text.
        if (written >= std::size_t(limit - to))
            return ENAMETOOLONG;
        to += written;
        from += 1 + matched;
    }
    *length = to - result.text();
    memcpy(text, result.text(), *length);
    return 0;
}

static int read_link(vnode *link, kauth_cred *cred, char *text, std::size_t *length)
{
    vn_lock(link, LK_EXCLUSIVE | LK_RETRY);
    int error = 0;
    // The link's own permissions count only on a volume mounted with this flag.
    if (link->v_mount->mnt_flag & MNT_SYMPERM)
        error = VOP_ACCESS(link, VEXEC, cred);
    if (error == 0) {
        buffer_uio uio(UIO_READ, text, MAXPATHLEN, 0);
        error = VOP_READLINK(link, &uio, cred);
        *length = MAXPATHLEN - uio.uio_resid;
    }
    VOP_UNLOCK(link);
    // An empty link leads nowhere. The error is tested first, as the length is set only once the
    // link has been read.
    return error || *length > 0 ? error : ENOENT;
}

int namei_follow(namei_state &state, search_directory &dir, vnode *link)
{
    nameidata *ndp = state.ndp;
    componentname *cnp = state.cnp;
    // 32 links are followed in one lookup; the next one fails, which ends circles of links.
    if (ndp->ni_loopcnt++ >= MAXSYMLINKS)
        return ELOOP;

    // The link needs a buffer of its own, since the path still holds the components to come.
    path_buffer_guard buffer;
    char *text = buffer.text();
    std::size_t length;
    if (int error = read_link(link, cnp->cn_cred, text, &length))
        return error;
    if (vfs_magiclinks && !state.for_nfsd)
        if (int error = substitute(text, &length))
            return error;
    // With the NUL, which moves along with the rest.
    const std::size_t rest = strlen(ndp->ni_next) + 1;
    if (length + rest >= MAXPATHLEN)
        return ENAMETOOLONG;

    // Kept as an offset, because pathbuf_rewrite() may move the text. In "lnk/x" it is 3; for a
    // link to "usr/lib" the rest "/x" then moves from 3 to 7, and the path becomes "usr/lib/x".
    const std::size_t followed = ndp->ni_next - ndp->ni_pnbuf;
    pathbuf_rewrite(ndp->ni_pathbuf);
    ndp->ni_pnbuf = ndp->ni_pathbuf->pb_path;
    ndp->ni_next = ndp->ni_pnbuf + followed;
    /* The rest lies in the buffer that is overwritten now. */
    memmove(ndp->ni_pnbuf + length, ndp->ni_next, rest);
    memcpy(ndp->ni_pnbuf, text, length);
    cnp->cn_nameptr = ndp->ni_pnbuf;
    // A relative link is searched from the directory that holds it, so `dir` stays.
    if (ndp->ni_pnbuf[0] != '/')
        return 0;

    // Such a link leaves the emulated root. With the pointer null, later absolute links in this
    // lookup start at ni_rootdir, too.
    if (ndp->ni_erootdir && strncmp(text, "/../", 4) == 0) {
        vrele(ndp->ni_erootdir);
        ndp->ni_erootdir = nullptr;
    }
    vnode *root = ndp->ni_erootdir ? ndp->ni_erootdir : ndp->ni_rootdir;
    // replace() takes over this reference and drops that of the old directory, which may be the
    // same vnode; so it is taken first.
    vref(root);
    dir.replace(root);
    while (*cnp->cn_nameptr == '/')
        cnp->cn_nameptr++;
    return 0;
}
