/* AES-CCM in place, in a chain of packet buffers. */
#include "crypto/aes/aes_ccm.h"
#include "io/mbuf/mbuf.h"
#include "kern/base/assert.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

/* What of a chain lies in each buffer. */
template <class Function>
static void for_each_part(mbuf *m, std::size_t offset, std::size_t length, Function function)
{
    // With nothing to do, an offset at the very end of the chain must not run into the assertion
    // below.
    if (length == 0)
        return;
    // An offset equal to a buffer's length belongs to the next one: with buffers of 10 and 20
    // bytes, offset 10 becomes offset 0 in the second.
    for (; offset >= std::size_t(m->m_len); m = m->m_next) {
        KASSERT(m->m_next);
        offset -= m->m_len;
    }
    for (;; m = m->m_next, offset = 0) {
        KASSERT_TEXT(std::size_t(m->m_len) >= offset, "m->m_len >= off");
        std::size_t part = min(length, m->m_len - offset);
        function(m->m_data + offset, part);
        length -= part;
        if (length == 0)
            return;
        KASSERT(m->m_next);
    }
}

// The length must be the one promised to aes_ccm_init, or the assertions on `mleft` fail. Buffers
// may end in the middle of a block, as C carries the block over.
void aes_ccm_enc_mbuf(struct aes_ccm *C, mbuf *m, std::size_t offset, std::size_t length, void *tag)
{
    for_each_part(m, offset, length,
                  [C](char *data, std::size_t part) { aes_ccm_enc(C, data, data, part); });
    aes_ccm_tag(C, tag);
}

int aes_ccm_dec_mbuf(struct aes_ccm *C, mbuf *m, std::size_t offset, std::size_t length,
                     const void *tag)
{
    for_each_part(m, offset, length,
                  [C](char *data, std::size_t part) { aes_ccm_dec(C, data, data, part); });
    if (aes_ccm_verify(C, tag))
        return 1;

    /* Nobody shall read what somebody else may have written. */
    for_each_part(m, offset, length, [](char *data, std::size_t part) { memset(data, 0, part); });
    return 0;
}
