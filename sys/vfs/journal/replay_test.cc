/*
 * Builds small journals in a memory disk and compares what a replay finds in them with a model
 * kept alongside. Each transaction adds random records, updates `expected`, `newest` and `inodes`
 * to match, and then commits by writing the header; a replay must give what the model says,
 * whether it is read through the device or written home. Other tests damage the log or single
 * sectors, or make logs that ask for too much memory or time, and check what comes back.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/test/ktest.h"
#include "kern/test/memory_disk.h"
#include "kern/test/threads.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/pager/buf.h"
#include "vfs/journal/format.h"
#include "vfs/journal/io.h"
#include "vfs/journal/journal.h"
#include "vfs/journal/replay.h"
#include <initializer_list>

/*
 * A disk whose first sectors are a file system's, with a journal behind them. The test writes the
 * journal record by record, and knows what must come out of it.
 */
static constexpr int HOMES = 256, LOG = 300, LOG_BLOCKS = 100;

// The log and its model change together: the log_ methods write a record and note its effect, and
// none of it counts for a replay before commit(). `header` is the one that commit() writes next.
struct journalled_disk {
    int unit, length; /* the journal's, in units */
    memory_disk *md;
    vnode *vp;
    std::uint8_t *expected; /* the file system as it is to be */
    int newest[HOMES];      /* the transaction whose contents a unit has; 0: none that counts */
    journal_header header;
    off_t starts[100]; /* of the transactions in the ring, the oldest first */
    int count, transaction;
    replay_inode inodes[8];
    int inode_count;

    explicit journalled_disk(int sector, int log_blocks = LOG_BLOCKS);
    ~journalled_disk();
    journalled_disk(const journalled_disk &) = delete;
    journalled_disk &operator=(const journalled_disk &) = delete;

    std::uint8_t *sector(off_t number) const { return md->bytes + number * unit; }
    std::uint8_t *next_log_block();
    void log_blocks();
    void log_revocations();
    void log_inodes();
    void commit();
    wapbl_replay *replay(int expected_error = 0) const;
    journal_place log_place() const
    {
        return {vp, LOG, std::size_t(length), std::size_t(unit), HOMES * unit / DEV_BSIZE};
    }
};

journalled_disk::journalled_disk(int sector_size, int log_blocks)
    : unit(sector_size), length(log_blocks), newest{}, header{}, count(0), transaction(0),
      inode_count(0)
{
    md = create_memory_disk(LOG + length, std::uint32_t(unit));
    KCHECK_EQ(bdevvp(md->number(RAW_PART), &vp), 0);
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    KCHECK_EQ(VOP_OPEN(vp, FREAD | FWRITE, NOCRED), 0);
    VOP_UNLOCK(vp);
    for (std::size_t i = 0; i < md->size; i += 4)
        md->bytes[i] = std::uint8_t(ktest_random());
    expected = kmem_alloc_array<std::uint8_t>(std::size_t(HOMES * unit));
    memcpy(expected, md->bytes, std::size_t(HOMES * unit));

    const auto shift = std::uint32_t(__builtin_ctz(unsigned(unit)));
    header = {.wc_type = WAPBL_WC_HEADER,
              .wc_len = unit,
              .wc_version = 1,
              .wc_log_dev_bshift = shift,
              .wc_fs_dev_bshift = shift,
              .wc_circ_off = 2 * unit,
              .wc_circ_size = (length - 2) * unit};
    // One for each slot, with head and tail 0, so that the empty log is valid and neither slot
    // holds random bytes.
    commit();
    commit();
}

journalled_disk::~journalled_disk()
{
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    KCHECK_EQ(VOP_CLOSE(vp, FREAD | FWRITE, NOCRED), 0);
    vput(vp);
    kmem_free_array(expected, std::size_t(HOMES * unit));
    remove_memory_disk(md);
}

// Takes the block at the head and moves the head behind it, or to the start of the ring after its
// last block. A head of 0 means an empty ring. It doesn't look for the tail: add_transaction()
// makes room first.
std::uint8_t *journalled_disk::next_log_block()
{
    if (header.wc_head == 0)
        header.wc_head = header.wc_tail = header.wc_circ_off;
    std::uint8_t *block = sector(LOG + header.wc_head / unit);
    header.wc_head += unit;
    if (header.wc_head == header.wc_circ_off + header.wc_circ_size)
        header.wc_head = header.wc_circ_off;
    memset(block, 0, std::size_t(unit));
    return block;
}

// At most 13 blocks: its own and three entries of up to four units. Entries may name the same home
// twice; the later one then overwrites `expected`, as it does in the replay.
void journalled_disk::log_blocks()
{
    auto *wc = reinterpret_cast<journal_blocks *>(next_log_block());
    wc->wc_type = WAPBL_WC_BLOCKS;
    wc->wc_len = unit;
    wc->wc_blkcount = int(ktest_random() % 4);
    for (int i = 0; i < wc->wc_blkcount; i++) {
        const int units = int(1 + ktest_random() % 4);
        const int home = int(ktest_random() % unsigned(HOMES - units));
        wc->wc_blocks[i].wc_daddr = home * unit / DEV_BSIZE;
        wc->wc_blocks[i].wc_dlen = units * unit;
        wc->wc_len += units * unit;
        for (int j = home; j < home + units; j++) {
            // Fetched one by one because the ring may start over within a record.
            std::uint8_t *block = next_log_block();
            memset(block, int(ktest_random()), std::size_t(unit));
            // The unit's number makes contents that end up at a wrong home differ from what
            // belongs there.
            memcpy(block, &j, sizeof(j));
            memcpy(expected + j * unit, block, std::size_t(unit));
            newest[j] = transaction;
        }
    }
}

// With `newest` at 0 the unit's home on the disk counts again, whatever `expected` still holds.
// Homes go up to 235 and lengths to 20, so the range stays within the 256 units.
void journalled_disk::log_revocations()
{
    auto *wc = reinterpret_cast<journal_blocks *>(next_log_block());
    wc->wc_type = WAPBL_WC_REVOCATIONS;
    wc->wc_len = unit;
    wc->wc_blkcount = 1;
    const int units = int(1 + ktest_random() % 20), home = int(ktest_random() % (HOMES - 20));
    wc->wc_blocks[0].wc_daddr = home * unit / DEV_BSIZE;
    wc->wc_blocks[0].wc_dlen = units * unit;
    for (int i = home; i < home + units; i++)
        newest[i] = 0;
}

// Splits the list over two records, the second of which continues the first. Seven inodes go as 3
// with wc_clear and then 4 without; the next `begin`, 6, is past `first` and ends the loop. With
// none or one, a single record that clears holds the whole list.
void journalled_disk::log_inodes()
{
    inode_count = int(ktest_random() % 9);
    const int first = inode_count / 2;
    for (int i = 0; i < inode_count; i++)
        inodes[i] = {ktest_random(), ktest_random()};
    for (int begin = 0; begin <= first; begin += max(first, 1)) {
        auto *wc = reinterpret_cast<journal_inodes *>(next_log_block());
        wc->wc_type = WAPBL_WC_INODES;
        wc->wc_len = unit;
        wc->wc_clear = begin == 0;
        wc->wc_inocnt = begin == 0 ? first : inode_count - first;
        if (first == 0)
            wc->wc_inocnt = inode_count;
        for (int i = 0; i < wc->wc_inocnt; i++)
            wc->wc_inodes[i] = {inodes[begin + i].wr_inumber, inodes[begin + i].wr_imode};
        if (first == 0)
            break;
    }
}

// Alternates between the two slots, so the header before this one stays on the disk. Afterwards
// `header` holds the generation of the next commit.
void journalled_disk::commit()
{
    memcpy(sector(LOG + header.wc_generation % 2), &header, sizeof(header));
    header.wc_generation++;
}

wapbl_replay *journalled_disk::replay(int expected_error) const
{
    wapbl_replay *wr = nullptr;
    const journal_place place = log_place();
    KCHECK_EQ(wapbl_replay_start(&wr, &place), expected_error);
    return wr;
}

/* One more transaction, after the ring has lost as many as are in its way. */
static void add_transaction(journalled_disk &disk)
{
    // The most that one transaction can take, in log blocks: three lists of 13, one revocation and
    // two records of inodes make 42.
    constexpr int LARGEST = 3 * 13 + 1 + 2;
    journal_header &header = disk.header;
    while (disk.count > 0 && wapbl_space_free(header.wc_circ_size, header.wc_head, header.wc_tail) <
                                 LARGEST * disk.unit) {
        /* Its blocks have reached their homes. */
        const int oldest = disk.transaction - disk.count + 1;
        // Only units whose newest contents are from the oldest transaction: with 9 written and 3
        // in the ring, that is number 7. What later ones wrote is still in the log.
        for (int i = 0; i < HOMES; i++) {
            if (disk.newest[i] == oldest) {
                memcpy(disk.sector(i), disk.expected + i * disk.unit, std::size_t(disk.unit));
                disk.newest[i] = 0;
            }
        }
        disk.count--;
        memmove(disk.starts, disk.starts + 1, sizeof(disk.starts) - sizeof(*disk.starts));
        header.wc_tail = disk.count > 0 ? disk.starts[0] : 0;
        if (disk.count == 0)
            header.wc_head = 0;
    }
    disk.transaction++;
    disk.starts[disk.count++] = header.wc_head == 0 ? off_t(header.wc_circ_off) : header.wc_head;
    for (unsigned lists = ktest_random() % 4; lists > 0; lists--)
        disk.log_blocks();
    if (ktest_random() % 2)
        disk.log_revocations();
    disk.log_inodes();
    disk.commit();
}

/* Until the journal has something for the file system. */
static int fill_log(journalled_disk &disk)
{
    // Goes on until more than 50 blocks of the ring are used and a unit has contents in the log;
    // the highest such unit is returned.
    for (;;) {
        add_transaction(disk);
        const journal_header &header = disk.header;
        for (int i = HOMES - 1; i >= 0; i--) {
            if (disk.newest[i] && wapbl_space_used(header.wc_circ_size, header.wc_head,
                                                   header.wc_tail) > 50 * disk.unit)
                return i;
        }
    }
}

/* What nobody wants any more stays as it is on the disk. */
static void expect_homes(const journalled_disk &disk, const std::uint8_t *found)
{
    for (int i = 0; i < HOMES; i++) {
        const std::uint8_t *should =
            disk.newest[i] ? disk.expected + i * disk.unit : disk.sector(i);
        KCHECK(memcmp(found + i * disk.unit, should, std::size_t(disk.unit)) == 0);
    }
}

static constexpr wapbl_ops replay_ops = {
    .wo_wapbl_replay_isopen = wapbl_replay_isopen1,
    .wo_wapbl_replay_can_read = wapbl_replay_can_read,
    .wo_wapbl_replay_has_all = wapbl_replay_has_all,
    .wo_wapbl_replay_read = wapbl_replay_read,
};

/*
 * Through the device, as file systems read. What was on its way home when the power failed may be
 * unreadable there.
 */
static void read_while_open(const journalled_disk &disk, wapbl_replay *wr)
{
    // Reads of a device find an open replay through the file system mounted on it, so a mount with
    // nothing but the replay and its operations is enough.
    auto *mp = kmem_new<mount>();
    mp->mnt_wapbl_op = &replay_ops;
    mp->mnt_wapbl_replay = wr;
    spec_node_setmountedfs(disk.vp, mp);
    auto *found = kmem_alloc_array<std::uint8_t>(std::size_t(HOMES * disk.unit));
    for (int at = 0, units; at < HOMES; at += units) {
        units = min(int(1 + ktest_random() % 8), HOMES - at);
        int logged = 0;
        while (logged < units && disk.newest[at + logged])
            logged++;
        // If all units of the piece are in the log, its first sector at home is made unreadable:
        // the read must succeed without it. A mixed piece needs its home, so there the disk stays
        // whole.
        disk.md->bad_sector = logged == units ? at : -1;
        KCHECK_EQ(wapbl_read(found + at * disk.unit, std::size_t(units * disk.unit), disk.vp,
                             at * disk.unit / DEV_BSIZE),
                  0);
    }
    disk.md->bad_sector = -1;
    expect_homes(disk, found);
    kmem_free_array(found, std::size_t(HOMES * disk.unit));
    // The device must let go of the mount before that is freed.
    spec_node_setmountedfs(disk.vp, nullptr);
    kmem_delete(mp);
}

static void replay_random_logs(int sector_size)
{
    journalled_disk disk(sector_size);
    for (int round = 0; round < 40; round++) {
        wapbl_replay *wr = disk.replay();
        KREQUIRE(wr);
        KCHECK_EQ(wr->wr_inodescnt, disk.inode_count);
        for (int i = 0; i < disk.inode_count; i++)
            KCHECK(memcmp(&wr->wr_inodes[i], &disk.inodes[i], sizeof(replay_inode)) == 0);
        read_while_open(disk, wr);
        // Every fifth round brings the blocks home, after the reads, which would prove little once
        // the homes equal the log. The copy shows that other units are left alone.
        if (round % 5 == 4) {
            auto *before = kmem_alloc_array<std::uint8_t>(disk.md->size);
            memcpy(before, disk.md->bytes, disk.md->size);
            KCHECK_EQ(wapbl_replay_write(wr, disk.vp), 0);
            for (int i = 0; i < HOMES; i++) {
                const std::size_t at = std::size_t(i * disk.unit);
                KCHECK(memcmp(disk.md->bytes + at,
                              disk.newest[i] ? disk.expected + at : before + at,
                              std::size_t(disk.unit)) == 0);
            }
            kmem_free_array(before, disk.md->size);
        }
        wapbl_replay_stop(wr);
        KCHECK(!wapbl_replay_isopen1(wr));
        wapbl_replay_free(wr);
        add_transaction(disk);
    }
}

KTEST(replay_finds_the_newest_blocks)
{
    replay_random_logs(512);
    replay_random_logs(2048);
}

KTEST(damaged_logs_are_refused_or_read)
{
    journalled_disk disk(512);
    fill_log(disk);
    const journal_place place = disk.log_place();
    auto *log = disk.sector(LOG);
    int refused = 0;
    for (int round = 0; round < 1000; round++) {
        /* The first words of a log block are where it matters. */
        const std::size_t at = ktest_random() % LOG_BLOCKS * 512 + ktest_random() % 80;
        const std::uint8_t before = log[at];
        log[at] = std::uint8_t(ktest_random());
        wapbl_replay *wr = nullptr;
        const int error = wapbl_replay_start(&wr, &place);
        if (error == 0) {
            wapbl_replay_stop(wr);
            wapbl_replay_free(wr);
        }
        // The change may hit contents, or leave the byte as it was, so success is fine; the one
        // error allowed is EFTYPE.
        KCHECK(error == 0 || error == EFTYPE);
        refused += error != 0;
        log[at] = before;
    }
    KCHECK(refused > 5);

    off_t at = disk.header.wc_tail;
    const auto record = [&] { return reinterpret_cast<journal_blocks *>(log + at); };
    // Ends because fill_log() has returned with a unit in the log, so some record of blocks has an
    // entry.
    while (record()->wc_type != WAPBL_WC_BLOCKS || record()->wc_blkcount == 0)
        at = wapbl_advance(disk.header.wc_circ_size, disk.header.wc_circ_off, at, record()->wc_len);
    record()->wc_blocks[0].wc_daddr = INT64_MAX; /* what is behind it is a negative number */
    wapbl_replay *wr = nullptr;
    KCHECK_EQ(wapbl_replay_start(&wr, &place), EFTYPE);
}

/* The power failed while it was written, and the disk can't read it now. */
KTEST(one_header_is_enough)
{
    journalled_disk disk(512);
    fill_log(disk);
    const unsigned last = disk.header.wc_generation - 1;
    for (const unsigned generation : {last, last - 1}) {
        // With the newest header unreadable the one before it is used, and the other way round.
        disk.md->bad_sector = LOG + generation % 2;
        wapbl_replay *wr = disk.replay();
        KREQUIRE(wr);
        KCHECK_EQ(wr->wr_generation, generation == last ? last - 1 : last);
        wapbl_replay_stop(wr);
        wapbl_replay_free(wr);
    }
}

/* The next journal keeps the whole list. */
KTEST(lists_of_files_without_a_beginning_are_refused)
{
    journalled_disk disk(512);
    for (const bool begins : {true, false}) {
        auto *wc = reinterpret_cast<journal_inodes *>(disk.next_log_block());
        wc->wc_type = WAPBL_WC_INODES;
        wc->wc_len = 512;
        wc->wc_inocnt = 1;
        wc->wc_clear = begins;
        disk.commit();
        // The first record begins a list and is accepted; the second, alone in the ring, says that
        // it continues one and must be refused.
        if (wapbl_replay *wr = disk.replay(begins ? 0 : EFTYPE)) {
            wapbl_replay_stop(wr);
            wapbl_replay_free(wr);
        }
        disk.header.wc_head = disk.header.wc_tail = 0;
    }
}

KTEST(less_than_a_unit_of_the_log_is_not_read)
{
    journalled_disk disk(2048);
    fill_log(disk);
    wapbl_replay *wr = disk.replay();
    KREQUIRE(wr);
    std::uint8_t sector[512];
    KCHECK_EQ(wapbl_replay_read(wr, sector, 0, sizeof(sector)), EINVAL);
    wapbl_replay_stop(wr);
    wapbl_replay_free(wr);
}

KTEST(logs_cannot_take_all_memory)
{
    // The log pretends to have 4194303 blocks, as many as journal_place_is_sound() lets through,
    // on a disk that is much smaller. Its single record is sound, so it is the limit on table
    // entries that refuses it, before any contents are read.
    constexpr std::size_t blocks = 0x7fffffff / 512;
    journalled_disk disk(512);
    const journal_place place = {disk.vp, LOG, blocks, 512, 4 * blocks};
    /* One record, with all of the log behind it as contents. */
    auto *wc = reinterpret_cast<journal_blocks *>(disk.next_log_block());
    wc->wc_type = WAPBL_WC_BLOCKS;
    wc->wc_len = int(blocks - 3) * 512;
    wc->wc_blkcount = 1;
    // Right behind the log, as homes inside it are refused with EFTYPE.
    wc->wc_blocks[0].wc_daddr = LOG + blocks;
    wc->wc_blocks[0].wc_dlen = wc->wc_len - 512;
    disk.header.wc_circ_size = off_t(blocks - 2) * 512;
    disk.header.wc_head = disk.header.wc_tail + wc->wc_len;
    disk.commit();
    wapbl_replay *wr = nullptr;
    KCHECK_EQ(wapbl_replay_start(&wr, &place), ENOMEM);
}

/* Whoever made the log may have chosen blocks that a search takes long to tell apart. */
KTEST(others_run_while_a_log_is_read)
{
    constexpr int RECORDS = 80, IN_ONE = journal_blocks_in(512);
    // Two headers, the records, and one block to spare, so that the head doesn't reach the tail.
    journalled_disk disk(512, 3 + RECORDS * (1 + IN_ONE));
    journal_place place = disk.log_place();
    place.volume_end = INT64_MAX / DEV_BSIZE;
    for (std::int64_t block = 0; block < RECORDS * IN_ONE;) {
        auto *wc = reinterpret_cast<journal_blocks *>(disk.next_log_block());
        wc->wc_type = WAPBL_WC_BLOCKS;
        wc->wc_len = (1 + IN_ONE) * 512;
        wc->wc_blkcount = IN_ONE;
        for (int i = 0; i < IN_ONE; i++) {
            // Multiples of 2^32 have the same low bits, so the mask puts them all into one bucket:
            // 1 << 32, 2 << 32 and so on.
            wc->wc_blocks[i].wc_daddr = ++block << 32;
            wc->wc_blocks[i].wc_dlen = 512;
            disk.next_log_block();
        }
    }
    disk.commit();

    wapbl_replay *wr = nullptr;
    pause_watch others;
    KCHECK_EQ(wapbl_replay_start(&wr, &place), 0);
    KCHECK(others.longest() < 10);
    KREQUIRE(wr);
    wapbl_replay_stop(wr);
    wapbl_replay_free(wr);
}

KTEST(errors_while_replaying_are_told)
{
    journalled_disk disk(512);
    const int logged = fill_log(disk);
    wapbl_replay *wr = nullptr;
    // A negative start, blocks of 100 bytes, and a log too short for two headers and a ring.
    for (const journal_place place : {journal_place{disk.vp, -1, LOG_BLOCKS, 512, HOMES},
                                      {disk.vp, LOG, LOG_BLOCKS, 100, HOMES},
                                      {disk.vp, LOG, 2, 512, HOMES}})
        KCHECK_EQ(wapbl_replay_start(&wr, &place), EINVAL);
    // The first record to be read: a tail of 1024 is sector 302.
    disk.md->bad_sector = LOG + disk.header.wc_tail / 512;
    disk.replay(EIO);
    disk.md->bad_sector = -1;
    wr = disk.replay();
    KREQUIRE(wr);
    // Now it is a home that fails. The replay stays open, and a second try writes everything once
    // the sector is good again.
    disk.md->bad_sector = logged;
    KCHECK_EQ(wapbl_replay_write(wr, disk.vp), EIO);
    KCHECK(wapbl_replay_isopen1(wr));
    disk.md->bad_sector = -1;
    KCHECK_EQ(wapbl_replay_write(wr, disk.vp), 0);
    wapbl_replay_stop(wr);
    wapbl_replay_free(wr);
}
