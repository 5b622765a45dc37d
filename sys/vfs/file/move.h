/*
 * Data between files and programs.
 *
 * A program's page may take for ever to come: it may lie on a server that says nothing. So nobody
 * waits for one with a file, a folder or a journal in hand. File systems copy what is in memory
 * (uiomove_under_lock(), ubc_uiomove()). Where a page is missing they stop and leave word in
 * `uio_missing`; by the time that anybody sees to it, the file is unlocked.
 *
 * Pages that were brought may be gone again when it is the file's turn: memory is short, or two
 * mappings of one page keep each other out. Then the data goes by way of the kernel's own memory,
 * 64 KiB at a time.
 *
 * Each part of a request is like a call of its own: others may read and write between two of them.
 * But what a program adds to a file stays together as long as its pages are in memory, and up to
 * 64 KiB that it adds to a local file do so in any case.
 */
#pragma once

#include "uvm/uio.h"

/* How an operation may be carried out. */
enum class in_parts {
    no,  /* a list or a text, which is moved as a whole */
    yes, /* the next call goes on behind what the last one has moved */
};

/* What a program adds to a file stays together if it is no longer than this. */
inline constexpr std::size_t VN_WHOLE_WRITE = 64 * 1024;
/* Nobody has a file for longer at a time, and so many pages are brought before a write. */
inline constexpr std::size_t VN_LONGEST_PART = 128 * 1024;

/*
 * The pieces of a request, for who has to begin it anew: a file system takes back what it has
 * written, but not what it has done to them.
 */
class request_pieces
{
public:
    explicit request_pieces(const uio *uio)
        : first_(uio->uio_iov), count_(uio->uio_iovcnt), one_(*first_)
    {
        if (count_ > 1)
            copy_all();
    }
    ~request_pieces()
    {
        if (count_ > 1)
            free_all();
    }
    request_pieces(const request_pieces &) = delete;
    request_pieces &operator=(const request_pieces &) = delete;

    void put_back(uio *) const;

private:
    void copy_all();
    void free_all();

    iovec *first_;
    int count_;
    iovec one_, *all_;
};

extern "C" {
/*
 * Who names a bad address in a request above VN_LONGEST_PART shall hear of it before a part has
 * been carried out.
 */
bool vn_has_addresses(const uio *);
/*
 * Whether the program's pages are in memory now. If not, `uio_missing` says so. Of a long request
 * that is about what comes first: the whole of it may never fit into memory.
 */
bool vn_has_pages(uio *);
}

using move_operation = int(void *context, uio *);
int vn_bring_and_move(uio *, in_parts, int error, move_operation *, void *context);
int vn_move_each_part(uio *, move_operation *, void *context);

template <class Operation>
int vn_carry_out(void *operation, uio *part)
{
    return (*static_cast<Operation *>(operation))(part);
}

/*
 * `operation` locks the file, moves and unlocks it again. It is called once if all pages are there;
 * later calls may come with another uio, for a part.
 */
template <class Operation>
int vn_move(uio *uio, in_parts parts, Operation operation)
{
    const int error = operation(uio);
    if (uio->uio_missing == 0)
        return error;
    return vn_bring_and_move(uio, parts, error, vn_carry_out<Operation>, &operation);
}

/*
 * The same for a file, whose operation is called for one part after the other. Who waits for the
 * file, or suspends its volume, comes in between.
 */
template <class Operation>
int vn_move_long(uio *uio, Operation operation)
{
    return vn_move_each_part(uio, vn_carry_out<Operation>, &operation);
}
