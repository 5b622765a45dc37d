/* Initial sequence numbers and time stamps, which strangers must not guess. */
#include "kern/entropy/cprng.h"
#include "libc/md/md5.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/tcp_impl.h"

/* Who connects again soon begins beyond what the old connection may still have on its way. */
static constinit std::uint32_t tcp_iss_seq = 0;

static constinit std::uint8_t tcp_iss_secret[16] = {};
static constinit bool have_secret = false;

void tcp_iss_advance()
{
    tcp_iss_seq += (1u << 24) + (cprng_fast32() & 0xffffff);
}

/* One number for each four addresses and ports. */
static std::uint32_t hash_of(in_addr laddr, in_addr faddr, aligned_be16 lport, aligned_be16 fport)
{
    md5_context md5;
    be32 digest[4];
    const auto add = [&md5](const auto &part) {
        MD5Update(&md5, reinterpret_cast<const std::uint8_t *>(&part), sizeof(part));
    };

    if (!have_secret) {
        cprng_strong(kern_cprng, tcp_iss_secret, sizeof(tcp_iss_secret), 0);
        have_secret = true;
    }
    MD5Init(&md5);
    add(laddr);
    add(lport);
    add(faddr);
    add(fport);
    add(tcp_iss_secret);
    MD5Final(reinterpret_cast<std::uint8_t *>(digest), &md5);
    return digest[0];
}

std::uint32_t tcp_timebase(in_addr laddr, in_addr faddr)
{
    /* Who has just connected often does so again. */
    static constinit struct {
        in_addr laddr, faddr;
        std::uint32_t base;
    } last = {};

    if (last.laddr != laddr || last.faddr != faddr)
        last = {laddr, faddr, hash_of(laddr, faddr, 0, 0)};
    return last.base;
}

tcp_seq tcp_new_iss(in_addr laddr, in_addr faddr, std::uint16_t lport, std::uint16_t fport)
{
    const std::uint32_t number =
        tcp_do_rfc1948 ? hash_of(laddr, faddr, lport, fport) : cprng_fast32() & 0xffffff;

    return tcp_seq(tcp_iss_seq + number);
}
