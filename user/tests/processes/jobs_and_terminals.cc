/*
 * Terminals, sessions, process groups and threads that come and go at random. A small model tells
 * whose terminal each one is and who is in its foreground, and so what every request answers, and
 * whom ^C reaches. Then all processes go on at once, and nobody knows what will come of it; but the
 * next user must find the terminals as new.
 */
#include "abi/procinfo.h"
#include "children.h"
#include "random.h"
#include "threads.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <signal.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/random.h>
#include <sys/sysctl.h>
#include <termios.h>
#include <unistd.h>
#include <utility>

constexpr int PEOPLE = 6, TERMINALS = 2, ROUNDS = 4, STEPS = 400, STORM = 100;
static constexpr const char *master_paths[] = {"/dev/ptyp0", "/dev/ptyp1"};
static constexpr const char *slave_paths[] = {"/dev/ttyp0", "/dev/ttyp1"};

enum deed : int {
    OPEN,
    CLOSE,
    TAKE,           /* as the terminal of the session */
    SET_FOREGROUND, /* to somebody's group */
    SET_OWNER,      /* the same, in a way that also works without a session */
    GET_OWNER,
    NEW_SESSION,
    JOIN_GROUP, /* somebody's, or make one */
    FORK,
    COLLECT, /* a child that has ended */
    EXIT,
    /* At the other end of the line. */
    TYPE,
    GRANT,
    HANG_UP,
    DEEDS,
};

struct order {
    deed what;
    int terminal;
    int other; /* a group or process, or the slot that a child gets */
};

/* What a process shares with the one that gives the orders. */
struct shared_slot {
    int ordered, done; /* how many */
    order next;
    int result; /* or minus an error number */
    int interrupts, hang_ups;
    unsigned storm; /* not 0: act at random, beginning with this number */
};

static shared_slot *slots;

/* The processes that get the orders. */

static shared_slot *own;
static int descriptors[TERMINALS] = {-1, -1};
static thread helpers[2];

[[noreturn]] static void obey(int slot);

static int request(int fd, unsigned long command, int argument)
{
    if (ioctl(fd, command, &argument) < 0)
        return -errno;
    return command == FIOGETOWN ? argument : 0;
}

/* By value: for a child there is another order soon. */
static int carry_out(order o)
{
    int &fd = descriptors[o.terminal];
    int result = 0;
    switch (o.what) {
    case OPEN:
        result = fd = open(slave_paths[o.terminal], O_RDWR | O_NOCTTY | O_NONBLOCK);
        break;
    case CLOSE:
        result = close(std::exchange(fd, -1));
        break;
    case TAKE:
        return request(fd, TIOCSCTTY, 0);
    case SET_FOREGROUND:
        return request(fd, TIOCSPGRP, o.other);
    case SET_OWNER:
        return request(fd, FIOSETOWN, -o.other);
    case GET_OWNER:
        return request(fd, FIOGETOWN, 0);
    case NEW_SESSION:
        result = setsid();
        break;
    case JOIN_GROUP:
        result = setpgid(0, o.other);
        break;
    case FORK:
        result = fork();
        if (result == 0)
            obey(o.other);
        return result < 0 ? -errno : result;
    case COLLECT:
        result = waitpid(o.other, nullptr, 0);
        break;
    default:
        _exit(0);
    }
    return result < 0 ? -errno : 0;
}

/* Anything but making processes, and whatever comes of it. */
static void act_at_random(int helper)
{
    unsigned mine = load(own->storm) + helper;
    for (int i = 0; i < STORM; i++) {
        const auto what = deed(next_below(mine, FORK));
        const pid_t somebody = pid_t(slots[next_below(mine, PEOPLE)].result);
        carry_out(
            {what, int(next_below(mine, TERMINALS)), next_below(mine, 2) ? getpgrp() : somebody});
        if (next_below(mine, 4) == 0)
            give_way();
    }
}

/* Each order has a thread of its own, unless it makes a process, which begins with a copy of it. */
[[noreturn]] static void obey(int slot)
{
    own = &slots[slot];
    for (int number = load(own->done) + 1;; number++) {
        while (load(own->ordered) != number)
            futex(&own->ordered, FUTEX_WAIT, number - 1);
        int threads = 0;
        if (own->next.what == FORK) {
            own->result = carry_out(own->next);
        } else if (load(own->storm)) {
            own->result = getpgrp();
            for (; threads < 2; threads++)
                if (start_thread(&helpers[threads], act_at_random, threads) != 0)
                    break;
        } else if (start_thread(
                       &helpers[0], [](int) { own->result = carry_out(own->next); }, 0) == 0) {
            threads++;
        }
        while (threads > 0)
            if (join_thread(&helpers[threads - 1]) != -EINTR)
                threads--;
        store(own->done, number);
        futex(&own->done, FUTEX_WAKE, 1);
    }
}

/* The model. */

enum descriptor { NONE, GOOD, DEAD };

struct person {
    pid_t pid; /* 0: nobody */
    pid_t parent, group, session;
    bool has_terminal; /* if its session has one */
    descriptor descriptors[TERMINALS];
    int interrupts;
};

struct terminal {
    int master;
    pid_t session, foreground; /* 0: none */
};

static person people[PEOPLE];
static terminal terminals[TERMINALS];
static person uncollected[STEPS]; /* they have lost their parents before */
static int count_of_uncollected;

static bool is_leader(const person &p)
{
    return p.pid == p.session;
}

static bool controls(const terminal &t, const person &p)
{
    return t.session == p.session && p.has_terminal;
}

static const terminal *terminal_of(pid_t session)
{
    for (const terminal &t : terminals)
        if (t.session == session)
            return &t;
    return nullptr;
}

/* A group lasts until the last of its processes was collected. */
static pid_t session_of_group(pid_t group)
{
    for (const person &p : people)
        if (p.pid && p.group == group)
            return p.session;
    for (int i = 0; i < count_of_uncollected; i++)
        if (uncollected[i].group == group)
            return uncollected[i].session;
    return 0;
}

/* What ends with the last process of a group, or the last one who has a terminal open. */
static void forget_what_ended()
{
    for (int i = 0; i < TERMINALS; i++) {
        terminal &t = terminals[i];
        bool open = false;
        for (const person &p : people)
            open |= p.pid && p.descriptors[i] == GOOD;
        if (!open)
            t.session = t.foreground = 0;
        if (session_of_group(t.foreground) == 0)
            t.foreground = 0;
    }
}

static void revoke(int which)
{
    for (person &p : people)
        if (p.descriptors[which] == GOOD)
            p.descriptors[which] = DEAD;
    terminals[which].session = terminals[which].foreground = 0;
}

static int set_foreground(terminal &t, const person &p, pid_t group)
{
    if (session_of_group(group) != p.session)
        return -EPERM;
    t.foreground = group;
    return 0;
}

/* What the person's request has to answer; it is done in the model, too. */
static int answer(person &p, const order &o)
{
    terminal &t = terminals[o.terminal];
    switch (o.what) {
    case OPEN:
        p.descriptors[o.terminal] = GOOD;
        return 0;
    case CLOSE:
        p.descriptors[o.terminal] = NONE;
        return 0;
    case TAKE: {
        const terminal *had = terminal_of(p.session);
        if (!is_leader(p) || (had && had != &t) || (t.session && t.session != p.session))
            return -EPERM;
        t.session = p.session;
        t.foreground = p.group;
        p.has_terminal = true;
        return 0;
    }
    case SET_FOREGROUND:
        return controls(t, p) ? set_foreground(t, p, o.other) : -ENOTTY;
    case SET_OWNER:
        if (t.session && !controls(t, p))
            return -ENOTTY;
        return session_of_group(o.other) ? set_foreground(t, p, o.other) : -EINVAL;
    case GET_OWNER:
        return t.session && !controls(t, p) ? -ENOTTY : -t.foreground;
    case NEW_SESSION:
        if (session_of_group(p.pid))
            return -EPERM;
        p.session = p.group = p.pid;
        p.has_terminal = false;
        return 0;
    case JOIN_GROUP:
        if (is_leader(p))
            return p.group == o.other ? 0 : -EPERM;
        if (session_of_group(o.other) != p.session && (o.other != p.pid || session_of_group(p.pid)))
            return -EPERM;
        p.group = o.other;
        return 0;
    default:
        return 0;
    }
}

static int give_order(int slot, const order &o)
{
    shared_slot &s = slots[slot];
    s.next = o;
    const int number = load(s.ordered) + 1;
    store(s.ordered, number);
    futex(&s.ordered, FUTEX_WAKE, 1);
    if (o.what == EXIT)
        return 0;
    while (load(s.done) != number)
        futex(&s.done, FUTEX_WAIT, number - 1);
    return s.result;
}

static void begin(int slot)
{
    slots[slot] = {};
    const pid_t pid = started(fork());
    if (pid == 0) {
        for (const terminal &t : terminals)
            close(t.master);
        obey(slot);
    }
    people[slot] = {pid, getpid(), pid, pid, false, {}, 0};
    CHECK(give_order(slot, {NEW_SESSION, 0, 0}) == 0);
}

static void bear(int parent, int slot)
{
    const person &p = people[parent];
    slots[slot] = {};
    people[slot] = p;
    people[slot].parent = p.pid;
    people[slot].pid = give_order(parent, {FORK, 0, slot});
    people[slot].interrupts = 0;
    people[slot].has_terminal = p.has_terminal && terminal_of(p.session);
    CHECK(people[slot].pid > 0);
    CHECK(give_order(slot, {COLLECT, 0, 0}) == -ECHILD); /* it has begun */
}

static bool has_ended(pid_t pid)
{
    constexpr int ENDED = 5;
    const int path[] = {CTL_KERN, KERN_PROC2, KERN_PROC_PID, pid, sizeof(kproc2), 1};
    static kproc2 record;
    std::size_t size = sizeof(record);
    return sysctl(path, 6, &record, &size, nullptr, 0) == 0 &&
           (size == 0 || record.kp_realstat == ENDED);
}

static void collect(const person &child)
{
    if (child.parent == getpid()) {
        CHECK(waitpid(child.pid, nullptr, 0) == child.pid);
        return;
    }
    for (int i = 0; i < PEOPLE; i++)
        if (people[i].pid == child.parent) {
            CHECK(give_order(i, {COLLECT, 0, child.pid}) == 0);
            return;
        }
    uncollected[count_of_uncollected++] = child;
}

static void end(int slot)
{
    person &p = people[slot];
    give_order(slot, {EXIT, 0, 0});
    CHECK(becomes_true([&] { return has_ended(p.pid); }));
    collect(p);
    if (is_leader(p))
        for (terminal &t : terminals)
            if (t.session == p.session)
                revoke(&t - terminals);
    p = {};
    slots[slot] = {};
}

/* What was echoed; whoever closes the terminal would wait until somebody reads it. */
static void clear_screen(const terminal &t)
{
    char text[100];
    while (read(t.master, text, sizeof(text)) > 0)
        ;
}

static bool is_in_front(const terminal &t, const person &p)
{
    return p.pid && t.foreground && p.group == t.foreground && p.has_terminal;
}

/* Whom the key reaches, and nobody else. */
static void press_interrupt(const terminal &t)
{
    if (write(t.master, "\003", 1) == 1)
        for (person &p : people)
            p.interrupts += is_in_front(t, p);
    CHECK(becomes_true([] {
        bool all = true;
        for (int i = 0; i < PEOPLE; i++)
            all &= load(slots[i].interrupts) >= people[i].interrupts;
        return all;
    }));
    for (int i = 0; i < PEOPLE; i++)
        CHECK(slots[i].interrupts == people[i].interrupts);
    clear_screen(t);
}

static void open_master(int which)
{
    terminals[which].master = open(master_paths[which], O_RDWR | O_NOCTTY | O_NONBLOCK);
    CHECK(terminals[which].master >= 0);
}

/*
 * The session's end of the line is of no use any more, which those in front are told, and what
 * comes next is somebody else's.
 */
static void hang_up(int which)
{
    terminal &t = terminals[which];
    int before[PEOPLE];
    for (int i = 0; i < PEOPLE; i++)
        before[i] = load(slots[i].hang_ups);
    if (random_below(2))
        CHECK(revoke(master_paths[which]) == 0);
    CHECK(close(t.master) == 0);
    for (int i = 0; i < PEOPLE; i++)
        if (t.session && is_in_front(t, people[i]))
            CHECK(becomes_true([&] { return load(slots[i].hang_ups) > before[i]; }));
    if (t.session)
        revoke(which);
    t.foreground = 0;
    open_master(which);
}

/* Mostly one of the same session, for with others most requests come to nothing. */
static const person &choose_other(const person &p)
{
    int i = random_below(PEOPLE);
    for (int tries = random_below(2 * PEOPLE); tries > 0 && people[i].session != p.session; tries--)
        i = (i + 1) % PEOPLE;
    return people[i];
}

static void take_step()
{
    const int slot = random_below(PEOPLE), which = random_below(TERMINALS);
    auto what = deed(random_below(DEEDS));
    person &p = people[slot];
    const person &other = choose_other(p);
    terminal &t = terminals[which];
    if (!p.pid) {
        const int parent = random_below(PEOPLE);
        if (people[parent].pid)
            bear(parent, slot);
        else
            begin(slot);
        return;
    }
    if (what == NEW_SESSION && random_below(4) != 0)
        what = SET_OWNER; /* too many sessions would have one process each */
    switch (what) {
    case FORK:
    case COLLECT:
        return;
    case EXIT:
        end(slot);
        forget_what_ended();
        for (const terminal &each : terminals)
            press_interrupt(each); /* nobody is called who is gone */
        return;
    case TYPE:
        press_interrupt(t);
        return;
    case GRANT:
        CHECK(ioctl(t.master, TIOCGRANTPT, 0) == 0);
        revoke(which);
        break;
    case HANG_UP:
        hang_up(which);
        break;
    default: {
        const bool makes_group = !other.pid || (what == JOIN_GROUP && random_below(2));
        order o = {what, which, makes_group ? p.pid : other.group};
        if (what < NEW_SESSION) {
            if (p.descriptors[which] == NONE)
                o.what = OPEN;
            else if (what == OPEN || p.descriptors[which] == DEAD)
                o.what = CLOSE;
        }
        if (p.descriptors[which] == DEAD) /* who is next there must not be overheard */
            CHECK(give_order(slot, {GET_OWNER, which, 0}) == -EBADF);
        const int expected = answer(p, o), result = give_order(slot, o);
        if (result != expected)
            print("deed ", int(o.what), ": ", result, " instead of ", expected);
        CHECK(result == expected);
    }
    }
    forget_what_ended();
}

/* Everybody at once, until all are killed. */
static void storm()
{
    for (int i = 0; i < PEOPLE; i++) {
        if (!people[i].pid)
            continue;
        slots[i].storm = random_state + i;
        slots[i].next = {OPEN, 0, 0};
        store(slots[i].ordered, load(slots[i].ordered) + 1);
        futex(&slots[i].ordered, FUTEX_WAKE, 1);
    }
    for (int i = 0; i < STORM; i++) {
        const int which = random_below(TERMINALS);
        const terminal &t = terminals[which];
        const int deed = random_below(4);
        if (deed == 0) {
            close(t.master);
            open_master(which);
        } else if (deed == 1) {
            ioctl(t.master, TIOCGRANTPT, 0);
        } else {
            write(t.master, "\003", 1);
            clear_screen(t);
        }
        sleep_milliseconds(random_below(3));
    }
    for (person &p : people) {
        if (!p.pid)
            continue;
        CHECK(kill(p.pid, SIGKILL) == 0);
        CHECK(becomes_true([&] {
            for (const terminal &t : terminals)
                clear_screen(t);
            return has_ended(p.pid);
        }));
        if (p.parent == getpid())
            CHECK(waitpid(p.pid, nullptr, 0) == p.pid);
        p = {};
        slots[&p - people] = {};
    }
    count_of_uncollected = 0;
}

/* Job control for whoever comes next. */
static void use_as_new()
{
    for (int i = 0; i < TERMINALS; i++) {
        terminals[i].session = terminals[i].foreground = 0;
        begin(i);
        for (const deed d : {OPEN, GET_OWNER, TAKE}) {
            const int expected = answer(people[i], {d, i, 0});
            CHECK(give_order(i, {d, i, 0}) == expected);
        }
        press_interrupt(terminals[i]);
    }
    for (int i = 0; i < TERMINALS; i++)
        end(i);
    forget_what_ended();
}

int main()
{
    slots = static_cast<shared_slot *>(mmap(nullptr, PEOPLE * sizeof(shared_slot),
                                            PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANON, -1, 0));
    CHECK(slots != MAP_FAILED);
    for (const int ignored : {SIGTTIN, SIGTTOU, SIGTSTP})
        signal(ignored, SIG_IGN);
    signal(SIGINT, [](int) { __atomic_add_fetch(&own->interrupts, 1, __ATOMIC_SEQ_CST); });
    signal(SIGHUP, [](int) { __atomic_add_fetch(&own->hang_ups, 1, __ATOMIC_SEQ_CST); });
    for (int i = 0; i < TERMINALS; i++)
        open_master(i);
    for (int round = 0; round < ROUNDS && failed_checks == 0; round++) {
        unsigned seed = 1; /* each board's seed leads to others */
        CHECK(getrandom(&seed, sizeof(seed), GRND_INSECURE) == sizeof(seed) && seed != 0);
        random_state = seed;
        for (int step = 0; step < STEPS && failed_checks == 0; step++)
            take_step();
        storm();
        use_as_new();
        if (failed_checks)
            print("failed with the seed ", seed);
    }
    return failed_checks != 0;
}
