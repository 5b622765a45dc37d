/* What errors and signals are called. */
#include <errno.h>
#include <signal.h>
#include <stdio.h>
#include <string.h>

// find_name() goes through a table from its start and compares numbers, so entries may stand in
// any order and numbers may have gaps.
struct number_name {
    int number;
    const char *name;
};

// A number without an entry here is still printable: strerror(0) gives "Error 0".
static constexpr number_name errors[] = {
    {EPERM, "Operation not permitted"},
    {ENOENT, "No such file or directory"},
    {ESRCH, "No such process"},
    {EINTR, "Interrupted system call"},
    {EIO, "Input/output error"},
    {ENXIO, "No such device or address"},
    {E2BIG, "Argument list too long"},
    {ENOEXEC, "Exec format error"},
    {EBADF, "Bad file descriptor"},
    {ECHILD, "No child processes"},
    {EDEADLK, "Resource deadlock avoided"},
    {ENOMEM, "Cannot allocate memory"},
    {EACCES, "Permission denied"},
    {EFAULT, "Bad address"},
    {ENOTBLK, "Block device required"},
    {EBUSY, "Device or resource busy"},
    {EEXIST, "File exists"},
    {EXDEV, "Invalid cross-device link"},
    {ENODEV, "No such device"},
    {ENOTDIR, "Not a directory"},
    {EISDIR, "Is a directory"},
    {EINVAL, "Invalid argument"},
    {ENFILE, "Too many open files in system"},
    {EMFILE, "Too many open files"},
    {ENOTTY, "Inappropriate ioctl for device"},
    {ETXTBSY, "Text file busy"},
    {EFBIG, "File too large"},
    {ENOSPC, "No space left on device"},
    {ESPIPE, "Illegal seek"},
    {EROFS, "Read-only file system"},
    {EMLINK, "Too many links"},
    {EPIPE, "Broken pipe"},
    {EAGAIN, "Resource temporarily unavailable"},
    {ENOTSOCK, "Socket operation on non-socket"},
    {EDESTADDRREQ, "Destination address required"},
    {EMSGSIZE, "Message too long"},
    {ENOPROTOOPT, "Protocol not available"},
    {EPROTONOSUPPORT, "Protocol not supported"},
    {EOPNOTSUPP, "Operation not supported"},
    {EAFNOSUPPORT, "Address family not supported by protocol"},
    {EADDRINUSE, "Address already in use"},
    {EADDRNOTAVAIL, "Cannot assign requested address"},
    {ENETDOWN, "Network is down"},
    {ENETUNREACH, "Network is unreachable"},
    {ECONNRESET, "Connection reset by peer"},
    {ENOBUFS, "No buffer space available"},
    {EISCONN, "Transport endpoint is already connected"},
    {ENOTCONN, "Transport endpoint is not connected"},
    {ETIMEDOUT, "Connection timed out"},
    {ECONNREFUSED, "Connection refused"},
    {ELOOP, "Too many levels of symbolic links"},
    {ENAMETOOLONG, "File name too long"},
    {EHOSTDOWN, "Host is down"},
    {EHOSTUNREACH, "No route to host"},
    {ENOTEMPTY, "Directory not empty"},
    {ENOSYS, "Function not implemented"},
    {EFTYPE, "Inappropriate file type or format"},
};

// Signals without an entry, such as SIGCHLD and SIGCONT, come out as "Signal" and their number.
static constexpr number_name signals[] = {
    {SIGHUP, "Hangup"},
    {SIGINT, "Interrupt"},
    {SIGQUIT, "Quit"},
    {SIGILL, "Illegal instruction"},
    {SIGTRAP, "Trace/breakpoint trap"},
    {SIGABRT, "Aborted"},
    {SIGFPE, "Floating point exception"},
    {SIGKILL, "Killed"},
    {SIGBUS, "Bus error"},
    {SIGSEGV, "Segmentation fault"},
    {SIGSYS, "Bad system call"},
    {SIGPIPE, "Broken pipe"},
    {SIGALRM, "Alarm clock"},
    {SIGTERM, "Terminated"},
    {SIGSTOP, "Stopped (signal)"},
    {SIGTSTP, "Stopped"},
    {SIGTTIN, "Stopped (tty input)"},
    {SIGTTOU, "Stopped (tty output)"},
};

// N is deduced from the table, so the loop follows when entries are added. The two tables differ
// in length, so each gets its own instance of this function and with it its own buffer `unknown`;
// with equal lengths they would share one.
template <std::size_t N>
static const char *find_name(const number_name (&names)[N], int number, const char *kind)
{
    // The longest text, "Signal -2147483648", takes 19 bytes with its NUL. The buffer outlives the
    // call, but the next unknown number from the same table overwrites it.
    static char unknown[24];

    for (const number_name &entry : names)
        if (entry.number == number)
            return entry.name;
    // Reached only if no entry matched.
    snprintf(unknown, sizeof(unknown), "%s %d", kind, number);
    return unknown;
}

// The result is either a constant or the shared buffer, so the caller must neither free nor change
// it, and has to copy it to keep it.
const char *strerror(int error)
{
    return find_name(errors, error, "Error");
}

// The same rules hold for this result as for that of strerror().
const char *strsignal(int signal)
{
    return find_name(signals, signal, "Signal");
}
