/*
 * Declares the basic calls on descriptors, paths, processes and identities. Most names are the
 * system's own; labels bind a few to other symbols. The inline functions at the end build the
 * usual interfaces from neighbouring calls: pipe() from pipe2(), getcwd() from get_directory(),
 * isatty() from the terminal modes, and pause() from the signal mask.
 */
#pragma once

#include "abi/types.h"
#include <signal.h>
#include <termios.h>

extern "C" {
extern char **environ;

ssize_t read(int fd, void *, std::size_t);
ssize_t write(int fd, const void *, std::size_t);
int close(int fd);
int dup(int fd);
int dup2(int fd, int to);
off_t lseek(int fd, off_t, int whence);
int fsync(int fd);
int fdatasync(int fd);
/* Bits for fsync_range(): data only or the file with its attributes, and on request the disk's
   cache too. */
enum { FDATASYNC = 0x10, FFILESYNC = 0x20, FDISKSYNC = 0x40 };
int fsync_range(int fd, int what, off_t start, off_t length);
ssize_t pread(int fd, void *, std::size_t, off_t);
ssize_t pwrite(int fd, const void *, std::size_t, off_t);
int ftruncate(int fd, off_t);
int truncate(const char *path, off_t);

int access(const char *path, int mode);
int faccessat(int fd, const char *path, int mode, int flags);
int chdir(const char *path);
int fchdir(int fd);
int chown(const char *path, uid_t, gid_t);
int lchown(const char *path, uid_t, gid_t);
int fchown(int fd, uid_t, gid_t);
int chroot(const char *path);
int fchroot(int fd);
int get_directory(char *, std::size_t) asm("__getcwd");
int link(const char *path, const char *link);
int linkat(int fd1, const char *path, int fd2, const char *link, int flags);
ssize_t readlink(const char *path, char *, std::size_t);
int rmdir(const char *path);
int symlink(const char *target, const char *link);
int unlink(const char *path);
int unlinkat(int fd, const char *path, int flags);
int revoke(const char *path);
int acct(const char *path);
int pipe2(int *fds, int flags);

int reboot(int how, const char *boot);
int execve(const char *path, const char *const *arguments, const char *const *environment);
int fexecve(int fd, const char *const *arguments, const char *const *environment);
pid_t fork();
/* The child borrows the parent's memory until it calls execve() or _exit(). The attribute warns
   the compiler that control comes back here twice, so that it keeps no stale values in registers. */
pid_t vfork() asm("__vfork14") __attribute__((returns_twice));
pid_t getpid();
pid_t getppid();
pid_t getpgrp();
pid_t getpgid(pid_t);
int setpgid(pid_t, pid_t group);
pid_t setsid();
/* Bound to the same symbol as exit() in stdlib.h, so both names end the program in the same way. */
[[noreturn]] void _exit(int status) asm("exit");

void sync();
int profil(std::uint16_t *samples, std::size_t size, std::size_t offset, unsigned scale);

uid_t getuid();
uid_t geteuid();
int issetugid();
int setuid(uid_t);
int setgid(gid_t);
int seteuid(uid_t);
int setreuid(uid_t real, uid_t effective);
int setregid(gid_t real, gid_t effective);
int setegid(gid_t);
}

/* The call itself gives both descriptors as results. */
inline int pipe(int *fds)
{
    return pipe2(fds, 0);
}

inline char *getcwd(char *path, std::size_t size)
{
    /* The call gives a number, while callers of getcwd() expect their buffer, or null after a
       failure. */
    return get_directory(path, size) == -1 ? nullptr : path;
}

inline int isatty(int fd)
{
    termios modes;
    /* Only a terminal answers the question for its modes; the modes themselves are dropped. */
    return tcgetattr(fd, &modes) == 0;
}

/* Until a signal has been handled. */
inline void pause()
{
    sigset_t mask;
    /* Without a new set nothing is blocked; the call just reads the current mask. */
    sigprocmask(SIG_BLOCK, nullptr, &mask);
    /* Waits under that same mask, so signals blocked before stay blocked and do not end the pause. */
    sigsuspend(&mask);
}
