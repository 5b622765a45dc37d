/* What programs of earlier releases ask of terminals, sockets, devices and modules. */
#include "abi/old_records.h"
#include "abi/rndio.h"
#include "as_user.h"
#include "loopback.h"
#include <fcntl.h>
#include <initializer_list>
#include <pty.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/module.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/swap.h>
#include <sys/sysctl.h>
#include <sys/time.h>
#include <sys/un.h>
#include <termios.h>

extern "C" {
// Only the calls with an entry point of their own are declared here. The other old requests below
// go through today's ioctl, setsockopt, modctl, swapctl and sysctl with old numbers and records.
int compat_43_accept(int fd, void *, socklen_t *);
int compat_43_getpeername(int fd, void *, socklen_t *);
int compat_43_recv(int fd, void *, unsigned, int flags);
int compat_43_recvfrom(int fd, void *, unsigned, int flags, void *, socklen_t *);
int compat_43_send(int fd, const void *, unsigned, int flags);
}

// The number decides what is written at the address passed along: OTIOCGETP fills an sgttyb43,
// OTIOCGETC six characters, OTIOCLGET and OTIOCGETD a 32-bit integer, the last two a ptmget60.
enum : std::uint32_t {
    OTIOCGETP = 0x40067408,
    OTIOCGETC = 0x40067412,
    OTIOCLGET = 0x4004747c,
    OTIOCGETD = 0x40047400,
    OTIOCPTMGET = 0x40287446,
    OTIOCPTSNAME = 0x40287448,
};

static vaddr_t number(const void *address)
{
    return reinterpret_cast<vaddr_t>(address);
}

// Gets a pair by the old request and leaves both descriptors to the caller, who closes them. The
// names are asked for a second time through the master, and both answers must agree.
static void pseudo_terminals(int *master, int *slave)
{
    const int multiplexer = open("/dev/ptm", O_RDWR);
    ptmget60 pair, names;
    struct stat named, opened;

    CHECK(ioctl(multiplexer, OTIOCPTMGET, &pair) == 0);
    CHECK(ioctl(pair.cfd, OTIOCPTSNAME, &names) == 0);
    CHECK(strcmp(pair.sn, names.sn) == 0 && strcmp(pair.cn, names.cn) == 0);
    CHECK(stat(pair.sn, &named) == 0 && fstat(pair.sfd, &opened) == 0);
    // The name must lead to the very device that the slave descriptor is open on, so the device
    // numbers are compared and not only the names.
    CHECK(named.st_rdev == opened.st_rdev);
    *master = pair.cfd;
    *slave = pair.sfd;
    close(multiplexer);
}

// Puts the local word above the 16 basic flags: local 0x4 with flags 0x18 gives 0x40018. Callers
// mask with 0xff to see the low basic flags alone.
static int flags_of(int fd)
{
    sgttyb43 modes = {};
    std::int32_t local = 0;

    CHECK(ioctl(fd, OTIOCGETP, &modes) == 0 && ioctl(fd, OTIOCLGET, &local) == 0);
    return local << 16 | modes.sg_flags;
}

static void terminals()
{
    int master, slave;
    termios now;
    sgttyb43 modes;
    std::uint8_t characters[6];

    pseudo_terminals(&master, &slave);
    CHECK(tcgetattr(slave, &now) == 0);
    // The old record holds speeds as small codes: 38400 is 15 and 9600 is 13.
    now.c_ispeed = now.c_ospeed = 38400;
    CHECK(tcsetattr(slave, TCSANOW, &now) == 0 && ioctl(slave, OTIOCGETP, &modes) == 0);
    CHECK(modes.sg_ispeed == 15 && modes.sg_ospeed == 15);
    CHECK(modes.sg_erase == now.c_cc[VERASE] && modes.sg_kill == now.c_cc[VKILL]);
    const termios before = now;

    /* Raw, and back. */
    modes.sg_flags = 0x20;
    // Only the input speed changes. The output code is still 15, so the two must come out as 9600
    // and 38400.
    modes.sg_ispeed = 13;
    CHECK(ioctl(slave, OTIOCSETP, &modes) == 0 && tcgetattr(slave, &now) == 0);
    CHECK(now.c_ispeed == 9600 && now.c_ospeed == 38400);
    CHECK((now.c_cflag & (CSIZE | PARENB)) == CS8 && !(now.c_oflag & OPOST));
    // Raw mode turns off line editing, signals and all input flags; IXOFF alone may remain.
    CHECK(!(now.c_lflag & (ICANON | ISIG | IEXTEN)) && !(now.c_iflag & ~IXOFF));
    CHECK((flags_of(slave) & 0xff) == 0x20);
    modes.sg_flags = 0x18; /* lines, with echo, and CR for NL */
    CHECK(ioctl(slave, OTIOCSETN, &modes) == 0 && tcgetattr(slave, &now) == 0);
    CHECK(now.c_lflag & ICANON && now.c_lflag & ECHO && now.c_iflag & ICRNL);
    CHECK(now.c_oflag & ONLCR && (flags_of(slave) & 0xff) == 0x18);
    // This bit of the local word stands for ECHOE. OTIOCLBIC clears the bits it is given and
    // OTIOCLBIS sets them, so it goes off and comes on again.
    const std::int32_t echo_by_erasing = 0x4;
    CHECK(ioctl(slave, OTIOCLBIC, &echo_by_erasing) == 0 && tcgetattr(slave, &now) == 0);
    CHECK(!(now.c_lflag & ECHOE));
    CHECK(ioctl(slave, OTIOCLBIS, &echo_by_erasing) == 0 && tcgetattr(slave, &now) == 0);
    CHECK(now.c_lflag & ECHOE);

    // The changes of mode must not have touched the control characters, so the first is still the
    // interrupt character saved in `before`.
    CHECK(ioctl(slave, OTIOCGETC, characters) == 0 && characters[0] == before.c_cc[VINTR]);
    characters[5] = 0xff;
    CHECK(ioctl(slave, OTIOCSETC, characters) == 0 && tcgetattr(slave, &now) == 0);
    // The last of the six old characters goes to VEOL, and with 0xff there VEOL2 must read 0xff
    // too.
    CHECK(now.c_cc[VEOL] == 0xff && now.c_cc[VEOL2] == 0xff);
    std::int32_t discipline = 0;
    CHECK(ioctl(slave, OTIOCGETD, &discipline) == 0 && discipline == 2);
    CHECK(ioctl(slave, OTIOCSETD, &discipline) == 0);
    close(master);
    close(slave);
}

static void sockets()
{
    constexpr int SO_OTIMESTAMP = 0x400, SO_ORCVTIMEO = 0x1006, LOCAL_OCREDS = 1, on = 1;
    const timeval50 second_and_half = {1, 500000}, tiny = {0, 1}, negative = {-1, 0};
    int ends[2];
    timeval now;
    timeval50 old;
    socklen_t length = sizeof(now);
    char text[4], control[100];
    iovec data = {text, 4};

    CHECK(socketpair(AF_UNIX, SOCK_DGRAM, 0, ends) == 0);
    // Sets the receive limit by its old option number with the 8-byte record; today's SO_RCVTIMEO
    // then has to show the same 1.5 seconds.
    const auto set = [&](const timeval50 &limit) {
        return setsockopt(ends[0], SOL_SOCKET, SO_ORCVTIMEO, &limit, sizeof(limit));
    };
    CHECK(set(second_and_half) == 0);
    CHECK(getsockopt(ends[0], SOL_SOCKET, SO_RCVTIMEO, &now, &length) == 0);
    CHECK(now.tv_sec == 1 && now.tv_usec == 500000);
    // getsockopt writes the length back, so it is set anew before each call.
    length = sizeof(old);
    CHECK(getsockopt(ends[0], SOL_SOCKET, SO_ORCVTIMEO, &old, &length) == 0);
    CHECK(length == 8 && old.tv_sec == 1 && old.tv_usec == 500000);
    // A limit of one microsecond must not be rounded down to 0, which would mean no limit at all:
    // the read below would then never return.
    CHECK(set(negative) == -1 && errno == EDOM && set(tiny) == 0);
    CHECK(read(ends[0], text, 4) == -1 && errno == EAGAIN);

    /* Who sent it, as up to 7.0. */
    CHECK(setsockopt(ends[0], 0, LOCAL_OCREDS, &on, sizeof(on)) == 0);
    CHECK(write(ends[1], "abc", 4) == 4);
    msghdr message = {};
    message.msg_iov = &data;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof(control);
    // The length was the room on the way in and is now what was filled in: at least a header and
    // 24 bytes of credentials.
    CHECK(recvmsg(ends[0], &message, 0) == 4 && message.msg_controllen >= CMSG_LEN(24));
    auto *head = reinterpret_cast<cmsghdr *>(control);
    sockcred70 sender;
    // Copied out, as a plain char buffer need not be aligned for the record.
    memcpy(&sender, CMSG_DATA(head), sizeof(sender));
    CHECK(head->cmsg_type == 4 && sender.sc_uid == getuid() && sender.sc_euid == geteuid());
    close(ends[0]);
    close(ends[1]);

    /* When it came; only in the form that was asked for. */
    have_loopback();
    const int datagrams = socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in own = at(0);
    int is_on = 0;
    CHECK(bind(datagrams, general(own), sizeof(own)) == 0);
    length = sizeof(own);
    // The port is left to the system, so it has to be asked for before the socket can send to
    // itself.
    CHECK(getsockname(datagrams, reinterpret_cast<sockaddr *>(&own), &length) == 0);
    CHECK(setsockopt(datagrams, SOL_SOCKET, SO_OTIMESTAMP, &on, sizeof(on)) == 0);
    length = sizeof(is_on);
    CHECK(getsockopt(datagrams, SOL_SOCKET, SO_OTIMESTAMP, &is_on, &length) == 0 && is_on == 1);
    CHECK(sendto(datagrams, "abc", 4, 0, general(own), sizeof(own)) == 4);
    // The first message left its own length here; without the full room again the time stamp might
    // not fit.
    message.msg_controllen = sizeof(control);
    // Exactly one control message of 8 bytes: a stamp in today's form beside it would make the
    // length larger.
    CHECK(recvmsg(datagrams, &message, 0) == 4 && message.msg_controllen == CMSG_SPACE(8));
    CHECK(head->cmsg_type == 2 && head->cmsg_len == CMSG_LEN(8) &&
          gettimeofday(&now, nullptr) == 0);
    memcpy(&old, CMSG_DATA(head), sizeof(old));
    CHECK(now.tv_sec - old.tv_sec <= 1 && now.tv_sec >= old.tv_sec);
    close(datagrams);
}

/* Addresses begin with their family, in two bytes. */
static void connections()
{
    sockaddr_in where = at(0), old = {};
    socklen_t length = sizeof(where);
    char text[4] = "";
    const int listening = socket(AF_INET, SOCK_STREAM, 0), near = socket(AF_INET, SOCK_STREAM, 0);

    CHECK(bind(listening, general(where), sizeof(where)) == 0 && listen(listening, 1) == 0);
    CHECK(getsockname(listening, reinterpret_cast<sockaddr *>(&where), &length) == 0);
    CHECK(connect(near, general(where), sizeof(where)) == 0);
    const int far = compat_43_accept(listening, &old, &length);
    // The family takes two bytes in the old form, so its upper byte falls where today's record has
    // sin_len, which then reads 0.
    CHECK(far > near && old.sin_len == 0 && old.sin_family == AF_INET);
    CHECK(compat_43_getpeername(near, &old, &length) == 0);
    CHECK(old.sin_len == 0 && old.sin_family == AF_INET && old.sin_port == where.sin_port);
    CHECK(compat_43_send(near, "abc", 4, 0) == 4 && compat_43_recv(far, text, 4, 0) == 4);
    CHECK(strcmp(text, "abc") == 0);
    constexpr linger at_once = {1, 0}; /* so that nothing is left of the connection */
    // With a linger time of 0, close resets the connection instead of ending it in order. `near`
    // is closed before `far`, so the reset ends both sides.
    CHECK(setsockopt(near, SOL_SOCKET, SO_LINGER, &at_once, sizeof(at_once)) == 0);
    for (int fd : {listening, near, far})
        close(fd);

    const int datagrams = socket(AF_INET, SOCK_DGRAM, 0);
    // Takes the port number that the listening socket had; datagrams and streams count their ports
    // apart.
    CHECK(bind(datagrams, general(where), sizeof(where)) == 0);
    CHECK(sendto(datagrams, "abc", 4, 0, general(where), sizeof(where)) == 4);
    length = sizeof(old);
    CHECK(compat_43_recvfrom(datagrams, text, 4, 0, &old, &length) == 4);
    CHECK(old.sin_len == 0 && old.sin_family == AF_INET && old.sin_port == where.sin_port);
    close(datagrams);
}

static void randomness()
{
    constexpr std::uint32_t by_name = 0xc03c5267, list = 0xc1c05266;
    rnd_stats<rnd_user_source> now = {.start = 0, .count = 10};
    static rnd_stats<rnd_user_source50> old;
    rnd_stats_by_name<rnd_user_source50> one = {};

    // The node is made for this check and removed at the end: major number 39, minor 0. Making it
    // takes the superuser.
    CHECK(mknod("/dev/chance", S_IFCHR | 0600, 39 << 8) == 0);
    const int fd = open("/dev/chance", O_RDWR);
    old.count = 10;
    // Both lists start at source 0 and ask for ten, so they can be compared entry by entry.
    CHECK(ioctl(fd, RNDIOC_SRCSTATS, &now) == 0 && ioctl(fd, list, &old) == 0);
    CHECK(old.count == now.count && now.count > 0);
    CHECK(strcmp(old.source[0].name, now.source[0].name) == 0);
    CHECK(old.source[0].numbers[1] == now.source[0].type && old.source[0].spare[0] == 0);
    memcpy(one.name, now.source[0].name, sizeof(one.name));
    CHECK(ioctl(fd, by_name, &one) == 0 && strcmp(one.source.name, one.name) == 0);
    // One more than the ten records there is room for; it must be refused, not cut down.
    old.count = 11;
    CHECK(ioctl(fd, list, &old) == -1 && errno == EINVAL);
    old.count = 10;
    old.start = 1000;
    // Starting behind the last source is no error but gives none. The first name was filled by the
    // earlier list, so finding it empty shows that old entries are cleared.
    CHECK(ioctl(fd, list, &old) == 0 && old.count == 0 && old.source[0].name[0] == '\0');
    close(fd);
    unlink("/dev/chance");
}

static void clocks()
{
    constexpr std::uint32_t adjust = 0xc0084302, unknown = 0xc0084310;
    // Neither value can be a real rest here, so zeros afterwards must have been written by the
    // call.
    timeval50 rest = {-1, -1};
    // Two addresses: the new adjustment, null to ask only, and the place for what is left of the
    // last one. Nothing is under way, so that is 0.
    const timeval50 *request[2] = {nullptr, &rest};

    CHECK(mknod("/dev/clock", S_IFCHR | 0600, 69 << 8) == 0);
    const int fd = open("/dev/clock", O_RDWR);
    if (fd >= 0) {
        CHECK(ioctl(fd, adjust, request) == 0 && rest.tv_sec == 0 && rest.tv_usec == 0);
        CHECK(ioctl(fd, unknown, request) == -1 && errno == ENOTTY);
        close(fd);
    } else {
        print("no clock device: ", errno);
        failed_checks++;
    }
    unlink("/dev/clock");
}

static void modules()
{
    static modstat80 list[64];
    iovec room = {list, sizeof(list)};
    int found = 0;

    // The length in `room` is the space on the way in and the size of the whole list on the way
    // out, always whole records.
    CHECK(modctl(2, &room) == 0 && room.iov_len % sizeof(modstat80) == 0);
    // Adds 1 only if the name and the list of required modules both match, so the module must be
    // there exactly once.
    for (unsigned i = 0; i < room.iov_len / sizeof(modstat80); i++)
        if (strcmp(list[i].ms_name, "compat_43") == 0)
            found += strcmp(list[i].ms_required, "compat_sysctl_09_43,compat_util,compat_60") == 0;
    CHECK(found == 1);
    // Marks the second record. With room for one, the call must report the full length again, yet
    // leave the mark alone.
    list[1].ms_name[0] = 'x';
    const unsigned all = room.iov_len;
    room.iov_len = sizeof(modstat80);
    CHECK(modctl(2, &room) == 0 && room.iov_len == all && list[1].ms_name[0] == 'x');
    CHECK(modctl(7, &room) == -1 && errno == EINVAL);
}

/* A module takes all with it when it goes, and brings it back. */
static void without_module()
{
    const modctl_load again = {number("compat_50"), MODCTL_LOAD_FORCE, 0, 0};
    const timeval50 second = {1, 0};
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    // Returns 0 or the error, so that one comparison tells both whether it worked and why not.
    const auto set = [&] {
        return setsockopt(fd, SOL_SOCKET, 0x1006, &second, sizeof(second)) == 0 ? 0 : errno;
    };

    // compat_43, found in the list by modules(), requires compat_60, which therefore cannot go
    // while the other is loaded.
    CHECK(set() == 0 && modctl(MODCTL_UNLOAD, "compat_60") == -1 && errno == EBUSY);
    CHECK(modctl(MODCTL_UNLOAD, "compat_50") == 0);
    // The socket option and the swap request both came with the module, and each must now be
    // unknown, with the error of its own call.
    CHECK(set() == ENOPROTOOPT && swapctl(SWAPCTL_STATS50, nullptr, 0) == -1 && errno == ENOSYS);
    // The whole system shares the modules, so the old calls stay gone for everybody until this
    // load succeeds.
    CHECK(modctl(MODCTL_LOAD, &again) == 0);
    CHECK(set() == 0 && swapctl(SWAPCTL_STATS50, nullptr, 0) == 0);
    close(fd);
}

static void settings()
{
    // The old record in fixed widths: 4 + 16 + 3 * 4 + 2 * 4 = 40 bytes.
    struct {
        std::uint32_t operations;
        char name[16];
        std::int32_t number, references, flags;
        std::uint32_t mountroot, next;
    } type;
    timeval50 boot;
    std::size_t size = sizeof(type);
    // The last number chooses the file system type; 2 has to be nfs.
    int path[] = {CTL_VFS, 0, 2, 2};

    static_assert(sizeof(type) == 40);
    CHECK(sysctl(path, 4, &type, &size, nullptr, 0) == 0 && size == 40);
    CHECK(strcmp(type.name, "nfs") == 0 && type.number == 2);
    for (int missing : {0, 8, 10}) {
        path[3] = missing;
        CHECK(sysctl(path, 4, &type, &size, nullptr, 0) == -1 && errno == EOPNOTSUPP);
    }
    // Without the last number the path stops at a node that holds further ones, which has no value
    // of its own.
    CHECK(sysctl(path, 3, &type, &size, nullptr, 0) == -1 && errno == ENOTDIR);
    path[2] = 1;
    int most = 0;
    size = sizeof(most);
    CHECK(sysctl(path, 3, &most, &size, nullptr, 0) == 0 && most == 10);
    const int boot_path[] = {CTL_KERN, 21};
    size = sizeof(boot);
    // The boot time must come in the old 8 bytes, and not as zeros.
    CHECK(sysctl(boot_path, 2, &boot, &size, nullptr, 0) == 0 && size == 8 && boot.tv_sec != 0);
}

int main()
{
    terminals();
    sockets();
    connections();
    randomness();
    clocks();
    modules();
    // Unloads compat_50 for a moment, so it has to stay behind sockets(), and nothing that needs
    // the module may run beside it.
    without_module();
    settings();
    return failed_checks != 0;
}
