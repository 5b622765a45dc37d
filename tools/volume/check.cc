/*
 * Runs the checks in stages, from the superblock over journal and headers to files and snapshots,
 * and goes on to the next only while no fault is known. The passes over inodes, directories and
 * maps form one stage and share what the first of them found.
 */
#include "check.h"

#include "check_directories.h"
#include "check_files.h"
#include "check_groups.h"
#include "check_superblock.h"
#include "journal.h"
#include "snapshot.h"

namespace volume
{

/* What stands on damaged ground is not looked at. */
std::vector<std::string> check_volume(std::span<std::uint8_t> disk)
{
    fault_list faults;
    unnamed_files unnamed;
    auto sb = find_superblock(disk, faults);
    if (sb) {
        unnamed = replay_journal(disk, *sb, faults);
        // The replay may have written a new superblock.
        if (faults.empty())
            sb = find_superblock(disk, faults);
    }
    if (faults.empty())
        check_headers(disk, *sb, faults);
    if (faults.empty()) {
        found_files files = find_files(disk, *sb, faults);
        check_directories(disk, *sb, files, unnamed, faults);
        check_maps(disk, *sb, files, unnamed, faults);
    }
    if (faults.empty())
        check_snapshots(disk, *sb, faults);
    return faults.take();
}

} // namespace volume
