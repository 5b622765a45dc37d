/* Names in the directory of a server that does not always do what it should. */
#include "kern/sched/switch.h"
#include "kern/test/nfs_files.h"
#include "kern/test/processes.h"
#include "kern/test/two_folders.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "nfs/node/attributes.h"
#include "nfs/node/ops.h"
#include "vfs/name/cwd.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode_lock.h"

namespace
{
// Tests what an NFS client makes of wrong answers about names. `test_directory` plays the server:
// it keeps names in memory, counts requests by procedure, carries them out and replies, unless a
// slot of `wrong` spoils the call with that number. `mounted_directory` mounts it and calls the
// vnode operations with the locks and references they expect. A test then compares errors, and
// often numbers of requests, with what it expects. The faults are switched on after mounting,
// because mounting talks to the same server. The last two tests do without this directory.
struct exception {
    nfs_procedure procedure;
    int call; /* the first one of its kind is 1 */
    std::uint32_t status;
};
/* Beside the protocol's: the server names the directory itself; loses the reply; makes a device. */
constexpr std::uint32_t OWN_HANDLE = 1000, LOST = 1001, DEVICE = 1002, NOT_SUPPORTED = 10004;

/* A directory with two files, and what the server does instead of what it is asked. */
struct test_directory {
    struct entry {
        char name[32];
        std::uint32_t handle;
        vtype type;
        std::uint32_t size = 0;
    };

    // A slot with an empty name is free. The root has no entry, so a handle that is not found here
    // counts as a directory.
    entry entries[8] = {{"a", test_disk::FILE, VREG}, {"b", 3, VREG, 1}};
    // New objects get handles from 4 on, which make_busy_directory() relies on. `changes` serves
    // as the time in all attributes, so a change of names is also a newer time.
    std::uint32_t next_handle = 4, changes = 1;
    // A slot of zeros never matches: a call is counted before it is compared, so its number is at
    // least 1.
    exception wrong[3] = {};
    int counts[NFS_NPROCS] = {};
    unsigned nonsense = 0;
    bool endless = false; /* a directory has one name for ever, and is the parent of its parent */

    // The server keeps a bare pointer to the directory. Tests therefore declare the directory
    // first, so that it is destroyed after the server.
    static void serve(test_server &server, const test_call &call)
    {
        static_cast<test_directory *>(server.context)->answer(server, call);
    }

    // With "" this finds the first free slot, which is how add() gets its place.
    entry *find(const char *name)
    {
        for (entry &each : entries)
            if (strcmp(each.name, name) == 0)
                return &each;
        return nullptr;
    }

private:
    /* The arguments, from the first one on. */
    struct reader {
        // The next word to read. Readers are passed by value, so carry_out() and put_results()
        // both start at the first argument.
        const aligned_be32 *at;

        // A handle is sent as its length and, here, one word. For the words 4, 3 this steps over
        // both and returns the 3.
        std::uint32_t handle() { return (at += 2)[-1]; }
        const char *name(char (&name)[32])
        {
            // At most 31 bytes are taken, which leaves room for the terminator.
            const std::uint32_t length = min(std::uint32_t{*at++}, std::uint32_t{31});
            memcpy(name, at, length);
            name[length] = '\0';
            // Names are padded to whole words: one of 5 bytes takes (5 + 3) / 4 = 2 of them.
            at += (length + 3) / 4;
            return name;
        }
    };

    void put_attributes(test_reply &reply, std::uint32_t handle) const
    {
        nfsv3_fattr result = {};

        // This stays for handles without an entry: the root, the folders of an endless directory,
        // and handle 4 before anything was made with it.
        result.type = VDIR;
        for (const entry &each : entries) {
            if (each.handle == handle) {
                result.type = each.type;
                result.size = each.size;
            }
        }
        result.mode = 0777;
        // The links of a file are the entries with its handle, so a file with two names has 2
        // until one of them goes.
        for (const entry &each : entries)
            result.nlink = result.nlink + (each.handle == handle);
        result.fileid = handle;
        result.atime = result.mtime = result.ctime = {changes, 0};
        reply.put(result);
    }
    void put_optional_attributes(test_reply &reply, std::uint32_t handle) const
    {
        // The 1 says that attributes follow.
        reply.word(1);
        put_attributes(reply, handle);
    }
    void put_change(test_reply &reply) const
    {
        // No attributes from before the change, which a server may leave out, but those from after
        // it.
        reply.word(0);
        put_optional_attributes(reply, test_disk::ROOT);
    }

    // The error numbers go out as the protocol's status without translation, since the ones used
    // here have the same values in both.
    std::uint32_t add(const char *name, vtype type, std::uint32_t handle)
    {
        if (find(name))
            return EEXIST;
        // There are eight slots, and hidden names take some as well. A test that needs more stops
        // at the assertion.
        entry *free = find("");
        KASSERT(free);
        strlcpy(free->name, name, sizeof(free->name));
        free->handle = handle;
        free->type = type;
        changes++;
        return 0;
    }
    std::uint32_t remove(const char *name)
    {
        entry *old = find(name);
        if (!old)
            return ENOENT;
        *old = {};
        changes++;
        return 0;
    }
    // The two names must differ. Otherwise removing the target would take the source away too, and
    // the second find() would return null.
    std::uint32_t rename(const char *from, const char *to)
    {
        if (!find(from))
            return ENOENT;
        // That there is nothing to replace is no error, so the result is ignored.
        remove(to);
        strlcpy(find(from)->name, to, sizeof(entry::name));
        changes++;
        return 0;
    }

    // Changes the directory and returns the status. It runs before the reply is begun, because
    // put_results() looks up what was made here.
    std::uint32_t carry_out(nfs_procedure procedure, reader arguments)
    {
        char name[32], other[32];
        const std::uint32_t handle = arguments.handle();

        switch (procedure) {
        case NFSPROC_LOOKUP:
            return endless || find(arguments.name(name)) ? 0 : ENOENT;
        case NFSPROC_CREATE:
            arguments.name(name);
            // After the name comes the way of creating. An unchecked request for an existing name
            // succeeds and leaves the file alone; the other ways end in add() with EEXIST. A
            // refused one still uses up a handle.
            return find(name) && *arguments.at == NFS_CREATE_UNCHECKED
                       ? 0
                       : add(name, VREG, next_handle++);
        case NFSPROC_MKDIR:
            return add(arguments.name(name), VDIR, next_handle++);
        case NFSPROC_MKNOD:
            arguments.name(name);
            // The word after the name is the protocol's file type, whose numbers are those of
            // `vtype`.
            return add(name, vtype(std::uint32_t{*arguments.at}), next_handle++);
        case NFSPROC_REMOVE:
        case NFSPROC_RMDIR:
            return remove(arguments.name(name));
        case NFSPROC_RENAME:
            arguments.name(name);
            // Steps over the target directory, which stands between the two names.
            arguments.handle();
            return rename(name, arguments.name(other));
        case NFSPROC_LINK:
            // Here the first handle is the file's, and this one, the directory's, is skipped.
            arguments.handle();
            return add(arguments.name(name), VREG, handle);
        default:
            return 0;
        }
    }

    void put_object(test_reply &reply, std::uint32_t handle, bool itself) const
    {
        // Only the handle is wrong with `itself`; the attributes are still the new object's. The
        // client has to notice by comparing handles.
        const be32 named = itself ? std::uint32_t{test_disk::ROOT} : handle;

        reply.word(sizeof(named));
        reply.put(named);
        put_optional_attributes(reply, handle);
    }

    void put_results(test_reply &reply, nfs_procedure procedure, reader arguments, bool itself)
    {
        const std::uint32_t handle = arguments.handle();
        char name[32];

        switch (procedure) {
        case NFSPROC_GETATTR:
            return put_attributes(reply, handle);
        case NFSPROC_LOOKUP:
            if (endless) {
                // Any name leads from 0x55 to 0xd5 and from there back to 0x55, so the way up
                // never reaches the root.
                put_object(reply, handle ^ 0x80, false);
                return put_optional_attributes(reply, handle);
            }
            // find() cannot return null here: results are written only if carry_out() succeeded,
            // and then the name exists.
            put_object(reply, find(arguments.name(name))->handle, itself);
            return put_optional_attributes(reply, test_disk::ROOT);
        case NFSPROC_CREATE:
        case NFSPROC_MKDIR:
        case NFSPROC_MKNOD:
            // The handle of a new object is optional in the protocol, unlike that of a lookup. The
            // 1 says that it follows.
            reply.word(1);
            put_object(reply, find(arguments.name(name))->handle, itself);
            return put_change(reply);
        case NFSPROC_LINK:
            put_optional_attributes(reply, handle);
            return put_change(reply);
        case NFSPROC_RENAME:
            // One change for the directory of the old name, one for that of the new; both are the
            // root.
            put_change(reply);
            return put_change(reply);
        case NFSPROC_REMOVE:
        case NFSPROC_RMDIR:
        case NFSPROC_SETATTR:
            return put_change(reply);
        case NFSPROC_ACCESS:
            put_optional_attributes(reply, handle);
            // Grants whatever was asked for by sending the same bits back.
            return reply.word(*arguments.at);
        case NFSPROC_FSINFO:
            put_optional_attributes(reply, handle);
            // Seven sizes for transfers, two words each for the greatest file size and the clock's
            // precision, and one for properties make 12.
            for (int i = 0; i < 12; i++)
                reply.word(0);
            return;
        default:
            KCHECK_EQ(procedure, NFSPROC_READDIR);
            put_optional_attributes(reply, handle);
            reply.wide(0); /* a verifier */
            // The 'x' is shifted to the top byte because words go out with that one first. The
            // place is 7 each time, so whoever continues from there gets the same name again.
            if (endless)   /* a number, the name and where it stands */
                for (std::uint32_t each : {1, 0, 99, 1, 'x' << 24, 0, 7})
                    reply.word(each);
            reply.word(0);
            // Whether this was the end. An endless directory says no, and the client has to ask
            // again.
            reply.word(!endless);
        }
    }

    void answer(test_server &server, const test_call &call)
    {
        const auto procedure = nfs_procedure(call.procedure());
        const reader arguments = {call.arguments()};
        std::uint32_t status = 0;

        // Counted before the comparison, so that the first call is 1. Repeated requests count as
        // well.
        counts[procedure]++;
        for (const exception &each : wrong)
            if (each.procedure == procedure && each.call == counts[procedure])
                status = each.status;
        // The three private codes, 1000 to 1002, are no refusals: the request is carried out and
        // only the answer differs. NOT_SUPPORTED, 10004, lies above them and is sent as it is,
        // with nothing carried out.
        const bool is_refusal = status != 0 && (status < OWN_HANDLE || status > DEVICE);
        const std::uint32_t result = is_refusal ? status : carry_out(procedure, arguments);
        // The object made just now has the last handle given out. Its type must change before the
        // results are written, for they take it from the entry.
        for (entry &each : entries)
            if (status == DEVICE && each.handle == next_handle - 1)
                each.type = VCHR;
        // The change has been made by now. When the client repeats its request, it meets the
        // result of its own first one.
        if (status == LOST)
            return;
        test_reply reply(server, call, result);
        // A failure has a body too, in which zeros stand for attributes left out. RENAME has two
        // directories with two such words each, hence four.
        if (result == 0)
            put_results(reply, procedure, arguments, status == OWN_HANDLE);
        else if (procedure == NFSPROC_LINK || procedure == NFSPROC_RENAME)
            for (int i = 0; i < 4; i++)
                reply.word(0);
        else
            reply.word(0), reply.word(0);
        // Comes last, when the whole reply is there to be confused.
        reply.confuse(nonsense);
        reply.send(server);
    }
};

/* The mounted directory, whose file "a" is in use. */
class mounted_directory : public mounted_file
{
public:
    using mounted_file::mounted_file;

    int create(const char *name, bool exclusive = false)
    {
        vattr va = attributes(VREG);
        if (exclusive)
            va.va_vaflags = VA_EXCLUSIVE;
        // make() brings the lock, the component and the release of the result; the lambda adds
        // just the operation.
        return make(name, [&](vnode **made, componentname *cnp) {
            return VOP_CREATE(root(), made, cnp, &va);
        });
    }
    /* As a program does that does not care who has made the file. */
    int open(const char *name)
    {
        const path_guard path(pathbuf_create(name));
        vnode *opened;
        const int error =
            vn_open(root(), path, 0, FWRITE | int{O_CREAT}, 0644, &opened, nullptr, nullptr);
        if (!error) {
            // vn_open() returns the vnode locked, but vn_close() wants it unlocked.
            VOP_UNLOCK(opened);
            vn_close(opened, FWRITE, curlwp->l_cred);
        }
        return error;
    }
    int make_socket(const char *name)
    {
        vattr va = attributes(VSOCK);
        // It is the type VSOCK that makes the client send MKNOD instead of CREATE.
        return make(name, [&](vnode **made, componentname *cnp) {
            return VOP_CREATE(root(), made, cnp, &va);
        });
    }
    int make_directory(const char *name)
    {
        vattr va = attributes(VDIR);
        return make(name, [&](vnode **made, componentname *cnp) {
            return VOP_MKDIR(root(), made, cnp, &va);
        });
    }
    /* What the server says it has made is a folder that somebody uses. */
    int make_busy_directory()
    {
        // The first object that a fresh server makes gets handle 4. Until then the server
        // describes that handle as a directory, so the folder can be in use before it is made.
        vnode *busy = find(4);
        // This thread keeps the lock during the call. If the client waited for the folder it is
        // told of, it would wait for itself.
        vn_lock(busy, LK_EXCLUSIVE | LK_RETRY);
        const int error = make_directory("new");
        vput(busy);
        return error;
    }
    int look_up(const char *name)
    {
        const vnode_lock_guard guard(root());
        componentname cnp = component(name, LOOKUP);
        vnode *found = nullptr;
        const int error = VOP_LOOKUP(root(), &found, &cnp);
        if (found)
            vrele(found);
        return error;
    }
    int remove(const char *name)
    {
        const vnode_lock_guard guard(root());
        componentname cnp = component(name, DELETE);
        vnode *victim;
        if (int error = VOP_LOOKUP(root(), &victim, &cnp))
            return error;
        vn_lock(victim, LK_EXCLUSIVE | LK_RETRY);
        // VOP_REMOVE() takes over the victim's lock and reference, even if it fails. The directory
        // stays locked for the guard to release.
        return VOP_REMOVE(root(), victim, &cnp);
    }
    // Prepares what VOP_RENAME() demands: both directories and the file referenced, the target
    // directory locked, and a file to be replaced referenced and locked. The operation gives all
    // of that back, so nothing is released after it.
    int rename(const char *from, const char *to)
    {
        componentname source = component(from, DELETE), target = component(to, RENAME);
        vnode *moved, *replaced = nullptr;
        vn_lock(root(), LK_EXCLUSIVE | LK_RETRY);
        int error = VOP_LOOKUP(root(), &moved, &source);
        if (!error) {
            error = VOP_LOOKUP(root(), &replaced, &target);
            // EJUSTRETURN means that the new name is free, and `replaced` stays null. After any
            // other error the first lookup's reference must still be dropped.
            if (error && error != EJUSTRETURN)
                vrele(moved);
        }
        if (error && error != EJUSTRETURN) {
            VOP_UNLOCK(root());
            return error;
        }
        if (replaced)
            vn_lock(replaced, LK_EXCLUSIVE | LK_RETRY);
        // The root is passed twice, as the old and as the new directory, and each time a reference
        // is used up.
        vref(root());
        vref(root());
        return VOP_RENAME(root(), moved, &source, root(), replaced, &target);
    }

private:
    // Borrowed from the mount, without a reference of its own.
    vnode *root() const { return VFSTONFS(mp)->nm_rootvp; }
    static componentname component(const char *name, nameiop operation)
    {
        // The name is not copied, so the string must outlive the operation.
        return {.cn_nameiop = operation,
                .cn_flags = ISLASTCN,
                .cn_cred = curlwp->l_cred,
                .cn_nameptr = name,
                .cn_namelen = strlen(name)};
    }
    static vattr attributes(vtype type)
    {
        vattr va;
        // Marks all attributes as not given, so that type and mode are the only ones set.
        vattr_null(&va);
        va.va_type = type;
        va.va_mode = 0644;
        return va;
    }
    template <class Call>
    int make(const char *name, Call call)
    {
        const vnode_lock_guard guard(root());
        componentname cnp = component(name, CREATE);
        vnode *made = nullptr;
        const int error = call(&made, &cnp);
        if (!error) {
            // Nodes begin as VNON. A new one must have received its attributes before anybody gets
            // it.
            KCHECK(made->v_type != VNON);
            vrele(made);
        }
        return error;
    }
};
} // namespace

struct wrong_answer {
    int (*deed)(mounted_directory &);
    exception wrong[2];
    int error;
    // Not always the procedure that goes wrong: where SETATTR is refused after an exclusive
    // creation, it is the REMOVE of the new file that is counted.
    nfs_procedure procedure;
    int calls; /* of that */
};

// Each row is a deed, the calls that go wrong, the expected error, and how often a procedure must
// be called. Take remove("b") with the first reply lost: call 1 removes the file in silence, call
// 2 gets ENOENT, and the client must still report 0 after 2 calls. In the last row lookup 1 is for
// "a" and lookup 2 for its hidden name; as that one is refused, no RENAME may follow.
static const wrong_answer wrong_answers[] = {
    {[](mounted_directory &d) { return d.look_up("b"); },
     {{NFSPROC_LOOKUP, 1, OWN_HANDLE}},
     EBADRPC,
     NFSPROC_LOOKUP,
     1},
    {[](mounted_directory &d) { return d.create("new"); },
     {{NFSPROC_CREATE, 1, OWN_HANDLE}},
     EEXIST,
     NFSPROC_CREATE,
     1},
    {[](mounted_directory &d) { return d.make_directory("new"); },
     {{NFSPROC_MKDIR, 1, OWN_HANDLE}},
     EEXIST,
     NFSPROC_MKDIR,
     1},
    /* Whoever makes a file may use it, and a socket's node has a place for the socket. */
    {[](mounted_directory &d) { return d.create("new", true); },
     {{NFSPROC_CREATE, 1, DEVICE}},
     EEXIST,
     NFSPROC_CREATE,
     1},
    {[](mounted_directory &d) { return d.make_socket("new"); },
     {{NFSPROC_MKNOD, 1, DEVICE}},
     EEXIST,
     NFSPROC_MKNOD,
     1},
    {[](mounted_directory &d) { return d.make_socket("new"); }, {}, 0, NFSPROC_MKNOD, 1},
    /* Where the server cannot tell repeated requests from new ones. */
    {[](mounted_directory &d) { return d.create("new", true); },
     {{NFSPROC_CREATE, 1, NOT_SUPPORTED}, {NFSPROC_CREATE, 2, NOT_SUPPORTED}},
     0,
     NFSPROC_CREATE,
     3},
    /* Then it may give an old file for a new one. */
    {[](mounted_directory &d) { return d.create("b"); },
     {{NFSPROC_CREATE, 1, NOT_SUPPORTED}},
     EEXIST,
     NFSPROC_CREATE,
     2},
    {[](mounted_directory &d) { return d.create("b", true); },
     {{NFSPROC_CREATE, 1, NOT_SUPPORTED}, {NFSPROC_CREATE, 2, NOT_SUPPORTED}},
     EEXIST,
     NFSPROC_CREATE,
     3},
    /* Nobody gets to know of the file. */
    {[](mounted_directory &d) { return d.create("new", true); },
     {{NFSPROC_SETATTR, 1, EACCES}},
     EACCES,
     NFSPROC_REMOVE,
     1},
    /* The second request says that the first one was carried out. */
    {[](mounted_directory &d) { return d.make_directory("new"); },
     {{NFSPROC_MKDIR, 1, LOST}},
     0,
     NFSPROC_MKDIR,
     2},
    {[](mounted_directory &d) { return d.remove("b"); },
     {{NFSPROC_REMOVE, 1, LOST}},
     0,
     NFSPROC_REMOVE,
     2},
    {[](mounted_directory &d) { return d.rename("b", "new"); },
     {{NFSPROC_RENAME, 1, LOST}},
     0,
     NFSPROC_RENAME,
     2},
    {[](mounted_directory &d) { return d.create("new"); },
     {{NFSPROC_CREATE, 1, LOST}},
     0,
     NFSPROC_CREATE,
     2},
    /* Somebody else makes the file again and again, and removes it. */
    {[](mounted_directory &d) { return d.open("new"); },
     {{NFSPROC_CREATE, 1, EEXIST}, {NFSPROC_CREATE, 2, EEXIST}},
     0,
     NFSPROC_CREATE,
     3},
    /* Or else that the name was taken before. */
    {[](mounted_directory &d) { return d.create("b"); },
     {{NFSPROC_CREATE, 1, LOST}},
     EEXIST,
     NFSPROC_CREATE,
     2},
    {[](mounted_directory &d) { return d.make_directory("b"); }, {}, EEXIST, NFSPROC_MKDIR, 1},
    {[](mounted_directory &d) { return d.make_busy_directory(); }, {}, EEXIST, NFSPROC_MKDIR, 1},
    {[](mounted_directory &d) { return d.make_busy_directory(); },
     {{NFSPROC_MKDIR, 1, LOST}},
     EEXIST,
     NFSPROC_MKDIR,
     2},
    {[](mounted_directory &d) { return d.create("b"); }, {}, EEXIST, NFSPROC_CREATE, 1},
    /* Is a name free that the server says nothing about? */
    {[](mounted_directory &d) { return d.remove("a"); },
     {{NFSPROC_LOOKUP, 2, EACCES}},
     EACCES,
     NFSPROC_RENAME,
     0},
};

KTEST(wrong_answers_about_names_are_noticed)
{
    for (const wrong_answer &c : wrong_answers) {
        test_directory directory;
        test_server server(SOCK_DGRAM, test_directory::serve, &directory);
        mounted_directory mounted(server);

        // Forgets what mounting asked for, so that the call numbers in the table start with the
        // deed.
        memset(directory.counts, 0, sizeof(directory.counts));
        memcpy(directory.wrong, c.wrong, sizeof(c.wrong));
        KCHECK_EQ(c.deed(mounted), c.error);
        KCHECK_EQ(directory.counts[c.procedure], c.calls);
    }
}

/* A directory that never ends, and one that is below itself. */
KTEST(who_looks_for_the_way_up_can_be_killed)
{
    // Static, because the functions that run as processes capture nothing.
    static constinit vnode *start = nullptr, *root = nullptr;
    static constinit bool with_names = false;
    static constinit int error = 0;

    run_process([] {
        test_directory directory;
        test_server server(SOCK_STREAM, test_directory::serve, &directory);
        mounted_directory mounted(server);
        constexpr be32 handle = 0x55;
        nfsnode *np;
        vattr va;

        root = VFSTONFS(mounted.mp)->nm_rootvp;
        KREQUIRE(nfs_nget1(mounted.mp, &handle, sizeof(handle), &np, 0) == 0);
        start = NFSTOV(np);
        // Fetches the first attributes, without which the node would still be VNON and not a
        // directory to search.
        KCHECK_EQ(VOP_GETATTR(start, &va, curlwp->l_cred), 0);
        VOP_UNLOCK(start);
        directory.endless = true;
        // Without names the walk just goes up for ever. With them it also has to read each parent
        // for the child's name, and that reading does not end either.
        for (const bool names : {false, true}) {
            with_names = names;
            const pid_t child = start_process([](void *) {
                // The path is put together from the end of the buffer towards its start.
                char path[64], *end = path + sizeof(path);
                error = getcwd_common(start, root, with_names ? &end : nullptr, path,
                                      GETCWD_NO_LIMIT, 0, curlwp);
                end_process(0);
            });
            // Gives the child a tenth of a second to get into the endless search before it is
            // killed.
            kpause("test", false, hz / 10, nullptr);
            send_signal(child, SIGKILL);
            KCHECK_EQ(wait_for(P_PID, child).pid, child);
            KCHECK_EQ(error, EINTR);
            // Otherwise the second round could pass with the first one's EINTR.
            error = 0;
        }
        directory.endless = false;
        vrele(start);
    });
}

static constinit vnode *searched = nullptr, *busy = nullptr;

static void find_busy_folder(const char *name)
{
    const vnode_lock_guard guard(searched);
    // The first character is enough, as the names used are "x" and "..".
    const std::uint32_t flags = name[0] == '.' ? int{ISDOTDOT} : 0;
    // MAKEENTRY allows the result to be cached, which the test below counts on.
    componentname component = {.cn_nameiop = LOOKUP,
                               .cn_flags = ISLASTCN | MAKEENTRY | flags,
                               .cn_cred = curlwp->l_cred,
                               .cn_nameptr = name,
                               .cn_namelen = strlen(name)};
    vnode *found = nullptr;
    KCHECK_EQ(VOP_LOOKUP(searched, &found, &component), 0);
    KCHECK_EQ(found, busy);
    if (found)
        vrele(found);
}

KTEST(nobody_waits_for_a_folder_of_a_server_with_another_one_locked)
{
    test_directory directory;
    test_server server(SOCK_STREAM, test_directory::serve, &directory);
    mounted_directory mounted(server);

    directory.endless = true;
    searched = mounted.find(0x55);
    // In an endless directory both "x" and ".." of 0x55 lead here, so one vnode is the right
    // answer for both names.
    busy = mounted.find(0x55 ^ 0x80);
    for (const char *name : {"x", ".."}) {
        for (const bool cached : {false, true}) {
            const int asked = directory.counts[NFSPROC_LOOKUP];
            expect_single_locks(
                busy, searched,
                [](void *wanted) {
                    find_busy_folder(static_cast<const char *>(wanted));
                    kthread_exit(0);
                },
                const_cast<char *>(name));
            /* What was found then may be outdated, and is not cached. */
            find_busy_folder(name);
            // In the first round the thread and the direct call ask the server once each, which
            // makes 2. The direct call's answer is cached, so the second round asks 0 times.
            KCHECK_EQ(directory.counts[NFSPROC_LOOKUP], asked + (cached ? 0 : 2));
        }
    }
    directory.endless = false;
    vrele(searched);
    vrele(busy);
}

/* Its place is taken by another file, but that fails; on servers with links, and without. */
KTEST(a_file_in_use_keeps_its_name_if_nothing_takes_it)
{
    for (const bool links : {true, false}) {
        test_directory directory;
        test_server server(SOCK_DGRAM, test_directory::serve, &directory);
        mounted_directory mounted(server);

        // With links, "a" gets its hidden name by LINK, and RENAME 1 is the one from "b" to "a".
        // Without them RENAME 1 hides "a", and the replacement is RENAME 2.
        directory.wrong[0] = {NFSPROC_RENAME, links ? 1 : 2, EACCES};
        if (!links)
            directory.wrong[1] = {NFSPROC_LINK, 1, NOT_SUPPORTED};
        KCHECK_EQ(mounted.rename("b", "a"), EACCES);
        KCHECK(directory.find("a") && directory.find("a")->handle == test_disk::FILE);
        KCHECK(directory.find("b"));
        // With links the hidden name was an additional one and may stay. Without them the file had
        // to be renamed back, so no hidden name is left.
        KCHECK_EQ(mounted.node()->n_sillyrename != nullptr, links);
        // The refused call numbers have passed, so the same request succeeds now, and "a" is the
        // file with handle 3.
        KCHECK_EQ(mounted.rename("b", "a"), 0);
        KCHECK_EQ(directory.find("a")->handle, 3u);
    }
}

KTEST(a_file_that_took_its_own_name_has_one_less)
{
    test_directory directory;
    // Both names now belong to the file in use, so the source and the target of the rename are one
    // vnode.
    directory.entries[1].handle = test_disk::FILE;
    test_server server(SOCK_DGRAM, test_directory::serve, &directory);
    mounted_directory mounted(server);
    vattr va;

    KCHECK_EQ(mounted.rename("b", "a"), 0);
    KCHECK(directory.find("a") && !directory.find("b"));
    // Declared after the mount, so the lock is released before the mount is taken down.
    const vnode_lock_guard guard(mounted.vp);
    KCHECK_EQ(VOP_GETATTR(mounted.vp, &va, curlwp->l_cred), 0);
    KCHECK_EQ(va.va_nlink, 1u);
}

/* Of two machines in the same state, neither replaces the other's hidden file. */
KTEST(machines_choose_different_hidden_names)
{
    char chosen[2][32] = {};

    for (char(&name)[32] : chosen) {
        test_directory directory;
        test_server server(SOCK_DGRAM, test_directory::serve, &directory);
        mounted_directory mounted(server);
        KCHECK_EQ(mounted.remove("a"), 0);
        // The removed file is in use and was only renamed. The entry that still has its handle
        // shows the name chosen.
        for (const test_directory::entry &each : directory.entries)
            if (each.handle == test_disk::FILE)
                strlcpy(name, each.name, sizeof(name));
    }
    KCHECK(strncmp(chosen[0], ".nfs", 4) == 0 && strncmp(chosen[1], ".nfs", 4) == 0);
    KCHECK(strcmp(chosen[0], chosen[1]) != 0);
}

/* Nothing is known to come of it, but the system lives, and whatever was locked is free again. */
KTEST(nonsense_about_names_does_no_harm)
{
    test_directory directory;
    test_server server(SOCK_DGRAM, test_directory::serve, &directory);
    // On a soft mount a request is given up after some attempts; a hard one could go on for ever
    // if no usable reply came.
    mounted_directory mounted(server, NFSMNT_SOFTMNT);
    int good = 0;

    directory.nonsense = 20;
    for (int i = 0; i < 1000; i++) {
        constexpr const char *names[] = {"a", "b", "c", "d"};
        const char *name = names[ktest_random() % 4], *other = names[ktest_random() % 4];
        switch (ktest_random() % 5) {
        case 0:
            good += mounted.create(name) == 0;
            break;
        case 1:
            good += mounted.make_directory(name) == 0;
            break;
        case 2:
            good += mounted.look_up(name) == 0;
            break;
        case 3:
            good += mounted.remove(name) == 0;
            break;
        default:
            // Comparing pointers is enough, as both come from the same array. The server's
            // rename() needs two different names.
            if (name != other)
                good += mounted.rename(name, other) == 0;
        }
    }
    // Makes sure that many operations got through, and that the test did not just see a thousand
    // early failures.
    KCHECK(good > 100);
    // The server answers properly again before the unmounting, which may need it.
    directory.nonsense = 0;
    mounted.unmount(MNT_FORCE);
}

/* What was written here is there still, though the server would not cut the file. */
KTEST(a_refused_truncation_costs_no_data)
{
    test_disk disk;
    test_server server(SOCK_STREAM, test_disk::serve, &disk);
    mounted_file file(server);
    char text[] = "precious";
    vattr va;

    KCHECK_EQ(vn_rdwr({UIO_WRITE, file.vp, text, sizeof(text), 0, UIO_SYSSPACE, 0, curlwp->l_cred},
                      nullptr, curlwp),
              0);
    vattr_null(&va);
    va.va_size = 0;
    vn_lock(file.vp, LK_EXCLUSIVE | LK_RETRY);
    disk.failures = 1;
    // The 9 bytes, with the terminator, are still waiting in memory. They must not be thrown away
    // before the server has agreed to the cut.
    KCHECK_EQ(VOP_SETATTR(file.vp, &va, curlwp->l_cred), ENOSPC);
    disk.failures = 0;
    KCHECK_EQ(VOP_FSYNC(file.vp, curlwp->l_cred, FSYNC_WAIT, 0, 0), 0);
    KCHECK_EQ(disk.length, sizeof(text));
    KCHECK_EQ(memcmp(disk.disk, text, sizeof(text)), 0);

    // Now the opposite: once the cut succeeds, data written before it must be dropped, not sent.
    // The number of writes therefore stays the same, even after the flush.
    const int writes = disk.writes;
    VOP_UNLOCK(file.vp);
    KCHECK_EQ(vn_rdwr({UIO_WRITE, file.vp, text, sizeof(text), 0, UIO_SYSSPACE, 0, curlwp->l_cred},
                      nullptr, curlwp),
              0);
    vn_lock(file.vp, LK_EXCLUSIVE | LK_RETRY);
    KCHECK_EQ(VOP_SETATTR(file.vp, &va, curlwp->l_cred), 0);
    KCHECK_EQ(VOP_FSYNC(file.vp, curlwp->l_cred, FSYNC_WAIT, 0, 0), 0);
    KCHECK_EQ(disk.length, 0u);
    KCHECK_EQ(disk.writes, writes);
    VOP_UNLOCK(file.vp);
}

/* Soon, if it has changed lately: as far as a clock can tell that is behind. */
KTEST(attributes_are_asked_for_again_by_the_files_age)
{
    static constexpr struct {
        int age;
        int seconds;
    } cases[] = {{0, 5}, {100, 10}, {10000, 60}, {-1, 5}, {-100000, 5}};
    static nfsmnt server;
    static nfsnode file;
    for (const auto &[age, seconds] : cases) {
        file.n_mtime.tv_sec = time_second - age;
        KCHECK_EQ(nfs_attrtimeo(&server, &file), seconds);
    }
}
