/*
 * Calls that make sense, at random: who makes them knows what their arguments are. Threads of a
 * process take files and memory from beneath each other's calls, and processes stop, debug and kill
 * each other.
 */
#pragma once

#include "sea_arguments.h"

namespace sea
{
/* --- Open files. --- */

static void open_file(row &r)
{
    static constexpr int more[] = {0,      0,          0,        O_APPEND, O_TRUNC,
                                   O_SYNC, O_NONBLOCK, O_EXLOCK, O_DIRECT};
    note(thread_call(SYS_open, +file_name(r), O_RDWR | O_CREAT | one_of(r, more), 0666), FILE);
}

static void open_fifo(row &r)
{
    static constexpr int ways[] = {O_RDWR, O_RDWR | O_NONBLOCK, O_RDONLY, O_RDONLY | O_NONBLOCK,
                                   O_WRONLY};
    note(thread_call(SYS_open, +path(r, 'i', 4), one_of(r, ways)), PIPE);
}

static void open_pipe(row &r)
{
    int ends[2] = {-1, -1};
    thread_call(SYS_pipe2, ends, one_in(r, 4) ? O_NONBLOCK : 0);
    note(ends[0], PIPE);
    note(ends[1], PIPE);
}

static void open_pair(row &r)
{
    static constexpr int types[] = {SOCK_STREAM, SOCK_STREAM, SOCK_DGRAM, SOCK_SEQPACKET};
    int ends[2] = {-1, -1};
    thread_call(SYS_socketpair, AF_LOCAL, one_of(r, types), 0, ends);
    note(ends[0], SOCKET);
    note(ends[1], SOCKET);
}

static void listen_somewhere(row &r)
{
    const bool is_local = one_in(r, 2);
    const sockaddr_un local = local_name(r);
    const sockaddr_in internet = port(r);
    const int fd = thread_call(SYS_socket, is_local ? AF_LOCAL : AF_INET, SOCK_STREAM, 0), yes = 1;
    note(fd, LISTENER);
    thread_call(SYS_setsockopt, fd, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof(yes));
    if (is_local) {
        thread_call(SYS_unlink, local.sun_path);
        thread_call(SYS_bind, fd, &local, sizeof(local));
    } else {
        thread_call(SYS_bind, fd, &internet, sizeof(internet));
    }
    thread_call(SYS_listen, fd, next_below(r, 4));
}

static void connect_somewhere(row &r)
{
    const bool is_local = one_in(r, 2);
    const sockaddr_un local = local_name(r);
    const sockaddr_in internet = port(r);
    const int fd = thread_call(SYS_socket, is_local ? AF_LOCAL : AF_INET, SOCK_STREAM, 0);
    note(fd, SOCKET);
    if (is_local)
        thread_call(SYS_connect, fd, &local, sizeof(local));
    else
        thread_call(SYS_connect, fd, &internet, sizeof(internet));
}

static void open_datagrams(row &r)
{
    const sockaddr_in internet = port(r);
    const int fd = thread_call(SYS_socket, AF_INET, SOCK_DGRAM, 0);
    note(fd, SOCKET);
    thread_call(one_in(r, 2) ? SYS_bind : SYS_connect, fd, &internet, sizeof(internet));
}

static void open_terminal(row &r)
{
    ptmget pair = {.cfd = -1, .sfd = -1};
    const int multiplexer = thread_call(SYS_open, "/dev/ptm", O_RDWR);
    thread_call(SYS_ioctl, multiplexer, TIOCPTMGET, &pair);
    thread_call(SYS_close, multiplexer);
    note(pair.cfd, TERMINAL);
    note(pair.sfd, TERMINAL);
    if (one_in(r, 3)) {
        thread_call(SYS_setsid);
        thread_call(SYS_ioctl, pair.sfd, TIOCSCTTY, 0);
    }
}

static void open_queue(row &)
{
    note(thread_call(SYS_kqueue), QUEUE);
}

static void open_counter(row &r)
{
    static constexpr int flags[] = {0, EFD_SEMAPHORE, EFD_NONBLOCK};
    note(thread_call(SYS_eventfd, one_in(r, 2) ? 0xfffffffe : next_below(r, 3), one_of(r, flags)),
         COUNTER);
}

static void open_timer(row &r)
{
    const int fd = thread_call(SYS_timerfd_create, CLOCK_MONOTONIC, 0);
    const itimerspec value = {moment(r), moment(r)};
    note(fd, COUNTER);
    thread_call(SYS_timerfd_settime, fd, 0, &value, nullptr);
}

static const char *message_queue(row &r)
{
    static constexpr const char *names[] = {"/q0", "/q1", "/q2"};
    return one_of(r, names);
}

static void open_messages(row &r)
{
    const mq_attr size = {0, int(1 + next_below(r, 4)), 100};
    note(thread_call(SYS_mq_open, message_queue(r), O_RDWR | O_CREAT, 0666, &size), MESSAGES);
}

static void close_one(row &r)
{
    const int fd = any(r);
    note(fd, ANY);
    thread_call(SYS_close, fd);
}

static void close_many(row &r)
{
    for (int fd = next_below(r, LAST_FD); fd < LAST_FD; fd++) {
        note(fd, ANY);
        thread_call(SYS_close, fd);
    }
}

static void copy_descriptor(row &r)
{
    const int from = any(r), to = next_below(r, LAST_FD);
    note(to, kinds[from]);
    thread_call(SYS_dup2, from, to);
}

static void change_flags(row &r)
{
    static constexpr int flags[] = {0, 0, O_NONBLOCK, O_APPEND, O_ASYNC};
    thread_call(SYS_fcntl, any(r), F_SETFL, one_of(r, flags));
}

/* --- What goes through them. --- */

static void read_some(row &r)
{
    thread_call(SYS_read, any(r), memory(r), length(r));
}

static void write_some(row &r)
{
    thread_call(SYS_write, any(r), memory(r), length(r));
}

static void move_pieces(row &r)
{
    iovec pieces[4];
    for (iovec &piece : pieces)
        piece = {memory(r), length(r)};
    thread_call(one_in(r, 2) ? SYS_readv : SYS_writev, any(r), pieces, 1 + next_below(r, 4));
}

static void move_at_place(row &r)
{
    thread_call(one_in(r, 2) ? SYS_pread : SYS_pwrite, any(r, FILE), memory(r), length(r), 0, 0,
                next_below(r, 20 * PAGE));
}

static void receive(row &r)
{
    static constexpr int flags[] = {0, MSG_WAITALL, MSG_WAITALL, MSG_PEEK, MSG_DONTWAIT, MSG_OOB};
    thread_call(SYS_recvfrom, any(r, SOCKET), memory(r), length(r), one_of(r, flags), nullptr,
                nullptr);
}

static void send(row &r)
{
    static constexpr int flags[] = {0, 0, MSG_DONTWAIT, MSG_OOB, MSG_EOR};
    thread_call(SYS_sendto, any(r, SOCKET), memory(r), length(r), one_of(r, flags), nullptr, 0);
}

/* With an open file in it, or with room for one. */
static void move_message(row &r)
{
    const int fd = any(r);
    alignas(8) char control[64] = {};
    iovec piece = {memory(r), length(r)};
    msghdr message = {.msg_iov = &piece,
                      .msg_iovlen = 1,
                      .msg_control = control,
                      .msg_controllen = CMSG_SPACE(sizeof(fd))};
    if (one_in(r, 2)) {
        thread_call(SYS_recvmsg, any(r, SOCKET), &message, 0);
        return;
    }
    cmsghdr *rights = CMSG_FIRSTHDR(&message);
    *rights = {CMSG_LEN(sizeof(fd)), SOL_SOCKET, SCM_RIGHTS};
    memcpy(CMSG_DATA(rights), &fd, sizeof(fd));
    thread_call(SYS_sendmsg, any(r, SOCKET), &message, 0);
}

static void accept_one(row &r)
{
    note(thread_call(SYS_accept, any(r, LISTENER), nullptr, nullptr), SOCKET);
}

static void end_transfer(row &r)
{
    thread_call(SYS_shutdown, any(r, SOCKET), next_below(r, 3));
}

static void set_socket_option(row &r)
{
    static constexpr int names[] = {SO_SNDBUF, SO_RCVBUF, SO_RCVLOWAT, SO_SNDLOWAT, SO_OOBINLINE};
    const int fd = any(r, SOCKET), value = 1 + next_below(r, 20000);
    const linger patience = {1, int(next_below(r, 2) * 1000)};
    const timeval time = {0, int(next_below(r, 50000))};
    if (one_in(r, 3))
        thread_call(SYS_setsockopt, fd, SOL_SOCKET, SO_LINGER, &patience, sizeof(patience));
    else if (one_in(r, 2))
        thread_call(SYS_setsockopt, fd, SOL_SOCKET, one_in(r, 2) ? SO_RCVTIMEO : SO_SNDTIMEO, &time,
                    sizeof(time));
    else
        thread_call(SYS_setsockopt, fd, SOL_SOCKET, one_of(r, names), &value, sizeof(value));
}

static void work_terminal(row &r)
{
    static constexpr unsigned commands[] = {TIOCSTOP, TIOCSTART, TIOCSTART, TIOCDRAIN,
                                            TIOCEXCL, TIOCNXCL,  TIOCSCTTY, TIOCNOTTY};
    const int fd = any(r, TERMINAL), value = next_below(r, 4);
    termios modes;
    if (one_in(r, 3) && thread_call(SYS_ioctl, fd, TIOCGETA, &modes) == 0) {
        modes.c_lflag ^= 1u << next_below(r, 16);
        modes.c_iflag ^= 1u << next_below(r, 13);
        thread_call(SYS_ioctl, fd, TIOCSETA + next_below(r, 3), &modes);
    } else if (one_in(r, 4)) {
        thread_call(SYS_ioctl, fd, one_in(r, 2) ? TIOCPKT : TIOCFLUSH, &value);
    } else {
        thread_call(SYS_ioctl, fd, one_of(r, commands), 0);
    }
}

/* --- Files. --- */

static void lock_file(row &r)
{
    static constexpr int how[] = {LOCK_SH, LOCK_EX, LOCK_UN, LOCK_UN, LOCK_EX | LOCK_NB};
    static constexpr std::int16_t types[] = {F_RDLCK, F_WRLCK, F_UNLCK};
    const struct flock range = {
        .l_start = next_below(r, 4), .l_len = 1, .l_type = one_of(r, types)};
    if (one_in(r, 2))
        thread_call(SYS_flock, any(r, FILE), one_of(r, how));
    else
        thread_call(SYS_fcntl, any(r, FILE), one_in(r, 4) ? F_SETLK : F_SETLKW, &range);
}

static void cut_file(row &r)
{
    thread_call(SYS_ftruncate, any(r, FILE), 0, 0, next_below(r, 20 * PAGE));
}

static void change_file(row &r)
{
    const path name = file_name(r), other = file_name(r);
    switch (next_below(r, 6)) {
    case 0:
        thread_call(SYS_unlink, +name);
        break;
    case 1:
        thread_call(SYS_rename, +name, +other);
        break;
    case 2:
        thread_call(SYS_link, +name, +other);
        break;
    case 3:
        thread_call(SYS_chmod, +name, 0666);
        break;
    case 4:
        thread_call(SYS_truncate, +name, 0, 0, next_below(r, 20 * PAGE));
        break;
    case 5:
        thread_call(one_in(r, 2) ? SYS_fsync : SYS_fdatasync, any(r, FILE));
        break;
    }
}

/* --- Memory. --- */

static void map_memory(row &r)
{
    static constexpr int flags[] = {MAP_PRIVATE | MAP_ANON, MAP_SHARED | MAP_ANON, MAP_PRIVATE,
                                    MAP_SHARED, MAP_SHARED};
    const int how = one_of(r, flags);
    thread_call(SYS_mmap, page(r), pages(r), PROT_READ | PROT_WRITE, how | MAP_FIXED,
                how & MAP_ANON ? -1 : any(r, FILE), 0, 0, next_below(r, 4) * PAGE);
}

static void take_memory_away(row &r)
{
    thread_call(SYS_munmap, page(r), pages(r));
}

static void protect_memory(row &r)
{
    static constexpr int what[] = {PROT_NONE, PROT_READ, PROT_READ | PROT_WRITE};
    thread_call(SYS_mprotect, page(r), pages(r), one_of(r, what));
}

static void advise_on_memory(row &r)
{
    static constexpr int advice[] = {POSIX_MADV_DONTNEED, POSIX_MADV_WILLNEED, MADV_DISCARD,
                                     POSIX_MADV_SEQUENTIAL};
    char resident[8];
    switch (next_below(r, 6)) {
    case 0:
        thread_call(SYS_madvise, page(r), pages(r), one_of(r, advice));
        break;
    case 1:
        thread_call(one_in(r, 2) ? SYS_mlock : SYS_munlock, page(r), pages(r));
        break;
    case 2:
        thread_call(SYS_msync, page(r), pages(r), one_in(r, 2) ? MS_SYNC : MS_INVALIDATE);
        break;
    case 3:
        thread_call(SYS_minherit, page(r), pages(r), next_below(r, 3));
        break;
    case 4:
        thread_call(SYS_mincore, page(r), pages(r), resident);
        break;
    case 5:
        thread_call(SYS_mremap, page(r), PAGE, page(r), 2 * PAGE, MAP_FIXED);
        break;
    }
}

/* What is missing there comes back by way of a signal. */
static void touch_memory(row &r)
{
    char *first = page(r);
    for (unsigned at = 0, size = 4 * pages(r); at < size; at += PAGE)
        __atomic_fetch_add(first + at % (MEMORY + PAGES * PAGE - vaddr_t(first)), 1,
                           __ATOMIC_RELAXED);
}

/* --- Waiting. --- */

static void poll_some(row &r)
{
    pollfd fds[6];
    const timespec time = moment(r);
    for (pollfd &fd : fds)
        fd = {any(r), std::int16_t(POLLIN | (one_in(r, 4) ? POLLOUT : 0))};
    thread_call(SYS_pollts, fds, 1 + next_below(r, 6), limit(r, time), nullptr);
}

static void watch(row &r)
{
    struct kevent changes[3], events[3];
    const timespec time = moment(r);
    for (struct kevent &change : changes) {
        change = {unsigned(any(r)), next_below(r, 2) ? EVFILT_READ : EVFILT_WRITE, EV_ADD};
        if (one_in(r, 4))
            change = {next_below(r, 4), EVFILT_TIMER, EV_ADD, 0, 1 + next_below(r, 20)};
        else if (one_in(r, 4))
            change = {unsigned(any_process(r)), EVFILT_PROC, EV_ADD,
                      NOTE_EXIT | NOTE_FORK | NOTE_TRACK};
        else if (one_in(r, 4))
            change = {unsigned(any(r, FILE)), EVFILT_VNODE, EV_ADD | EV_CLEAR, 0x7ff};
        if (one_in(r, 5))
            change.flags = EV_DELETE;
        else if (one_in(r, 5))
            change.flags |= EV_ONESHOT;
    }
    thread_call(SYS_kevent, any(r, QUEUE), changes, next_below(r, 4), events, next_below(r, 4),
                limit(r, time));
}

static void sleep_somehow(row &r)
{
    const timespec time = moment(r);
    const sigset_t set = signals(r);
    int *word = reinterpret_cast<int *>(page(r));
    switch (next_below(r, 6)) {
    case 0:
        thread_call(SYS_nanosleep, &time, nullptr);
        break;
    case 1:
        thread_call(SYS_sigtimedwait, &set, nullptr, limit(r, time));
        break;
    case 2:
        thread_call(SYS_pselect, 0, nullptr, nullptr, nullptr, limit(r, time), &set);
        break;
    case 3:
        futex(word, FUTEX_WAIT, 0, limit(r, time));
        break;
    case 4:
        futex(word, FUTEX_WAKE, 3);
        break;
    case 5:
        thread_call(SYS___wait450, -1, nullptr, one_in(r, 3) ? 0 : WNOHANG | WUNTRACED | WCONTINUED,
                    nullptr);
        break;
    }
}

static void use_semaphore(row &r)
{
    static constexpr const char *names[] = {"/s0", "/s1", "/s2"};
    std::uint32_t &id = one_of(r, semaphores);
    const timespec time = soon(r);
    switch (next_below(r, 7)) {
    case 0:
        thread_call(SYS__ksem_open, one_of(r, names), O_CREAT, 0666, next_below(r, 2), &id);
        break;
    case 1:
        thread_call(SYS__ksem_init, next_below(r, 2), &id);
        break;
    case 2:
        thread_call(SYS__ksem_wait, id);
        break;
    case 3:
        thread_call(SYS__ksem_timedwait, id, &time);
        break;
    case 4:
        thread_call(SYS__ksem_post, id);
        break;
    case 5:
        thread_call(one_in(r, 2) ? SYS__ksem_close : SYS__ksem_destroy, id);
        break;
    case 6:
        thread_call(SYS__ksem_unlink, one_of(r, names));
        break;
    }
}

static void use_messages(row &r)
{
    const timespec time = soon(r);
    sigevent event = {.sigev_notify = SIGEV_SIGNAL, .sigev_signo = SIGUSR1};
    switch (next_below(r, 5)) {
    case 0:
        thread_call(SYS_mq_send, any(r, MESSAGES), memory(r), next_below(r, 100),
                    next_below(r, 30));
        break;
    case 1:
        thread_call(SYS_mq_receive, any(r, MESSAGES), memory(r), 100, nullptr);
        break;
    case 2:
        thread_call(SYS___mq_timedreceive50, any(r, MESSAGES), memory(r), 100, nullptr, &time);
        break;
    case 3:
        thread_call(SYS_mq_notify, any(r, MESSAGES), &event);
        break;
    case 4:
        thread_call(SYS_mq_unlink, message_queue(r));
        break;
    }
}

static void request_transfer(row &r)
{
    const timespec time = moment(r);
    aiocb &request = one_of(r, requests);
    const aiocb *const wanted[] = {&request, &one_of(r, requests)};
    switch (next_below(r, 6)) {
    case 0:
    case 1:
        request = {.aio_offset = next_below(r, 10) * 1000,
                   .aio_buf = vaddr_t(memory(r)),
                   .aio_nbytes = length(r),
                   .aio_fildes = any(r)};
        thread_call(one_in(r, 2) ? SYS_aio_read : SYS_aio_write, &request);
        break;
    case 2:
        thread_call(SYS___aio_suspend50, wanted, 2, limit(r, time));
        break;
    case 3:
        thread_call(SYS_aio_cancel, request.aio_fildes, one_in(r, 2) ? &request : nullptr);
        break;
    case 4:
        thread_call(SYS_aio_return, &request);
        break;
    case 5:
        thread_call(SYS_aio_fsync, O_SYNC, &request);
        break;
    }
}

static void set_timer(row &r)
{
    timer_t &timer = one_of(r, timers);
    const itimerspec value = {moment(r), moment(r)};
    sigevent event = {.sigev_notify = SIGEV_SIGNAL, .sigev_signo = SIGUSR2};
    thread_call(SYS_timer_create, CLOCK_MONOTONIC, &event, &timer);
    thread_call(SYS_timer_settime, timer, 0, &value, nullptr);
    if (one_in(r, 2))
        thread_call(SYS_timer_delete, timer);
}

/* --- Each other. --- */

static void signal_somebody(row &r)
{
    thread_call(SYS_kill, any_process(r), any_signal(r));
}

static void signal_thread(row &r)
{
    thread_call(SYS__lwp_kill, any_thread(r), any_signal(r));
}

static void change_mask(row &r)
{
    const sigset_t set = signals(r);
    thread_call(SYS_sigprocmask, SIG_SETMASK, &set, nullptr);
}

static void hold_thread(row &r)
{
    thread_call(one_in(r, 3) ? SYS__lwp_suspend : SYS__lwp_continue, any_thread(r));
}

static void set_group(row &r)
{
    thread_call(SYS_setpgid, 0, one_in(r, 2) ? 0 : any_process(r));
}

/* For a while, or until the end of either. */
static void debug_somebody(row &r)
{
    static constexpr int requests[] = {PT_CONTINUE, PT_CONTINUE_TO_CALL, PT_STOP, PT_SUSPEND,
                                       PT_RESUME,   PT_DETACH,           PT_KILL};
    const pid_t pid = any_process(r);
    if (thread_call(SYS_ptrace, PT_ATTACH, pid, nullptr, 0) != 0)
        return;
    for (int i = next_below(r, 20); i > 0; i--) {
        int events = next_below(r, 64);
        char word[16];
        const ptrace_io io = {PIOD_READ_DATA, vaddr_t(page(r)), vaddr_t(word), sizeof(word)};
        thread_call(SYS___wait450, pid, nullptr, one_in(r, 2) ? 0 : WNOHANG, nullptr);
        thread_call(SYS_ptrace, PT_SET_EVENTS, pid, &events, sizeof(events));
        thread_call(SYS_ptrace, PT_IO, pid, &io, sizeof(io));
        const int request = requests[next_below(r, i == 1 ? 7 : 5)];
        thread_call(SYS_ptrace, request, pid, PT_HERE, one_in(r, 4) ? any_signal(r) : 0);
    }
}

static void trace_somebody(row &r)
{
    static constexpr int what[] = {KTROP_SET, KTROP_SET, KTROP_SET | KTRFLAG_DESCEND, KTROP_CLEAR,
                                   KTROP_CLEARFILE};
    const pid_t pid = one_in(r, 2) ? thread_call(SYS_getpid) : any_process(r);
    const unsigned facilities = one_in(r, 2) ? KTR_TYPES : KTR_TYPES | KTR_INHERIT;
    thread_call(SYS_fktrace, any(r), one_of(r, what) | 2 << KTR_VERSION_SHIFT, facilities, pid);
}

static void note_in_trace(row &r)
{
    thread_call(SYS_utrace, "a note", memory(r), next_below(r, KTR_USER_MAXLEN));
}

static void look_at_all(row &r)
{
    static constexpr int all[] = {CTL_KERN, KERN_PROC2, KERN_PROC_ALL, 0, sizeof(kproc2), 10};
    std::size_t size = 10 * sizeof(kproc2);
    thread_call(SYS___sysctl, all, 6, memory(r), &size, nullptr, 0);
}

/* --- Lives. --- */

static void live_as_thread(int);
static void begin_life(row &);

static void begin_thread(row &r)
{
    thread &t = one_of(r, threads);
    /* A process that a thread has forked goes on with that one's stack. */
    if (&t != this_thread() && thread_call(SYS__lwp_kill, t.id, 0) != 0)
        start_thread(&t, live_as_thread, int(next_below(r, ~0u)), LWP_DETACHED);
}

static void end_thread(row &r)
{
    if (this_thread() && one_in(r, 3))
        thread_call(SYS__lwp_exit);
}

/* The same program goes on with nothing but the open files. */
static constexpr const char *program[] = {"/bin/sea", "live", nullptr};

static void run_program(row &r)
{
    if (one_in(r, 4))
        thread_call(SYS_execve, program[0], program, program + 2);
}

static void make_process(row &r)
{
    switch (next_below(r, 4)) {
    case 0:
        thread_call(SYS_posix_spawn, nullptr, program[0], nullptr, nullptr, program, program + 2);
        break;
    case 1:
        if (vfork() == 0) {
            const timespec time = moment(r);
            thread_call(SYS_nanosleep, &time, nullptr);
            if (one_in(r, 2))
                thread_call(SYS_execve, program[0], program, program + 2);
            _exit(0);
        }
        break;
    default:
        if (thread_call(SYS_fork) == 0)
            begin_life(r);
    }
}

static void end_process(row &r)
{
    if (one_in(r, 10))
        thread_call(SYS_exit, 0);
}

static constexpr void (*deeds[])(row &) = {open_file,
                                           open_fifo,
                                           open_pipe,
                                           open_pair,
                                           listen_somewhere,
                                           connect_somewhere,
                                           open_datagrams,
                                           open_terminal,
                                           open_queue,
                                           open_counter,
                                           open_timer,
                                           open_messages,
                                           close_one,
                                           close_one,
                                           close_one,
                                           close_many,
                                           copy_descriptor,
                                           change_flags,
                                           read_some,
                                           read_some,
                                           read_some,
                                           write_some,
                                           write_some,
                                           write_some,
                                           write_some,
                                           move_pieces,
                                           move_at_place,
                                           receive,
                                           receive,
                                           send,
                                           send,
                                           move_message,
                                           accept_one,
                                           end_transfer,
                                           set_socket_option,
                                           work_terminal,
                                           lock_file,
                                           cut_file,
                                           change_file,
                                           map_memory,
                                           take_memory_away,
                                           protect_memory,
                                           advise_on_memory,
                                           touch_memory,
                                           touch_memory,
                                           poll_some,
                                           watch,
                                           watch,
                                           sleep_somehow,
                                           sleep_somehow,
                                           use_semaphore,
                                           use_messages,
                                           request_transfer,
                                           request_transfer,
                                           set_timer,
                                           signal_somebody,
                                           signal_somebody,
                                           signal_thread,
                                           change_mask,
                                           hold_thread,
                                           hold_thread,
                                           set_group,
                                           debug_somebody,
                                           trace_somebody,
                                           note_in_trace,
                                           look_at_all,
                                           begin_thread,
                                           begin_thread,
                                           end_thread,
                                           run_program,
                                           make_process,
                                           make_process,
                                           end_process};

[[noreturn]] static void live(row r)
{
    for (;;)
        one_of(r, deeds)(r);
}

static void live_as_thread(int number)
{
    live(unsigned(number) | 1);
}

/* Memory that is missing, or was taken away, is there again. */
static void mend_memory(int, siginfo_t *info, void *)
{
    const vaddr_t address = vaddr_t(info->si_addr) & ~(PAGE - 1);
    if (address < MEMORY || address >= MEMORY + PAGES * PAGE)
        thread_call(SYS_exit, 1);
    thread_call(SYS_mmap, address, PAGE, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE | MAP_FIXED,
                -1, 0, 0, 0);
}

/*
 * The first of the threads gets others out of their waits, and takes what they use from beneath
 * them.
 */
static void disturb(int number)
{
    static constexpr void (*disturbances[])(row &) = {
        take_memory_away, protect_memory, map_memory,      cut_file,
        change_file,      close_one,      copy_descriptor, end_transfer,
        signal_somebody,  hold_thread,    signal_thread,   touch_memory};
    for (row r = unsigned(number) | 1; !one_in(r, 1000);) {
        const timespec moment = {0, 1000000};
        thread_call(SYS_nanosleep, &moment, nullptr);
        for (int i = next_below(r, 20); i > 0; i--)
            if (one_in(r, 3))
                one_of(r, disturbances)(r);
            else
                thread_call(SYS__lwp_wakeup, any_thread(r));
    }
    thread_call(SYS_exit, 0);
}

/* A process goes a way of its own. */
static void begin_life(row &r)
{
    thread_call(SYS_getrandom, &r, sizeof(r), GRND_INSECURE);
    r |= 1;
    start_thread(&threads[0], disturb, int(next_below(r, ~0u)), LWP_DETACHED);
}

/* Of an ordinary user, until somebody kills it. */
[[noreturn]] static void live_in_sea()
{
    static constexpr int handled[] = {SIGALRM, SIGUSR1, SIGUSR2, SIGPIPE, SIGIO, 40};
    row r;
    struct sigaction action = {};
    action.sa_sigaction = mend_memory;
    action.sa_flags = SA_SIGINFO | SA_NODEFER;
    sigaction(SIGSEGV, &action, nullptr);
    sigaction(SIGBUS, &action, nullptr);
    for (const int sig : handled) {
        action.sa_handler = [](int) {};
        action.sa_flags = 0;
        sigaction(sig, &action, nullptr);
    }
    begin_life(r);
    live(r);
}
} // namespace sea
