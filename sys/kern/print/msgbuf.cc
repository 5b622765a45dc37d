/*
 * Keeps a ring of text in memory that is handed over at start, going on with its old content when
 * the header still fits and clearing it otherwise. Writers store one character at a time at
 * mb_write and readers take from mb_read, both stepping with the same wrapping function. Equal
 * indices mean empty, so a writer that makes them meet drops the oldest line at once.
 */
#include "kern/print/msgbuf.h"
#include "kern/print/lock.h"
#include "lib/libkern/string.h"

constinit msgbuf *msgbufp = nullptr;
constinit int msgbufenabled = 0;
constinit int msgbufmapped = 0;

void initmsgbuf(void *memory, std::size_t size)
{
    if (size < sizeof(msgbuf) + 4)
        return;

    auto *mb = static_cast<msgbuf *>(memory);
    auto text_size = static_cast<std::int32_t>(size - sizeof(msgbuf));
    auto inside = [text_size](std::int32_t index) { return index >= 0 && index < text_size; };

    // A ring kept from a run with another size would wrap at the wrong place, so the size must
    // match too.
    bool intact = mb->mb_magic == MSG_MAGIC && mb->mb_size == text_size && inside(mb->mb_read) &&
                  inside(mb->mb_write);
    if (!intact) {
        memset(memory, 0, size);
        mb->mb_size = text_size;
        mb->mb_magic = MSG_MAGIC;
    }
    msgbufp = mb;
    msgbufenabled = msgbufmapped = 1;
}

bool msgbuf_usable()
{
    /* No message about the damage: it would come back here. */
    if (msgbufenabled && msgbufp->mb_magic != MSG_MAGIC)
        msgbufenabled = 0;
    return msgbufenabled;
}

static std::int32_t msgbuf_index_after(const msgbuf *mb, std::int32_t index)
{
    index++;
    return index > 0 && index < mb->mb_size ? index : 0;
}

static void drop_oldest_line(msgbuf *mb)
{
    // Without a newline mb_read goes once around to where it began, equal to mb_write, which
    // empties the ring.
    for (std::int32_t i = 0; i < mb->mb_size; i++) {
        char c = mb->mb_text[mb->mb_read];
        mb->mb_read = msgbuf_index_after(mb, mb->mb_read);
        if (c == '\n')
            break;
    }
}

void logputchar(int c)
{
    bool locked = !cold && output_lock(log_lock);

    if (msgbuf_usable()) {
        msgbuf *mb = msgbufp;
        mb->mb_text[mb->mb_write] = static_cast<char>(c);
        mb->mb_write = msgbuf_index_after(mb, mb->mb_write);
        if (mb->mb_write == mb->mb_read)
            drop_oldest_line(mb);
    }
    if (locked)
        mutex_spin_exit(&log_lock);
}

std::size_t msgbuf_unread()
{
    // With mb_size 50, writing at 3 and reading at 48 gives -45, thus 5 unread.
    std::int32_t unread = msgbufp->mb_write - msgbufp->mb_read;
    return unread >= 0 ? unread : unread + msgbufp->mb_size;
}

std::size_t msgbuf_take(char *to, std::size_t size)
{
    msgbuf *mb = msgbufp;
    std::size_t taken = 0;

    while (taken < size && mb->mb_read != mb->mb_write) {
        to[taken++] = mb->mb_text[mb->mb_read];
        mb->mb_read = msgbuf_index_after(mb, mb->mb_read);
    }
    return taken;
}
