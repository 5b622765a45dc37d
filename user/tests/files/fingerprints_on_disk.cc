/* The device that fingerprints are loaded through, and how long the kernel remembers them. */
#include "abi/veriexec.h"
#include "as_user.h"
#include "on_disk.h"
#include "settings.h"
#include <fcntl.h>
#include <stdio.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/sysctl.h>
#include <time.h>

// Drives the veriexec device of NetBSD with the files a and b on a volume at /mnt. Requests go
// through ask(), which wraps the keys into a property list, opens the device, sends one command
// and closes it; the reply to a query or dump is kept in one shared buffer for the tests to
// search. The tests run in a fixed order and reuse the same files, so entries of one must be gone
// before the next loads its own. Messages are checked by counting them in the log before and after
// a call. At the end main checks that no table has outlived the volume.
constexpr char DEVICE[] = "/dev/veriexec";

/* Fingerprints of 31, 32 and 48 bytes, which no file here has. */
#define BYTES_30 "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA"
// Four base64 letters carry three bytes, and each "=" takes one away: 30 + 1 bytes here, 30 + 2
// and 30 + 18 in the next two.
#define SHORT    BYTES_30 "AA=="
#define SHA256   BYTES_30 "AAA="
#define SHA384   BYTES_30 "AAAAAAAAAAAAAAAAAAAAAAAA"

// The macros join string literals, so the path must be one; where it is computed, "%s" stands in
// for it and snprintf fills it in.
#define FILE_KEY(path) "<key>file</key><string>" path "</string>"
#define FINGERPRINT(type, bytes)                                                                   \
    "<key>fp-type</key><string>" type "</string><key>fp</key><data>" bytes "</data>"
#define TYPE(number) "<key>entry-type</key><integer>" number "</integer>"
#define KEEP         "<key>keep-filename</key><true/>"
#define EVALUATE     "<key>eval-on-load</key><true/>"

// Holds the reply to the last query or dump that succeeded. A refused one leaves the older text,
// so the error has to be looked at first.
static char answer[4096];

/* 0 or the error number. What the kernel answers comes in memory of its own. */
static int ask(unsigned long command, const char *keys, int mode = O_RDWR)
{
    char text[2048];
    const int length =
        snprintf(text, sizeof(text), "<plist version=\"1.0\"><dict>%s</dict></plist>", keys);
    prop_xml_ref ref = {unsigned(reinterpret_cast<std::uintptr_t>(text)), unsigned(length)};
    const int fd = open(DEVICE, mode);
    CHECK(fd >= 0);
    // errno is taken before close can change it.
    const int error = ioctl(fd, command, &ref) == 0 ? 0 : errno;
    // The device takes one user at a time, as refuse_nonsense checks, so the next request would
    // get EBUSY if this stayed open.
    CHECK(close(fd) == 0);
    if (error == 0 && (command == VERIEXEC_QUERY || command == VERIEXEC_DUMP)) {
        // ref carried the request in and now tells where the reply lies. It is copied and unmapped
        // here, since the address is lost on return.
        auto *reply = reinterpret_cast<char *>(ref.pxr_addr);
        CHECK(ref.pxr_len <= sizeof(answer));
        strlcpy(answer, reply, sizeof(answer));
        CHECK(munmap(reply, ref.pxr_len) == 0);
    }
    return error;
}

static int load(const char *keys)
{
    return ask(VERIEXEC_LOAD, keys);
}

static bool is_listed(const char *keys)
{
    const int error = ask(VERIEXEC_QUERY, keys);
    // Not being listed is an answer; another error counts as a failed check.
    CHECK(error == 0 || error == ENOENT);
    return error == 0;
}

static bool has_status(char status)
{
    // This must match the layout of the reply, line break and tab included. In these tests the
    // digit is 0 as long as nothing is known about the content, and 2 after a read has found that
    // it does not match.
    char text[] = "<key>status</key>\n\t<integer>0x?</integer>";
    *strchr(text, '?') = status;
    return ask(VERIEXEC_QUERY, FILE_KEY("/mnt/a")) == 0 && strstr(answer, text);
}

// The content is the path itself, so a and b differ. An existing file is not cut, but overwritten
// from its start.
static void make(const char *path)
{
    const int fd = open(path, O_WRONLY | O_CREAT, 0755);
    CHECK(fd >= 0 && write(fd, path, strlen(path)) > 0 && close(fd) == 0);
}

static void refuse_nonsense()
{
    // 257 is 1 in its low eight bits, and 1 is a type that load_twice uses, so the number must be
    // checked before it is made any smaller.
    static constexpr struct {
        const char *keys;
        int error;
    } cases[] = {
        {"", EINVAL},
        {FILE_KEY("/mnt/absent") FINGERPRINT("sha256", SHA256), ENOENT},
        {FILE_KEY("/mnt") FINGERPRINT("sha256", SHA256), EBADF},
        {FILE_KEY("/mnt/a"), EOPNOTSUPP},
        {FILE_KEY("/mnt/a") FINGERPRINT("md5", SHA256), EOPNOTSUPP},
        {FILE_KEY("/mnt/a") FINGERPRINT("sha256", SHORT), EINVAL},
        {FILE_KEY("/mnt/a") FINGERPRINT("sha384", SHA256), EINVAL},
        {FILE_KEY("/mnt/a") FINGERPRINT("sha256", SHA256) TYPE("8"), EINVAL},
        {FILE_KEY("/mnt/a") FINGERPRINT("sha256", SHA256) TYPE("257"), EINVAL},
    };
    for (const auto &c : cases)
        CHECK(load(c.keys) == c.error);
    // A refused load must leave no entry behind.
    CHECK(!is_listed(FILE_KEY("/mnt/a")));

    // 1024 letters and the zero that the initializer leaves: one byte more than a path may take.
    char path[1025] = {}, too_long[1100];
    memset(path, 'a', sizeof(path) - 1);
    snprintf(too_long, sizeof(too_long), FILE_KEY("%s"), path);
    CHECK(load(too_long) == ENAMETOOLONG && ask(VERIEXEC_QUERY, too_long) == ENAMETOOLONG);

    // What is allowed follows from how the device was opened: loading and flushing need writing,
    // queries and dumps need reading.
    CHECK(ask(VERIEXEC_LOAD, "", O_RDONLY) == EPERM && ask(VERIEXEC_FLUSH, "", O_RDONLY) == EPERM);
    CHECK(ask(VERIEXEC_QUERY, "", O_WRONLY) == EPERM && ask(VERIEXEC_DUMP, "", O_WRONLY) == EPERM);
    CHECK(ask(VERIEXEC_TABLESIZE, "") == 0 && ask(0x20005807, "") == ENODEV);
    const int fd = open(DEVICE, O_RDWR);
    CHECK(fd >= 0 && open(DEVICE, O_RDWR) == -1 && errno == EBUSY && close(fd) == 0);
}

static void load_twice()
{
    constexpr char once[] = FILE_KEY("/mnt/a") FINGERPRINT("SHA256", SHA256) TYPE("4");
    // Loading the same again is no conflict while the file has not been read. Another fingerprint
    // for it is one at once.
    CHECK(load(once) == 0 && load(once) == 0 && has_status('0'));
    CHECK(load(FILE_KEY("/mnt/a") FINGERPRINT("SHA384", SHA384) TYPE("4")) == EEXIST);

    /* Whoever uses the file finds out, and whoever may have changed it makes that worthless. */
    CHECK(close(open("a", O_RDONLY)) == 0 && has_status('2') && load(once) == EEXIST);
    // The entry that was just refused is accepted when it asks to be evaluated on loading.
    CHECK(load(FILE_KEY("/mnt/a") FINGERPRINT("SHA256", SHA256) TYPE("4") EVALUATE) == 0);
    // While a writer has the file open, a read settles nothing, as the content may still change.
    // The status stays 0 until the first read after the writer has closed it.
    const int fd = open("a", O_RDWR);
    CHECK(fd >= 0 && has_status('0'));
    CHECK(close(open("a", O_RDONLY)) == 0 && has_status('0'));
    CHECK(close(fd) == 0 && close(open("a", O_RDONLY)) == 0 && has_status('2'));
    CHECK(truncate("a", 1) == 0 && has_status('0'));
    CHECK(close(open("a", O_RDONLY)) == 0 && has_status('2'));
    // A handle opens the file without any path, and opening it for writing must reset the status
    // just the same.
    char handle[64];
    std::size_t size = sizeof(handle);
    CHECK(getfh("a", handle, &size) == 0 && close(fhopen(handle, size, O_WRONLY)) == 0);
    CHECK(has_status('0'));
    CHECK(ask(VERIEXEC_DELETE, FILE_KEY("/mnt/a")) == 0);

    /* What is not forbidden yet is told. */
    static constexpr const char *alarms[] = {"Incorrect access type. [", "Write access request. ["};
    CHECK(load(FILE_KEY("/mnt/a") FINGERPRINT("SHA256", SHA256) TYPE("1")) == 0);
    // The log keeps older messages, so the difference counts. The one open for reading and writing
    // below must cause both.
    const int told[] = {times_logged(alarms[0]), times_logged(alarms[1])};
    const timespec second = {1, 0};
    nanosleep(&second, nullptr); /* there are only so many a second */
    CHECK(close(open("a", O_RDWR)) == 0);
    CHECK(times_logged(alarms[0]) == told[0] + 1 && times_logged(alarms[1]) == told[1] + 1);

    CHECK(ask(VERIEXEC_DELETE, FILE_KEY("/mnt/a")) == 0 && !is_listed(FILE_KEY("/mnt/a")));
    CHECK(ask(VERIEXEC_DELETE, FILE_KEY("/mnt/a")) == ENOENT);
}

/* Anybody may choose the names that the messages show: they forge no line, and steer no terminal.
 */
static void use_by_strange_names()
{
    static constexpr char name[] = "a\n\33[2J\302\233b";
    // The order matters: the rename gives the listed file the strange name, the open for writing
    // then finds it listed under that name, and the last one removes it through the link "way".
    static constexpr struct {
        int (*use)();
        const char *message;
    } cases[] = {
        {[] { return close(open(name, O_RDONLY)); }, "No entry. [a??[2J??b]"},
        {[] { return rename("a", name); }, "file `a' renamed to non-monitored file `a??[2J??b'"},
        {[] { return close(open(name, O_RDWR)); }, "Write access request. [a??[2J??b, prog="},
        {[] { return unlink("way/a\n\33[2J\302\233b"); }, "Remove request. [way/a??[2J??b, prog="},
    };
    const timespec second = {1, 0};

    make(name);
    CHECK(symlink(".", "way") == 0);
    CHECK(load(FILE_KEY("/mnt/a\n\33[2J\302\233b") FINGERPRINT("\33[2J", SHA256)) == EOPNOTSUPP);
    CHECK(times_logged("type `?[2J' for file `/mnt/a??[2J??b'") > 0);
    CHECK(load(FILE_KEY("/mnt/a") FINGERPRINT("SHA256", SHA256) TYPE("4")) == 0);
    set("kern.veriexec.verbose", 1);
    for (const auto &c : cases) {
        const int told = times_logged(c.message);
        nanosleep(&second, nullptr); /* there are only so many messages a second */
        // The call itself must succeed, since here it is reported and not forbidden, and it must
        // add exactly one message.
        if (c.use() != 0 || times_logged(c.message) != told + 1) {
            print("not logged: ", c.message);
            failed_checks++;
        }
    }
    set("kern.veriexec.verbose", 0);
    CHECK(times_logged("\33") == 0 && times_logged("\302\233") == 0 && unlink("way") == 0);
    // The listed file was renamed and then removed, so the next test needs a new one.
    make("a");
}

/* Nobody hides what becomes of a file by using others, or by asking for what he may not do. */
static void tell_of_changes_in_noise()
{
    constexpr char mismatch[] = "Mismatch. [a]", writes[] = "Write access request. [a, prog=";
    constexpr int often = 5;
    const timespec second = {1, 0};

    CHECK(load(FILE_KEY("/mnt/a") FINGERPRINT("SHA256", SHA256) TYPE("4")) == 0);
    set("kern.veriexec.verbose", 1);
    // Begins a new second, so that messages of the test before do not use up what may be logged in
    // this one.
    nanosleep(&second, nullptr);
    const int mismatches = times_logged(mismatch);
    // b has no entry, so these opens cause messages of their own right before the one that
    // matters.
    for (int i = 0; i < often; i++)
        CHECK(close(open("b", O_RDONLY)) == 0);
    CHECK(close(open("a", O_RDONLY)) == 0 && times_logged(mismatch) == mismatches + 1);

    // User 1 has no right to write a file of mode 0755 that is not his. Such refused attempts must
    // neither reset the status nor use up the message about the real writer below.
    for (int i = 0; i < often; i++)
        expect_error(1, "write", [] { return open("a", O_WRONLY); }, EACCES);
    CHECK(has_status('2'));
    const int written = times_logged(writes);
    CHECK(close(open("a", O_RDWR)) == 0 && times_logged(writes) == written + 1 && has_status('0'));
    set("kern.veriexec.verbose", 0);
    CHECK(ask(VERIEXEC_DELETE, FILE_KEY("/mnt/a")) == 0);
}

/* As long as the file is there, by whatever name. */
static void remember()
{
    // 48 bytes and 16 more are the 64 of SHA-512. KEEP makes the names appear in a dump, where the
    // steps below look for them.
    CHECK(load(FILE_KEY("/mnt/a") FINGERPRINT("sha512", SHA384 "AAAAAAAAAAAAAAAAAAAAAA==") KEEP) ==
          0);
    CHECK(load(FILE_KEY("/mnt/b") FINGERPRINT("sha384", SHA384) KEEP) == 0);
    CHECK(ask(VERIEXEC_DUMP, "") == 0 && strstr(answer, "/mnt/a") && strstr(answer, "/mnt/b"));

    // The entry belongs to the file, not to a name: it is found by the second one after the first
    // is gone.
    CHECK(link("a", "second") == 0 && unlink("a") == 0 && is_listed(FILE_KEY("/mnt/second")));
    // A file cannot replace a directory, and the rename that fails must not cost the entry.
    CHECK(mkdir("full", 0755) == 0 && rename("second", "full") == -1 && rename("second", "a") == 0);
    // The file is called a again, but the kept name was dropped when the names changed and does
    // not come back.
    CHECK(ask(VERIEXEC_DUMP, "") == 0 && !strstr(answer, "/mnt/a") && strstr(answer, "/mnt/b"));
    // The old b is replaced and its entry goes with it. What /mnt/b finds now is the SHA512 entry
    // that came along with a.
    CHECK(rename("a", "b") == 0 && ask(VERIEXEC_QUERY, FILE_KEY("/mnt/b")) == 0);
    CHECK(strstr(answer, "SHA512") && ask(VERIEXEC_DUMP, "") == 0 && !strstr(answer, "/mnt"));
    CHECK(unlink("b") == 0);
    make("b"); /* most likely in its place */
    CHECK(!is_listed(FILE_KEY("/mnt/b")) && rmdir("full") == 0);
}

/* The settings show a table for each mount that has any. */
static int count_tables(long long *entries)
{
    int path[CTL_MAXNAME];
    sysctlnode node, tables[8], values[8];
    // Below this setting is a node for each table with three values, the third being its number of
    // entries. The front of the path stays, and its last two numbers are replaced for each table.
    const int length = find_setting("kern.veriexec.count", path, &node);
    const int count = list_settings(path, length, tables, 8);
    *entries = 0;
    for (int i = 0; i < count; i++) {
        path[length] = tables[i].sysctl_num;
        CHECK(list_settings(path, length + 1, values, 8) == 3);
        long long number;
        std::size_t size = sizeof(number);
        path[length + 1] = values[2].sysctl_num;
        CHECK(sysctl(path, length + 2, &number, &size, nullptr, 0) == 0);
        *entries += number;
    }
    return count;
}

static void forget()
{
    long long entries;
    // remember has left no entry, but an empty table stays until it is deleted below.
    CHECK(count_tables(&entries) == 1 && entries == 0);
    for (const char *keys : {FILE_KEY("/mnt/a") FINGERPRINT("sha256", SHA256),
                             FILE_KEY("/mnt/b") FINGERPRINT("sha256", SHA256)})
        CHECK(load(keys) == 0);
    CHECK(count_tables(&entries) == 1 && entries == 2);
    // Naming the mount point instead of a file drops the whole table, so the second time there is
    // nothing to find.
    CHECK(ask(VERIEXEC_DELETE, FILE_KEY("/mnt")) == 0 && !is_listed(FILE_KEY("/mnt/a")));
    CHECK(ask(VERIEXEC_DELETE, FILE_KEY("/mnt")) == ENOENT && count_tables(&entries) == 0);
    CHECK(load(FILE_KEY("/mnt/a") FINGERPRINT("sha256", SHA256)) == 0);
    CHECK(ask(VERIEXEC_FLUSH, "") == 0 && !is_listed(FILE_KEY("/mnt/a")));

    /* Some are left when the volume goes. */
    CHECK(load(FILE_KEY("/mnt/a") FINGERPRINT("sha256", SHA256)) == 0);
}

static int try_device()
{
    make("a");
    make("b");
    refuse_nonsense();
    load_twice();
    use_by_strange_names();
    tell_of_changes_in_noise();
    remember();
    // remember has renamed a over b and removed it, and forget needs both.
    make("a");
    forget();
    return 0;
}

int main()
{
    // Fails if the node exists already, so it has to be removed again at the end.
    CHECK(mknod(DEVICE, S_IFCHR | 0600, 170 << 8) == 0);
    const int status = run_on_disk(try_device);
    long long entries;
    // forget ends with one entry loaded. With the volume gone, its table must be gone too.
    CHECK(count_tables(&entries) == 0 && unlink(DEVICE) == 0);
    return status || failed_checks;
}
