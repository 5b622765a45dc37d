/*
 * SQLite's files on this system, as its other ports have them. One connection at a time has the
 * database to itself, so that nothing needs locks or shared memory.
 */
#include "sqlite3.h"
#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

namespace
{

constexpr int LONGEST_PATH = 80;

// SQLite provides the memory, `szOsFile` bytes for each file, and runs no constructor; open_path
// gives the fields their first values.
struct open_file : sqlite3_file {
    int fd;
    bool name_is_new; /* the directory has to be synced, too */
    char path[LONGEST_PATH];
};

} // namespace

static open_file *opened(sqlite3_file *file)
{
    return static_cast<open_file *>(file);
}

// Syncing a file need not save its name, so a new or removed name needs this as well. The path
// must have a slash, at which it is cut: /mnt/database gives /mnt. If the directory cannot be
// opened, fsync fails on the -1 and that is reported.
static int sync_directory_of(const char *path)
{
    char directory[LONGEST_PATH];
    strlcpy(directory, path, sizeof(directory));
    *strrchr(directory, '/') = '\0';
    const int fd = open(directory, O_RDONLY);
    const int error = fsync(fd);
    close(fd);
    return error ? SQLITE_IOERR_DIR_FSYNC : SQLITE_OK;
}

static int close_file(sqlite3_file *file)
{
    return close(opened(file)->fd) ? SQLITE_IOERR_CLOSE : SQLITE_OK;
}

static int read_file(sqlite3_file *file, void *data, int size, sqlite3_int64 offset)
{
    const ssize_t count = pread(opened(file)->fd, data, size, offset);
    if (count < 0)
        return SQLITE_IOERR_READ;
    // SQLite relies on zeros where the file had nothing: of 512 bytes wanted and 100 read, the
    // last 412 are cleared. At the end of the file that is the whole buffer.
    memset(static_cast<char *>(data) + count, 0, size - count);
    return count == size ? SQLITE_OK : SQLITE_IOERR_SHORT_READ;
}

static int write_file(sqlite3_file *file, const void *data, int size, sqlite3_int64 offset)
{
    // A write of fewer bytes than asked is an error, too.
    return pwrite(opened(file)->fd, data, size, offset) == size ? SQLITE_OK : SQLITE_IOERR_WRITE;
}

static int truncate_file(sqlite3_file *file, sqlite3_int64 size)
{
    return ftruncate(opened(file)->fd, size) ? SQLITE_IOERR_TRUNCATE : SQLITE_OK;
}

static int sync_file(sqlite3_file *file, int)
{
    open_file *f = opened(file);
    if (fdatasync(f->fd))
        return SQLITE_IOERR_FSYNC;
    // Only the first sync after an open that could create the file has a name to save.
    if (!f->name_is_new)
        return SQLITE_OK;
    f->name_is_new = false;
    return sync_directory_of(f->path);
}

static int size_of_file(sqlite3_file *file, sqlite3_int64 *size)
{
    struct stat status;
    if (fstat(opened(file)->fd, &status))
        return SQLITE_IOERR_FSTAT;
    *size = status.st_size;
    return SQLITE_OK;
}

static int take_lock(sqlite3_file *, int)
{
    return SQLITE_OK;
}

static int is_reserved(sqlite3_file *, int *result)
{
    *result = 0;
    return SQLITE_OK;
}

static int control(sqlite3_file *, int, void *)
{
    // Tells SQLite that the request is unknown here, so it does without.
    return SQLITE_NOTFOUND;
}

static int nothing_special(sqlite3_file *)
{
    // As a sector size, 0 makes SQLite take its default. As characteristics, it promises nothing
    // about the order or atomicity of writes.
    return 0;
}

static constexpr sqlite3_io_methods file_methods = {
    .iVersion = 1,
    .xClose = close_file,
    .xRead = read_file,
    .xWrite = write_file,
    .xTruncate = truncate_file,
    .xSync = sync_file,
    .xFileSize = size_of_file,
    .xLock = take_lock,
    .xUnlock = take_lock,
    .xCheckReservedLock = is_reserved,
    .xFileControl = control,
    .xSectorSize = nothing_special,
    .xDeviceCharacteristics = nothing_special,
};

static int open_path(sqlite3_vfs *, const char *path, sqlite3_file *file, int flags, int *given)
{
    open_file *f = opened(file);
    *f = {};
    if (!path)
        return SQLITE_CANTOPEN; /* temporary ones are in memory */
    const bool creates = flags & SQLITE_OPEN_CREATE;
    f->fd = open(path, O_RDWR | (creates ? O_CREAT : 0), 0644);
    if (f->fd < 0)
        return SQLITE_CANTOPEN;
    // Whether the file existed before is not known here, so one that did costs a needless sync of
    // its directory.
    f->name_is_new = creates;
    strlcpy(f->path, path, sizeof(f->path));
    // Set last: SQLite closes a file only if it has methods, and after a failed open there is no
    // descriptor to close.
    f->pMethods = &file_methods;
    if (given)
        *given = flags;
    return SQLITE_OK;
}

static int remove_path(sqlite3_vfs *, const char *path, int must_last)
{
    // SQLite tells a file that was gone already from one that could not be removed, hence two
    // codes.
    if (unlink(path))
        return errno == ENOENT ? SQLITE_IOERR_DELETE_NOENT : SQLITE_IOERR_DELETE;
    return must_last ? sync_directory_of(path) : SQLITE_OK;
}

static int ask_access(sqlite3_vfs *, const char *path, int, int *result)
{
    // An empty file counts as absent, whatever kind of access is asked for, so an empty journal is
    // not taken for one to be played back.
    struct stat status;
    *result = stat(path, &status) == 0 && status.st_size > 0;
    return SQLITE_OK;
}

static int keep_path(sqlite3_vfs *, const char *path, int size, char *whole)
{
    strlcpy(whole, path, size);
    return SQLITE_OK;
}

static int give_random_bytes(sqlite3_vfs *, int size, char *bytes)
{
    memset(bytes, 'r', size); /* a run with the same seed is the same run */
    return size;
}

static int sleep_for(sqlite3_vfs *, int microseconds)
{
    return microseconds;
}

// SQLite wants Julian days, which begin at noon; the half makes it midnight.
static int tell_time(sqlite3_vfs *, double *days)
{
    *days = 2440587.5; /* 1970 */
    return SQLITE_OK;
}

static int last_error(sqlite3_vfs *, int, char *)
{
    return errno;
}

int sqlite3_os_init()
{
    // Static, because SQLite keeps the pointer. The longest path is 79 bytes, which leaves room
    // for the final 0 in `path`.
    static sqlite3_vfs files = {
        .iVersion = 1,
        .szOsFile = sizeof(open_file),
        .mxPathname = LONGEST_PATH - 1,
        .zName = "files",
        .xOpen = open_path,
        .xDelete = remove_path,
        .xAccess = ask_access,
        .xFullPathname = keep_path,
        .xRandomness = give_random_bytes,
        .xSleep = sleep_for,
        .xCurrentTime = tell_time,
        .xGetLastError = last_error,
    };
    // The second argument makes this the default, so sqlite3_open needs no name for it.
    return sqlite3_vfs_register(&files, true);
}

int sqlite3_os_end()
{
    return SQLITE_OK;
}
