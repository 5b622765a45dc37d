/*
 * The host's kernel, behind one TUN or TAP interface for each wire, in a network namespace that
 * only this program sees, or that it shares with servers. It lives in real time: while it may have
 * something to say, simulated time does not run ahead.
 */
#include "far_end.h"
#include "host_streams.h"
#include "packets.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <netinet/ip_icmp.h>
#include <poll.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <system_error>
#include <unistd.h>

namespace board
{

static int must(int result, const char *what)
{
    if (result < 0)
        throw std::system_error(errno, std::generic_category(), what);
    return result;
}

static sockaddr_in address_on(unsigned wire, unsigned host, std::uint16_t port = 0)
{
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(wire_address(wire, host));
    return address;
}

namespace
{

class host_end : public far_end
{
public:
    host_end(clock &time, unsigned wires, packet_port::framing kind, bool servers)
        : time_(time), turn_([this] { take_turn(); }),
          ethernet_(kind == packet_port::framing::ethernet), servers_(servers)
    {
        if (!servers)
            must(unshare(geteuid() == 0 ? CLONE_NEWNET : CLONE_NEWNET | CLONE_NEWUSER), "unshare");
        const int control = must(socket(AF_INET, SOCK_DGRAM, 0), "socket");
        for (unsigned wire = 0; wire < wires; wire++)
            open_wire(control, wire);
        close(control);
        echo_ = open_service(echo_port);
        commands_ = open_service(command_port);
        streams_.listen();
        pings_ = must(socket(AF_INET, SOCK_RAW | SOCK_NONBLOCK, IPPROTO_ICMP), "raw socket");
        time_.after(0, turn_);
    }

    ~host_end() override { stop(); }

    bool run(const std::string &command, answer done) override
    {
        const pid_t pid = must(fork(), "fork");
        if (pid == 0) {
            prctl(PR_SET_PDEATHSIG, SIGTERM);
            dup2(STDERR_FILENO, STDOUT_FILENO);
            const std::string line = "PATH=$PATH:/usr/sbin:/sbin; exec " + command;
            execl("/bin/sh", "sh", "-c", line.c_str(), nullptr);
            _exit(127);
        }
        if (programs_.empty()) {
            real_start_ = std::chrono::steady_clock::now();
            start_ = time_.now();
        }
        programs_.push_back({pid, std::move(done)});
        return true;
    }

    bool stop() override
    {
        const bool any = !programs_.empty();
        for (const program &one : programs_)
            kill(one.pid, SIGTERM);
        while (!programs_.empty())
            reap(0);
        return any;
    }

    void receive(unsigned wire, const packet &bytes) override
    {
        if (write(wires_[wire], bytes.data(), bytes.size()) < 0 && errno != EINVAL)
            must(-1, "TUN interface");
        patience_ms_ = servers_ ? 2000 : 20;
        time_.after(0, turn_);
    }

    void ping(unsigned wire, std::uint16_t sequence, std::span<const std::uint8_t> data) override
    {
        packet bytes(8 + data.size());
        bytes[0] = ICMP_ECHO;
        put16(bytes, 6, sequence);
        std::copy(data.begin(), data.end(), bytes.begin() + 8);
        put16(bytes, 2, internet_checksum(bytes));
        send_to(pings_, bytes, address_on(wire, 1));
    }

    void connect(unsigned wire, std::uint16_t port) override
    {
        streams_.open(address_on(wire, 1, port));
    }

    unsigned longest_datagram() const override { return 65507; }

private:
    void open_wire(int control, unsigned wire)
    {
        const int fd = must(open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC), "/dev/net/tun");
        ifreq request = {};
        std::snprintf(request.ifr_name, sizeof(request.ifr_name), "wire%u", wire);
        request.ifr_flags = (ethernet_ ? IFF_TAP : IFF_TUN) | IFF_NO_PI;
        must(ioctl(fd, TUNSETIFF, &request), "TUNSETIFF");
        auto set = [&](unsigned long what, const sockaddr_in &address) {
            std::memcpy(&request.ifr_addr, &address, sizeof(address));
            must(ioctl(control, what, &request), "an address for the TUN interface");
        };
        if (ethernet_) {
            const auto address = station_address(wire, 2);
            request.ifr_hwaddr.sa_family = ARPHRD_ETHER;
            std::copy(address.begin(), address.end(), request.ifr_hwaddr.sa_data);
            must(ioctl(control, SIOCSIFHWADDR, &request), "SIOCSIFHWADDR");
        }
        set(SIOCSIFADDR, address_on(wire, 2));
        if (ethernet_) {
            sockaddr_in mask = address_on(wire, 0);
            mask.sin_addr.s_addr = htonl(0xffffff00);
            set(SIOCSIFNETMASK, mask);
        } else {
            set(SIOCSIFDSTADDR, address_on(wire, 1));
        }
        request.ifr_flags = short(IFF_UP | IFF_RUNNING | IFF_MULTICAST |
                                  (ethernet_ ? IFF_BROADCAST : IFF_POINTOPOINT));
        must(ioctl(control, SIOCSIFFLAGS, &request), "SIOCSIFFLAGS");
        wires_.push_back(fd);
    }

    static int open_service(std::uint16_t port)
    {
        const int fd = must(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK, 0), "socket");
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        must(bind(fd, reinterpret_cast<sockaddr *>(&address), sizeof(address)), "bind");
        return fd;
    }

    static void send_to(int fd, std::span<const std::uint8_t> bytes, const sockaddr_in &to)
    {
        sendto(fd, bytes.data(), bytes.size(), 0, reinterpret_cast<const sockaddr *>(&to),
               sizeof(to));
    }

    /* The next datagram or packet. False: there is none. */
    static bool take(int fd, packet &bytes, sockaddr_in *from = nullptr)
    {
        socklen_t length = sizeof(*from);
        bytes.resize(65536);
        const ssize_t size = from ? recvfrom(fd, bytes.data(), bytes.size(), 0,
                                             reinterpret_cast<sockaddr *>(from), &length)
                                  : read(fd, bytes.data(), bytes.size());
        bytes.resize(size > 0 ? std::size_t(size) : 0);
        return size >= 0;
    }

    void take_echo_reply(const packet &bytes)
    {
        const std::size_t at = (bytes[0] & 0xf) * 4;
        if (bytes.size() >= at + 8 && bytes[at] == ICMP_ECHOREPLY)
            answered(std::uint16_t(get16(bytes, at + 6)),
                     {bytes.begin() + std::ptrdiff_t(at + 8), bytes.end()});
    }

    struct program {
        pid_t pid;
        answer done;
    };

    /* Tell of the first program if it has ended. */
    bool reap(int flags)
    {
        int status;
        const auto ended = std::ranges::find_if(programs_, [&](const program &one) {
            return waitpid(one.pid, &status, flags) == one.pid;
        });
        if (ended == programs_.end())
            return false;
        const answer done = std::move(ended->done);
        programs_.erase(ended);
        done(std::to_string(WIFEXITED(status) ? WEXITSTATUS(status) : 255));
        return true;
    }

    /* How far the board's time is ahead of the real one, while programs run. */
    std::chrono::microseconds ahead() const
    {
        using namespace std::chrono;
        const microseconds board(time_.to_microseconds(time_.now() - start_));
        return board - duration_cast<microseconds>(steady_clock::now() - real_start_);
    }

    bool is_ipv6(const packet &bytes) const
    {
        return ethernet_ ? get16(bytes, 12) == 0x86dd : bytes[0] >> 4 == 6;
    }

    /* Services first: they may answer at once. True when there was anything to do. */
    bool serve()
    {
        bool busy = streams_.serve();
        packet bytes;
        sockaddr_in from;
        for (; take(echo_, bytes, &from); busy = true)
            send_to(echo_, bytes, from);
        for (; take(commands_, bytes, &from); busy = true)
            command({bytes.begin(), bytes.end()}, [this, from](const std::string &reply) {
                const auto *text = reinterpret_cast<const std::uint8_t *>(reply.data());
                send_to(commands_, {text, reply.size()}, from);
                time_.after(0, turn_);
            });
        for (; take(pings_, bytes, &from); busy = true)
            take_echo_reply(bytes);
        for (unsigned wire = 0; wire < wires_.size(); wire++) {
            for (; take(wires_[wire], bytes); busy = true)
                if (!is_ipv6(bytes))
                    sent(wire, bytes);
        }
        return busy;
    }

    /*
     * After a packet, the host gets some real time to answer before simulated time goes on. Servers
     * may take longer, while the board has other things to do: there, a millisecond is one for
     * both. After that nothing is expected of them, and days without a packet are short.
     */
    void take_turn()
    {
        while (!serve() && patience_ms_ > 0) {
            patience_ms_--;
            pollfd all[4] = {{echo_, POLLIN, 0},
                             {commands_, POLLIN, 0},
                             {wires_[0], POLLIN, 0},
                             {wires_.back(), POLLIN, 0}};
            if (poll(all, 4, 1) > 0 || servers_)
                break;
        }
        while (!reap(WNOHANG) && !programs_.empty() && ahead().count() > 0) {
            if (!serve())
                usleep(200);
        }
        const bool quiet = servers_ && patience_ms_ == 0 && programs_.empty();
        time_.after(time_.from_microseconds(quiet ? 50000 : 1000), turn_);
    }

    clock &time_;
    event turn_;
    const bool ethernet_;
    const bool servers_;
    std::vector<int> wires_;
    host_streams streams_;
    int echo_ = -1;
    int commands_ = -1;
    int pings_ = -1;
    int patience_ms_ = 0;
    std::vector<program> programs_;
    std::chrono::steady_clock::time_point real_start_;
    cycles start_ = 0;
};

} // namespace

std::unique_ptr<far_end> make_host_end(clock &time, unsigned wires, packet_port::framing kind,
                                       bool servers)
{
    return std::make_unique<host_end>(time, wires, kind, servers);
}

} // namespace board
