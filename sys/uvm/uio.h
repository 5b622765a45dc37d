/*
 * Transfers between the kernel and memory in pieces, which may be a program's or the kernel's
 * own. A uio says where the pieces are and how far the transfer has got.
 */
#pragma once

#include "kern/base/user_ptr.h"

struct proc;
struct vmspace;

/*
 * One piece. Programs have the same record with a plain pointer in it; here `uio_vmspace` tells
 * whose memory the address is in.
 */
struct iovec {
    user_ptr<void> iov_base;
    std::uint32_t iov_len;
};
static_assert(sizeof(iovec) == 8);

enum uio_rw : int {
    UIO_READ = 0,  /* into the pieces */
    UIO_WRITE = 1, /* out of them */
};

/* Where a single buffer lies. */
enum uio_seg : int {
    UIO_USERSPACE = 0, /* the current process's memory */
    UIO_SYSSPACE = 1,
};

struct uio;
extern "C" void uio_setup_sysspace(uio *);

struct uio {
    iovec *uio_iov; /* the current piece */
    int uio_iovcnt; /* how many are left with it */
    off_t uio_offset;
    std::size_t uio_resid; /* bytes to go: the sum of the pieces */
    ::uio_rw uio_rw;
    vmspace *uio_vmspace;
    std::size_t uio_missing; /* for so much, pages of the program have to be brought first */
};

/* So much of the current piece has been moved. What has no end, like a device, may wrap around. */
inline void uio_advance(uio *uio, std::size_t moved)
{
    iovec *iov = uio->uio_iov;

    iov->iov_base = iov->iov_base.as<char>() + moved;
    iov->iov_len -= moved;
    uio->uio_offset = off_t(std::uint64_t(uio->uio_offset) + moved);
    uio->uio_resid -= moved;
}

/* A transfer of one buffer, which is the kernel's unless the caller sets `uio_vmspace`. */
struct buffer_uio : uio {
    buffer_uio(::uio_rw direction, void *buffer, std::size_t length, off_t offset)
        : uio{&piece, 1, offset, length, direction, nullptr},
          piece{as_user_ptr(buffer), std::uint32_t(length)}
    {
        uio_setup_sysspace(this);
    }
    buffer_uio(const buffer_uio &) = delete;
    buffer_uio &operator=(const buffer_uio &) = delete;

    iovec piece;
};

/* The ioctl comes from the kernel, and so does its buffer. */
inline constexpr int FKIOCTL = static_cast<int>(0x80000000);

extern "C" {
/* Move up to n bytes. After a fault the uio says how far it got. */
int uiomove(void *buffer, std::size_t n, uio *);
/* For who holds a lock: EFAULT with nothing moved, unless all of it can be moved at once. */
int uiomove_now(void *buffer, std::size_t n, uio *);
/*
 * For file systems, whose caller holds the file: all of up to n bytes or nothing. Where a program's
 * page is missing, `uio_missing` says so, and vn_move() sees to it (vfs/file/move.h).
 */
int uiomove_under_lock(void *buffer, std::size_t n, uio *);
/* Serve a read from the whole of a buffer, of which uio_offset is a place. EINVAL. */
int uiomove_frombuf(void *buffer, std::size_t size, uio *);
int ureadc(int c, uio *);

int copyin_vmspace(vmspace *, user_ptr<const void>, void *kernel, std::size_t length);
int copyout_vmspace(vmspace *, const void *kernel, user_ptr<void>, std::size_t length);
int copyin_proc(proc *, user_ptr<const void>, void *kernel, std::size_t length);
int copyout_proc(proc *, const void *kernel, user_ptr<void>, std::size_t length);
int copyin_pid(pid_t, user_ptr<const void>, void *kernel, std::size_t length);
int ioctl_copyin(int ioctlflags, user_ptr<const void> from, void *to, std::size_t length);
int ioctl_copyout(int ioctlflags, const void *from, user_ptr<void> to, std::size_t length);

/*
 * Single words of the current process's memory; EFAULT also for an address that is not
 * aligned. ucas_32() stores the new word if it finds the old one, and always tells what it
 * found.
 */
int ufetch_8(user_ptr<const std::uint8_t>, std::uint8_t *);
int ufetch_16(user_ptr<const std::uint16_t>, std::uint16_t *);
int ufetch_32(user_ptr<const std::uint32_t>, std::uint32_t *);
int ustore_8(user_ptr<std::uint8_t>, std::uint8_t);
int ustore_16(user_ptr<std::uint16_t>, std::uint16_t);
int ustore_32(user_ptr<std::uint32_t>, std::uint32_t);
int ucas_32(user_ptr<std::uint32_t>, std::uint32_t old, std::uint32_t wanted, std::uint32_t *found);

/* The same ones, by the types that callers have. */
int ufetch_char(user_ptr<const unsigned char>, unsigned char *);
int ufetch_short(user_ptr<const unsigned short>, unsigned short *);
int ufetch_int(user_ptr<const unsigned>, unsigned *);
int ufetch_long(user_ptr<const unsigned long>, unsigned long *);
int ufetch_ptr(user_ptr<const user_ptr<void>>, user_ptr<void> *);
int ustore_char(user_ptr<unsigned char>, unsigned char);
int ustore_short(user_ptr<unsigned short>, unsigned short);
int ustore_int(user_ptr<unsigned>, unsigned);
int ustore_long(user_ptr<unsigned long>, unsigned long);
int ustore_ptr(user_ptr<user_ptr<void>>, user_ptr<void>);
int ucas_int(user_ptr<unsigned>, unsigned old, unsigned wanted, unsigned *found);
int ucas_ptr(user_ptr<user_ptr<void>>, user_ptr<void> old, user_ptr<void> wanted,
             user_ptr<void> *found);
}
