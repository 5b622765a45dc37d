/*
 * The sectors of a simulated disk, kept in a file, behind a write cache.
 *
 * Every write goes to the file at once, and the disk remembers what it would lose with
 * its power: the writes since the last flush, with the contents before and after. A power
 * cut takes them all back and repeats only those that happened to reach the medium. A
 * cache is finite: when it is full, the oldest writes reach the medium by themselves.
 */
#pragma once

#include <cstdint>
#include <cstdio>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace board
{

/* Which unflushed writes survive. */
struct surviving_writes {
    enum { by_seed, all, none, listed } rule = by_seed;
    std::uint64_t seed = 0;
    std::vector<std::uint64_t> list = {}; /* numbers of writes, from 1 */
};

class disk_image
{
public:
    /* A missing file is made when a size is given; an existing one must have that size. */
    disk_image(const std::string &path, std::uint32_t sector_size,
               std::optional<std::uint64_t> size);
    disk_image(const disk_image &) = delete;
    disk_image &operator=(const disk_image &) = delete;
    ~disk_image();

    std::uint32_t sector_size() const { return sector_size_; }
    std::uint64_t sectors() const { return sectors_; }
    const std::string &path() const { return path_; }

    /* Whole sectors inside the disk; the caller has checked. False: the file failed. */
    bool read(std::uint64_t sector, std::span<std::uint8_t> to);
    /* `through`: the data is on the medium before the write ends. */
    bool write(std::uint64_t sector, std::span<const std::uint8_t> from, bool through);
    void flush();

    /*
     * From now on a file gets all writes and flushes, so that one run tells what a power cut would
     * leave at any of them: sector, length in bytes and kind, 8 + 4 + 4 bytes in this machine's
     * order, and the data.
     */
    void record(const std::string &path);

    std::uint64_t writes() const { return writes_; }
    /* How many a power cut could lose. */
    std::size_t unflushed_writes() const;

    /* Leaves the file as the medium would be. Returns what happened, for the report. */
    std::string cut_power(const surviving_writes &);

private:
    struct unflushed_write {
        std::uint64_t number;
        std::uint64_t sector;
        bool through;
        std::vector<std::uint8_t> before, after;
    };

    enum recorded : std::uint32_t { cached_write, written_through, flushed };

    void put(std::uint64_t sector, std::span<const std::uint8_t> from);
    void note(recorded, std::uint64_t sector, std::span<const std::uint8_t> data);

    std::string path_;
    std::uint32_t sector_size_;
    std::uint64_t sectors_ = 0;
    int file_ = -1;
    std::uint64_t writes_ = 0;
    std::deque<unflushed_write> unflushed_;
    std::size_t unflushed_bytes_ = 0;

    struct close_file {
        void operator()(std::FILE *file) const { std::fclose(file); }
    };
    std::unique_ptr<std::FILE, close_file> record_;
};

} // namespace board
