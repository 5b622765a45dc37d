/* Reading and writing the value of a node. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/entropy/rndsource.h"
#include "kern/sysctl/tree.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"

/*
 * A new value on its way in. It is complete before anything of the old one is overwritten:
 * the requester's memory may be missing in the middle.
 */
class incoming_value
{
public:
    // Up to 16 bytes stay within the object, so ints and quads need no allocation. Larger sizes
    // may leave data null, which the user must check. Both kinds of room start zeroed, and
    // write_value relies on that for short strings.
    explicit incoming_value(std::size_t size)
        : size_(size), data_(size <= sizeof(small_) ? small_ : sysctl_alloc_value(size))
    {
    }
    ~incoming_value()
    {
        if (data_ && data_ != small_)
            kmem_free(data_, size_);
    }
    incoming_value(const incoming_value &) = delete;
    incoming_value &operator=(const incoming_value &) = delete;

    char *data() const { return static_cast<char *>(data_); }

private:
    std::size_t size_;
    std::uint64_t small_[2] = {};
    void *data_;
};

// Refuses sizes above 16777216 bytes, and does not wait for memory, as callers may hold the tree
// lock.
void *sysctl_alloc_value(std::size_t size)
{
    constexpr std::size_t most = 16 << 20;
    return size <= most ? kmem_zalloc(size, KM_NOSLEEP) : nullptr;
}

// An immediate value lies in the node itself. The const is cast away because write_value stores
// through this pointer.
static void *value_of(const sysctlnode *node)
{
    if (node->sysctl_flags & CTLFLAG_IMMEDIATE)
        return const_cast<std::uint64_t *>(&node->sysctl_qdata);
    return node->sysctl_data;
}

/*
 * A string's length with its terminator, but no more than the node's size. The address may
 * have been named by a program, so it is never read unguarded. Handlers that answer with a
 * string of their own may leave the size open.
 */
static int string_size(const char *text, std::size_t limit, std::size_t *size)
{
    constexpr std::size_t piece = 32;
    char copy[piece];

    // A limit of 0 means no bound. If the limit is reached without a terminator, the limit is the
    // size.
    for (std::size_t done = 0; limit == 0 || done < limit;) {
        /* Pieces end at multiples of their size: the next line may be past the mapped memory. */
        std::size_t length = piece - reinterpret_cast<std::uintptr_t>(text + done) % piece;
        if (limit != 0 && length > limit - done)
            length = limit - done;
        if (int error = kcopy(text + done, copy, length))
            return error;
        for (std::size_t i = 0; i < length; i++) {
            if (!copy[i]) {
                *size = done + i + 1;
                return 0;
            }
        }
        done += length;
    }
    *size = limit;
    return 0;
}

static int write_value(const sysctl_request *r, const sysctlnode *node, void *value)
{
    std::size_t size = node->sysctl_size;
    std::uint32_t type = SYSCTL_TYPE(node->sysctl_flags);

    switch (type) {
    case CTLTYPE_INT:
    case CTLTYPE_QUAD:
    case CTLTYPE_STRUCT:
        if (r->newlen != size)
            return EINVAL;
        break;
    case CTLTYPE_BOOL:
        // The size of a bool replaces the node's own size from here on.
        if (r->newlen != sizeof(bool))
            return EINVAL;
        size = sizeof(bool);
        break;
    case CTLTYPE_STRING:
        // Strings may come shorter than their node; other types must match exactly.
        if (r->newlen > size)
            return EINVAL;
        break;
    default:
        return EINVAL;
    }

    incoming_value incoming(size);
    if (!incoming.data())
        return ENOMEM;
    if (int error = sysctl_copyin(r->l, r->newp, incoming.data(), r->newlen))
        return error;
    // In a node of 8 bytes, 8 letters are refused. 7 letters without a terminator pass, because
    // the eighth byte is still zero.
    if (type == CTLTYPE_STRING && !memchr(incoming.data(), '\0', size))
        return EINVAL; /* no room for the terminator */
    // Any nonzero byte becomes 1, since a bool must hold 0 or 1.
    if (type == CTLTYPE_BOOL)
        incoming.data()[0] = incoming.data()[0] != 0;

    // The full size is copied, not newlen, so the tail of a longer old string is zeroed.
    if (int error = kcopy(incoming.data(), value, size))
        return error;
    if (type != CTLTYPE_BOOL)
        rnd_add_data(nullptr, incoming.data(), r->newlen, 0);
    return 0;
}

int sysctl_lookup(const sysctl_request *r, const sysctlnode *node)
{
    KASSERT(rw_lock_held(&sysctl_treelock));
    if (int error = sysctl_check_version(node, "sysctl_lookup"))
        return error;
    if (SYSCTL_TYPE(node->sysctl_flags) == CTLTYPE_NODE || r->namelen != 0)
        return EINVAL;

    // A newp with no length counts as a mere read.
    bool write = r->newp && r->newlen != 0;
    if (node->sysctl_flags & CTLFLAG_PRIVATE) {
        if (int error = sysctl_authorize(r->l, KAUTH_REQ_SYSTEM_SYSCTL_PRVT))
            return error;
    }
    if (write && !(node->sysctl_flags & CTLFLAG_ANYWRITE)) {
        if (int error = sysctl_authorize(r->l, KAUTH_REQ_SYSTEM_SYSCTL_MODIFY))
            return error;
    }
    // CTLFLAG_ANYWRITE spares the authorization but not this test, which also holds for the
    // kernel's own requests.
    if (write && !(node->sysctl_flags & CTLFLAG_READWRITE))
        return EPERM;

    void *value = value_of(node);
    std::size_t size = node->sysctl_size;
    // A node of 64 bytes that holds "abc" answers with 4 bytes. The node's own size remains the
    // bound for a write.
    if (SYSCTL_TYPE(node->sysctl_flags) == CTLTYPE_STRING) {
        if (int error = string_size(static_cast<char *>(value), size, &size))
            return error;
    }
    // The old value goes out before write_value replaces it; if it has to wait, sysctl_copyout
    // queues a copy.
    if (r->oldp) {
        std::size_t length = size < *r->oldlenp ? size : *r->oldlenp;
        if (int error = sysctl_copyout(r->l, value, r->oldp, length))
            return error;
    }
    *r->oldlenp = size;
    return write ? write_value(r, node, value) : 0;
}

// The stack copy keeps the node's flags, so the same permissions apply. CTLFLAG_IMMEDIATE must not
// be among them, or value_of would pick the copy's own data instead of value.
int sysctl_lookup_memory(const sysctl_request *r, const sysctlnode *node, void *value,
                         std::size_t size)
{
    sysctlnode copy = *node;

    copy.sysctl_data = value;
    copy.sysctl_size = size;
    return sysctl_lookup(r, &copy);
}

int sysctl_lookup_between(const sysctl_request *request, const sysctlnode *node, int least,
                          int most)
{
    auto *setting = static_cast<int *>(node->sysctl_data.low);
    int value = *setting, error;

    if (request->namelen != 0)
        return ENOTDIR;
    // The new number lands in a local first. With bounds 0 and 10, an 11 gives EINVAL and the
    // setting stays as it was; 0 and 10 themselves are accepted.
    if (!sysctl_new_int(request, node, &value, &error))
        return error;
    if (value < least || value > most)
        return EINVAL;
    *setting = value;
    return 0;
}

// The node should lack CTLFLAG_READWRITE: a permitted write would be stored into text itself.
int sysctl_report_text(const sysctl_request *r, const sysctlnode *node, const char *text)
{
    return sysctl_lookup_memory(r, node, const_cast<char *>(text), strlen(text) + 1);
}
