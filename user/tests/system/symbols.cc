/* The symbol device: as a file that is read and mapped, and by its questions. */
#include "abi/ksyms.h"
#include "check.h"
#include "on_disk.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/stat.h>

// Reads the kernel's symbol table through its device and checks that the ways to get at it agree:
// read(), the size from fstat(), the ioctl() requests and a mapping. The test runs on the disk,
// makes the device nodes, copies the table into a file and then hands the open descriptor and the
// size to the two other functions. They share one large buffer, whose contents do not survive from
// one step to the next.
static constexpr unsigned MAJOR = 76;
static char buffer[65536];

static void questions(int fd, unsigned size)
{
    int told = 0;
    CHECK(ioctl(fd, KSYMS_GETSIZE, &told) == 0 && unsigned(told) == size);

    ksyms_gvalue value = {as_user_ptr("printf")};
    ksyms_gsymbol symbol = {as_user_ptr("printf")};
    // The answer is an address in the kernel, which lies in the upper half of the address space.
    CHECK(ioctl(fd, KSYMS_GETVALUE, &value) == 0 && value.kv_value >= 0x80000000);
    CHECK(ioctl(fd, KSYMS_GETSYMBOL, &symbol) == 0 && symbol.kg_sym.st_value == value.kv_value);

    vaddr_t word = 0;
    const ksyms_ogsymbol old = {as_user_ptr("printf"), as_user_ptr(&word)};
    // The old request stores its result through a pointer in the structure, which can therefore be
    // const.
    CHECK(ioctl(fd, KSYMS_GETVALUE_OLD, &old) == 0 && word == value.kv_value);

    /* Of a single file: only the symbol as a whole is told. */
    value.kv_name = symbol.kg_name = as_user_ptr("ksymsread");
    CHECK(ioctl(fd, KSYMS_GETVALUE, &value) == -1 && errno == ENOENT);
    CHECK(ioctl(fd, KSYMS_GETSYMBOL, &symbol) == 0 && symbol.kg_sym.st_value >= 0x80000000);

    memset(buffer, 'x', sizeof(buffer) - 1);
    for (const char *name : {"no such symbol", static_cast<const char *>(buffer)}) {
        // The second name has at least 65535 characters and must be refused for its length, not
        // reported as missing.
        value.kv_name = as_user_ptr(name);
        CHECK(ioctl(fd, KSYMS_GETVALUE, &value) == -1 &&
              errno == (name == buffer ? ENAMETOOLONG : ENOENT));
    }
    CHECK(ioctl(fd, 0x20006c09, nullptr) == -1 && errno == ENOTTY);
}

static void mapping(int fd, unsigned size)
{
    // Rounds up to whole units of 8192 bytes: 100000 becomes 106496.
    const unsigned rounded = (size + 8191) & ~8191u;
    const auto file =
        static_cast<const char *>(mmap(nullptr, rounded, PROT_READ, MAP_SHARED, fd, 0));
    CHECK(file != MAP_FAILED && memcmp(file, "\177ELF", 4) == 0);
    CHECK(pread(fd, buffer, 100, size - 100) == 100);
    // The end is compared as well, where the last page is only partly filled unless the size is a
    // multiple of 8192.
    CHECK(memcmp(file + size - 100, buffer, 100) == 0);
    CHECK(munmap(const_cast<char *>(file), rounded) == 0);
    // One unit beyond the end must be refused, and so must a mapping that can be written.
    CHECK(mmap(nullptr, rounded + 8192, PROT_READ, MAP_SHARED, fd, 0) == MAP_FAILED);
    CHECK(mmap(nullptr, rounded, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0) == MAP_FAILED);
}

static int test()
{
    // The nodes may be left from an earlier run.
    CHECK(mknod("/dev/ksyms", S_IFCHR | 0440, MAJOR << 8) == 0 || errno == EEXIST);
    CHECK(mknod("/dev/ksyms1", S_IFCHR | 0440, MAJOR << 8 | 1) == 0 || errno == EEXIST);
    CHECK(open("/dev/ksyms1", O_RDONLY) == -1 && errno == ENXIO);

    const int fd = open("/dev/ksyms", O_RDONLY), other = open("/dev/ksyms", O_RDONLY);
    struct stat status, same;
    // Two opens must show the same table, and closing one must not disturb the other.
    CHECK(fstat(fd, &status) == 0 && fstat(other, &same) == 0 && status.st_gen == same.st_gen);
    CHECK((status.st_mode & S_IFMT) == S_IFCHR && status.st_size > 100000 && close(other) == 0);

    /* A copy for the tools of this machine. */
    const int copy = open("ksyms", O_CREAT | O_TRUNC | O_WRONLY, 0600);
    ssize_t length;
    while ((length = read(fd, buffer, sizeof(buffer))) > 0)
        CHECK(write(copy, buffer, length) == length);
    // A length of 0 means the end and not an error, and the position shows that exactly the
    // promised number of bytes came.
    CHECK(length == 0 && lseek(fd, 0, SEEK_CUR) == status.st_size && close(copy) == 0);

    CHECK(lseek(fd, 0, SEEK_END) == status.st_size && lseek(fd, -1, SEEK_SET) == -1);
    CHECK(write(fd, buffer, 1) == -1);
    questions(fd, status.st_size);
    mapping(fd, status.st_size);
    CHECK(close(fd) == 0);
    return 0;
}

int main()
{
    return run_on_disk(test);
}
