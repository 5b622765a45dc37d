/*
 * Walks a log once from its oldest record to its newest and builds a table that maps units of the
 * volume to the place of their latest contents in the ring, along with a list of inodes. Contents
 * are fetched later, to be written home or to answer a read. Later records override or revoke
 * earlier ones, so their order decides the result. wr_scratch is shared by headers, records and
 * transfers, and also marks the replay as open: one is started, used, stopped and then freed.
 */
#include "vfs/journal/replay.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/sched/switch.h"
#include "lib/container/hash_table.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/pager/buf.h"
#include "vfs/journal/format.h"
#include "vfs/journal/io.h"
#include <bit>

// Both headers are read into it at once, so it must hold two log blocks: the largest that
// journal_place_is_sound() accepts has 32768 bytes, and twice that is 65536.
static constexpr int SCRATCH = 65536; /* also the largest transfer */

/*
 * A log says itself how much there is to remember of it. Those that were written by a kernel need a
 * small part of what buffers may take; others must not get all memory.
 */
static std::size_t most_of(std::size_t size)
{
    return buf_memcalc() / size;
}

/* --- The log's newest blocks. --- */

static int unit_of(const wapbl_replay *wr)
{
    return 1 << wr->wr_fs_dev_bshift;
}

static daddr_t unit_in_blocks(const wapbl_replay *wr)
{
    return unit_of(wr) / DEV_BSIZE;
}

static wapbl_replay::block_list &bucket(const wapbl_replay *wr, daddr_t block)
{
    return wr->wr_blkhash[static_cast<unsigned long>(block) & wr->wr_blkhashmask];
}

static replay_block *find_block(const wapbl_replay *wr, daddr_t block)
{
    for (replay_block &wb : bucket(wr, block)) {
        if (wb.wb_blk == block)
            return &wb;
    }
    return nullptr;
}

// A block has at most one entry. As records are processed from the oldest on, the last one to name
// a block wins.
static void set_block(wapbl_replay *wr, daddr_t block, off_t offset)
{
    replay_block *wb = find_block(wr, block);
    if (!wb) {
        wb = kmem_new<replay_block>();
        wb->wb_blk = block;
        bucket(wr, block).push_front(wb);
        wr->wr_blkhashcnt++;
    }
    wb->wb_off = offset;
}

static void remove_block(wapbl_replay *wr, replay_block *wb)
{
    wapbl_replay::block_list::remove(wb);
    kmem_delete(wb);
    wr->wr_blkhashcnt--;
}

static void wapbl_blkhash_clear(wapbl_replay *wr)
{
    for (unsigned long i = 0; i <= wr->wr_blkhashmask; i++) {
        while (replay_block *wb = wr->wr_blkhash[i].first())
            remove_block(wr, wb);
    }
    KASSERT(wr->wr_blkhashcnt == 0);
}

/* --- The ring. --- */

static daddr_t device_block(const wapbl_replay *wr, off_t offset)
{
    // Log blocks and bytes go in, units of 512 bytes come out. In a log at block 300 with blocks
    // of 2048 bytes, offset 4096 is (614400 + 4096) / 512 = 1208.
    return ((wr->wr_logpbn << wr->wr_log_dev_bshift) + offset) / DEV_BSIZE;
}

/* Reads whole log blocks at the offset, and moves it behind them. */
static int wapbl_circ_read(const wapbl_replay *wr, std::uint8_t *data, std::size_t length,
                           off_t *offset)
{
    // What reaches the end of the ring goes on at its start. With a ring from 1024 to 51200, 1024
    // bytes at 50688 are read as 512 there and 512 at 1024, and the offset becomes 1536. An offset
    // of 0 means the start. After an error the caller's offset is unchanged.
    const off_t end = wr->wr_circ_off + wr->wr_circ_size;
    off_t at = max(*offset, wr->wr_circ_off);
    while (length > 0) {
        const std::size_t piece = std::size_t(min<off_t>(off_t(length), end - at));
        if (int error = wapbl_read(data, piece, wr->wr_devvp, device_block(wr, at)))
            return error;
        data += piece;
        length -= piece;
        at += off_t(piece);
        if (at == end)
            at = wr->wr_circ_off;
    }
    *offset = at;
    return 0;
}

static off_t after(const wapbl_replay *wr, off_t offset, off_t length)
{
    return wapbl_advance(wr->wr_circ_size, wr->wr_circ_off, offset, length);
}

/* --- Its records. The first log block of one is in `wr_scratch`. --- */

struct record_place {
    off_t start;
    off_t length; /* as the record says; no more than what is left of the log */
};

static int corrupted()
{
    printf("wapbl_replay: corrupted records\n");
    return EFTYPE;
}

/* The entries lie in the log block, and name whole units of the volume outside of the journal. */
static bool has_sound_entries(const wapbl_replay *wr, const journal_blocks *wc)
{
    // The count comes from the disk and bounds the loop below, so it has to be checked first: a
    // larger one would lead past the log block.
    if (wc->wc_blkcount < 0 || wc->wc_blkcount > journal_blocks_in(1 << wr->wr_log_dev_bshift))
        return false;
    // From the headers on, not just from the ring: writing a block home must not destroy them
    // either.
    const daddr_t log = device_block(wr, 0);
    const daddr_t behind_log = device_block(wr, wr->wr_circ_off + wr->wr_circ_size);
    for (int i = 0; i < wc->wc_blkcount; i++) {
        const daddr_t block = wc->wc_blocks[i].wc_daddr;
        const int length = wc->wc_blocks[i].wc_dlen;
        // A block behind the end is refused before the length is added, so a huge number can't
        // overflow the sum below.
        if (block < 0 || block > wr->wr_volume_end || length < 0 || length % unit_of(wr) != 0)
            return false;
        const daddr_t end = block + length / DEV_BSIZE;
        if (end > wr->wr_volume_end || (block < behind_log && log < end))
            return false;
    }
    return true;
}

static int process_blocks(wapbl_replay *wr, record_place place)
{
    auto *wc = reinterpret_cast<const journal_blocks *>(wr->wr_scratch);
    if (!has_sound_entries(wr, wc))
        return corrupted();
    const off_t log_block = off_t{1} << wr->wr_log_dev_bshift;
    // The contents have to fill the record exactly. Its length was compared with what is left of
    // the log, so none of them can lie beyond the head.
    off_t length = log_block;
    for (int i = 0; i < wc->wc_blkcount; i++)
        length += wc->wc_blocks[i].wc_dlen;
    if (length != place.length)
        return corrupted();
    if (wr->wr_blkhashcnt + (length >> wr->wr_fs_dev_bshift) > off_t(most_of(sizeof(replay_block))))
        return ENOMEM;

    off_t at = after(wr, place.start, log_block);
    for (int i = 0; i < wc->wc_blkcount; i++) {
        daddr_t block = wc->wc_blocks[i].wc_daddr;
        for (int done = 0; done < wc->wc_blocks[i].wc_dlen; done += unit_of(wr)) {
            set_block(wr, block, at);
            block += unit_in_blocks(wr);
            at = after(wr, at, unit_of(wr));
            preempt_point(); /* somebody may have chosen blocks that are all in one bucket */
        }
    }
    return 0;
}

/* A long file that was removed has many more units than the log. */
static void revoke(wapbl_replay *wr, daddr_t block, int length)
{
    const daddr_t end = block + length / DEV_BSIZE;
    // Takes the cheaper way: looking up each unit, or going through the whole table if there are
    // more units than entries. 1 GiB in units of 512 bytes would be 2097152 searches.
    if (length >> wr->wr_fs_dev_bshift <= wr->wr_blkhashcnt) {
        for (; block < end; block += unit_in_blocks(wr))
            if (replay_block *wb = find_block(wr, block))
                remove_block(wr, wb);
        return;
    }
    for (unsigned long i = 0; i <= wr->wr_blkhashmask; i++)
        for (replay_block &wb : wr->wr_blkhash[i])
            if (wb.wb_blk >= block && wb.wb_blk < end)
                remove_block(wr, &wb);
}

// Forgets what earlier records said of these blocks, so that their homes are left alone; a later
// record can enter them again. No contents follow, hence the length of a single log block.
static int process_revocations(wapbl_replay *wr, record_place place)
{
    auto *wc = reinterpret_cast<const journal_blocks *>(wr->wr_scratch);
    if (!has_sound_entries(wr, wc) || place.length != 1 << wr->wr_log_dev_bshift)
        return corrupted();
    for (int i = 0; i < wc->wc_blkcount; i++) {
        revoke(wr, wc->wc_blocks[i].wc_daddr, wc->wc_blocks[i].wc_dlen);
        preempt_point();
    }
    return 0;
}

static void free_inodes(wapbl_replay *wr)
{
    if (wr->wr_inodes)
        kmem_free_array(wr->wr_inodes, std::size_t(wr->wr_inodescnt));
    wr->wr_inodes = nullptr;
    wr->wr_inodescnt = 0;
}

// The list may be spread over several records. One with wc_clear drops what was collected and
// begins anew; another has to start exactly where the one before it ended, which wr_inodeshead
// remembers.
static int process_inodes(wapbl_replay *wr, record_place place)
{
    auto *wc = reinterpret_cast<const journal_inodes *>(wr->wr_scratch);
    const int log_block = 1 << wr->wr_log_dev_bshift, more = wc->wc_inocnt;
    if (more < 0 || more > journal_inodes_in(log_block) || place.length != log_block)
        return corrupted();
    if (wc->wc_clear) {
        wr->wr_inodestail = place.start;
        free_inodes(wr);
    } else if (place.start != wr->wr_inodeshead) { /* the list that it continues is not there */
        return corrupted();
    }
    wr->wr_inodeshead = after(wr, place.start, log_block);
    if (more == 0)
        return 0;

    const int before = wr->wr_inodescnt, count = before + more;
    if (std::size_t(count) > most_of(8 * sizeof(replay_inode))) /* the next journal has them, too */
        return ENOMEM;
    auto *inodes = kmem_alloc_array<replay_inode>(std::size_t(count));
    if (before > 0)
        memcpy(inodes, wr->wr_inodes, std::size_t(before) * sizeof(*inodes));
    for (int i = 0; i < more; i++)
        inodes[before + i] = {wc->wc_inodes[i].wc_inumber, wc->wc_inodes[i].wc_imode};
    // This also sets the count to zero, so the new pointer and count must be stored after it.
    free_inodes(wr);
    wr->wr_inodes = inodes;
    wr->wr_inodescnt = count;
    return 0;
}

static int process_record(wapbl_replay *wr, record_place place, std::uint32_t type)
{
    switch (type) {
    case WAPBL_WC_BLOCKS:
        return process_blocks(wr, place);
    case WAPBL_WC_REVOCATIONS:
        return process_revocations(wr, place);
    case WAPBL_WC_INODES:
        return process_inodes(wr, place);
    default:
        printf("Unrecognized wapbl type: 0x%08x\n", type);
        return EFTYPE;
    }
}

// Goes from the tail, the oldest record, to the head. What is left is counted in bytes, as places
// start over at the end of the ring.
static int process_log(wapbl_replay *wr, off_t head, off_t tail)
{
    const std::size_t log_block = std::size_t{1} << wr->wr_log_dev_bshift;
    off_t left = wapbl_space_used(wr->wr_circ_size, head, tail);
    for (off_t at = tail; left > 0;) {
        off_t behind = at;
        if (int error = wapbl_circ_read(wr, wr->wr_scratch, log_block, &behind))
            return error;
        auto *wc = reinterpret_cast<const journal_blocks *>(wr->wr_scratch);
        const record_place place = {at, wc->wc_len};
        const std::uint32_t type = wc->wc_type;
        // A length of 0 would keep the loop in place for ever; one that isn't a multiple of a log
        // block would shift the records behind it.
        if (place.length < off_t(log_block) || place.length % off_t(log_block) != 0 ||
            place.length > left)
            return corrupted();
        if (int error = process_record(wr, place, type))
            return error;
        at = after(wr, at, place.length);
        left -= place.length;
    }
    return 0;
}

/* --- Opening and closing. --- */

static bool is_header(const journal_header *wc, const journal_place *place)
{
    // The two headers come first and the ring behind them: with 100 blocks of 512 bytes it begins
    // at 1024 and has at most 98 * 512 = 50176 bytes. Head and tail are both 0 or both at log
    // blocks in the ring.
    const off_t unit = off_t(place->block_size), begin = 2 * unit, size = wc->wc_circ_size;
    auto in_ring = [&](off_t offset) {
        return offset >= begin && offset < begin + size && offset % unit == 0;
    };
    const auto shift = std::uint32_t(std::countr_zero(place->block_size));
    return wc->wc_type == WAPBL_WC_HEADER && wc->wc_len == unit && wc->wc_version == 1 &&
           wc->wc_log_dev_bshift == shift && wc->wc_fs_dev_bshift == shift &&
           wc->wc_circ_off == begin && size > 0 && size % unit == 0 &&
           size / unit <= off_t(place->count) - 2 &&
           ((wc->wc_head == 0 && wc->wc_tail == 0) ||
            (in_ring(wc->wc_head) && in_ring(wc->wc_tail)));
}

/* Of the last commit. One of the two may be damaged: power can fail while it is written. */
static const journal_header *find_header(const std::uint8_t *slots, const journal_place *place)
{
    auto *first = reinterpret_cast<const journal_header *>(slots);
    auto *second = reinterpret_cast<const journal_header *>(slots + place->block_size);
    const bool good = is_header(first, place);
    if (is_header(second, place) && (!good || second->wc_generation > first->wc_generation))
        return second;
    if (good)
        return first;
    printf("Unrecognized wapbl magic: 0x%08x\n", first->wc_type);
    return nullptr;
}

/* Some disks can't read a sector that was half written before it is written again. */
static int read_headers(const wapbl_replay *wr, std::size_t size)
{
    const daddr_t first = wr->wr_logpbn * daddr_t(size) / DEV_BSIZE;
    if (wapbl_read(wr->wr_scratch, 2 * size, wr->wr_devvp, first) == 0)
        return 0;
    // Zeros can't pass for a header, as its length must be that of a log block.
    memset(wr->wr_scratch, 0, 2 * size);
    const int error = wapbl_read(wr->wr_scratch, size, wr->wr_devvp, first);
    const daddr_t second = first + daddr_t(size / DEV_BSIZE);
    // One readable slot is enough. If the second fails, the first one's result counts, which is 0
    // if that could be read.
    return wapbl_read(wr->wr_scratch + size, size, wr->wr_devvp, second) == 0 ? 0 : error;
}

static int open_log(wapbl_replay *wr, const journal_place *place)
{
    if (int error = read_headers(wr, place->block_size))
        return error;
    const journal_header *wc = find_header(wr->wr_scratch, place);
    if (!wc)
        return EFTYPE;
    wr->wr_log_dev_bshift = int(wc->wc_log_dev_bshift);
    wr->wr_fs_dev_bshift = int(wc->wc_fs_dev_bshift);
    wr->wr_circ_off = wc->wc_circ_off;
    wr->wr_circ_size = wc->wc_circ_size;
    wr->wr_generation = wc->wc_generation;
    // Copied now, because wc points into wr_scratch, which process_log() overwrites with records.
    const off_t head = wc->wc_head, tail = wc->wc_tail;

    // The used part of the log can't hold contents for more units than this, so the table is sized
    // by it, within limits: 25600 bytes in units of 512 are 50, which gives 83.
    const off_t units = wapbl_space_used(wr->wr_circ_size, head, tail) >> wr->wr_fs_dev_bshift;
    wr->wr_blkhash = hashinit<wapbl_replay::block_list>(
        unsigned(clamp<off_t>(units, 83, off_t(most_of(sizeof(replay_block))))), HASH_LIST, true,
        &wr->wr_blkhashmask);
    return process_log(wr, head, tail);
}

// Hands out the replay only when the whole log has been processed. On an error *wrp is left as it
// was, and what was built is released here.
int wapbl_replay_start(wapbl_replay **wrp, const journal_place *place)
{
    if (!journal_place_is_sound(place))
        return EINVAL;
    auto *wr = kmem_new<wapbl_replay>();
    wr->wr_devvp = place->devvp;
    wr->wr_logpbn = place->first;
    wr->wr_volume_end = place->volume_end;
    wr->wr_scratch = kmem_alloc_array<std::uint8_t>(SCRATCH);
    if (int error = open_log(wr, place)) {
        wapbl_replay_stop(wr);
        wapbl_replay_free(wr);
        return error;
    }
    *wrp = wr;
    return 0;
}

// Can be called twice, and for a log that was given up early: without a good header there is no
// table yet. The inodes are kept until wapbl_replay_free().
void wapbl_replay_stop(wapbl_replay *wr)
{
    if (!wapbl_replay_isopen1(wr))
        return;
    kmem_free_array(wr->wr_scratch, SCRATCH);
    wr->wr_scratch = nullptr;
    if (!wr->wr_blkhash)
        return;
    wapbl_blkhash_clear(wr);
    hashdone(wr->wr_blkhash, HASH_LIST, wr->wr_blkhashmask);
    wr->wr_blkhash = nullptr;
}

void wapbl_replay_free(wapbl_replay *wr)
{
    KASSERT(!wapbl_replay_isopen1(wr));
    free_inodes(wr);
    kmem_delete(wr);
}

bool wapbl_replay_isopen1(wapbl_replay *wr)
{
    return wr->wr_scratch != nullptr;
}

/* --- Using what was found. --- */

/* So many bytes from this block on stand in the log one behind the other. */
static int length_in_log(const wapbl_replay *wr, const replay_block *first, long most)
{
    // Ends also where the ring wraps, since the next offset is then not the expected one; so the
    // result can be read in one piece. It is a multiple of the unit, and at least one.
    const int unit = unit_of(wr);
    int length = unit;
    daddr_t block = first->wb_blk;
    while (length < most) {
        const replay_block *next = find_block(wr, block += unit_in_blocks(wr));
        if (!next || next->wb_off != first->wb_off + length)
            break;
        length += unit;
    }
    return length;
}

// Copies the newest contents home by way of wr_scratch. The table isn't changed, so after an error
// it can be called again and starts from the beginning.
int wapbl_replay_write(wapbl_replay *wr, vnode *device)
{
    KASSERT(wapbl_replay_isopen1(wr));
    /* Logged blocks are larger than units: write a whole run where its first unit turns up. */
    auto begins_run = [wr](const replay_block &wb) {
        const replay_block *before = find_block(wr, wb.wb_blk - unit_in_blocks(wr));
        return !before || before->wb_off + unit_of(wr) != wb.wb_off;
    };
    for (unsigned long i = 0; i <= wr->wr_blkhashmask; i++) {
        for (const replay_block &first : wr->wr_blkhash[i]) {
            if (!begins_run(first))
                continue;
            // Runs longer than the scratch go in pieces: 160 KiB as 64, 64 and 32. The loop goes
            // on only if the next block's contents follow right behind the piece just written.
            for (const replay_block *wb = &first;;) {
                const int length = length_in_log(wr, wb, SCRATCH);
                const off_t end = wb->wb_off + length;
                off_t offset = wb->wb_off;
                if (int error = wapbl_circ_read(wr, wr->wr_scratch, std::size_t(length), &offset))
                    return error;
                if (int error =
                        wapbl_write(wr->wr_scratch, std::size_t(length), device, wb->wb_blk))
                    return error;
                wb = find_block(wr, wb->wb_blk + length / DEV_BSIZE);
                if (!wb || wb->wb_off != end)
                    break;
            }
        }
    }
    return 0;
}

// One unit in the log is enough; wapbl_replay_has_all() wants them all, and says yes to an empty
// range where this says no.
bool wapbl_replay_can_read(wapbl_replay *wr, daddr_t block, long length)
{
    KASSERT(wapbl_replay_isopen1(wr));
    for (; length > 0; length -= unit_of(wr), block += unit_in_blocks(wr)) {
        if (find_block(wr, block))
            return true;
    }
    return false;
}

bool wapbl_replay_has_all(wapbl_replay *wr, daddr_t block, long length)
{
    for (; length > 0; length -= unit_of(wr), block += unit_in_blocks(wr)) {
        if (!find_block(wr, block))
            return false;
    }
    return true;
}

// Fills in just the units that the log has; for the others `data` keeps what it held. A caller
// that wants the whole range needs their homes read first, unless wapbl_replay_has_all() is true.
int wapbl_replay_read(wapbl_replay *wr, void *data, daddr_t block, long length)
{
    KASSERT(wapbl_replay_isopen1(wr));
    if (length % unit_of(wr) != 0)
        return EINVAL;
    for (auto *to = static_cast<std::uint8_t *>(data); length > 0;) {
        int done = unit_of(wr);
        if (const replay_block *wb = find_block(wr, block)) {
            done = length_in_log(wr, wb, length);
            off_t offset = wb->wb_off;
            if (int error = wapbl_circ_read(wr, to, std::size_t(done), &offset))
                return error;
        }
        to += done;
        length -= done;
        block += done / DEV_BSIZE;
    }
    return 0;
}
