/*
 * Checks what old_sysctl() tells about open files: the number of records, their sizes and the
 * errors. In the six-number name that list_files() builds, operation 1 gives a record for each
 * open file and 2 one for each descriptor. The last test uses an older two-number name, which
 * answers with one word and then whole file structures. Tests that open files set up an own_table
 * first, so that their descriptors count up from 0.
 */
#include "abi/fileinfo.h"
#include "kern/auth/cred.h"
#include "kern/sysctl/sysctl.h"
#include "kern/test/ktest.h"
#include "kern/test/open_files.h"
#include "kern/thread/head.h"

static constexpr int ANY_NUMBER = 1000;

static int list_files(int operation, int argument, int element, int count, void *to,
                      std::size_t *size)
{
    const int name[] = {CTL_KERN, 77, operation, argument, element, count};
    return old_sysctl(name, 6, to, size, nullptr, 0, nullptr);
}

/* Lists files for somebody who may not see the kernel's addresses. */
class unprivileged
{
public:
    unprivileged() : before_(cred_of(curlwp)), user_(kauth_cred_alloc())
    {
        kauth_cred_seteuid(user_, 100);
        head_of(curlwp)->l_cred = user_;
    }
    ~unprivileged()
    {
        // The thread must stop pointing at user_ before that is freed.
        head_of(curlwp)->l_cred = before_;
        kauth_cred_free(user_);
    }

private:
    kauth_cred *before_, *user_;
};

KTEST(files_are_listed_once_or_by_descriptor)
{
    static memory_file memory;
    static kinfo_file infos[20];
    // Descriptor 1 is the pipe, and 0, 2, 3 and 4 are the first file: two files, five descriptors.
    static constexpr struct {
        int operation;
        unsigned records;
    } cases[] = {{1, 2}, {2, 5}, {1, 2}};
    own_table table;
    int fd;

    KREQUIRE(open_test_file(&memory) == 0);
    KREQUIRE(open_test_file(&memory, &memory_fileops, FREAD, DTYPE_PIPE) == 1);
    file *fp = fd_getfile(0);
    for (int i = 0; i < 3; i++)
        KCHECK_EQ(fd_dup(fp, 0, &fd, true), 0);

    for (auto &c : cases) {
        unprivileged user;
        std::size_t size = sizeof(infos);
        KCHECK_EQ(list_files(c.operation, 0, sizeof(kinfo_file), ANY_NUMBER, infos, &size), 0);
        KCHECK_EQ(size, c.records * sizeof(kinfo_file));
        // Four descriptors hold the file; its one use is fd_getfile(0) above, given back only at
        // the end.
        KCHECK_EQ(infos[0].ki_count, 4);
        KCHECK_EQ(infos[0].ki_usecount, 1);
        KCHECK_EQ(infos[1].ki_ftype, DTYPE_PIPE);
        KCHECK_EQ(infos[1].ki_fd, 1);
        /* The same for the same address, and the address only for who may see it. */
        const bool shown = infos[0].ki_fops == reinterpret_cast<std::uintptr_t>(&memory_fileops);
        KCHECK_EQ(infos[0].ki_fops, infos[1].ki_fops);
        KCHECK_EQ(shown, get_expose_address(&proc0) != 0);
    }
    // Left from the second case, as the third fills only two records: descriptor 4, duplicated
    // with exclose set.
    KCHECK_EQ(infos[4].ki_ofileflags, 1);

    std::size_t size = 0;
    KCHECK_EQ(list_files(2, -1, 8, ANY_NUMBER, nullptr, &size), 0);
    // Without a buffer the size has ten records to spare: 15 * 8 = 120 bytes.
    KCHECK_EQ(size, (5 + 10) * 8);
    /* Half a record more than the room for three short ones: the rest is only counted. */
    static std::uint64_t words[8] = {0, 0, 0, 0, 0, 0, 77};
    // These 56 bytes end inside a fourth record, which would start at words[6]: the 77 there must
    // survive.
    size = 3 * 16 + 8;
    KCHECK_EQ(list_files(2, 0, 16, ANY_NUMBER, words, &size), ENOMEM);
    KCHECK_EQ(size, 5 * 16);
    KCHECK_EQ(words[6], 77);
    fd_putfile(0);
}

/* Longer than what is copied out at once, and than the first table of files that were shown. */
KTEST(long_listings_have_each_file_in_its_place)
{
    static constexpr int FILES = 60;
    static memory_file memory;
    static kinfo_file infos[2 * FILES + 1];
    own_table table;

    for (int i = 0; i < FILES; i++)
        KREQUIRE(open_test_file(&memory) == i);
    for (int i = 0, fd; i < FILES; i++) {
        // All lower numbers are taken, so file i has descriptors i and 60 + i.
        KREQUIRE(fd_dup(fd_getfile(i), 0, &fd, false) == 0);
        KCHECK_EQ(fd, FILES + i);
        fd_putfile(i);
    }
    for (int operation : {1, 2}) {
        std::size_t size = sizeof(infos);
        KCHECK_EQ(list_files(operation, 0, sizeof(kinfo_file), ANY_NUMBER, infos, &size), 0);
        KCHECK_EQ(size, operation * FILES * sizeof(kinfo_file));
        for (int i = 0; i < operation * FILES; i++)
            KCHECK_EQ(infos[i].ki_fd, i);
    }
}

KTEST(malformed_names)
{
    // In turn: a record size of 0, a negative count, operation 3, an argument for operation 1, and
    // -2 for operation 2, which accepts -1 above.
    static constexpr int cases[][4] = {
        {1, 0, 0, 5}, {1, 0, 8, -1}, {3, 0, 8, 5}, {1, 5, 8, 5}, {2, -2, 8, 5}};
    std::size_t size = 0;

    for (auto &c : cases)
        KCHECK_EQ(list_files(c[0], c[1], c[2], c[3], nullptr, &size), EINVAL);
}

KTEST(the_old_listing_has_whole_records)
{
    static constexpr int name[] = {CTL_KERN, 15};
    static memory_file memory;
    static std::uint32_t words[1 + 2 * sizeof(file) / 4];
    own_table table;

    KREQUIRE(open_test_file(&memory) == 0);
    KREQUIRE(open_test_file(&memory) == 1);
    unprivileged user;
    std::size_t size = sizeof(words);
    KCHECK_EQ(old_sysctl(name, 2, words, &size, nullptr, 0, nullptr), 0);
    KCHECK_EQ(size, sizeof(words));
    KCHECK_EQ(words[0] != 0, get_expose_address(&proc0) != 0);
    // Byte offsets 40 and 56 of the first record, behind the leading word, are words[11] and
    // words[15].
    KCHECK_EQ(words[1 + 40 / 4], FREAD | FWRITE);
    KCHECK_EQ(words[1 + 56 / 4], 1);
    // Four bytes short, the second record is left out whole, and size tells what fitted, not what
    // is needed.
    size = sizeof(words) - 4;
    KCHECK_EQ(old_sysctl(name, 2, words, &size, nullptr, 0, nullptr), ENOMEM);
    KCHECK_EQ(size, 4 + sizeof(file));
}
