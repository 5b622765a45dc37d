/* Directories with many names, whose positions are the server's affair. */
#include "abi/dirent.h"
#include "abi/errno.h"
#include "kern/test/nfs_files.h"
#include "nfs/io/io.h"
#include "nfs/rpc/request.h"
#include "nfs/settings.h"
#include "uvm/pager/readahead.h"
#include "vfs/vnode/vnode_lock.h"

namespace
{
/* A program that reads the mounted directory. */
class reader
{
public:
    // The directory that is read is the root of the mount, so `file` has to stay mounted for as
    // long as the reader is used.
    explicit reader(const mounted_file &file) : root_(VFSTONFS(file.mp)->nm_rootvp) {}

    // Both halves belong together: `offset` is what the next VOP_READDIR gets, `number` the index
    // of the name that must come from there. Whoever goes back has to restore both.
    struct position {
        off_t offset;
        int number;
    };

    /* One call. The names that it gives must be the next ones. False: there are none left. */
    bool read(std::size_t size)
    {
        buffer_uio uio(UIO_READ, buffer_, size, at.offset);
        int at_end;
        {
            const vnode_lock_guard guard(root_, LK_SHARED);
            KCHECK_EQ(VOP_READDIR(root_, &uio, curlwp->l_cred, &at_end, nullptr, nullptr), 0);
        }
        const std::size_t got = size - uio.uio_resid;
        // The end is told by a call that gives nothing, not by the one that gives the last names.
        KCHECK_EQ(at_end != 0, got == 0);
        for (std::size_t i = 0; i < got; at.number++) {
            const auto *entry = reinterpret_cast<const dirent *>(buffer_ + i);
            char name[256];
            const int length = test_disk::name_of(at.number, name);
            KCHECK(entry->d_namlen == length && memcmp(entry->d_name, name, length) == 0);
            KCHECK(entry->d_name[length] == 0 && entry->d_fileno == ino_t(at.number + 10));
            // The first and the last byte of a record lie in the same 512 bytes. A record of 32
            // bytes at 480 ends at 511, and both give 0; with 40 bytes it would end at 519, which
            // gives 1.
            KCHECK_EQ(i / 512, (i + entry->d_reclen - 1) / 512);
            i += entry->d_reclen;
        }
        at.offset = uio.uio_offset;
        return got > 0;
    }

    position at = {};

private:
    vnode *root_;
    alignas(8) char buffer_[2048];
};
} // namespace

KTEST(each_name_is_read_once_wherever_one_goes_on)
{
    nfs_set_niothreads(1); /* the fewest that read ahead */
    for (int flags : {0, int{NFSMNT_XLATECOOKIE}, int{NFSMNT_DIRPLUS}}) {
        test_disk disk;
        disk.names = flags == NFSMNT_DIRPLUS ? 1000 : 10000;
        disk.length = 100000;
        // The exclusive or is its own inverse, so one function serves both directions. Position 1
        // becomes 0x8000000700000001: negative as an off_t, and too wide for 32 bits.
        disk.cookie_of = disk.position_of = [](std::uint64_t x) { return x ^ 0x8000000700000000; };
        test_server server(SOCK_STREAM, test_disk::serve, &disk);
        const mounted_file file(server, flags);
        const std::uint32_t calls = nfsstats.calls[NFSPROC_READDIR];
        reader program(file);

        // Sizes are 512, 1024, 1536 or 2048 bytes, the last being all of `buffer_`. Programs thus
        // stop at many places within a block and have to go on from there.
        while (program.read(512 * (1 + ktest_random() % 4))) {
            if (flags == NFSMNT_DIRPLUS) {
                /* Pages are on their way, and the directory tells that the file has changed. */
                disk.length ^= 8192;
                uvm_readahead(&file.vp->v_uobj, 0, 32768);
            }
            if (ktest_random() % 20 == 0) {
                /* Back to where the program was a moment ago. */
                const reader::position before = program.at;
                program.read(1024);
                program.at = before;
            }
        }
        KCHECK_EQ(program.at.number, disk.names);
        if (flags != NFSMNT_DIRPLUS)
            KCHECK(nfsstats.calls[NFSPROC_READDIR] - calls < 400);
    }
    nfs_set_niothreads(4);
}

static constinit nfsmnt *changing = nullptr;

/* While the first blocks are asked for, more may be moved at once than fits into one. */
static void change_settings(test_server &server, const test_call &call)
{
    // Until a test sets `changing`, and again after the change, calls are served as usual.
    if (call.procedure() != NFSPROC_READDIR || !changing)
        return test_disk::serve(server, call);
    // This READDIR is not passed on to test_disk::serve. block_reader::run asks again when its
    // call comes back with NFSERR_SETTINGS.
    nfs_decode_args(changing, {.sotype = server.type,
                               .flags = NFSMNT_VERS3 | NFSMNT_SETRSIZE | NFSMNT_SETWSIZE,
                               .wsize = 32768,
                               .rsize = 32768});
    // Cleared so that the repeated call is served, and so that the test can tell that the change
    // took place.
    changing = nullptr;
}

KTEST(no_names_are_missed_when_settings_change)
{
    test_disk disk;
    disk.names = 500;
    test_server server(SOCK_STREAM, change_settings, &disk);
    const mounted_file file(server);
    reader program(file);
    daddr_t before, after;

    // The place of block 1 of the file is taken before and after, since new transfer sizes must
    // not move the blocks of files that are already in use.
    KCHECK_EQ(VOP_BMAP(file.vp, 1, nullptr, &before, nullptr), 0);
    // Set only after mounting, so that the change hits a READDIR of the loop below.
    changing = VFSTONFS(file.mp);
    while (program.read(2048))
        ;
    KCHECK(!changing);
    KCHECK_EQ(program.at.number, disk.names);
    KCHECK_EQ(VOP_BMAP(file.vp, 1, nullptr, &after, nullptr), 0);
    KCHECK_EQ(after, before);
}

/* Whoever opened it below the directory would open something else. */
KTEST(a_server_names_nothing_outside_of_a_directory)
{
    test_disk disk;
    disk.names = 10;
    disk.way_out = 7;
    test_server server(SOCK_STREAM, test_disk::serve, &disk);
    const mounted_file file(server);
    vnode *root = VFSTONFS(file.mp)->nm_rootvp;
    alignas(8) static char names[2048];
    buffer_uio uio(UIO_READ, names, sizeof(names), 0);
    int at_end;

    const vnode_lock_guard guard(root, LK_SHARED);
    // One bad name fails the whole call: read_entry refuses the reply, and get_block throws the
    // block away with the good names in it.
    KCHECK_EQ(VOP_READDIR(root, &uio, curlwp->l_cred, &at_end, nullptr, nullptr), EBADRPC);
}

KTEST(cookies_of_version_2_have_32_bits)
{
    test_disk disk;
    disk.names = 500;
    // The highest of the 32 bits is set, so these cookies are negative once they are widened, and
    // must still reach the server as they came.
    disk.cookie_of = disk.position_of = [](std::uint64_t x) { return x ^ 0x80000000; };
    test_server server(SOCK_DGRAM, test_disk::serve, &disk);
    const mounted_file file(server, 0, 2);
    reader program(file);

    while (program.read(1024))
        ;
    KCHECK_EQ(program.at.number, disk.names);
}

KTEST(exchanged_halves_of_cookies_are_noticed)
{
    test_disk disk;
    disk.names = 300;
    // Position 5 travels as 0x0000000500000000. nfs_cookieheuristic recognizes such a value by its
    // lower half of zero.
    disk.cookie_of = disk.position_of = [](std::uint64_t x) { return x << 32 | x >> 32; };
    test_server server(SOCK_DGRAM, test_disk::serve, &disk);
    const mounted_file file(server);
    reader program(file);

    KCHECK(program.read(512));
    // With the halves put right the offset is a small count of names. Left as they came, it would
    // be at least 4294967296.
    KCHECK(program.at.offset > 0 && program.at.offset < 10);
    while (program.read(2048))
        ;
    KCHECK_EQ(program.at.number, disk.names);
}
