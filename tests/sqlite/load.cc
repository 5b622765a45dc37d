/*
 * Transactions of SQLite, in a database on the second disk. What has been committed is told on that
 * disk's second partition, where ./power_cuts finds it.
 *
 * load JOURNAL_MODE SEED TRANSACTIONS [plain]
 */
#include "random.h"
#include "sqlite3.h"
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mount.h>
#include <unistd.h>

static constexpr int MEMORY = 8 << 20, ROWS = 150;

static sqlite3 *database;
static int told;
// All random choices draw on this one number, so the seed decides the whole run.
static unsigned state;

static unsigned below(unsigned limit)
{
    return next_below(state, limit);
}

// The first statement that fails ends the program, so callers have no result to look at.
static void run(const char *text)
{
    char *why = nullptr;
    if (sqlite3_exec(database, text, nullptr, nullptr, &why) == SQLITE_OK)
        return;
    printf("%s: %s\nload failed\n", text, why);
    exit(1);
}

template <class... Values>
static void run(const char *format, Values... values)
{
    char *text = sqlite3_mprintf(format, values...);
    // With a single argument the overload above is preferred to this template, so this does not
    // call itself.
    run(text);
    sqlite3_free(text);
}

/* 0: nothing is promised. */
static void promise(unsigned transaction)
{
    // A raw disk takes whole sectors, so the short text is padded with zeros to 512 bytes. It goes
    // to offset 0 each time, where it replaces the promise before.
    alignas(64) static char sector[512];
    memset(sector, 0, sizeof(sector));
    snprintf(sector, sizeof(sector), "promise: %u\n", transaction);
    if (pwrite(told, sector, sizeof(sector), 0) != sizeof(sector))
        printf("nobody hears of transaction %u\n", transaction);
}

static void change_rows(unsigned transaction)
{
    // Mostly 1 to 5 changes, in one of five transactions up to 60. Likewise three of four texts
    // stay below 200 bytes, while the others may fill several pages.
    for (unsigned left = 1 + below(below(5) ? 5 : 60); left > 0; left--) {
        const unsigned id = below(ROWS), size = below(4) ? below(200) : below(6000);
        if (below(5) == 0)
            run("DELETE FROM rows WHERE id = %u", id);
        else
            run("INSERT OR REPLACE INTO rows VALUES (%u, %u, substr(replace(hex(zeroblob(%u)), "
                "'00', '%04u,%04u;'), 1, %u))",
                id, transaction, size / 10 + 1, id, transaction, size);
    }
    // Done within the same transaction, so number, count and size must fit the rows after any
    // power cut.
    run("UPDATE last SET number = %u, count = (SELECT count(*) FROM rows), "
        "size = (SELECT coalesce(sum(length(data)), 0) FROM rows)",
        transaction);
}

int main(int argc, char **argv)
{
    if (argc < 4)
        return 1;
    const char *mode = argv[1];
    const unsigned count = strtoul(argv[3], nullptr, 10);
    state = strtoul(argv[2], nullptr, 10);
    /* These keep nothing on the disk that could undo half a transaction. */
    const bool fragile = strcmp(mode, "memory") == 0 || strcmp(mode, "off") == 0;

    ufs_mount_args volume = {as_user_ptr("/dev/sd1a")};
    told = open("/dev/rsd1b", O_RDWR);
    // Any argument after the third mounts the disk without its log.
    if (told < 0 ||
        mount("ffs", "/mnt", argc > 4 ? 0 : int{MNT_LOG}, &volume, sizeof(volume)) != 0) {
        printf("load has no disk\n");
        return 1;
    }
    // SQLite takes a heap only before it is initialized, which sqlite3_open would do.
    sqlite3_config(SQLITE_CONFIG_HEAP, malloc(MEMORY), MEMORY, 64);
    if (sqlite3_open("/mnt/database", &database) != SQLITE_OK) {
        printf("load has no database\n");
        return 1;
    }
    // The page size, 512 to 8192, has to be set before the database has contents. Exclusive
    // locking comes before the journal mode, since a write-ahead log needs shared memory
    // otherwise.
    run("PRAGMA page_size = %u; PRAGMA cache_size = %u; PRAGMA synchronous = EXTRA;"
        "PRAGMA locking_mode = exclusive; PRAGMA journal_mode = %s",
        512u << below(5), below(2) ? 10u : 100u, mode);
    run("BEGIN; CREATE TABLE rows (id INTEGER PRIMARY KEY, number INT, data TEXT);"
        "CREATE INDEX numbers ON rows (number); CREATE TABLE last (number INT, count INT, size "
        "INT);"
        "INSERT INTO last VALUES (0, 0, 0); COMMIT");
    for (unsigned transaction = 1; transaction <= count; transaction++) {
        // The old promise is withdrawn before anything changes, as a cut may now spoil earlier
        // transactions as well.
        if (fragile)
            promise(0);
        run("BEGIN");
        change_rows(transaction);
        // Without a journal SQLite cannot roll back. In the other modes a rollback skips the
        // promise, as nothing new was committed.
        if (strcmp(mode, "off") != 0 && below(12) == 0) {
            run("ROLLBACK");
            continue;
        }
        run("COMMIT");
        promise(transaction);
        if (fragile)
            sync(); /* what the system writes by itself must not matter either */
    }
    sqlite3_close(database);
    printf("load %s\n", unmount("/mnt", 0) == 0 ? "done" : "cannot unmount");
    return 0;
}
