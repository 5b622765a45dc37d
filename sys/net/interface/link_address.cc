#include "net/interface/link_address.h"
#include "io/socket/domain.h"
#include "kern/base/printf.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

static constexpr unsigned NAME = offsetof(sockaddr_dl, sdl_data);

static bool fits(const char *caller, unsigned needed, socklen_t size)
{
    if (needed <= size)
        return true;
    printf("%s: too long: %u > %u\n", caller, needed, size);
    return false;
}

sockaddr_dl *sockaddr_dl_init(sockaddr_dl *sdl, socklen_t size, const link_address &parts)
{
    const unsigned length = parts.name_length + parts.address_length;

    sdl->sdl_slen = 0;
    sdl->sdl_family = AF_LINK;
    if (!fits(__func__, NAME + length, size)) {
        sdl->sdl_len = size;
        return nullptr;
    }
    sdl->sdl_len = NAME + length;
    sdl->sdl_index = parts.index;
    sdl->sdl_type = parts.type;
    sdl->sdl_nlen = parts.name ? parts.name_length : 0;
    sdl->sdl_alen = parts.address ? parts.address_length : 0;
    memset(sdl->sdl_data, 0, length);
    if (parts.name)
        memcpy(sdl->sdl_data, parts.name, parts.name_length);
    if (parts.address)
        memcpy(sdl->sdl_data + sdl->sdl_nlen, parts.address, parts.address_length);
    return sdl;
}

sockaddr_dl *sockaddr_dl_alloc(const link_address &parts, int how)
{
    const std::uint8_t length = sockaddr_dl_measure(parts.name_length, parts.address_length);
    sockaddr *sa = sockaddr_alloc(AF_LINK, length, how);
    if (!sa)
        return nullptr;
    auto sdl = sockaddr_dl_init(reinterpret_cast<sockaddr_dl *>(sa), length, parts);
    if (!sdl)
        sockaddr_free(sa);
    return sdl;
}

sockaddr_dl *sockaddr_dl_setaddr(sockaddr_dl *sdl, socklen_t size, const void *address,
                                 std::uint8_t length)
{
    if (!fits(__func__, NAME + sdl->sdl_nlen + length, size))
        return nullptr;
    memcpy(sdl->sdl_data + sdl->sdl_nlen, address, length);
    sdl->sdl_alen = length;
    sdl->sdl_len = NAME + sdl->sdl_nlen + length;
    return sdl;
}

/*
 * Bytes that both addresses have, from an offset on. Where one of them ends before `length`, the
 * shorter address is the smaller one.
 */
static int compare_bytes(const sockaddr *a, const sockaddr *b, unsigned offset, unsigned length)
{
    const unsigned end = min(a->sa_len, b->sa_len);
    const unsigned common = offset < end ? min(length, end - offset) : 0;
    const auto bytes = [offset](const sockaddr *sa) {
        return reinterpret_cast<const char *>(sa) + offset;
    };
    const int order = memcmp(bytes(a), bytes(b), common);
    return order || common == length ? order : a->sa_len - b->sa_len;
}

/* By interface and type, then name, then address on the wire. */
int sockaddr_dl_cmp(const sockaddr *sa, const sockaddr *sb)
{
    auto a = reinterpret_cast<const sockaddr_dl *>(sa);
    auto b = reinterpret_cast<const sockaddr_dl *>(sb);

    if (int order = compare_bytes(sa, sb, offsetof(sockaddr_dl, sdl_index), 3))
        return order;
    if (int order = compare_bytes(sa, sb, NAME, min(a->sdl_nlen, b->sdl_nlen)))
        return order;
    if (a->sdl_nlen != b->sdl_nlen)
        return a->sdl_nlen - b->sdl_nlen;
    if (int order = compare_bytes(sa, sb, NAME + a->sdl_nlen, min(a->sdl_alen, b->sdl_alen)))
        return order;
    if (a->sdl_alen != b->sdl_alen)
        return a->sdl_alen - b->sdl_alen;
    if (a->sdl_slen != b->sdl_slen)
        return a->sdl_slen - b->sdl_slen;
    return a->sdl_len - b->sdl_len;
}
