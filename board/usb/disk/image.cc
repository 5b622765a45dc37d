/*
 * Keeps the sectors in a locked file, together with a queue of recent writes from which a power
 * cut can be worked out. `write` reads the old contents, queues them with the new ones, and only
 * then changes the file. `flush` empties the queue, and `cut_power` undoes it from the newest
 * entry back and replays the survivors from the oldest on. If a record was asked for, `write` and
 * `flush` also append to it.
 */
#include "usb/disk/image.h"

#include "machine/random.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <stdexcept>
#include <sys/file.h>
#include <sys/stat.h>
#include <system_error>
#include <unistd.h>

namespace board
{

// Counts the new contents only; the old ones take as much memory again.
static constexpr std::size_t cache_bytes = 16 << 20;

// Takes the reason from `errno`, so call it before anything else can change that.
[[noreturn]] static void refuse(const std::string &path)
{
    throw std::system_error(errno, std::generic_category(), path);
}

disk_image::disk_image(const std::string &path, std::uint32_t sector_size,
                       std::optional<std::uint64_t> size)
    : path_(path), sector_size_(sector_size)
{
    bool missing = access(path.c_str(), F_OK) != 0;
    // A missing file without a size is not created, so `open` fails. O_EXCL makes it fail too if
    // the file has appeared since the check, rather than resize a file that someone else made.
    file_ = open(path.c_str(), O_RDWR | O_CLOEXEC | (missing && size ? O_CREAT | O_EXCL : 0), 0666);
    if (file_ < 0)
        refuse(path);
    /* Two boards that write to one disk would damage it. */
    if (flock(file_, LOCK_EX | LOCK_NB) != 0) {
        // The destructor does not run when a constructor throws, so each failure from here on
        // closes the file by hand.
        close(file_);
        throw std::runtime_error(path + ": in use by another board");
    }

    struct stat is;
    if ((missing && ftruncate(file_, *size)) || fstat(file_, &is)) {
        close(file_);
        refuse(path);
    }
    // A partial sector at the end is left out: 1000 bytes make one sector of 512. Less than one
    // sector is refused, so `sectors_` is at least 1.
    sectors_ = is.st_size / sector_size;
    if (!sectors_ || (size && *size != std::uint64_t(is.st_size))) {
        close(file_);
        throw std::runtime_error(path +
                                 (sectors_ ? ": has another size" : ": too small for a disk"));
    }
}

disk_image::~disk_image()
{
    close(file_);
}

bool disk_image::read(std::uint64_t sector, std::span<std::uint8_t> to)
{
    std::uint64_t at = sector * sector_size_;
    while (!to.empty()) {
        ssize_t n = pread(file_, to.data(), to.size(), at);
        // `pread` may return less than asked, hence the loop. Zero means the end of the file and
        // must count as failure, or the loop would not end.
        if (n <= 0)
            return false;
        to = to.subspan(n);
        at += n;
    }
    return true;
}

void disk_image::put(std::uint64_t sector, std::span<const std::uint8_t> from)
{
    std::uint64_t at = sector * sector_size_;
    while (!from.empty()) {
        ssize_t n = pwrite(file_, from.data(), from.size(), at);
        if (n <= 0)
            refuse(path_);
        from = from.subspan(n);
        at += n;
    }
}

bool disk_image::write(std::uint64_t sector, std::span<const std::uint8_t> from, bool through)
{
    // The first write gets number 1, as `surviving_writes::list` expects. A write that fails below
    // uses up its number too.
    writes_++;
    unflushed_write w{writes_,
                      sector,
                      through,
                      std::vector<std::uint8_t>(from.size()),
                      {from.begin(), from.end()}};
    // This must come before `put`, which overwrites what is read here. On failure the file and the
    // queue stay as they were.
    if (!read(sector, w.before))
        return false;
    unflushed_.push_back(std::move(w));
    unflushed_bytes_ += from.size();
    // `unflushed_bytes_` is the sum of the `after` sizes in the queue. A single write above the
    // limit pushes out everything, itself included, and can then no longer be lost.
    while (unflushed_bytes_ > cache_bytes) {
        unflushed_bytes_ -= unflushed_.front().after.size();
        unflushed_.pop_front();
    }
    put(sector, from);
    note(through ? written_through : cached_write, sector, from);
    return true;
}

void disk_image::flush()
{
    // The data is in the file already; all that goes is the means to take it back.
    unflushed_.clear();
    unflushed_bytes_ = 0;
    note(flushed, 0, {});
}

void disk_image::record(const std::string &path)
{
    // Mode "wb" empties an existing file, and an earlier record is closed.
    record_.reset(std::fopen(path.c_str(), "wb"));
    if (!record_)
        refuse(path);
}

void disk_image::note(recorded kind, std::uint64_t sector, std::span<const std::uint8_t> data)
{
    if (!record_)
        return;
    const struct {
        std::uint64_t sector;
        std::uint32_t length;
        recorded kind;
    } head = {sector, std::uint32_t(data.size()), kind};
    std::fwrite(&head, sizeof(head), 1, record_.get());
    std::fwrite(data.data(), 1, data.size(), record_.get());
}

std::size_t disk_image::unflushed_writes() const
{
    // Written-through entries are queued only so that undo and replay stay in order; they cannot
    // be lost.
    return std::count_if(unflushed_.begin(), unflushed_.end(),
                         [](const unflushed_write &w) { return !w.through; });
}

std::string disk_image::cut_power(const surviving_writes &choice)
{
    // Newest first, because writes may overlap. If sector 5 went from A to B and then to C,
    // undoing the second gives B and the first A; the other way round would leave B.
    for (auto w = unflushed_.rbegin(); w != unflushed_.rend(); ++w)
        put(w->sector, w->before);

    /* By seed, a write is lost, complete, or torn: each of its sectors new or old. */
    dice coin(choice.seed);
    unsigned kept = 0, torn = 0, lost = 0;
    // Oldest first, so that where survivors overlap the newer data wins.
    for (const unflushed_write &w : unflushed_) {
        bool keep = w.through || choice.rule == surviving_writes::all;
        if (choice.rule == surviving_writes::listed)
            keep |=
                std::find(choice.list.begin(), choice.list.end(), w.number) != choice.list.end();
        // 1 and 2 keep the write and 3 tears it; a write of a single sector cannot be torn and is
        // lost instead. The other rules use 0, which loses whatever `keep` does not save.
        unsigned fate = choice.rule == surviving_writes::by_seed ? coin.below(5) : 0;
        if (keep || fate == 1 || fate == 2) {
            put(w.sector, w.after);
            kept++;
        } else if (fate == 3 && w.after.size() > sector_size_) {
            for (std::size_t at = 0; at < w.after.size(); at += sector_size_)
                if (coin.below(2))
                    put(w.sector + at / sector_size_, std::span(w.after).subspan(at, sector_size_));
            torn++;
        } else {
            lost++;
        }
    }
    // Only after the replay, which still reads the queue. It also puts a flush into the record.
    flush();
    return path_ + ": of the unflushed writes " + std::to_string(kept) + " survive, " +
           std::to_string(torn) + " are torn, " + std::to_string(lost) + " are lost";
}

} // namespace board
