/*
 * Processes lock parts of a file at random, and wait for each other. Whatever one of them gets has
 * to be free, whoever waits has to have a reason, and who would close a circle has to hear of it.
 */
#include "children.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>

// Plays random games of byte-range locking and compares the kernel's answers with a model. Per
// game, `begin` forks the players, each serving requests in `play` over a pair of pipes. `main`
// hands one idle player a request per turn, and `collect_answers` has `accept` match what comes
// back against `held`, the model of who has which byte. Only an accepted answer changes that
// model, so an answer may have to wait for another that explains it.
constexpr int PLAYERS = 4, BYTES = 5;

struct request {
    short type, start, length;
    bool waits;
};

enum answer : char { GRANTED, REFUSED, DEADLOCK, OTHER };

struct player {
    pid_t pid;
    int ask[2], answers[2];
    short held[BYTES];
    request wanted;
    bool busy;
};

static player players[PLAYERS];
static int grants, deadlocks;
static unsigned state;

// The state must not be zero: shifts and xors would leave it zero, and each draw would be 0.
static unsigned below(unsigned limit)
{
    state ^= state << 13;
    state ^= state >> 17;
    state ^= state << 5;
    return (state >> 3) % limit;
}

[[noreturn]] static void play(const player &self)
{
    const int fd = open("lock_waits.test", O_RDWR | O_CREAT, 0600);
    request wanted;
    // A player blocked in F_SETLKW neither reads nor answers, so its silence is how the parent
    // learns that it waits.
    while (read(self.ask[0], &wanted, sizeof(wanted)) == sizeof(wanted)) {
        struct flock lock = {};
        lock.l_type = wanted.type;
        lock.l_whence = SEEK_SET;
        lock.l_start = wanted.start;
        lock.l_len = wanted.length;
        const int result = fcntl(fd, wanted.waits ? F_SETLKW : F_SETLK, &lock);
        const answer told = result == 0                          ? GRANTED
                            : errno == EAGAIN || errno == EACCES ? REFUSED
                            : errno == EDEADLK                   ? DEADLOCK
                                                                 : OTHER;
        write(self.answers[1], &told, 1);
    }
    _exit(0);
}

/* Who is in the way, a bit for each. */
static unsigned blockers(int self)
{
    const request &wanted = players[self].wanted;
    unsigned found = 0;
    for (int other = 0; other < PLAYERS; other++)
        for (int i = wanted.start; i < wanted.start + wanted.length; i++) {
            // Only read locks go together. One's own locks never block, and unlocking is never
            // blocked. If players 0 and 2 are in the way, the result is 1 + 4 = 5.
            const short held = players[other].held[i];
            if (other != self && wanted.type != F_UNLCK && held != F_UNLCK &&
                (held == F_WRLCK || wanted.type == F_WRLCK))
                found |= 1u << other;
        }
    return found;
}

/* Everybody whom this one waits for, directly or not. With `only`, as far as each waits for one. */
static unsigned awaited(int self, bool only)
{
    unsigned all = 0, fresh = blockers(self);
    while (fresh & ~all) {
        // Nonzero when more than one bit is set: 6 & 5 is 4, but 4 & 3 is 0. Past such a fork the
        // way is ambiguous, and a circle found there is not demanded of the kernel.
        if (only && fresh & (fresh - 1))
            break;
        all |= fresh;
        // Only busy players pass the search on, since the `wanted` of an idle one is an old
        // request.
        unsigned next = 0;
        for (int i = 0; i < PLAYERS; i++)
            if (fresh >> i & 1 && players[i].busy)
                next |= blockers(i);
        fresh = next;
    }
    return all;
}

/* False: not possible yet, somebody else's answer explains it. */
static bool accept(int self, answer told)
{
    player &p = players[self];
    // The player itself is still marked busy here, so `awaited` can follow a circle through it.
    const unsigned in_the_way = blockers(self);
    if (told == GRANTED && in_the_way == 0) {
        for (int i = p.wanted.start; i < p.wanted.start + p.wanted.length; i++)
            p.held[i] = p.wanted.type;
        grants++;
    } else if (told == DEADLOCK && p.wanted.waits && awaited(self, false) >> self & 1) {
        deadlocks++;
    } else if (told != REFUSED || p.wanted.waits || in_the_way == 0) {
        return false;
    }
    p.busy = false;
    return true;
}

static void collect_answers()
{
    answer told[PLAYERS];
    bool has_told[PLAYERS] = {};
    const timespec moment = {0, 30000000};
    nanosleep(&moment, nullptr);
    for (int i = 0; i < PLAYERS; i++)
        has_told[i] = players[i].busy && read(players[i].answers[0], &told[i], 1) == 1;
    // If player 3 unlocks what player 0 waits for, both answers may come together. Round one
    // rejects 0, since 3 still holds the bytes in the model, and accepts 3; round two accepts 0.
    // Each useful round settles at least one answer, so PLAYERS rounds suffice.
    for (int rounds = 0; rounds < PLAYERS; rounds++)
        for (int i = 0; i < PLAYERS; i++)
            if (has_told[i] && accept(i, told[i]))
                has_told[i] = false;
    for (int i = 0; i < PLAYERS; i++) {
        CHECK(!has_told[i]);
        if (players[i].busy) {
            // Whoever is still silent must have asked to wait, have somebody in the way, and not
            // be in a circle of single waits, which should have brought EDEADLK.
            CHECK(players[i].wanted.waits && blockers(i) != 0);
            CHECK(!(awaited(i, true) >> i & 1));
        }
    }
}

static void begin()
{
    for (player &p : players) {
        CHECK(pipe(p.ask) == 0 && pipe(p.answers) == 0);
        // Lets `collect_answers` pass over a player that is still waiting instead of hanging on
        // its pipe.
        CHECK(fcntl(p.answers[0], F_SETFL, O_NONBLOCK) == 0);
        p.busy = false;
        for (short &held : p.held)
            held = F_UNLCK;
        p.pid = started(fork());
        if (p.pid == 0)
            play(p);
    }
}

static void end()
{
    for (player &p : players) {
        end_child(p.pid);
        for (int fd : {p.ask[0], p.ask[1], p.answers[0], p.answers[1]})
            close(fd);
    }
}

int main(int, char **argv)
{
    static constexpr short types[] = {F_RDLCK, F_WRLCK, F_WRLCK, F_UNLCK};
    state = unsigned(argv[1][0]);
    for (int game = 0; game < 20; game++) {
        begin();
        for (int turn = 0; turn < 50; turn++) {
            const int self = int(below(PLAYERS));
            player &p = players[self];
            if (p.busy)
                continue;
            const short start = short(below(BYTES));
            // The range stays within the file's BYTES: a start of 3 gives a length of 1 or 2. The
            // length is never 0, which to fcntl would mean everything up to the end of the file.
            p.wanted = {types[below(4)], start, short(1 + below(unsigned(BYTES - start))),
                        below(4) != 0};
            p.busy = true;
            CHECK(write(p.ask[1], &p.wanted, sizeof(p.wanted)) == sizeof(p.wanted));
            collect_answers();
        }
        end();
    }
    print(grants, " locks, ", deadlocks, " circles");
    // Without enough grants and circles the games would have tested little, even if no answer was
    // wrong.
    CHECK(grants > 100 && deadlocks > 10);
    CHECK(unlink("lock_waits.test") == 0);
    return failed_checks != 0;
}
