/*
 * An NFS server whose answers come late. What it is asked it does some time after, and in another
 * order; what it says about that is on its way for a while. It restarts now and then, forgetting
 * what was not to be safe, and sometimes its disk is full.
 *
 * It is a process that serves one directory without others in it, in versions 2 and 3, over UDP and
 * TCP. All that it has is in memory that its clients share: they see what is on its disk.
 */
#pragma once

#include "loopback.h"
#include "measure.h"
#include "nfs/rpc/protocol.h"
#include "random.h"
#include <errno.h>
#include <initializer_list>
#include <poll.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mount.h>
#include <sys/nfs.h>
#include <sys/socket.h>
#include <sys/stat.h>

#ifndef LATE_FILE_LONGEST
#define LATE_FILE_LONGEST (256 * 1024)
#endif

/* memory is what clients read, disk is what a restart leaves, and each has its own size. They
   differ while unstable writes wait for a commit. A file with 0 links is a free place that
   create() may take. */
struct late_file {
    static constexpr unsigned LONGEST = LATE_FILE_LONGEST;

    unsigned links, generation;
    unsigned size, size_on_disk;
    long long changed;          /* in microseconds */
    volatile unsigned refusals; /* of what was to be in it */
    char memory[LONGEST], disk[LONGEST];
};

/* What may go wrong, with one call in so many; 0: it does not. */
struct late_faults {
    unsigned restarts, refusals;
    bool coarse_times; /* several changes have the same */
};

struct late_disk {
    static constexpr unsigned FILES = 40, NAMES = 60, NAME = 32;

    late_file files[FILES]; /* the first one stands for the directory */
    struct {
        char text[NAME];
        unsigned file; /* 0: nobody has this place */
    } names[NAMES];
    late_faults faults;
    /* Clients get this number with the replies to writes and commits of version 3. If it has
       changed between the two, unstable data may be gone, and they have to write it again. */
    unsigned starts;

    /* The result 0 for an unknown name cannot be mistaken for a file, since that place is the
       directory's, which has no name here. */
    unsigned find(const char *name) const
    {
        for (const auto &one : names)
            if (one.file && strcmp(one.text, name) == 0)
                return one.file;
        return 0;
    }
};

/* One process does one thing at a time. take() puts a call that arrives into a queue, answer()
   carries it out when it is due, and the reply goes through the same queue to send_reply(). As
   each message gets a delay of its own, calls overtake calls and replies overtake replies. */
class late_server
{
public:
    static constexpr unsigned PORT = 3049;

    late_server(late_disk &disk, unsigned seed) : disk_(disk), random_(seed)
    {
        const int one = 1, room = 200000;
        const sockaddr_in here = at(PORT);
        for (int type : {SOCK_DGRAM, SOCK_STREAM}) {
            const int fd = socket(AF_INET, type, 0);
            CHECK(setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &one, sizeof(one)) == 0);
            if (type == SOCK_DGRAM)
                CHECK(setsockopt(fd, SOL_SOCKET, SO_RCVBUF, &room, sizeof(room)) == 0 &&
                      setsockopt(fd, SOL_SOCKET, SO_SNDBUF, &room, sizeof(room)) == 0);
            CHECK(bind(fd, general(here), sizeof(here)) == 0);
            fds_[type == SOCK_STREAM] = {fd, POLLIN, 0};
        }
        CHECK(listen(fds_[1].fd, 5) == 0);
        for (unsigned i = 2; i < FDS; i++)
            fds_[i] = {-1, POLLIN, 0};
        /* The directory needs a link, or handle() would call it stale and create() would take its
           place for a new file. */
        disk_.files[0].links = disk_.starts = 1;
    }

    [[noreturn]] void run()
    {
        for (;;) {
            message *next = queue_;
            /* This is rounded up to milliseconds, or a message that is due in 200000 nanoseconds
               would give 0 and go too early; (200000 + 999999) / 1000000 is 1. With an empty
               queue, -1 lets poll() wait without a limit. */
            const int wait = next ? int((next->due - nanoseconds() + 999999) / 1000000) : -1;
            if (next && wait <= 0) {
                /* It is taken out first, because answer() may restart the server, which frees
                   whatever is in the queue. */
                queue_ = next->next;
                next->is_reply ? send_reply(next) : answer(next);
                continue;
            }
            if (poll(fds_, FDS, wait) <= 0)
                continue;
            if (fds_[0].revents)
                receive_datagram();
            if (fds_[1].revents)
                for (unsigned i = 2; i < FDS; i++)
                    if (fds_[i].fd < 0) {
                        fds_[i].fd = accept(fds_[1].fd, nullptr, nullptr);
                        fds_[i].revents = 0;
                        break;
                    }
            for (unsigned i = 2; i < FDS; i++)
                if (fds_[i].fd >= 0 && fds_[i].revents && !receive_record(fds_[i].fd))
                    hang_up(i);
        }
    }

private:
    /* A message has room for the 32768 bytes that FSINFO allows for one read or write, and for the
       words that stand before them. */
    static constexpr unsigned FDS = 8, LONGEST_MESSAGE = 34000;

    struct message { /* a call that waits to be carried out, or a reply that is on its way */
        message *next;
        long long due;
        int fd;
        sockaddr_in from; /* of datagrams */
        bool is_reply;
        unsigned length;
        std::uint32_t words[];
    };
    struct past_call { /* it may come again */
        std::uint32_t id;
        message *reply; /* a copy; null: there is none yet */
    };
    struct state {
        unsigned size;
        long long changed;
    };

    unsigned below(unsigned limit) { return next_below(random_, limit); }
    bool happens(unsigned one_in) { return one_in && below(one_in) == 0; }

    static message *new_message(unsigned length)
    {
        auto *m = static_cast<message *>(malloc(sizeof(message) + length));
        m->length = length;
        return m;
    }

    /* Messages, and when their time comes. */

    void queue(message *m)
    {
        /* Three of four messages wait less than 300 microseconds. Of the rest, seven of eight wait
           less than 5000, and what remains, one in 32 altogether, less than 100000. */
        const unsigned microseconds = below(4)   ? below(300)
                                      : below(8) ? below(5000)
                                                 : below(100000);
        m->due = nanoseconds() + microseconds * 1000ll;
        message **place = &queue_;
        /* The queue is ordered by time, and equal times keep the order of arrival. So run() needs
           to look at the first message only. */
        while (*place && (*place)->due <= m->due)
            place = &(*place)->next;
        m->next = *place;
        *place = m;
    }

    void receive_datagram()
    {
        static char data[LONGEST_MESSAGE];
        sockaddr_in from;
        socklen_t size = sizeof(from);
        const int length = int(recvfrom(fds_[0].fd, data, sizeof(data), 0,
                                        reinterpret_cast<sockaddr *>(&from), &size));
        if (length <= 0)
            return;
        message *call = new_message(unsigned(length));
        call->from = from;
        memcpy(call->words, data, unsigned(length));
        take(call, fds_[0].fd);
    }

    static bool read_all(int fd, void *to, unsigned length)
    {
        return recv(fd, to, length, MSG_WAITALL) == int(length);
    }

    bool receive_record(int fd)
    {
        /* A record has its length in front, in the lower 31 bits: 0x80000064 announces 100 bytes.
           Like the words of the messages, it is used without swapping, so the machine must have
           the byte order of the network. */
        std::uint32_t mark;
        if (!read_all(fd, &mark, sizeof(mark)))
            return false;
        message *call = new_message(mark & 0x7fffffff);
        if (read_all(fd, call->words, call->length)) {
            take(call, fd);
            return true;
        }
        free(call);
        return false;
    }

    void take(message *call, int fd)
    {
        call->fd = fd;
        call->is_reply = false;
        /* A client repeats a call whose answer is late. Carried out twice, a remove would report
           ENOENT for a file that it has just removed itself. So a known id gets a copy of the
           first reply, or nothing while the first call still waits in the queue. */
        for (const past_call &past : past_)
            if (past.id == call->words[0]) {
                if (past.reply)
                    queue_copy(past.reply, *call);
                free(call);
                return;
            }
        past_call &place = past_[next_past_++ % PAST];
        free(place.reply);
        place = {call->words[0], nullptr};
        queue(call);
    }

    void queue_copy(const message *reply, const message &call)
    {
        message *copy = new_message(reply->length);
        memcpy(copy->words, reply->words, reply->length);
        copy->fd = call.fd;
        copy->from = call.from;
        copy->is_reply = true;
        queue(copy);
    }

    void send_reply(message *reply)
    {
        if (reply->fd == fds_[0].fd) {
            sendto(reply->fd, reply->words, reply->length, 0, general(reply->from),
                   sizeof(reply->from));
        } else {
            /* The top bit marks the last part of a record, and a reply is sent as a single part.
               MSG_NOSIGNAL keeps a connection that the client has closed from ending the server. */
            const std::uint32_t mark = 0x80000000 | reply->length;
            send(reply->fd, &mark, sizeof(mark), MSG_NOSIGNAL);
            send(reply->fd, reply->words, reply->length, MSG_NOSIGNAL);
        }
        free(reply);
    }

    void hang_up(unsigned which)
    {
        /* Messages of this connection have to go with it: the next one may get the same descriptor
           and would be sent replies that are not meant for it. */
        for (message **place = &queue_; *place;) {
            message *m = *place;
            if (m->fd != fds_[which].fd) {
                place = &m->next;
                continue;
            }
            *place = m->next;
            forget(m);
        }
        close(fds_[which].fd);
        fds_[which].fd = -1;
    }

    /* If it was a call, it was never carried out. */
    void forget(message *m)
    {
        /* The id of a call goes too, for the client may send it again over a new connection, and
           take() would drop it as one that still waits. A reply leaves the id in place, since its
           call has been carried out and must not be repeated. */
        for (past_call &past : past_)
            if (!m->is_reply && past.id == m->words[0])
                past.id = 0;
        free(m);
    }

    void restart()
    {
        while (message *m = queue_) {
            queue_ = m->next;
            free(m);
        }
        for (unsigned i = 2; i < FDS; i++)
            if (fds_[i].fd >= 0)
                hang_up(i);
        for (past_call &past : past_) {
            free(past.reply);
            past = {};
        }
        /* Only contents and sizes fall back to what was on disk. Names, links and times stay, as
           changes to them count as stored at once. */
        for (late_file &file : disk_.files)
            if (file.links > 0) {
                memcpy(file.memory, file.disk, sizeof(file.disk));
                file.size = file.size_on_disk;
            }
        disk_.starts++;
    }

    void answer(message *call)
    {
        static message *reply = new_message(LONGEST_MESSAGE);

        /* The call gets no answer and is forgotten with the others, so the client has to repeat
           it. It is already out of the queue, which is why it is freed here and not by restart(). */
        if (happens(disk_.faults.restarts)) {
            free(call);
            restart();
            return;
        }
        const std::uint32_t *words = call->words;
        /* A credential of 24 bytes fills 6 words, so the arguments begin at word 8 + 6 + 2 = 16.
           The last 2 are the kind and the length of the verifier, which therefore has to be empty. */
        in_ = words + 8 + words[7] / 4 + 2; /* behind credential and verifier */
        out_ = reply->words;
        for (std::uint32_t each : {words[0], rpc_reply, rpc_msgaccepted, 0u, 0u, 0u})
            put(each);
        version3_ = words[4] == 3;
        version3_ ? answer3(nfs_procedure(words[5])) : answer2(words[5]);
        reply->length = 4 * unsigned(out_ - reply->words);
        CHECK(reply->length <= LONGEST_MESSAGE);
        queue_copy(reply, *call);
        /* While the call waited, 64 newer ones may have taken its place in past_. Then no copy is
           kept, and a repetition would be carried out as a new call. */
        for (past_call &past : past_)
            if (past.id == words[0]) {
                past.reply = new_message(reply->length);
                memcpy(past.reply->words, reply->words, reply->length);
            }
        free(call);
    }

    /* Arguments and results. */

    std::uint32_t word() { return *in_++; }
    /* Version 3 has offsets of 64 bits, but the files here are far shorter than 4 GB, so the upper
       half is skipped. */
    std::uint32_t low_word() { return in_ += 2, in_[-1]; }
    void put(std::uint32_t value) { *out_++ = value; }
    void put_wide(std::uint64_t value)
    {
        put(std::uint32_t(value >> 32));
        put(std::uint32_t(value));
    }

    /* A handle is 32 bytes long in both versions. Null: the file is gone. */
    late_file *handle()
    {
        /* In version 3 the length stands before the handle and is passed over. The handle itself
           is passed over even if the file is gone, since the arguments behind it still have to be
           read from the right place. */
        in_ += version3_;
        late_file *file = &disk_.files[in_[0]];
        const bool good = file->generation == in_[1] && file->links > 0;
        in_ += NFS_V2_HANDLE / 4;
        return good ? file : nullptr;
    }
    void put_handle(const late_file &file)
    {
        if (version3_)
            put(NFS_V2_HANDLE);
        for (std::uint32_t each : {number_of(file), file.generation, 0u, 0u, 0u, 0u, 0u, 0u})
            put(each);
    }
    unsigned number_of(const late_file &file) const { return unsigned(&file - disk_.files); }

    const char *name()
    {
        /* Two buffers are used in turn, because a rename needs both of its names at once. A third
           call overwrites the first name. */
        static char names[2][late_disk::NAME];
        static unsigned next = 0;
        char *name = names[next++ % 2];
        const unsigned length = word();
        CHECK(length < late_disk::NAME);
        memcpy(name, in_, length);
        name[length] = '\0';
        in_ += (length + 3) / 4;
        return name;
    }

    void put_time(long long time)
    {
        put(std::uint32_t(time / 1000000));
        put(std::uint32_t(time % 1000000) * (version3_ ? 1000 : 1));
    }

    void put_attributes(const late_file &file)
    {
        const bool is_directory = &file == disk_.files;
        const std::uint32_t mode = is_directory ? 0777 : 0666;
        put(is_directory ? 2 : 1);
        put(version3_ ? mode : mode | (is_directory ? S_IFDIR : S_IFREG));
        for (std::uint32_t each : {file.links, 0u, 0u})
            put(each);
        if (version3_) {
            for (std::uint64_t each : {std::uint64_t{file.size}, std::uint64_t{file.size},
                                       std::uint64_t{0}, std::uint64_t{1}})
                put_wide(each);
            put_wide(number_of(file) + 1);
        } else {
            for (std::uint32_t each : {file.size, 8192u, 0u, file.size / 512, 1u})
                put(each);
            put(number_of(file) + 1);
        }
        for (int i = 0; i < 3; i++)
            put_time(file.changed);
    }
    void put_optional(const late_file *file)
    {
        put(file != nullptr);
        if (file)
            put_attributes(*file);
    }

    static state state_of(const late_file *file)
    {
        return file ? state{file->size, file->changed} : state{};
    }
    void put_change(const late_file *file, const state &before)
    {
        put(file != nullptr);
        if (file) {
            /* By the size and times from before the call, a client can tell whether somebody else
               has changed the file since it last looked. So callers have to take this state before
               they change anything. One time serves as that of modification and of change. */
            put_wide(before.size);
            put_time(before.changed);
            put_time(before.changed);
        }
        put_optional(file);
    }

    void put_data(const late_file &file, unsigned offset, unsigned count)
    {
        put(count);
        /* The last word is cleared first, so that the bytes that fill it up are 0: 5 bytes take 2
           words, with 3 bytes of filling. With a count of 0 there is no such word, and count - 1
           would wrap around. */
        if (count)
            out_[(count - 1) / 4] = 0;
        memcpy(out_, file.memory + offset, count);
        out_ += (count + 3) / 4;
    }

    /* What happens to files. */

    void touch(late_file &file)
    {
        const long long now = nanoseconds(CLOCK_REALTIME) / 1000;
        /* Rounded down to 10 milliseconds, changes in quick succession share a time. Without that,
           the time moves on with each change: a second one in the same microsecond gets one more. */
        if (disk_.faults.coarse_times)
            file.changed = now - now % 10000;
        else
            file.changed = now > file.changed ? now : file.changed + 1;
    }

    static void save(late_file &file, unsigned from, unsigned count)
    {
        memcpy(file.disk + from, file.memory + from, count);
        if (file.size_on_disk < from + count)
            file.size_on_disk = from + count;
    }

    int write(late_file &file, unsigned offset, unsigned count, const void *data, bool unstable)
    {
        CHECK(offset + count <= late_file::LONGEST);
        /* The refusal comes before anything is changed, so the file stays as it was. By the count,
           clients that share the memory see it even before their own calls report an error. */
        if (happens(disk_.faults.refusals)) {
            file.refusals = file.refusals + 1;
            return ENOSPC;
        }
        memcpy(file.memory + offset, data, count);
        if (file.size < offset + count)
            file.size = offset + count;
        if (!unstable)
            save(file, offset, count);
        touch(file);
        return 0;
    }

    /* What there is no place for is lost, and not only for the caller. */
    int commit(late_file &file, unsigned offset, unsigned count)
    {
        /* A count of 0 means up to the end: in a file of 10000 bytes, from offset 8192, that is
           1808. A greater count is limited to the same, as the file may have become shorter since
           it was written. */
        const unsigned left = offset < file.size ? file.size - offset : 0;
        if (count == 0 || count > left)
            count = left;
        if (!happens(disk_.faults.refusals)) {
            save(file, offset, count);
            return 0;
        }
        /* The range falls back to what the disk has, but the file keeps its size. Readers then
           find older data there, or zeros. */
        memcpy(file.memory + offset, file.disk + offset, count);
        file.refusals = file.refusals + 1;
        return ENOSPC;
    }

    void cut(late_file &file, unsigned size)
    {
        /* The new size is on disk at once and must not cover bytes that the disk never got, so
           unstable data is saved first. What is cut off is cleared in both copies, so that a file
           that grows again has zeros there. */
        save(file, 0, file.size);
        for (char *bytes : {file.memory, file.disk})
            if (size < file.size)
                memset(bytes + size, 0, file.size - size);
        file.size = file.size_on_disk = size;
        touch(file);
    }

    /* What happens to names. */

    int add(const char *name, late_file &file)
    {
        for (auto &place : disk_.names)
            if (!place.file) {
                strcpy(place.text, name);
                place.file = number_of(file);
                file.links++;
                touch(file);
                touch(disk_.files[0]);
                return 0;
            }
        return ENOSPC;
    }

    int create(const char *name, bool guarded, late_file **file)
    {
        *file = &disk_.files[disk_.find(name)];
        if (*file != disk_.files)
            return guarded ? EEXIST : 0;
        for (late_file &fresh : disk_.files)
            if (fresh.links == 0) {
                /* The number survives the clearing and goes up by one, so that handles of the file
                   that had this place before are stale and do not lead to the new one. */
                const unsigned generation = fresh.generation + 1;
                memset(&fresh, 0, sizeof(fresh));
                fresh.generation = generation;
                *file = &fresh;
                return add(name, fresh);
            }
        return ENOSPC;
    }

    int remove(const char *name)
    {
        for (auto &place : disk_.names)
            if (place.file && strcmp(place.text, name) == 0) {
                late_file &file = disk_.files[place.file];
                place.file = 0;
                file.links--;
                touch(file);
                touch(disk_.files[0]);
                return 0;
            }
        return ENOENT;
    }

    int rename(const char *from, const char *to)
    {
        const unsigned file = disk_.find(from);
        if (!file)
            return ENOENT;
        /* If both names belong to one file, nothing is to be done; going on would remove one of
           them. */
        if (disk_.find(to) == file)
            return 0;
        /* This has to come before the entry gets its new text, or two entries would have the same
           name and find() might return the old file. That there is no such name is no error here. */
        remove(to);
        for (auto &place : disk_.names)
            if (place.file && strcmp(place.text, from) == 0)
                strcpy(place.text, to);
        touch(disk_.files[file]);
        touch(disk_.files[0]);
        return 0;
    }

    int link(late_file *file, const char *name)
    {
        return !file ? ESTALE : disk_.find(name) ? EEXIST : add(name, *file);
    }

    /* Of modes, owners and times nothing is kept. */
    void read_settings(late_file *file)
    {
        constexpr std::uint32_t unchanged = nfs_xdrneg1;
        std::uint32_t size = unchanged;
        if (version3_) {
            /* Mode, owner and group each have a word before them that tells whether they follow.
               They are read only to get to the size behind them. */
            for (int i = 0; i < 3; i++)
                if (word())
                    word();
            if (word())
                size = low_word();
            for (int i = 0; i < 2; i++)
                if (word() == NFS_TIME_SET_TO_CLIENT)
                    low_word();
        } else {
            size = in_[3];
            in_ += 8;
        }
        if (file && size != unchanged)
            cut(*file, size);
    }

    void answer_read(late_file *file)
    {
        const unsigned offset = version3_ ? low_word() : word();
        const unsigned wanted = word(),
                       there = file && offset < file->size ? file->size - offset : 0;
        const unsigned count = wanted < there ? wanted : there;
        put(file ? 0 : ESTALE);
        if (version3_)
            put_optional(file);
        else if (file)
            put_attributes(*file);
        if (!file)
            return;
        if (version3_) {
            put(count);
            /* This tells whether the end is reached. Whoever wants 8192 bytes from offset 8192 of
               a file of 10000 gets 1808 and a 1 here. */
            put(count == there);
        }
        put_data(*file, offset, count);
    }

    void put_names(bool plus, unsigned position, unsigned room)
    {
        /* With attributes and handle, an entry takes at most 46 words, and two more end the list.
           The loop begins no entry in the last 60 words of the room, counted from here, so one
           that begins just before them still fits. */
        const words end = out_ + room / 4 - 60;
        for (; position < late_disk::NAMES && out_ < end; position++) {
            const auto &one = disk_.names[position];
            const unsigned length = unsigned(strlen(one.text));
            if (!one.file)
                continue;
            put(1);
            version3_ ? put_wide(one.file + 1) : put(one.file + 1);
            put(length);
            out_[(length - 1) / 4] = 0;
            memcpy(out_, one.text, length);
            out_ += (length + 3) / 4;
            /* The next call goes on from this place in the table. Entries do not move within it,
               so names that come or go between two calls do not shift the others. */
            version3_ ? put_wide(position + 1) : put(position + 1);
            if (plus) {
                put_optional(&disk_.files[one.file]);
                put(1);
                put_handle(disk_.files[one.file]);
            }
        }
        put(0);
        put(position == late_disk::NAMES);
    }

    void answer3(nfs_procedure procedure)
    {
        late_file *const directory = disk_.files;
        /* Except for NULL, the procedures served here begin with a handle, so it is read once for
           them. In calls like CREATE and REMOVE it is the directory's, and before keeps the state
           of that even after file is set to another one. */
        late_file *file = procedure == NFSPROC_NULL ? nullptr : handle();
        const state before = state_of(file);
        int error = file ? 0 : ESTALE;

        switch (procedure) {
        case NFSPROC_NULL:
            return;
        case NFSPROC_GETATTR:
            put(error);
            if (file)
                put_attributes(*file);
            return;
        case NFSPROC_SETATTR:
            read_settings(file);
            put(error);
            put_change(file, before);
            return;
        case NFSPROC_LOOKUP:
            file = &disk_.files[disk_.find(name())];
            put(file == directory ? ENOENT : 0);
            if (file != directory) {
                put_handle(*file);
                put_optional(file);
            }
            put_optional(directory);
            return;
        case NFSPROC_ACCESS:
            put(error);
            put_optional(file);
            put(word());
            return;
        case NFSPROC_READ:
            return answer_read(file);
        case NFSPROC_WRITE: {
            const unsigned offset = low_word(), count = word();
            const bool unstable = word() == NFS_WRITE_UNSTABLE;
            /* The length is repeated in front of the data, and in_ + 1 passes over it. */
            if (file)
                error = write(*file, offset, count, in_ + 1, unstable);
            put(error);
            put_change(file, before);
            if (error)
                return;
            put(count);
            put(unstable ? int{NFS_WRITE_UNSTABLE} : int{NFS_WRITE_FILESYNC});
            put_wide(disk_.starts);
            return;
        }
        case NFSPROC_COMMIT: {
            const unsigned offset = low_word();
            if (file)
                error = commit(*file, offset, word());
            put(error);
            put_change(file, before);
            if (!error)
                put_wide(disk_.starts);
            return;
        }
        case NFSPROC_CREATE: {
            const char *text = name();
            const std::uint32_t how = word();
            error = how == NFS_CREATE_EXCLUSIVE ? 10004 /* it cannot do that */
                                                : create(text, how == NFS_CREATE_GUARDED, &file);
            /* The settings also apply to a file that was there already: a size of 0 empties it,
               and without a size its contents stay. */
            if (!error)
                read_settings(file);
            put(error);
            if (!error) {
                put(1);
                put_handle(*file);
                put_optional(file);
            }
            put_change(directory, before);
            return;
        }
        case NFSPROC_REMOVE:
            put(remove(name()));
            put_change(directory, before);
            return;
        case NFSPROC_RENAME: {
            const char *from = name();
            /* This only gets past the second handle, as there is just one directory. For the same
               reason its change is reported twice below. */
            handle();
            put(rename(from, name()));
            put_change(directory, before);
            put_change(directory, before);
            return;
        }
        case NFSPROC_LINK: {
            /* Here file is the one that gets a further name, and the directory comes second, so
               the state of the directory has to be taken separately. */
            const state before_link = state_of(handle());
            put(link(file, name()));
            put_optional(file);
            put_change(directory, before_link);
            return;
        }
        case NFSPROC_READDIR:
        case NFSPROC_READDIRPLUS: {
            const unsigned position = low_word();
            in_ += 2;
            unsigned room = word();
            if (procedure == NFSPROC_READDIRPLUS)
                room = word();
            put(0);
            put_optional(directory);
            put_wide(0);
            return put_names(procedure == NFSPROC_READDIRPLUS, position, room);
        }
        case NFSPROC_FSSTAT:
            put(0);
            put_optional(directory);
            for (int i = 0; i < 6; i++)
                put_wide(1 << 30);
            put(0);
            return;
        case NFSPROC_FSINFO:
            put(0);
            put_optional(directory);
            for (std::uint32_t each : {32768u, 32768u, 512u, 32768u, 32768u, 512u, 8192u})
                put(each);
            put_wide(late_file::LONGEST);
            for (std::uint32_t each : {0u, 1u, 0x1bu})
                put(each);
            return;
        default:
            put(10004);
            put(0);
        }
    }

    void put_file(int error, const late_file *file, bool with_handle)
    {
        put(error);
        if (error)
            return;
        if (with_handle)
            put_handle(*file);
        put_attributes(*file);
    }

    void answer2(unsigned procedure)
    {
        /* Version 2 has procedure numbers of its own. Those that are missing here end in the
           default case with EIO. */
        enum {
            NOTHING,
            GETATTR,
            SETATTR,
            LOOKUP = 4,
            READ = 6,
            WRITE = 8,
            CREATE,
            REMOVE,
            RENAME,
            LINK,
            READDIR = 16,
            STATFS
        };
        late_file *file = procedure == NOTHING ? nullptr : handle();
        int error = file ? 0 : ESTALE;

        switch (procedure) {
        case NOTHING:
            return;
        case SETATTR:
            read_settings(file);
            [[fallthrough]];
        case GETATTR:
            return put_file(error, file, false);
        case LOOKUP:
            file = &disk_.files[disk_.find(name())];
            return put_file(file == disk_.files ? ENOENT : 0, file, true);
        case READ:
            return answer_read(file);
        case WRITE: {
            /* Four words stand before the data, and only the second and the fourth are used.
               Version 2 knows no unstable writes, so the data is on disk before the reply is sent. */
            const unsigned offset = in_[1], count = in_[3];
            if (file)
                error = write(*file, offset, count, in_ + 4, false);
            return put_file(error, file, false);
        }
        case CREATE:
            error = create(name(), false, &file);
            if (!error)
                read_settings(file);
            return put_file(error, file, true);
        case REMOVE:
            return put(remove(name()));
        case RENAME: {
            const char *from = name();
            handle();
            return put(rename(from, name()));
        }
        case LINK:
            handle();
            return put(link(file, name()));
        case READDIR: {
            const unsigned position = word();
            put(0);
            return put_names(false, position, word());
        }
        case STATFS:
            for (std::uint32_t each : {0u, 8192u, 512u, 1u << 20, 1u << 20, 1u << 20})
                put(each);
            return;
        default:
            put(EIO);
        }
    }

    using words = std::uint32_t *;
    static constexpr unsigned PAST = 64;

    late_disk &disk_;
    unsigned random_;
    pollfd fds_[FDS]; /* the first two are for datagrams and new connections */
    message *queue_ = nullptr;
    past_call past_[PAST] = {};
    unsigned next_past_ = 0;
    /* This and the two pointers below mean something only while answer() is at work. Arguments are
       taken from in_ and results put to out_ strictly in the order of the protocol, so swapping
       two such calls changes the message. */
    bool version3_ = false;
    const std::uint32_t *in_ = nullptr;
    words out_ = nullptr;
};

static inline void mount_server(const char *path, int version, int type, unsigned size, int flags)
{
    /* Number 0 and generation 0 belong to the directory, so the first handle need not be asked
       for. The disk has to be zeroed before the server starts for this to hold. */
    std::uint32_t handle[NFS_V2_HANDLE / 4] = {};
    sockaddr_in server = at(late_server::PORT);
    server.sin_len = sizeof(server);
    nfs_args args = {.version = NFS_ARGS_VERSION,
                     .addr = as_user_ptr(reinterpret_cast<sockaddr *>(&server)),
                     .addrlen = sizeof(server),
                     .sotype = type,
                     .fh = as_user_ptr<const void>(handle),
                     .fhsize = sizeof(handle),
                     .flags = NFSMNT_SETWSIZE | NFSMNT_SETRSIZE | flags |
                              (version == 3 ? int{NFSMNT_VERS3} : 0),
                     .wsize = int(size),
                     .rsize = int(size),
                     .hostname = as_user_ptr("late:/")};
    CHECK(mount("nfs", path, 0, &args, sizeof(args)) == 0);
}

static inline void unmount_server(const char *path)
{
    /* Files that were removed while they were open go by and by; and it may tell of a loss. */
    while (unmount(path, 0) != 0)
        poll(nullptr, 0, 100);
}
