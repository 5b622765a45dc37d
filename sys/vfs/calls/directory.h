/* Where the calls that take a directory begin to look, and what they find. */
#pragma once

#include "io/descriptor/filedesc.h"
#include "machine/copy.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode_lock.h"
#include <utility>

/* A descriptor's vnode, for a scope. EBADF; EINVAL: it has none. */
class vnode_of_fd
{
public:
    explicit vnode_of_fd(int fd) : fd_(fd), error_(fd_getvnode(fd, &file_)) {}
    ~vnode_of_fd()
    {
        if (error_ == 0)
            fd_putfile(fd_);
    }
    vnode_of_fd(const vnode_of_fd &) = delete;
    vnode_of_fd &operator=(const vnode_of_fd &) = delete;

    int error() const { return error_; }
    ::file *file() const { return file_; }
    operator vnode *() const { return static_cast<vnode *>(file_->f_data); }

private:
    int fd_;
    ::file *file_ = nullptr;
    int error_;
};

/*
 * Null for AT_FDCWD, where the process is, and for a path that needs none, by its first character.
 * To be given back with nothing locked. The descriptor itself is not in use meanwhile: the way from
 * there may take long, and whoever closed it would have to wait.
 */
class start_directory
{
public:
    start_directory(int fd, char first)
    {
        if (fd == AT_FDCWD || first == '/')
            return;
        const vnode_of_fd directory(fd);
        error_ = directory.error();
        if (error_ == 0)
            vref(directory_ = directory);
    }
    /* A path that could not be copied in needs none. */
    start_directory(int fd, const pathbuf *path) : start_directory(fd, path ? *path->pb_path : '/')
    {
    }
    ~start_directory()
    {
        if (directory_)
            vrele(directory_);
    }
    start_directory(const start_directory &) = delete;
    start_directory &operator=(const start_directory &) = delete;

    int error() const { return error_; }
    operator vnode *() const { return directory_; }

private:
    vnode *directory_ = nullptr;
    int error_ = 0;
};

/* The vnode that a path leads to, with a reference for a scope. */
class named_vnode
{
public:
    named_vnode(int fdat, user_ptr<const char> path, namei_simple_flags how)
    {
        std::uint8_t first = 0;
        if (fdat != AT_FDCWD)
            _ufetch_8(user_ptr<const std::uint8_t>(path.address()), &first);
        start_directory from(fdat, char(first));
        error_ = from.error() ? from.error() : nameiat_simple_user(from, path, how, &vp_);
    }
    ~named_vnode()
    {
        if (vp_)
            vrele(vp_);
    }
    named_vnode(const named_vnode &) = delete;
    named_vnode &operator=(const named_vnode &) = delete;

    int error() const { return error_; }
    operator vnode *() const { return vp_; }
    vnode *operator->() const { return vp_; }
    vnode *keep() { return std::exchange(vp_, nullptr); }

private:
    vnode *vp_ = nullptr;
    int error_;
};

/* Do something to the file that a path or a descriptor names. */
template <class Function>
int with_named(int fdat, user_ptr<const char> path, namei_simple_flags how, Function function)
{
    named_vnode vp(fdat, path, how);
    return vp.error() ? vp.error() : function(vp);
}

template <class Function>
int with_fd(int fd, Function function)
{
    vnode_of_fd vp(fd);
    return vp.error() ? vp.error() : function(vp);
}
