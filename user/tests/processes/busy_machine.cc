/*
 * One ordinary user runs a web server, a database, a script with hundreds of jobs and a server of
 * terminals, all at the same time. The customers are another user's, who has processes of his own
 * besides, and the superuser still has what he needs.
 */
#include "children.h"
#include "connection.h"
#include <fcntl.h>
#include <initializer_list>
#include <pty.h>
#include <sys/resource.h>

static constexpr uid_t OWNER = 1000, CUSTOMER = 1001;

static int ready[2], closing_time[2];

static void await_closing_time()
{
    char byte;
    CHECK(read(closing_time[0], &byte, 1) == 0);
}

/* With limits as high as the superuser can set them. It stays with all that it has. */
template <class Deed>
static pid_t program_of(uid_t uid, Deed deed)
{
    return in_child([&] {
        close(closing_time[1]);
        for (const int resource : {RLIMIT_NPROC, RLIMIT_NOFILE}) {
            rlimit limit;
            CHECK(getrlimit(resource, &limit) == 0);
            limit.rlim_cur = limit.rlim_max;
            CHECK(setrlimit(resource, &limit) == 0);
        }
        CHECK(setuid(uid) == 0);
        deed();
        write(ready[1], "", 1);
        if (failed_checks == 0)
            await_closing_time();
        for (int status; wait(&status) > 0;)
            CHECK(status == 0);
    });
}

static void have_jobs(int count)
{
    for (pid_t pid; count > 0 && failed_checks == 0; count--) {
        CHECK((pid = fork()) != -1);
        if (pid == 0) {
            await_closing_time();
            _exit(0);
        }
    }
}

/* With some files open for each of the customers, who get what the last one begins with. */
static void serve(int listener, int customers, int files)
{
    for (; customers > 0 && failed_checks == 0; customers--) {
        const int customer = accept(listener, nullptr, nullptr);
        int file = -1;
        char byte;
        for (int i = 0; i < files; i++)
            CHECK((file = open("/bin/busy_machine", O_RDONLY)) != -1);
        CHECK(read(file, &byte, 1) == 1 && write(customer, &byte, 1) == 1);
    }
}

static void visit(const sockaddr_in &server, int times)
{
    for (char byte; times > 0 && failed_checks == 0; times--)
        CHECK(read(connect_to(server), &byte, 1) == 1 && byte == 0x7f);
}

static void have_sessions(int count)
{
    for (; count > 0 && failed_checks == 0; count--) {
        int master = -1, slave = -1;
        char prompt;
        CHECK(openpty(&master, &slave, nullptr, nullptr, nullptr) == 0);
        const pid_t pid = fork();
        CHECK(pid != -1);
        if (pid == 0) {
            CHECK(setsid() == getpid() && ioctl(slave, TIOCSCTTY, 0) == 0);
            CHECK(write(slave, "$", 1) == 1);
            await_closing_time();
            _exit(failed_checks != 0);
        }
        close(slave);
        CHECK(read(master, &prompt, 1) == 1 && prompt == '$');
    }
}

int main()
{
    static constexpr int PAGES = 300, QUERIES = 70, TABLES = 6;
    sockaddr_in web, database;

    have_loopback();
    CHECK(pipe(ready) == 0 && pipe(closing_time) == 0);
    const int for_web = make_listener(&web), for_database = make_listener(&database);
    const pid_t programs[] = {
        program_of(OWNER, [=] { serve(for_web, PAGES, 1); }),
        program_of(OWNER, [=] { serve(for_database, QUERIES, TABLES); }),
        program_of(OWNER, [] { have_jobs(300); }),
        program_of(OWNER, [] { have_sessions(40); }),
        program_of(CUSTOMER, [&] { visit(web, PAGES); }),
        program_of(CUSTOMER, [&] { visit(database, QUERIES); }),
        program_of(CUSTOMER, [] { have_jobs(100); }),
    };
    char byte;
    for (unsigned i = 0; i < sizeof(programs) / sizeof(programs[0]); i++)
        CHECK(read(ready[0], &byte, 1) == 1);
    const pid_t last = program_of(0, [] {
        have_jobs(25);
        have_sessions(5);
        for (int i = 0; i < 80; i++)
            CHECK(open("/dev/null", O_RDWR) != -1);
    });
    CHECK(read(ready[0], &byte, 1) == 1);
    close(closing_time[1]);
    for (const pid_t program : programs)
        expect_success(program);
    expect_success(last);
    forget_connections();
    return failed_checks != 0;
}
