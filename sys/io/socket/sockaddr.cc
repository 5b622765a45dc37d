/* What can be done with addresses of all families, with the help of their domains. */
#include "abi/un.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "kern/alloc/kern_malloc.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

// The least that sockaddr_alloc() allocates, so that sa_len and sa_family can be written even if a
// shorter length is asked for.
static constexpr socklen_t HEAD = offsetof(sockaddr, sa_data);

/* Programs choose both. */
static constinit message_limit bad_addresses = {};

// The result is 0 for a family not listed here, which sockaddr_checklen() takes as no expectation.
// The message is limited in rate, as a program could cause it at will.
std::uint8_t sockaddr_getsize_by_family(int family)
{
    switch (family) {
    case AF_UNIX:
        return sizeof(sockaddr_un);
    case AF_INET:
    case AF_APPLETALK:
        return 16;
    case AF_LINK:
        return 32;
    case AF_INET6:
        return 28;
    default:
        if (bad_addresses.allows())
            printf("sockaddr_getsize_by_family: (%s:%u:%u) Unhandled address family=%hhu\n",
                   curproc()->p_comm, curproc()->p_pid, curlwp->l_lid, std::uint8_t(family));
        return 0;
    }
}

/* Says so, and nothing else happens. */
[[gnu::noinline, gnu::cold]] static void report_length(const sockaddr *sa, unsigned expected)
{
    if (!bad_addresses.allows())
        return;
    char text[280];
    sockaddr_format(sa, text, sizeof(text));
    printf("sockaddr_checklen: %p bad len af=%hhu socklen=%hhu len=%u [%s]\n",
           static_cast<const void *>(sa), sa->sa_family, sa->sa_len, expected, text);
}

static void sockaddr_checklen(const sockaddr *sa)
{
    // Link-level addresses vary in length, so the size from the table is no measure for them.
    if (sa->sa_family == AF_LINK)
        return;
    const unsigned expected = sockaddr_getsize_by_family(sa->sa_family);
    if (expected != 0 && expected != sa->sa_len)
        report_length(sa, expected);
}

sockaddr *sockaddr_alloc(int family, socklen_t length, int how)
{
    // The length is stored in the eight bits of sa_len, so callers have to stay within 255.
    length = max(length, HEAD);
    // Only with M_NOSLEEP is the allocation told not to wait. The memory is zeroed, so bytes the
    // caller does not fill in compare and print predictably.
    auto *sa = static_cast<sockaddr *>(
        kern_malloc(length, MALLOC_ZERO | (how == M_NOSLEEP ? MALLOC_NOWAIT : 0)));
    if (!sa)
        return nullptr;
    sa->sa_family = sa_family_t(family);
    sa->sa_len = std::uint8_t(length);
    sockaddr_checklen(sa);
    return sa;
}

void sockaddr_free(sockaddr *sa)
{
    if (sa)
        kern_free(sa);
}

sockaddr *sockaddr_copy(sockaddr *to, socklen_t size, const sockaddr *from)
{
    // Checked before anything is written: the copy is as long as the source says, not as long as
    // the target is.
    if (size < from->sa_len)
        panic("sockaddr_copy: source too long, %d < %d bytes", int(size), from->sa_len);
    sockaddr_checklen(from);
    return static_cast<sockaddr *>(memcpy(to, from, from->sa_len));
}

sockaddr *sockaddr_dup(const sockaddr *from, int how)
{
    // sockaddr_alloc() has set family and length already; the copy overwrites them with the same
    // values for any address of at least HEAD bytes.
    sockaddr *copy = sockaddr_alloc(from->sa_family, from->sa_len, how);
    return copy ? static_cast<sockaddr *>(memcpy(copy, from, from->sa_len)) : nullptr;
}

sockaddr *sockaddr_externalize(sockaddr *to, socklen_t size, const sockaddr *from)
{
    const domain *dom = pffinddomain(from->sa_family);
    // A domain may have its own form for the outside. Otherwise this is a plain copy, which panics
    // if `size` is too small.
    if (dom && dom->dom_sockaddr_externalize)
        return dom->dom_sockaddr_externalize(to, size, from);
    return sockaddr_copy(to, size, from);
}

int sockaddr_cmp(const sockaddr *a, const sockaddr *b)
{
    if (a->sa_family != b->sa_family)
        return a->sa_family - b->sa_family;
    const domain *dom = pffinddomain(a->sa_family);
    if (dom && dom->dom_sockaddr_cmp)
        return dom->dom_sockaddr_cmp(a, b);

    // Only the bytes from `start` up to `end` count, or the whole address if the domain names no
    // range. With offset 4 and length 4 that is bytes 4 to 7.
    const bool whole = !dom || dom->dom_sa_cmplen == 0;
    const unsigned start = whole ? 0 : dom->dom_sa_cmpofs;
    const unsigned end = whole ? UINT8_MAX : start + dom->dom_sa_cmplen;
    const unsigned a_end = min<unsigned>(a->sa_len, end);
    const unsigned b_end = min<unsigned>(b->sa_len, end);
    const unsigned both_end = min(a_end, b_end);
    // An address may end before the range starts; the subtraction would then wrap around to a huge
    // length.
    const int order = both_end <= start
                          ? 0
                          : memcmp(reinterpret_cast<const char *>(a) + start,
                                   reinterpret_cast<const char *>(b) + start, both_end - start);
    // If the common bytes are equal, the shorter one sorts first: in a range that ends at 8, an
    // address of 6 bytes against one of 16 gives 6 - 8 = -2.
    return order ? order : int(a_end) - int(b_end);
}

const void *sockaddr_const_addr(const sockaddr *sa, socklen_t *length)
{
    // Without a domain or its function the result is null and `length` is not written.
    const domain *dom = pffinddomain(sa->sa_family);
    return dom && dom->dom_sockaddr_const_addr ? dom->dom_sockaddr_const_addr(sa, length) : nullptr;
}

void *sockaddr_addr(sockaddr *sa, socklen_t *length)
{
    const domain *dom = pffinddomain(sa->sa_family);
    return dom && dom->dom_sockaddr_addr ? dom->dom_sockaddr_addr(sa, length) : nullptr;
}

const sockaddr *sockaddr_any_by_family(int family)
{
    const domain *dom = pffinddomain(family);
    return dom ? dom->dom_sa_any : nullptr;
}

const sockaddr *sockaddr_any(const sockaddr *sa)
{
    return sockaddr_any_by_family(sa->sa_family);
}

const void *sockaddr_anyaddr(const sockaddr *sa, socklen_t *length)
{
    const sockaddr *any = sockaddr_any(sa);
    return any ? sockaddr_const_addr(any, length) : nullptr;
}

int sockaddr_format(const sockaddr *sa, char *buffer, std::size_t size)
{
    if (!sa)
        return snprintf(buffer, size, "(null)");
    const sockaddr_printer *printer = sockaddr_printers;
    // The table ends with an entry that has no print function, so that is tested before the
    // family.
    while (printer->print && printer->family != sa->sa_family)
        printer++;
    if (!printer->print)
        return snprintf(buffer, size, "(unknown socket family %d)", sa->sa_family);
    // snprintf() returns the length it would have needed. A prefix of 10 characters in a buffer of
    // 8 has to count as 8, or `size - used` would wrap around.
    const std::size_t used = min<std::size_t>(snprintf(buffer, size, "%s", printer->prefix), size);
    return printer->print(buffer + used, size - used, sa);
}
