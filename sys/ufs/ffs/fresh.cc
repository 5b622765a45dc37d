/*
 * Blocks that a file has just got still hold what another one had there, until its own data are
 * written. On a volume with a journal that happens before the commit that gives them to the file:
 * or a crash would show the old data.
 *
 * The same goes for a line that is added to a block that the file has already: with the file's new
 * length but without its data, a log would end in zeros.
 *
 * Everybody waits for a commit. So nothing else of the file is written then, which may be a long
 * one with changes everywhere: the volume lists the parts that are new.
 */
#include "kern/alloc/kmem.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "ufs/ffs/ffs.h"
#include "uvm/pager/pager.h"
#include "vfs/file/pages.h"
#include "vfs/journal/journal.h"

/* Disks take as long for a short transfer as for the rest of one that is so much longer. */
static constexpr off_t EACH = 32 * 1024;

/* What lies between two parts that are nearer than this is written with them. */
static constexpr off_t NEAR = 64 * 1024;

/* Two transfers, for each of which a commit waits. */
static constexpr off_t MOST = 2 * (MAXPHYS + EACH);

/* Where more files get lines, the others' are left to the syncer: a commit would take seconds. */
static constexpr int MOST_LINES = 32;

/* A commit writes lines, too, but they are so short that nobody has to make room for them. */
static off_t cost_of(const fresh_part *part)
{
    return part->fp_is_line ? 0 : EACH + part->fp_to - part->fp_from;
}

static fresh_part *first_that_counts(ufsmount *ump) REQUIRES(ump->um_fresh_lock)
{
    for (fresh_part &part : ump->um_fresh)
        if (!part.fp_is_line)
            return &part;
    return nullptr;
}

static fresh_part *find_fresh_near(inode *ip, off_t from, off_t to)
    REQUIRES(ip->i_ump->um_fresh_lock)
{
    if (ip->i_fresh_parts > 0)
        for (fresh_part &part : ip->i_ump->um_fresh)
            if (part.fp_inode == ip && from <= part.fp_to + NEAR && part.fp_from <= to + NEAR)
                return &part;
    return nullptr;
}

static bool has_enough_lines(ufsmount *ump) REQUIRES(ump->um_fresh_lock)
{
    int lines = 0;
    for (const fresh_part &part : ump->um_fresh)
        lines += part.fp_is_line;
    return lines >= MOST_LINES;
}

/* Without memory for another part, one that is too long will do. */
static fresh_part *list_fresh(inode *ip, off_t from) REQUIRES(ip->i_ump->um_fresh_lock)
{
    ufsmount *ump = ip->i_ump;
    fresh_part *part = &ip->i_first_fresh;
    if (part->fp_inode && !(part = kmem_new<fresh_part>(KM_NOSLEEP)))
        return &ip->i_first_fresh;
    part->fp_inode = ip;
    part->fp_from = part->fp_to = from;
    part->fp_is_line = true;
    ump->um_fresh.push_back(part);
    ip->i_fresh_parts++;
    return part;
}

static void add_fresh(inode *ip, off_t from, off_t to, bool is_line)
    REQUIRES(ip->i_ump->um_fresh_lock)
{
    fresh_part *part = find_fresh_near(ip, from, to);
    if (!part && is_line && has_enough_lines(ip->i_ump))
        return;
    if (!part)
        part = list_fresh(ip, from);
    const off_t before = cost_of(part);
    part->fp_from = min(from, part->fp_from);
    part->fp_to = max(to, part->fp_to);
    part->fp_is_line = part->fp_is_line && is_line;
    ip->i_ump->um_fresh_bytes += cost_of(part) - before;
}

void ffs_add_fresh(inode *ip, off_t from, off_t length, bool is_line)
{
    mutex_guard guard(ip->i_ump->um_fresh_lock);
    add_fresh(ip, from, from + length, is_line);
}

bool ffs_is_fresh(inode *ip, off_t from, off_t to)
{
    if (ip->i_fresh_parts == 0)
        return false;
    mutex_guard guard(ip->i_ump->um_fresh_lock);
    for (const fresh_part &part : ip->i_ump->um_fresh)
        if (part.fp_inode == ip && !part.fp_is_line && part.fp_from < to && from < part.fp_to)
            return true;
    return false;
}

static void take_off_list(fresh_part *part) REQUIRES(part->fp_inode->i_ump->um_fresh_lock)
{
    inode *ip = part->fp_inode;
    ip->i_ump->um_fresh.remove(part);
    ip->i_ump->um_fresh_bytes -= cost_of(part);
    if (part == &ip->i_first_fresh)
        part->fp_inode = nullptr;
    else
        kmem_delete(part);
}

/* Where the transfer ends that a part begins with. */
static off_t end_of_transfer(const fresh_part *part)
{
    return min(part->fp_to, (part->fp_from & ~off_t{MAXPHYS - 1}) + MAXPHYS);
}

/*
 * What one transfer has of a part. What the disk refuses is still fresh. But a line that it refuses
 * twice is left to the syncer: without it nobody's old data are seen, so the journal needn't end.
 */
static int write_part(ufsmount *ump, fresh_part *part) LETS_GO(ump->um_fresh_lock)
{
    const bool is_line = part->fp_is_line;
    inode *ip = part->fp_inode;
    const off_t from = part->fp_from, to = end_of_transfer(part);
    if (to == part->fp_to) {
        take_off_list(part);
    } else {
        ump->um_fresh_bytes -= cost_of(part);
        part->fp_from = to;
        ump->um_fresh_bytes += cost_of(part);
        ip->i_fresh_parts++;
    }
    ump->um_fresh_writers++;
    mutex_exit(&ump->um_fresh_lock);
    const unsigned start = getticks();
    int error = ffs_write_pages(ITOV(ip), trunc_page(from), round_page(to), PGO_SYNCIO);
    if (error && is_line)
        error = ffs_write_pages(ITOV(ip), trunc_page(from), round_page(to), PGO_SYNCIO);
    const unsigned took = getticks() - start;
    mutex_enter(&ump->um_fresh_lock);
    if (to - from == MAXPHYS && took > 0) /* or there was nothing to write */
        ump->um_transfer_time = took;
    if (error && !is_line)
        add_fresh(ip, from, to, false);
    ip->i_fresh_parts--;
    ump->um_fresh_writers--;
    cv_broadcast(&ump->um_fresh_done);
    return is_line ? 0 : error;
}

static int write_all(ufsmount *ump)
{
    mutex_guard guard(ump->um_fresh_lock);
    while (!ump->um_fresh.empty() || ump->um_fresh_writers > 0) {
        if (ump->um_fresh.empty())
            cv_wait(&ump->um_fresh_done, &ump->um_fresh_lock);
        else if (int error = write_part(ump, ump->um_fresh.first()))
            return error;
    }
    return 0;
}

int ffs_write_fresh(ufsmount *ump)
{
    return write_all(ump) == 0 ? 0 : write_all(ump);
}

/* First come, first served: a mutex would go to the most urgent ones, who soon come again. */
static void begin_turn(ufsmount *ump, fresh_line &line) LETS_GO(ump->um_fresh_lock)
{
    const unsigned turn = line.fl_next++;
    while (line.fl_now != turn)
        cv_wait(&ump->um_fresh_done, &ump->um_fresh_lock);
}

static void end_turn(ufsmount *ump, fresh_line &line) REQUIRES(ump->um_fresh_lock)
{
    line.fl_now++;
    cv_broadcast(&ump->um_fresh_done);
}

/*
 * Others may go on adding as much as is written here. So it ends after two transfers, which are no
 * less than whoever waits will add.
 */
static void make_room(ufsmount *ump, off_t most) LETS_GO(ump->um_fresh_lock)
{
    for (int i = 0;
         i < 2 && ump->um_fresh_bytes > most && write_part(ump, first_that_counts(ump)) == 0; i++)
        continue;
}

/*
 * Sends the same to the disk for whoever makes room next, who has less to wait for then. It is
 * fresh until he has written it: what the disk refuses of it now, he writes again.
 */
static void start_first(ufsmount *ump) LETS_GO(ump->um_fresh_lock)
{
    const fresh_part *part = first_that_counts(ump);
    if (!part)
        return;
    inode *ip = part->fp_inode;
    const off_t from = part->fp_from, to = end_of_transfer(part);
    ip->i_fresh_parts++;
    mutex_exit(&ump->um_fresh_lock);
    ffs_write_pages(ITOV(ip), trunc_page(from), round_page(to), 0);
    mutex_enter(&ump->um_fresh_lock);
    ip->i_fresh_parts--;
    cv_broadcast(&ump->um_fresh_done);
}

void ffs_limit_fresh(ufsmount *ump)
{
    mutex_guard guard(ump->um_fresh_lock);
    /* A dozen small files, if they are temporary: those go before anybody has to write them. */
    const off_t most = ump->um_fresh_is_temporary ? off_t{512 * 1024} : MOST;
    if (ump->um_fresh_bytes <= most) /* without what is just being written */
        return;
    ump->um_fresh_is_temporary = false;
    begin_turn(ump, ump->um_fresh_small);
    make_room(ump, most);
    if (ump->um_fresh_bytes <= MOST) /* or it may still go with its file */
        start_first(ump);
    end_turn(ump, ump->um_fresh_small);
}

/*
 * One transfer is written while the next one fills, unless the disk is so slow that others would
 * feel it. A commit makes room for all at once: so whoever has his turn keeps it until that is
 * over, and he has taken his room.
 */
void ffs_wait_for_room(vnode *vp, off_t from, std::size_t length)
{
    inode *ip = VTOI(vp);
    ufsmount *ump = ip->i_ump;
    /* A line is added to what is on the disk already. */
    const bool is_log =
        length < std::size_t(ump->um_fs->fs_fsize) && !ffs_is_fresh(ip, from - MAXPHYS, from);
    if (!vp->v_mount->mnt_wapbl || is_log)
        return;
    const off_t complete = vp->v_size & -off_t{MAXPHYS};
    {
        mutex_guard guard(ump->um_fresh_lock);
        begin_turn(ump, ump->um_fresh_large);
        const bool is_slow = int(ump->um_transfer_time) >= hz / 20;
        make_room(ump, is_slow && complete == from ? 0 : MOST / 2);
    }
    {
        const journal_transaction transaction(vp->v_mount);
        mutex_guard guard(ump->um_fresh_lock);
        add_fresh(ip, from, from + MAXPHYS, false);
        end_turn(ump, ump->um_fresh_large);
    }
    /* A commit will wait for the last complete transfer. */
    if (complete > 0)
        ffs_write_pages(vp, complete - MAXPHYS, complete, 0);
}

void ffs_forget_fresh(inode *ip)
{
    ufsmount *ump = ip->i_ump;
    if (ip->i_fresh_parts == 0) /* and nobody uses the file any more */
        return;
    mutex_guard guard(ump->um_fresh_lock);
    for (;;) {
        for (fresh_part &part : ump->um_fresh)
            if (part.fp_inode == ip) {
                take_off_list(&part);
                ip->i_fresh_parts--;
                if (ump->um_fresh_bytes == 0)
                    ump->um_fresh_is_temporary = true;
            }
        if (ip->i_fresh_parts == 0)
            return;
        cv_wait(&ump->um_fresh_done, &ump->um_fresh_lock);
    }
}
