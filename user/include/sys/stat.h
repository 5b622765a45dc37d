/*
 * Declares reading and changing the attributes of files, and making directories, pipes and nodes.
 * The inline tests tell a file's type from its st_mode.
 */
#pragma once

#include "abi/stat.h"

extern "C" {
int stat(const char *path, struct stat *) asm("__stat50");
int fstat(int fd, struct stat *);
int lstat(const char *path, struct stat *) asm("__lstat50");
int fstatat(int fd, const char *path, struct stat *, int flags);
int chmod(const char *path, mode_t);
int fchmod(int fd, mode_t);
int chflags(const char *path, unsigned flags);
int futimens(int fd, const timespec *);
int utimensat(int fd, const char *path, const timespec *, int flags);
int mkdir(const char *path, mode_t);
int mkfifo(const char *path, mode_t);
int mknod(const char *path, mode_t, dev_t);
mode_t umask(mode_t);
}

inline bool S_ISDIR(mode_t mode)
{
    /* The type is a number within the mask, not one bit per type. In the usual numbering a socket,
       0140000, contains the bit of a directory, 0040000, so the whole field must be compared. */
    return (mode & S_IFMT) == S_IFDIR;
}
inline bool S_ISREG(mode_t mode)
{
    return (mode & S_IFMT) == S_IFREG;
}
inline bool S_ISLNK(mode_t mode)
{
    return (mode & S_IFMT) == S_IFLNK;
}
inline bool S_ISFIFO(mode_t mode)
{
    return (mode & S_IFMT) == S_IFIFO;
}
inline bool S_ISSOCK(mode_t mode)
{
    return (mode & S_IFMT) == S_IFSOCK;
}
