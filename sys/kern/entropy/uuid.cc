/*
 * Makes random identifiers, prints them and converts them to and from 16 stored bytes. uuidgen
 * fills a record with random bytes and then forces the version and variant bits; the system call
 * uses it for one identifier at a time and copies each out. Both byte orders share one template,
 * whose number types do the swapping.
 */
#include "kern/entropy/uuid.h"

#include "abi/errno.h"
#include "kern/base/printf.h"
#include "kern/entropy/cprng.h"
#include "kern/entropy/syscalls.h"
#include "lib/libkern/byteorder.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"

int uuidgen(uuid *store, int count)
{
    for (; count > 0; count--, store++) {
        cprng_fast(store, sizeof(*store));
        // The top four bits become the version and the top two of the next field the variant:
        // 0xabcd turns into 0x4bcd, and 0xff into 0xbf. The other 122 bits stay random.
        store->time_hi_and_version = (store->time_hi_and_version & 0x0fff) | 0x4000;
        store->clock_seq_hi_and_reserved = (store->clock_seq_hi_and_reserved & 0x3f) | 0x80;
    }
    return 0;
}

int sys_uuidgen(lwp *, const sys_uuidgen_args *args, register_t *)
{
    constexpr int most = 2048;
    if (args->count < 1 || args->count > most)
        return EINVAL;

    // Going through one record on the stack needs no memory that grows with the caller's count. If
    // a copy fails, the identifiers before it have already reached the caller.
    for (int i = 0; i < args->count; i++) {
        uuid fresh;
        uuidgen(&fresh, 1);
        if (int error = copyout(fresh, args->store + i))
            return error;
    }
    return 0;
}

int uuid_snprintf(char *buffer, std::size_t size, const uuid *u)
{
    // Returns 36 however small the buffer is; the whole text needs 37 bytes with its terminator.
    return snprintf(buffer, size, "%08x-%04x-%04x-%02x%02x-%02x%02x%02x%02x%02x%02x", u->time_low,
                    u->time_mid, u->time_hi_and_version, u->clock_seq_hi_and_reserved,
                    u->clock_seq_low, u->node[0], u->node[1], u->node[2], u->node[3], u->node[4],
                    u->node[5]);
}

int uuid_printf(const uuid *u)
{
    char text[38];
    uuid_snprintf(text, sizeof(text), u);
    printf("%s", text);
    return 0;
}

/* Only the three numbers in front have a byte order; what follows are bytes. */
template <class Number32, class Number16>
struct stored_uuid {
    Number32 time_low;
    Number16 time_mid;
    Number16 time_hi_and_version;
    std::uint8_t rest[8];

    static void encode(void *bytes, const uuid *u)
    {
        auto *stored = static_cast<stored_uuid *>(bytes);
        stored->time_low = u->time_low;
        stored->time_mid = u->time_mid;
        stored->time_hi_and_version = u->time_hi_and_version;
        // Copies both clock_seq bytes and the six of node in one go, which relies on their
        // standing next to each other in uuid.
        memcpy(stored->rest, &u->clock_seq_hi_and_reserved, sizeof(stored->rest));
    }

    static void decode(const void *bytes, uuid *u)
    {
        auto *stored = static_cast<const stored_uuid *>(bytes);
        u->time_low = stored->time_low;
        u->time_mid = stored->time_mid;
        u->time_hi_and_version = stored->time_hi_and_version;
        memcpy(&u->clock_seq_hi_and_reserved, stored->rest, sizeof(stored->rest));
    }
};

using uuid_le = stored_uuid<le32, le16>;
using uuid_be = stored_uuid<be32, be16>;
// Alignment 1 is what lets encode and decode cast a pointer to any address.
static_assert(sizeof(uuid_le) == sizeof(uuid) && alignof(uuid_le) == 1);

void uuid_enc_le(void *bytes, const uuid *u)
{
    uuid_le::encode(bytes, u);
}

void uuid_dec_le(const void *bytes, uuid *u)
{
    uuid_le::decode(bytes, u);
}

void uuid_enc_be(void *bytes, const uuid *u)
{
    uuid_be::encode(bytes, u);
}

void uuid_dec_be(const void *bytes, uuid *u)
{
    uuid_be::decode(bytes, u);
}
