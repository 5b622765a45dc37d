/*
 * Keeps characters for terminals in a ring of fixed size, with an optional map of one bit per
 * place that marks quoted characters. Characters enter at c_last and leave at c_first, singly with
 * putc and getc or in blocks with b_to_q and q_to_b; blocks carry no quotes. c_count tells a full
 * ring from an empty one, as the two pointers meet in both cases. An emptied queue has null
 * pointers, and the next character to enter starts again at the beginning of the ring. Calls that
 * add or remove characters run at IPL_VM.
 */
#include "io/tty/clist.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/ipl.h"

// One count serves all queues. firstc or lastc sets it anew and nextc counts it down, so one walk
// must be over before another begins.
static constinit int chars_to_visit = 0;

// One bit for each character, rounded up to bytes: 8 characters need 1 byte, 9 need 2.
static std::size_t quote_map_size(int size)
{
    return std::size_t(size - 1) / 8 + 1;
}

// Gets both pieces of memory or neither. c_size and c_end are set only on success.
static bool allocate_ring(clist *q, int size, bool quotes, unsigned how)
{
    q->c_quote = nullptr;
    q->c_start = static_cast<std::uint8_t *>(kmem_intr_zalloc(size, how));
    if (!q->c_start)
        return false;
    if (quotes) {
        q->c_quote = static_cast<std::uint8_t *>(kmem_intr_zalloc(quote_map_size(size), how));
        if (!q->c_quote) {
            kmem_intr_free(q->c_start, size);
            q->c_start = nullptr;
            return false;
        }
    }
    q->c_end = q->c_start + size;
    q->c_size = size;
    return true;
}

int clalloc(clist *q, int size, int quotes)
{
    *q = {};
    allocate_ring(q, size, quotes, KM_SLEEP);
    return 0;
}

bool clalloc_now(clist *q, int size, int quotes)
{
    *q = {};
    return allocate_ring(q, size, quotes, KM_NOSLEEP);
}

// c_size must still be what the memory was allocated with. It is kept, so that begin_queue can
// allocate a ring of the same size later.
void clfree(clist *q)
{
    if (q->c_start)
        kmem_intr_free(q->c_start, q->c_size);
    if (q->c_quote)
        kmem_intr_free(q->c_quote, quote_map_size(q->c_size));
    q->c_start = q->c_quote = nullptr;
}

/* Ready an empty queue for its first character. */
static bool begin_queue(clist *q, const char *caller)
{
    if (!q->c_start) {
        printf("%s: required clalloc\n", caller);
        if (!allocate_ring(q, q->c_size, true, KM_NOSLEEP))
            return false;
    }
    q->c_first = q->c_last = q->c_start;
    return true;
}

static bool is_quoted(const clist *q, const std::uint8_t *place)
{
    const unsigned i = place - q->c_start;
    // Without a map no character counts as quoted.
    return q->c_quote && (q->c_quote[i / 8] >> i % 8 & 1);
}

static int char_at(const clist *q, const std::uint8_t *place)
{
    return *place | (is_quoted(q, place) ? TTY_QUOTE : 0);
}

static std::uint8_t *next_place(const clist *q, std::uint8_t *place)
{
    return ++place == q->c_end ? q->c_start : place;
}

/* Forget so many characters in front, which lie in one piece. */
static void drop_piece(clist *q, int count)
{
    q->c_first += count;
    // The piece may end at the end of the ring but not go beyond it, which holds for lengths up to
    // ndqb.
    if (q->c_first == q->c_end)
        q->c_first = q->c_start;
    if ((q->c_count -= count) == 0)
        q->c_first = q->c_last = nullptr;
}

int getc(clist *q)
{
    spl_guard guard(IPL_VM);

    if (q->c_count == 0)
        return -1;
    // The character and its quote are read first, since the place is wiped and then given up.
    const int c = char_at(q, q->c_first);
    *q->c_first = 0; /* it may have been a password */
    drop_piece(q, 1);
    return c;
}

// Returns -1 if the ring is full or cannot be allocated. The place holds the low 8 bits of c, and
// TTY_QUOTE goes to the map.
int putc(int c, clist *q)
{
    spl_guard guard(IPL_VM);

    if (q->c_count == q->c_size || (q->c_count == 0 && !begin_queue(q, "putc")))
        return -1;
    *q->c_last = c;
    if (q->c_quote) {
        const unsigned i = q->c_last - q->c_start;
        const std::uint8_t bit = 1 << i % 8;
        // The bit is cleared as well as set, because removing a character leaves its old bit
        // behind.
        q->c_quote[i / 8] = c & TTY_QUOTE ? q->c_quote[i / 8] | bit : q->c_quote[i / 8] & ~bit;
    }
    q->c_last = next_place(q, q->c_last);
    q->c_count++;
    return 0;
}

// Single bits at both ends, whole bytes between them. From place 6 with 13 characters: bits 6 and
// 7, then the byte for 8 to 15, then bits 16 to 18. The range must not wrap.
static void clear_quotes(clist *q, unsigned first, unsigned count)
{
    const unsigned end = first + count;

    for (; first < end && first % 8 != 0; first++)
        q->c_quote[first / 8] &= ~(1 << first % 8);
    for (; first + 8 <= end; first += 8)
        q->c_quote[first / 8] = 0;
    for (; first < end; first++)
        q->c_quote[first / 8] &= ~(1 << first % 8);
}

// Returns how many characters found no room, so 0 means that all were taken.
int b_to_q(const std::uint8_t *from, int count, clist *q)
{
    spl_guard guard(IPL_VM);

    if (count <= 0)
        return 0;
    if (q->c_count == q->c_size || (q->c_count == 0 && !begin_queue(q, "b_to_q")))
        return count;
    while (count > 0 && q->c_count < q->c_size) {
        // Free room reaches up to the first character if the contents wrap, else up to the end of
        // the ring. In the second case another round may go on at the start.
        const std::uint8_t *end = q->c_last < q->c_first ? q->c_first : q->c_end;
        const int piece = min(count, int(end - q->c_last));
        memcpy(q->c_last, from, piece);
        if (q->c_quote)
            clear_quotes(q, q->c_last - q->c_start, piece);
        from += piece;
        count -= piece;
        q->c_count += piece;
        q->c_last += piece;
        if (q->c_last == q->c_end)
            q->c_last = q->c_start;
    }
    return count;
}

int q_to_b(clist *q, std::uint8_t *to, int count)
{
    spl_guard guard(IPL_VM);
    std::uint8_t *const begin = to;

    while (count > 0 && q->c_count > 0) {
        const int piece = min(count, ndqb(q, 0));
        memcpy(to, q->c_first, piece);
        to += piece;
        count -= piece;
        drop_piece(q, piece);
    }
    return to - begin;
}

int ndqb(const clist *q, int)
{
    if (q->c_count == 0)
        return 0;
    // In a ring of 8 with c_first at 6 and c_last at 2, this gives 2; the other 2 characters
    // follow at the start. In a full ring the pointers are equal, and the piece runs to the end.
    return (q->c_last > q->c_first ? q->c_last : q->c_end) - q->c_first;
}

void ndflush(clist *q, int count)
{
    spl_guard guard(IPL_VM);

    // To drop everything takes no walk through the pieces, even if the contents wrap.
    if (count == q->c_count) {
        q->c_first = q->c_last = nullptr;
        q->c_count = 0;
        return;
    }
    while (count > 0 && q->c_count > 0) {
        const int piece = min(count, ndqb(q, 0));
        count -= piece;
        drop_piece(q, piece);
    }
}

int unputc(clist *q)
{
    spl_guard guard(IPL_VM);

    if (q->c_count == 0)
        return -1;
    // c_last is the place after the last character, so it steps back before the read, from the
    // start of the ring to its last place.
    q->c_last = (q->c_last == q->c_start ? q->c_end : q->c_last) - 1;
    const int c = char_at(q, q->c_last);
    if (--q->c_count == 0)
        q->c_first = q->c_last = nullptr;
    return c;
}

std::uint8_t *firstc(clist *q, int *c)
{
    chars_to_visit = q->c_count;
    if (chars_to_visit == 0)
        return nullptr;
    *c = char_at(q, q->c_first);
    return q->c_first;
}

std::uint8_t *nextc(clist *q, std::uint8_t *place, int *c)
{
    // Back at the front, the walk counts afresh, so it covers the whole queue.
    if (place == q->c_first)
        chars_to_visit = q->c_count;
    // The count includes the character that place stands at: after firstc on 3 characters, nextc
    // gives two more and then null.
    if (!place || chars_to_visit == 0 || --chars_to_visit == 0)
        return nullptr;
    place = next_place(q, place);
    *c = char_at(q, place);
    return place;
}

// Begins a walk over the last count characters, which nextc continues. There must be at least that
// many in the queue.
std::uint8_t *lastc(clist *q, int count, int *c)
{
    chars_to_visit = count;
    if (count == 0)
        return nullptr;
    // In a ring of 8 with c_last at 2, the last 5 characters begin at 2 - 5 = -3, which wraps to
    // 5.
    const int at = q->c_last - q->c_start - count;
    std::uint8_t *place = q->c_start + (at < 0 ? at + q->c_size : at);
    *c = char_at(q, place);
    return place;
}

// Goes back from the end and counts the characters after the nearest one equal to last, or gives
// most if there is none that near. The quote takes part in the comparison. most must not exceed
// the characters in the queue.
int countc_behind(const clist *q, int last, int most)
{
    const std::uint8_t *place = q->c_last;
    int behind = 0;

    for (; behind < most; behind++) {
        place = (place == q->c_start ? q->c_end : place) - 1;
        if (char_at(q, place) == last)
            break;
    }
    return behind;
}

bool maybe_quoted(const clist *q, int count)
{
    if (!q->c_quote || count == 0)
        return false;
    const unsigned first = q->c_first - q->c_start;
    // Whole bytes of the map are tested, so a bit of a neighbouring place may give true; false is
    // certain. The characters must lie in one piece.
    for (unsigned i = first / 8; i <= (first + count - 1) / 8; i++)
        if (q->c_quote[i] != 0)
            return true;
    return false;
}

// Leaves from empty whether or not to had room for all of it, so the caller has to see to the
// room.
void catq(clist *from, clist *to)
{
    while (from->c_count > 0) {
        int piece = ndqb(from, 0);
        // A piece that may hold quotes goes character by character, since b_to_q would clear them.
        if (maybe_quoted(from, piece)) {
            while (piece-- > 0)
                putc(getc(from), to);
            continue;
        }
        b_to_q(from->c_first, piece, to);
        // Wiped before ndflush, which only moves the pointers and may set c_first to null.
        memset(from->c_first, 0, piece);
        ndflush(from, piece);
    }
}
