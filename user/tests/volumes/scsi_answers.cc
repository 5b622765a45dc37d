/* Commands for a disk, whose answers are printed as they are, for whoever else can read them. */
#include "abi/disk.h"
#include "abi/scsi.h"
#include "check.h"
#include <errno.h>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

// Sends SCSI commands from a table straight to a disk and checks that each ends as the table says.
// What comes back is printed in hexadecimal: the data where a command worked, the sense bytes
// where it failed. At the end an ordinary read of the bad sector has to fail as well.
static constexpr unsigned BAD_SECTOR = 0x1234; /* whoever starts this has the disk fail there */

static unsigned char data[512];

static void print_bytes(const char *name, const unsigned char *bytes, unsigned length)
{
    // Each byte takes a space and two digits, so 48 bytes fill all but the terminator; whatever is
    // longer is cut there.
    char text[3 * 48 + 1];
    char *to = text;
    for (unsigned i = 0; i < length && i < 48; i++) {
        *to++ = ' ';
        *to++ = "0123456789abcdef"[bytes[i] >> 4];
        *to++ = "0123456789abcdef"[bytes[i] & 15];
    }
    *to = '\0';
    print(name, ":", text);
}

int main()
{
    // The sector stands in bytes 2 to 5, highest byte first: 0x1234 becomes 0x12 and 0x34 in the
    // last two.
    static constexpr struct {
        const char *name;
        unsigned char command[10];
        unsigned char length;
        unsigned char outcome;
    } commands[] = {
        {"inquiry", {0x12, 0, 0, 0, 36}, 6, SCSI_REQUEST_OK},
        {"page that is not there", {0x12, 1, 0x99, 0, 36}, 6, SCSI_REQUEST_SENSE},
        {"log that is not kept", {0x4d, 0, 0, 0, 0, 0, 0, 0, 36}, 10, SCSI_REQUEST_SENSE},
        {"sector beyond the end", {0x28, 0, 0x7f, 0, 0, 0, 0, 0, 1}, 10, SCSI_REQUEST_SENSE},
        {"bad sector",
         {0x28, 0, 0, 0, BAD_SECTOR >> 8, BAD_SECTOR & 0xff, 0, 0, 1},
         10,
         SCSI_REQUEST_SENSE},
    };
    constexpr dev_t WHOLE_DISK = 8 << 8 | 2; /* sd0 */
    CHECK(mknod("disk", S_IFCHR | 0600, WHOLE_DISK) == 0);
    const int fd = open("disk", O_RDONLY);
    CHECK(fd >= 0);

    for (const auto &c : commands) {
        scsi_request request = {.flags = SCSI_REQUEST_READ,
                                .timeout = 10000,
                                .cmdlen = c.length,
                                .databuf = std::uint32_t(reinterpret_cast<std::uintptr_t>(data)),
                                .datalen = sizeof(data)};
        for (unsigned i = 0; i < c.length; i++)
            request.cmd[i] = c.command[i];
        // The ioctl succeeds even when the disk reports an error; how the command itself ended is
        // in retsts.
        CHECK(ioctl(fd, SCIOC_COMMAND, &request) == 0);
        CHECK(request.retsts == c.outcome);
        if (request.retsts == SCSI_REQUEST_OK)
            print_bytes(c.name, data, request.datalen_used);
        else
            print_bytes(c.name, request.sense, request.senselen_used);
    }
    /* Of a failure of its own the kernel says on the console what it has read from the answer. */
    CHECK(lseek(fd, BAD_SECTOR * sizeof(data), 0) == BAD_SECTOR * sizeof(data));
    // The buffer is one sector long, so this asks for the failing sector alone.
    CHECK(read(fd, data, sizeof(data)) == -1 && errno == EIO);
    CHECK(close(fd) == 0);
    CHECK(unlink("disk") == 0);
    return failed_checks != 0;
}
