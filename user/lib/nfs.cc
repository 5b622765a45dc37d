/* What the mount daemon of an NFS server says to a path. */
#include <arpa/inet.h>
#include <errno.h>
#include <initializer_list>
#include <poll.h>
#include <string.h>
#include <sys/nfs.h>
#include <unistd.h>

namespace
{
// Program, version and procedure together select what a remote call runs.
struct procedure {
    std::uint32_t program, version, number;
};

/* Calls and replies are words in the network's order of bytes, which is this machine's. */
struct message {
    // The longest call fits: 15 words from begin_call(), one for the length and at most 256 for
    // the path that find() lets through.
    std::uint32_t words[300];
    unsigned count = 0;

    void put(std::initializer_list<std::uint32_t> more)
    {
        for (std::uint32_t word : more)
            words[count++] = word;
    }
    void put_text(const char *text, std::size_t length)
    {
        // The length goes first, then the text, filled up to whole words. The last word is cleared
        // before the copy so that the filling is zero: 5 characters take 2 words, the second with
        // three zero bytes.
        words[count++] = std::uint32_t(length);
        words[count + length / 4] = 0;
        memcpy(&words[count], text, length);
        count += unsigned(length + 3) / 4;
    }
};

constexpr procedure GETPORT = {100000, 2, 3}, MNT = {100005, 3, 1};
constexpr std::uint32_t NFS_PROGRAM = 100003;
constexpr std::uint16_t PORTMAP_PORT = 111;
} // namespace

static message begin_call(const procedure &what)
{
    // The process number in the upper bits keeps the calls of different programs apart; 4096 calls
    // fit before the next process's range begins.
    static std::uint32_t last_call = std::uint32_t(getpid()) << 12;
    message call;

    /* The caller is the superuser of a machine without a name. */
    call.put({++last_call, 0, 2, what.program, what.version, what.number});
    // The credential is of kind 1 and 20 bytes long, which are the next five zeros; the last two
    // are an empty verifier.
    call.put({1, 20, 0, 0, 0, 0, 0, 0, 0});
    return call;
}

/* Back from the server with the results alone, or 0 words if something is wrong. */
static message exchange(int fd, const message &call)
{
    message reply;

    // UDP may lose either direction, so the same call with the same number is sent up to five
    // times, with two seconds to wait for each.
    for (int tries = 0; tries < 5; tries++) {
        pollfd one = {fd, POLLIN, 0};
        if (send(fd, call.words, 4 * call.count, 0) < 0 || poll(&one, 1, 2000) != 1)
            continue;
        const ssize_t size = recv(fd, reply.words, sizeof(reply.words), 0);
        // The size is tested first, because words that were not received are not initialized. A
        // failed recv() gives -1 and fails that test, too.
        const std::uint32_t *word = reply.words;
        /* Accepted, with an empty verifier, and successful. */
        const bool good = size >= 24 && word[0] == call.words[0] && word[1] == 1 && word[2] == 0 &&
                          word[4] == 0 && word[5] == 0;
        // Six words of header are dropped: a reply of 28 bytes leaves 7 - 6 = 1 word.
        reply.count = good ? unsigned(size) / 4 - 6 : 0;
        memmove(reply.words, reply.words + 6, 4 * reply.count);
        return reply;
    }
    return reply;
}

static message call_server(const sockaddr_in &server, const message &call)
{
    const int fd = socket(AF_INET, SOCK_DGRAM, 0);
    message reply;

    if (fd < 0)
        return reply;
    /* Most servers listen only to ports that nobody but the superuser can have. */
    const int range = IP_PORTRANGE_LOW;
    if (geteuid() == 0)
        setsockopt(fd, IPPROTO_IP, IP_PORTRANGE, &range, sizeof(range));
    // Connecting lets exchange() use send() without an address, and keeps out datagrams from other
    // senders.
    if (connect(fd, reinterpret_cast<const sockaddr *>(&server), sizeof(server)) == 0)
        reply = exchange(fd, call);
    close(fd);
    return reply;
}

/* 0: it does not run there. */
static std::uint16_t find_port(sockaddr_in server, std::uint32_t program, int protocol)
{
    message call = begin_call(GETPORT);

    // The server is a copy, so the caller's port stays as it was.
    server.sin_port = PORTMAP_PORT;
    call.put({program, 3, std::uint32_t(protocol), 0});
    const message reply = call_server(server, call);
    // The port needs no htons(), since words are already in the network's order.
    return reply.count == 1 ? std::uint16_t(reply.words[0]) : 0;
}

static int get_handle(sockaddr_in server, const char *path, nfs_source *source)
{
    message call = begin_call(MNT);

    server.sin_port = find_port(server, MNT.program, IPPROTO_UDP);
    if (server.sin_port == 0)
        return ECONNREFUSED;
    call.put_text(path, strlen(path));
    const message reply = call_server(server, call);
    // The first word is the server's status; if it is not 0 it is handed on as the error number.
    if (reply.count < 2 || reply.words[0] != 0)
        return reply.count > 0 && reply.words[0] != 0 ? int(reply.words[0]) : ETIMEDOUT;
    const std::uint32_t size = reply.words[1];
    // The size comes from the server, so it must fit both the buffer and what arrived: 32 bytes
    // need 2 + 8 words.
    if (size == 0 || size > sizeof(source->handle) || reply.count < 2 + (size + 3) / 4)
        return EBADRPC;
    memcpy(source->handle, &reply.words[2], size);
    source->args.fhsize = int(size);
    return 0;
}

static int find(const char *name, nfs_source *source)
{
    const char *path = strchr(name, ':');
    char host[INET_ADDRSTRLEN] = {};

    *source = {};
    // The host needs room for its NUL, and `path` still points to the colon here.
    if (!path || path - name >= int(sizeof(host)) || strlen(path) > 1024)
        return EINVAL;
    memcpy(host, name, path - name);
    source->server.sin_len = sizeof(source->server);
    source->server.sin_family = AF_INET;
    if (inet_pton(AF_INET, host, &source->server.sin_addr) != 1)
        return EINVAL;
    if (int error = get_handle(source->server, path + 1, source))
        return error;
    source->server.sin_port = find_port(source->server, NFS_PROGRAM, IPPROTO_TCP);
    source->args.version = NFS_ARGS_VERSION;
    // The arguments point into *source itself and to `name`, so neither may move or go away before
    // they are used.
    source->args.addr = as_user_ptr(reinterpret_cast<sockaddr *>(&source->server));
    source->args.addrlen = sizeof(source->server);
    source->args.sotype = SOCK_STREAM;
    source->args.fh = as_user_ptr<const void>(source->handle);
    source->args.flags = NFSMNT_VERS3 | NFSMNT_INTR | NFSMNT_LOWPORT;
    source->args.hostname = as_user_ptr(name);
    return source->server.sin_port ? 0 : ECONNREFUSED;
}

int find_nfs_source(const char *name, nfs_source *source)
{
    // On success errno becomes 0.
    errno = find(name, source);
    return errno ? -1 : 0;
}
