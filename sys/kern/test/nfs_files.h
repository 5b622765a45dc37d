/*
 * A server with a directory and a file in it, and a mount of that. What the server was told to
 * write is in its memory first, and may be lost: it restarts whenever the test wants it to.
 */
#pragma once

#include "kern/test/nfs_server.h"
#include "kern/test/wait_watch.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "nfs/mount.h"
#include "uvm/uvm.h"
#include "vfs/mount/mounting.h"
#include "vfs/mount/walk.h"
#include "vfs/vnode/syncer.h"
#include "vfs/vnode/vnode.h"

/* The results of a call, as they are put together. */
class test_reply
{
public:
    /* The header is seven words: transaction, reply, accepted, two for an empty verifier, success,
       and the status of NFS. Over a stream the mark comes in front, so that the results start at
       word 8. */
    test_reply(const test_server &server, const test_call &call, std::uint32_t status)
    {
        if (server.type == SOCK_STREAM)
            word(0); /* the record's mark, once its length is known */
        for (std::uint32_t each : {call.xid(), rpc_reply, 0u, 0u, 0u, 0u, status})
            word(each);
    }

    void word(std::uint32_t value) { put(be32(value)); }
    void wide(std::uint64_t value) { put(be64(value)); }
    template <class T>
    void put(const T &record)
    {
        /* The protocol counts in words of four bytes, and so do confuse() and the loops that copy
           names. An odd size would shift all that follows. */
        static_assert(sizeof(T) % 4 == 0);
        /* This appends to the first buffer, wherever last_ is by then. So data() must be the last
           thing that goes into a reply. */
        memcpy(mtod<char>(first_) + first_->m_len, &record, sizeof(record));
        first_->m_len += sizeof(record);
    }
    void data(const void *bytes, int length) { nfsm_strtmbuf(&last_, bytes, length); }
    /* Counts the header too, and the mark if there is one. The listings use it to stop before the
       buffer is full. */
    int length() const { return first_->m_len; }
    /* Of a thousand words behind the status, so many become others. */
    void confuse(unsigned words)
    {
        const auto word = mtod<aligned_be32>(first_);
        /* Starting at 8 leaves the mark, the transaction and the status as they are, so the client
           takes the reply for its own and goes on to read the results. */
        for (int i = 8; i < first_->m_len / 4; i++)
            if (ktest_random() % 1000 < words)
                word[i] = ktest_random() % 2 ? ktest_random() : ktest_random() % 8;
    }
    void send(test_server &server)
    {
        /* The mark does not count its own four bytes: a bare header of 32 bytes is announced as
           28. It can be written only now that everything has been appended. */
        if (server.type == SOCK_STREAM)
            *mtod<aligned_be32>(first_) = NFS_LAST_FRAGMENT | std::uint32_t(m_length(first_) - 4);
        /* The buffers go to the server here. There is no destructor to free them, so each reply
           that is made has to be sent. */
        server.send(first_);
    }

private:
    static mbuf *long_buffer()
    {
        /* put() needs its space in one piece and does not look for the end, so all results but
           file data must fit into these 10000 bytes. */
        mbuf *m = m_get(M_MAYSLEEP, MT_DATA);
        m_extmalloc(m, 10000, M_MAYSLEEP);
        return m;
    }

    mbuf *first_ = long_buffer();
    mbuf *last_ = first_;
};

/* Writes go to `memory`, save() copies them to `disk`, and restart() copies back, which loses what
   was not saved. The fields with chances are set by the test; the server's thread reads them for
   each call. */
struct test_disk {
    static constexpr std::uint32_t SIZE = 512 * 1024;
    enum handle : std::uint32_t { ROOT = 1, FILE = 2 };

    char *memory = kmem_zalloc_array<char>(SIZE); /* the file, as the server shows it */
    char *disk = kmem_zalloc_array<char>(SIZE);   /* what is left of it when the server restarts */
    std::uint32_t length = 0, length_on_disk = 0;
    /* Sent as the verifier with writes, commits and listings. When it differs from the last one,
       the client knows that unstable data may be lost. */
    unsigned starts = 1;
    /* Serves as the file's time in seconds, so that each change gives it a new time, however
       quickly they follow each other. */
    std::uint32_t changes = 1;
    int writes = 0, unstable_writes = 0, commits = 0;

    /* One call in so many; 0: none. */
    unsigned restarts = 0, losses = 0, short_writes = 0, failures = 0, refused_commits = 0;
    std::uint32_t failure = ENOSPC;
    unsigned nonsense = 0; /* words of a thousand */
    bool lazy = false;     /* each write is unstable, whatever it should be */
    bool fickle = false;   /* it says each time that it has restarted */

    test_disk() = default;
    ~test_disk()
    {
        kmem_free_array(memory, SIZE);
        kmem_free_array(disk, SIZE);
    }
    test_disk(const test_disk &) = delete;
    test_disk &operator=(const test_disk &) = delete;

    /* The directory also has these names. Positions in it are numbers that mean nothing. */
    int names = 0;
    int way_out = -1; /* the number of one with a slash */
    /* Turns a position into what the client is told, and position_of must turn that back. For a
       position from 1 on it must not give 0, since that cookie asks for the start of the
       directory. */
    std::uint64_t (*cookie_of)(std::uint64_t position) = [](std::uint64_t position) {
        return position;
    };
    std::uint64_t (*position_of)(std::uint64_t cookie) = cookie_of;
    static int name_of(int number, char *name)
    {
        /* From 6 to 255 bytes, so a name fits into 256 with a zero behind it, and its byte 5 is
           never a digit. Number 12 has 200 bytes and starts with 21000, the lowest digit first. */
        const int length = 6 + number * 37 % 250;
        memset(name, 'x', length);
        for (int i = 0; i < 5; i++, number /= 10)
            name[i] = char('0' + number % 10);
        return length;
    }

    /* With 1 it happens each time, with 0 never, and then no random number is used up. */
    static bool happens(unsigned one_in) { return one_in && ktest_random() % one_in == 0; }

    void restart()
    {
        memcpy(memory, disk, SIZE);
        length = length_on_disk;
        /* The new verifier is what tells clients to write again what they have not seen committed. */
        starts++;
    }

    /* To be given to a test_server whose context is a test_disk. It runs in that server's thread. */
    static void serve(test_server &server, const test_call &call)
    {
        static_cast<test_disk *>(server.context)->answer(server, call);
    }

private:
    nfsv3_fattr attributes(std::uint32_t handle) const
    {
        /* Whatever is not the directory has the file's attributes, also the handles that list()
           makes up for its names. */
        const bool is_file = handle != ROOT;
        const nfs_wire_time time = {is_file ? changes : 1, 0};
        nfsv3_fattr result = {};

        result.type = is_file ? VREG : VDIR;
        result.mode = is_file ? 0666 : 0777;
        result.nlink = 1;
        result.size = is_file ? length : 512;
        result.used = result.size;
        result.fileid = handle;
        result.atime = result.mtime = result.ctime = time;
        return result;
    }
    void put_attributes(test_reply &reply, std::uint32_t handle) const
    {
        /* A word of 1 says that attributes follow, which are optional in most replies of version
           3. */
        reply.word(1);
        reply.put(attributes(handle));
    }
    /* From before a change, and after it. */
    void put_change(test_reply &reply, std::uint32_t length_before, std::uint32_t changes_before)
    {
        /* The client compares size and times from before with what it has cached. If they agree,
           the change was its own and its cache is still good. */
        const nfs_wire_time time = {changes_before, 0};

        reply.word(1);
        reply.put(nfsv3_wcc_attr{length_before, time, time});
        put_attributes(reply, FILE);
    }

    /* In version 2 all is different, and simple: nothing is unstable. */
    nfsv2_fattr attributes2(std::uint32_t handle) const
    {
        const nfsv3_fattr from = attributes(handle);
        nfsv2_fattr result = {};

        result.type = from.type;
        /* In version 2 the mode also carries the type of the file, in the bits above the
           permissions. */
        result.mode = from.mode | (handle == ROOT ? 0040000 : 0100000);
        result.nlink = 1;
        result.size = std::uint32_t(from.size);
        result.blocksize = 8192;
        result.fileid = handle;
        result.atime = result.mtime = result.ctime = from.mtime;
        return result;
    }
    void answer2(test_server &server, const test_call &call)
    {
        enum { GETATTR = 1, SETATTR = 2, READ = 6, WRITE = 8, READDIR = 16 };
        const std::uint32_t handle = call.arguments()[0], procedure = call.procedure();
        /* A handle of version 2 has 32 bytes, so the other arguments start eight words on. Only
           its first word is used. */
        const aligned_be32 *arguments = call.arguments() + 8;
        test_reply reply(server, call, 0);

        /* The new attributes start with mode, owner and group, then comes the size. All ones there
           mean that the size stays. */
        if (procedure == SETATTR && arguments[3] != nfs_xdrneg1) {
            cut(arguments[3]);
        } else if (procedure == WRITE) {
            /* Word 1 is the offset and word 3 the length of the data, which starts at word 4. */
            const std::uint32_t from = arguments[1], count = arguments[3];
            memcpy(memory + from, arguments + 4, count);
            length = max(length, from + count);
            save(from, count);
            changes++;
        }
        if (procedure != READDIR)
            reply.put(attributes2(handle));
        if (procedure == READ) {
            /* Limiting the offset first keeps the subtraction from wrapping. Of a file of 100
               bytes, a read of 8192 at 96 gets 4 bytes, and one at 200 gets none. */
            const std::uint32_t from = min(std::uint32_t{arguments[0]}, length);
            reply.data(memory + from, int(min(std::uint32_t{arguments[1]}, length - from)));
        } else if (procedure == READDIR) {
            int number = int(arguments[0] ? position_of(arguments[0]) : 0);
            for (; number < names && reply.length() < int(arguments[1]) - 400; number++) {
                char name[256] = {};
                const int size = name_of(number, name);
                for (int word : {1, number + 10, size})
                    reply.word(word);
                /* Copies whole words. The zeroes that `name` was filled with become the padding. */
                for (int i = 0; i < size; i += 4)
                    reply.put(*reinterpret_cast<const be32 *>(name + i));
                reply.word(std::uint32_t(cookie_of(number + 1)));
            }
            reply.word(0);
            reply.word(number == names);
        }
        reply.send(server);
    }

    void answer(test_server &server, const test_call &call)
    {
        if (call.version() == 2)
            return answer2(server, call);
        /* Word 0 is the length of the handle and word 1 the handle, as mounted_file uses handles
           of 4 bytes in version 3. What is special to the procedure starts at word 2. */
        const aligned_be32 *arguments = call.arguments();
        const std::uint32_t handle = arguments[1];
        const auto procedure = nfs_procedure(call.procedure());
        const bool changes_file = procedure == NFSPROC_WRITE || procedure == NFSPROC_COMMIT ||
                                  procedure == NFSPROC_SETATTR;

        /* Comes before the call is carried out, so that a write or commit already meets the state
           and the verifier from after the restart. */
        if (happens(restarts))
            restart();
        /* The call is neither carried out nor answered, and the client has to send it again. This
           must stay ahead of the reply, whose buffer only send() gives away. */
        if (happens(losses))
            return;
        /* Only calls that change the file can fail. A commit has two chances to: as one of these
           calls, and as a commit. */
        const bool fails = (changes_file && happens(failures)) ||
                           (procedure == NFSPROC_COMMIT && happens(refused_commits));
        const std::uint32_t status = fails ? failure : 0;
        test_reply reply(server, call, status);
        if (changes_file)
            change(reply, procedure, arguments + 2, status == 0);
        else
            tell(reply, procedure, handle, arguments + 2);
        reply.confuse(nonsense);
        reply.send(server);
    }

    /* As many names as fit. */
    void list(test_reply &reply, const aligned_be32 *arguments, bool plus)
    {
        /* The cookie is in words 0 and 1. The verifier behind it is not looked at, and word 4 is
           the space that the client has. */
        const std::uint64_t cookie = std::uint64_t{arguments[0]} << 32 | arguments[1];
        /* The longest entry has 380 bytes: 280 with a name of 255, 88 for attributes and 12 for
           the handle. With the 8 bytes of the end that stays within the 400 kept free. */
        const int longest = min(int(arguments[4]), 8192) - 400;
        const std::uint64_t position = cookie ? position_of(cookie) : 0;
        /* Limited before it becomes an int, so that a cookie from nowhere gives an empty end of
           the directory. */
        int number = int(min(position, std::uint64_t(names)));

        reply.wide(starts); /* the verifier */
        for (; number < names && reply.length() < longest; number++) {
            char name[256] = {};
            reply.word(1);
            /* Ten more than the number, which keeps clear of the identities of the directory and
               the file. */
            reply.wide(number + 10);
            const int length = name_of(number, name);
            if (number == way_out)
                name[5] = '/';
            reply.word(length);
            for (int i = 0; i < length; i += 4)
                reply.put(*reinterpret_cast<const be32 *>(name + i));
            reply.wide(cookie_of(number + 1));
            if (!plus)
                continue;
            /* Names 0, 50, 100 and so on lead to the real file. The others have handles of their
               own: 17 for number 7. */
            const int handle = number % 50 ? number + 10 : int{FILE};
            put_attributes(reply, handle);
            for (int word : {1, 4, handle})
                reply.word(word);
        }
        /* No further entry in this reply. The next word says whether the directory ends here, or
           the client has to ask again with the last cookie. */
        reply.word(0);
        reply.word(number == names);
    }

    void save(std::uint32_t from, std::uint32_t count)
    {
        memcpy(disk + from, memory + from, count);
        /* A commit may reach far beyond the end of the file, so the range is cut to its length.
           Saving a piece in the middle does not shorten what is on the disk. */
        length_on_disk = max(length_on_disk, min(length, from + count));
    }

    void tell(test_reply &reply, nfs_procedure procedure, std::uint32_t handle,
              const aligned_be32 *arguments)
    {
        /* This reply has bare attributes. In the others they are optional and have a word in
           front. */
        if (procedure == NFSPROC_GETATTR)
            return reply.put(attributes(handle));
        put_attributes(reply, handle);
        if (procedure == NFSPROC_ACCESS) {
            /* Grants whatever was asked for. */
            reply.word(arguments[0]);
        } else if (procedure == NFSPROC_READ) {
            /* The offset has 64 bits, but its upper word can be ignored for a file this small. */
            const std::uint32_t from = min(std::uint32_t{arguments[1]}, length);
            const std::uint32_t count = min(std::uint32_t{arguments[2]}, length - from);
            reply.word(count);
            /* Tells the client that the file ends with this data. */
            reply.word(from + count == length);
            reply.data(memory + from, int(count));
        } else if (procedure == NFSPROC_READDIR || procedure == NFSPROC_READDIRPLUS) {
            list(reply, arguments, procedure == NFSPROC_READDIRPLUS);
        } else if (procedure == NFSPROC_FSINFO) {
            for (std::uint32_t each : {8192, 8192, 512, 8192, 8192, 512, 8192})
                reply.word(each);
            /* The largest file that the client may make is as long as the two buffers. */
            reply.wide(SIZE);
            for (std::uint32_t each : {0, 1, 0x1b})
                reply.word(each);
        } else {
            KCHECK_EQ(procedure, NFSPROC_NULL);
        }
    }

    void change(test_reply &reply, nfs_procedure procedure, const aligned_be32 *arguments,
                bool succeeds)
    {
        /* Taken before anything changes, as put_change() needs the old values. For a write, word 2
           is the count, word 3 how stable it must be, and the data starts at word 5. */
        const std::uint32_t length_before = length, changes_before = changes, from = arguments[1];
        std::uint32_t count = arguments[2];
        const bool unstable =
            procedure == NFSPROC_WRITE && (lazy || arguments[3] == NFS_WRITE_UNSTABLE);

        if (succeeds && procedure == NFSPROC_WRITE) {
            writes++;
            unstable_writes += unstable;
            /* At least one byte is written, so that a client that sends the rest again makes
               progress. The reply has the smaller count. */
            if (happens(short_writes))
                count = 1 + ktest_random() % count;
            memcpy(memory + from, arguments + 5, count);
            length = max(length, from + count);
            if (!unstable)
                save(from, count);
            changes++;
        } else if (procedure == NFSPROC_COMMIT) {
            commits++;
            /* A count of 0 means all from the offset on. save() sees to it that the length does
               not grow by that. */
            count = count ? count : SIZE - from;
            if (succeeds)
                save(from, count);
            else /* it has no place for that, and does not keep it */
                memcpy(memory + from, disk + from, count);
        } else if (succeeds) {
            set_length(arguments);
        }
        /* A failed call also tells the attributes from before and after, but nothing behind them. */
        put_change(reply, length_before, changes_before);
        if (!succeeds || procedure == NFSPROC_SETATTR)
            return;
        if (procedure == NFSPROC_WRITE) {
            reply.word(count);
            reply.word(unstable ? int{NFS_WRITE_UNSTABLE} : int{NFS_WRITE_FILESYNC});
        }
        if (fickle) {
            kpause("fickle", false, 1, nullptr); /* others run, too */
            /* Only the verifier changes, and the data stays. The client cannot know that, and has
               to write again what was unstable. */
            starts++;
        }
        reply.wide(starts);
    }

    /* SETATTR: a word for each of mode, owner and group says whether it follows. Then the size. */
    void set_length(const aligned_be32 *arguments)
    {
        /* With the words 1, 0666, 0, 0, 1 the steps are 2, 1 and 1, which leads to the last 1. The
           size behind it has two words, and the lower one is at index 2. */
        for (int i = 0; i < 3; i++)
            arguments += *arguments ? 2 : 1;
        if (*arguments)
            cut(arguments[2]);
    }
    void cut(std::uint32_t to)
    {
        const std::uint32_t before = length;
        length = length_on_disk = to;
        changes++;
        /* After a cut from 100 bytes to 40, bytes 40 to 99 are zero in both copies. If the file
           grows again, the old data must not come back. */
        for (char *bytes : {memory, disk})
            if (length < before)
                memset(bytes + length, 0, before - length);
    }
};

/* The mounted directory, and its file. */
class mounted_file
{
public:
    mounted_file(const test_server &server, int flags = 0, int version = 3)
    {
        set_longest_wait(0); /* the server may say nothing */
        const int handle_size = version == 3 ? 4 : NFS_V2_HANDLE;
        const nfs_args args = {.version = NFS_ARGS_VERSION,
                               .sotype = server.type,
                               .flags = flags | (version == 3 ? int{NFSMNT_VERS3} : 0)};
        const sockaddr_in address = {.sin_len = sizeof(address),
                                     .sin_family = AF_INET,
                                     .sin_port = server.port,
                                     .sin_addr = {INADDR_LOOPBACK}};
        nfs_remote from = {.path = "/test", .host = "server:/test", .handle_size = handle_size};
        /* The last byte of the first word, which the server reads in network order as ROOT. */
        from.handle[3] = test_disk::ROOT;
        from.address = m_get(M_MAYSLEEP, MT_SONAME);
        *mtod<sockaddr_in>(from.address) = address;
        from.address->m_len = sizeof(address);

        mp = vfs_mountalloc(vfs_getopsbyname("nfs"), nullptr);
        KASSERT(mountnfs(mp, args, from) == 0);
        KASSERT(vfs_syncer_start(mp) == 0);
        mountlist_append(mp);

        /* Holds a reference to the file until unmount() drops it. */
        vp = find(test_disk::FILE, handle_size);
    }
    ~mounted_file() { unmount(0); }
    mounted_file(const mounted_file &) = delete;
    mounted_file &operator=(const mounted_file &) = delete;

    /* A test may call this itself to choose the flags. The destructor's call then finds no mount
       and does nothing. */
    int unmount(int flags)
    {
        if (!mp)
            return 0;
        /* Our own reference would keep the file busy, and an unmount without force would fail. */
        vrele(vp);
        /* Keeps the mount's memory until dounmount() has returned. */
        vfs_ref(mp);
        const int error = dounmount(mp, flags, curlwp);
        KCHECK_EQ(error, 0);
        vfs_rele(mp);
        mp = nullptr;
        return error;
    }

    /* Every handle but the directory's is the file's. */
    vnode *find(std::uint8_t number, int handle_size = 4) const
    {
        const std::uint8_t handle[NFS_V2_HANDLE] = {0, 0, 0, number};
        vattr va;
        nfsnode *np;
        /* The node comes locked and with a reference. The lock is dropped below, and the reference
           is the caller's. */
        KASSERT(nfs_nget1(mp, handle, handle_size, &np, 0) == 0);
        KASSERT(VOP_GETATTR(NFSTOV(np), &va, curlwp->l_cred) == 0);
        VOP_UNLOCK(NFSTOV(np));
        return NFSTOV(np);
    }

    /* As when there is not enough memory. */
    void free_pages() const
    {
        lwp *const daemon = uvm.pagedaemon_lwp;

        /* For the pager this thread is now the page daemon, so it takes the ways meant for that.
           The real one must be back before this thread sleeps below. */
        uvm.pagedaemon_lwp = curlwp;
        /* Not released here: VOP_PUTPAGES is called with this lock held and gives it up. */
        rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
        VOP_PUTPAGES(vp, 0, 0, PGO_CLEANIT | PGO_FREE);
        uvm.pagedaemon_lwp = daemon;
        /* The writes were only started. A second gives them time to end. */
        kpause("test", false, hz, nullptr);
    }

    nfsnode *node() const { return VTONFS(vp); }

    mount *mp;
    vnode *vp;
};
