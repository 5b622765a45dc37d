/* READDIR and READDIRPLUS, and the blocks that are made of their replies. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "nfs/io/readdir.h"
#include "nfs/node/attributes.h"
#include "nfs/node/nfsnode.h"
#include "nfs/rpc/request.h"
#include "uvm/uio.h"
#include "vfs/name/namei.h"

namespace
{
/* A block that is being filled. */
class directory_block
{
public:
    explicit directory_block(char *bytes) : bytes_(bytes) {}

    int used() const { return used_; }
    /* A record for an entry with a name of that length, or null: the block is full. */
    dirent *add(int name_length);
    void finish_fragment(); /* with the last record */

private:
    char *bytes_;
    int used_ = 0;
    dirent *last_ = nullptr;
};
} // namespace

// Stretches the last record up to the boundary and moves its nfs_dirent_end along, as that is
// found from the end of the record. With 480 bytes used and a last record of 40, `left` is 32 and
// the record grows to 72.
void directory_block::finish_fragment()
{
    const int left = -used_ & (NFS_DIRFRAGSIZ - 1);

    // True for an empty block as well, where `last_` is still null.
    if (left == 0)
        return;
    nfs_dirent_end *end = nfs_end_of(last_);
    // Copied out first: the old place is cleared, and the new one may overlap it when fewer than
    // 16 bytes are left.
    const nfs_dirent_end position = *end;
    memset(end, 0, sizeof(*end) + left);
    last_->d_reclen = std::uint16_t(last_->d_reclen + left);
    *nfs_end_of(last_) = position;
    used_ += left;
}

dirent *directory_block::add(int name_length)
{
    const int length = int(DIRENT_SIZE(name_length) + sizeof(nfs_dirent_end));

    // With 480 bytes used, a record of 40 would end at 520. The one before is stretched to 512 and
    // the new one starts there.
    if (used_ % NFS_DIRFRAGSIZ + length > NFS_DIRFRAGSIZ)
        finish_fragment();
    if (used_ + length > NFS_DIRBLKSIZ)
        return nullptr;
    last_ = reinterpret_cast<dirent *>(bytes_ + used_);
    // Clearing ends the name with a zero, and leaves `d_type` unknown until enter_child finds out
    // more.
    memset(last_, 0, length);
    last_->d_reclen = std::uint16_t(length);
    last_->d_namlen = std::uint16_t(name_length);
    used_ += length;
    return last_;
}

namespace
{
/* Reading one block, with as many calls as that takes. */
class block_reader
{
public:
    block_reader(vnode *vp, char *bytes, std::uint64_t cookie, nfs_procedure procedure)
        : vp_(vp), np_(VTONFS(vp)), nmp_(VFSTONFS(vp->v_mount)), procedure_(procedure),
          block_(bytes), cookie_(cookie)
    {
    }

    int run(kauth_cred *);
    std::uint64_t next_cookie() const { return cookie_; }
    int used() const { return block_.used(); }

private:
    // Exchanging twice gives the old value, so this serves cookies that are sent as well as those
    // received.
    std::uint64_t in_wire_order(std::uint64_t cookie) const
    {
        return nmp_->nm_state & NMS_SWAPCOOKIE ? cookie << 32 | cookie >> 32 : cookie;
    }
    int call(kauth_cred *);
    int read_entries(nfs_reply &);
    void read_entry(nfs_reply &);
    void read_plus(nfs_reply &, dirent *);
    void enter_child(nfs_reply &, const nfsv3_fattr &, dirent *);

    vnode *vp_;
    nfsnode *np_;
    nfsmnt *nmp_;
    nfs_procedure procedure_;
    directory_block block_;
    std::uint64_t cookie_;
    bool is_full_ = false, at_end_ = false;
};
} // namespace

static bool is_dots(const dirent *entry)
{
    const char *name = entry->d_name;
    return name[0] == '.' && (entry->d_namlen == 1 || (entry->d_namlen == 2 && name[1] == '.'));
}

/* Who reads a directory often wants to know more of its files: that saves LOOKUPs. */
void block_reader::enter_child(nfs_reply &reply, const nfsv3_fattr &attributes, dirent *entry)
{
    int size;
    // Taken from the reply before anything is decided, because the next entry starts behind it.
    const void *handle = reply.handle(true, &size);

    if (!handle)
        return;
    if (is_dots(entry)) {
        entry->d_type = DT_DIR;
        return;
    }
    /* No directory is its own child, whatever the server says. */
    if (size == np_->n_fhsize && memcmp(handle, np_->n_fhp, size) == 0)
        return;
    nfsnode *child;
    // Does not wait for a node that somebody else has locked. The entry then just keeps its
    // unknown type.
    if (nfs_nget1(vp_->v_mount, handle, size, &child, LK_NOWAIT))
        return;
    vnode *vp = NFSTOV(child);
    // The name is entered only when the attributes were accepted, since the type of the vnode
    // comes from them.
    if (nfs_loadattrcache(vp, &attributes, reply.asked, nullptr, 0) == 0) {
        entry->d_type = std::uint8_t(vtype2dt(vp->v_type));
        const componentname component = {
            .cn_flags = MAKEENTRY, .cn_nameptr = entry->d_name, .cn_namelen = entry->d_namlen};
        nfs_cache_enter(vp_, vp, &component);
    }
    // Gives back the lock and the reference that came with the node.
    vput(vp);
}

// Attributes and handle are both optional, each behind a flag of its own. A handle without
// attributes is of no use here but must be skipped, or the next entry would be read from the
// middle of it.
void block_reader::read_plus(nfs_reply &reply, dirent *entry)
{
    const nfsv3_fattr *attributes = reply.flag() ? reply.record<nfsv3_fattr>() : nullptr;

    if (!reply.flag())
        return;
    if (attributes)
        enter_child(reply, *attributes, entry);
    else
        reply.skip(reply.length(NFS_MAX_HANDLE));
}

void block_reader::read_entry(nfs_reply &reply)
{
    const bool version3 = nmp_->version3();
    const auto file = version3 ? reply.wide() : std::uint64_t(std::int32_t(reply.word()));
    const std::uint32_t length = reply.length(NFS_MAX_NAME);

    if (length == 0)
        reply.fail(EBADRPC);
    if (reply.error())
        return;
    dirent *entry = block_.add(int(length));
    // The entry is dropped, while `cookie_` still stands behind the one before. The next block
    // therefore begins with the dropped entry.
    if (!entry) {
        is_full_ = true;
        return;
    }
    buffer_uio name(UIO_READ, entry->d_name, length, 0);
    reply.copy(&name, length);
    if (memchr(entry->d_name, '/', length) || memchr(entry->d_name, '\0', length))
        reply.fail(EBADRPC); /* who opens it would leave the directory */
    entry->d_fileno = file;
    // Version 2 has 32 bits, which are widened with their sign: 0x80000001 becomes
    // 0xffffffff80000001. call() sends the lower half, which is what the server gave.
    cookie_ = version3 ? in_wire_order(reply.wide()) : std::uint64_t(std::int32_t(reply.word()));
    nfs_end_of(entry)->cookie = cookie_;
    if (procedure_ == NFSPROC_READDIRPLUS)
        read_plus(reply, entry);
}

// A flag stands before each entry, and a false one ends the list; only then comes the flag for the
// end of the directory. When the block is full, the rest of the reply is left unread and `at_end_`
// stays false.
int block_reader::read_entries(nfs_reply &reply)
{
    bool any = false;

    while (!is_full_ && reply.flag()) {
        read_entry(reply);
        any = true;
    }
    if (is_full_ || reply.error())
        return reply.error();
    /* A server that has nothing to say will not have more the next time. */
    at_end_ = reply.flag() || !any;
    return reply.error();
}

int block_reader::call(kauth_cred *cred)
{
    const bool version3 = nmp_->version3(), plus = procedure_ == NFSPROC_READDIRPLUS;
    constexpr std::uint8_t none[sizeof(np_->n_dirverf)] = {};
    nfs_call call(np_, procedure_);
    nfs_reply reply;

    if (version3) {
        call.wide(in_wire_order(cookie_));
        // The start of a directory is asked for with a verifier of zeros, any other place with the
        // one from the last reply.
        call.fixed(cookie_ == 0 ? none : np_->n_dirverf, sizeof(none));
    } else {
        call.word(std::uint32_t(cookie_));
    }
    // READDIRPLUS takes two limits: first the one for names and cookies, then the one for the
    // whole reply.
    call.word(nmp_->nm_dirsize);
    if (plus)
        call.word(nmp_->nm_readsize);
    const int error = nfs_request(call, cred, curlwp, &reply);
    if (!reply)
        return error;
    if (version3) {
        // In version 3 the attributes of the directory come with failures too, so they are taken
        // before the error is looked at.
        nfsm_postop_attributes(reply, vp_);
        if (error)
            return error;
        if (const void *verifier = reply.bytes(sizeof(np_->n_dirverf)))
            memcpy(np_->n_dirverf, verifier, sizeof(np_->n_dirverf));
    }
    return read_entries(reply);
}

int block_reader::run(kauth_cred *cred)
{
    int error;

    // Goes on while at least half of `nm_dirsize` is free: with 8192, a block with 4096 bytes used
    // gets another call, one with 4608 does not. After NFSERR_SETTINGS the same cookie is asked
    // for again, with the sizes that hold by then.
    do {
        error = call(cred);
        if (error && error != NFSERR_SETTINGS)
            return error;
        /* Nobody has answered a call that was given up, and an empty block would be the end. */
    } while (error ||
             (!is_full_ && !at_end_ && NFS_DIRBLKSIZ - block_.used() >= nmp_->nm_dirsize / 2));
    // Makes the length of the block a multiple of NFS_DIRFRAGSIZ, also when the directory ends in
    // the middle of a fragment.
    block_.finish_fragment();
    if (at_end_) {
        // The cookie behind the very last entry, which is_end compares with.
        np_->n_direofoffset = std::int64_t(cookie_);
        np_->n_flag |= NDIREOFKNOWN;
    }
    return 0;
}

static int fill_block(vnode *vp, uio *uio, kauth_cred *cred, nfs_procedure procedure)
{
    char *bytes = static_cast<char *>(uio->uio_iov->iov_base.pointer());
    block_reader reader(vp, bytes, uio->uio_offset, procedure);

    if (int error = reader.run(cred))
        return error;
    uio_advance(uio, reader.used());
    // Comes after uio_advance, which counts bytes in the offset.
    uio->uio_offset = off_t(reader.next_cookie());
    return 0;
}

// directory_block writes up to NFS_DIRBLKSIZ bytes through one pointer and does not look at the
// uio, so anything else has to be refused beforehand.
static bool is_one_block(const uio *uio)
{
    return uio->uio_iovcnt == 1 && uio->uio_resid == NFS_DIRBLKSIZ;
}

int nfs_readdirrpc(vnode *vp, uio *uio, kauth_cred *cred)
{
    if (!is_one_block(uio))
        panic("nfs readdirrpc bad uio");
    return fill_block(vp, uio, cred, NFSPROC_READDIR);
}

int nfs_readdirplusrpc(vnode *vp, uio *uio, kauth_cred *cred)
{
    if (!is_one_block(uio))
        panic("nfs readdirplusrpc bad uio");
    return fill_block(vp, uio, cred, NFSPROC_READDIRPLUS);
}
