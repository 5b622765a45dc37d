/*
 * The sysctl tree as programs use it: every node that there is, and nodes of their own, about
 * which the kernel must believe nothing.
 */
#include "abi/sysctl.h"
#include "check.h"
#include <errno.h>
#include <initializer_list>
#include <string.h>
#include <sys/sysctl.h>
#include <sys/wait.h>
#include <unistd.h>

constexpr unsigned STACK_TOP = 0x7fff8000; /* nothing is mapped from here on */
constexpr int OWN = 50;                    /* the number of this program's node below "vendor" */

/* 0 or the error number. */
template <class... Number>
static int request(void *old, std::size_t size, const void *fresh, std::size_t length,
                   Number... path)
{
    const int name[] = {path...};
    return sysctl(name, sizeof...(path), old, &size, fresh, length) ? errno : 0;
}

static int read_own(void *value, std::size_t size)
{
    return request(value, size, nullptr, 0, CTL_VENDOR, OWN);
}

/* Read all that lies below a path, and count it. */
static int read_all(int *name, unsigned length)
{
    static char value[32768];
    sysctlnode children[160], query = {};
    std::size_t size = sizeof(children);
    query.sysctl_flags = SYSCTL_VERSION;
    name[length] = CTL_QUERY;
    CHECK(sysctl(name, length + 1, children, &size, &query, sizeof(query)) == 0);

    int values = 0;
    for (unsigned i = 0; i < size / sizeof(sysctlnode); i++) {
        name[length] = children[i].sysctl_num;
        if ((children[i].sysctl_flags & SYSCTL_TYPEMASK) == CTLTYPE_NODE) {
            values += read_all(name, length + 1);
            continue;
        }
        std::size_t room = sizeof(value);
        const bool done = sysctl(name, length + 1, value, &room, nullptr, 0) == 0;
        const unsigned type = children[i].sysctl_flags & SYSCTL_TYPEMASK;
        const bool list = type == CTLTYPE_STRING || type == CTLTYPE_STRUCT;
        /*
         * Lists may be empty, some values want more numbers behind their own, and this machine
         * has not all that others have.
         */
        if (done ? room == 0 && !list
                 : errno != EINVAL && errno != ENOTDIR && errno != EOPNOTSUPP) {
            print(children[i].sysctl_name, ": error ", errno);
            CHECK(!"every value can be read");
        }
        values++;
    }
    return values;
}

/* The program's node, or one of the same number below the path that is given. */
template <class... Number>
static int create(unsigned type, const void *value, std::size_t size, Number... above)
{
    sysctlnode node = {};
    node.sysctl_flags = SYSCTL_VERSION | type;
    node.sysctl_num = OWN;
    memcpy(node.sysctl_name, "own", 4);
    node.sysctl_size = size;
    node.sysctl_data = const_cast<void *>(value);
    return request(nullptr, 0, &node, sizeof(node), CTL_VENDOR, above..., CTL_CREATE);
}

template <class... Number>
static int destroy(Number... above)
{
    sysctlnode node = {};
    node.sysctl_flags = SYSCTL_VERSION;
    node.sysctl_num = OWN;
    return request(nullptr, 0, &node, sizeof(node), CTL_VENDOR, above..., CTL_DESTROY);
}

/* Without a copy of its own, a node's value lies where the program says it does. */
static void name_bad_addresses()
{
    char text[64];
    for (unsigned address : {0x10u, STACK_TOP, 0x9ffffff0u, 0xfffffffcu}) {
        for (unsigned type : {CTLTYPE_STRING, CTLTYPE_STRUCT}) {
            CHECK(create(type, reinterpret_cast<void *>(address), sizeof(text)) == 0);
            CHECK(read_own(text, sizeof(text)) == EFAULT);
            CHECK(destroy() == 0);
        }
    }
}

/* Or one while only half of the old one can be told. */
static void write_half_a_value()
{
    const std::uint64_t first = 0x1122334455667788;
    std::uint64_t now = 0;
    auto *half = reinterpret_cast<void *>(STACK_TOP - 4);
    CHECK(create(CTLTYPE_QUAD | CTLFLAG_OWNDATA | CTLFLAG_READWRITE, &first, 8) == 0);
    CHECK(request(nullptr, 0, half, sizeof(now), CTL_VENDOR, OWN) == EFAULT);
    CHECK(request(half, sizeof(now), &now, sizeof(now), CTL_VENDOR, OWN) == EFAULT);
    CHECK(read_own(&now, sizeof(now)) == 0 && now == first);
    CHECK(destroy() == 0);
}

static void ask_without_privileges()
{
    const int value = 7;
    CHECK(create(CTLTYPE_INT | CTLFLAG_OWNDATA | CTLFLAG_READWRITE | CTLFLAG_PRIVATE, &value, 4) ==
          0);
    if (started(fork()) == 0) {
        int now = 0;
        CHECK(setuid(1000) == 0);
        CHECK(read_own(&now, sizeof(now)) == EPERM && now == 0);
        CHECK(request(nullptr, 0, &value, sizeof(value), CTL_VENDOR, OWN) == EPERM);
        CHECK(request(nullptr, 0, "mine", 5, CTL_KERN, 10) == EPERM);
        CHECK(destroy() == EPERM);
        _exit(failed_checks);
    }
    int status;
    CHECK(wait(&status) > 0 && status == 0);
    CHECK(destroy() == 0);
}

/* What lies below a private node is as private, whatever it says itself. */
static void pass_through_private_node()
{
    const int value = 7;
    CHECK(create(CTLTYPE_NODE | CTLFLAG_READWRITE | CTLFLAG_PRIVATE, nullptr, 0) == 0);
    CHECK(create(CTLTYPE_INT | CTLFLAG_OWNDATA, &value, sizeof(value), OWN) == 0);
    for (const uid_t uid : {0, 1000}) {
        const pid_t pid = started(fork());
        if (pid == 0) {
            int now = 0;
            setuid(uid);
            _exit(request(&now, sizeof(now), nullptr, 0, CTL_VENDOR, OWN, OWN));
        }
        int status = -1;
        CHECK(waitpid(pid, &status, 0) == pid && WIFEXITED(status));
        CHECK(WEXITSTATUS(status) == (uid == 0 ? 0 : EPERM));
    }
    CHECK(destroy(OWN) == 0);
    CHECK(destroy() == 0);
}

int main()
{
    int name[CTL_MAXNAME + 1];
    print(read_all(name, 0), " values");
    name_bad_addresses();
    write_half_a_value();
    ask_without_privileges();
    pass_through_private_node();

    /* The kernel's own part of the tree is closed. */
    sysctlnode node = {};
    node.sysctl_flags = SYSCTL_VERSION | CTLTYPE_INT | CTLFLAG_IMMEDIATE;
    node.sysctl_num = CTL_CREATE;
    memcpy(node.sysctl_name, "mine", 5);
    CHECK(request(nullptr, 0, &node, sizeof(node), CTL_KERN, CTL_CREATE) == EPERM);
    CHECK(find_setting("vfs.namecache_stats", name, &node) == 2);
    CHECK(node.sysctl_flags & CTLFLAG_PERMANENT);
    return failed_checks != 0;
}
