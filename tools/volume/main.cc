/* The program `volume`: makes disk images with a volume on them, and checks them. */
#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <fstream>
#include <stdexcept>
#include <vector>

#include "check.h"
#include "check_superblock.h"
#include "image.h"
#include "journal.h"
#include "machine/option_fields.h"
#include "make.h"
#include "snapshot.h"

// A command line for making, checking and changing disk images. main() picks a command by the
// first argument and hands it the rest; the command checks its arguments, calls the library and
// returns the exit status, and what goes wrong is thrown and reported in one place. Commands that
// open an existing image work on memory that does not reach the file, so check, snapshot and show
// write their results with write_image(), while touch writes a single field straight into the
// file.
static const char help_text[] = R"(Usage: volume make [OPTION]... FOLDER IMAGE
       volume check IMAGE [REPLAYED]
       volume touch IMAGE
       volume snapshot IMAGE NAME
       volume show IMAGE NUMBER SHOWN

`make` writes a disk image with the contents of a folder. Its label calls the volume
partition a: for the kernel, the first such disk is sd0a. `check` prints what is wrong
with a volume, line by line, and then fails. What a journal has for the volume counts;
the second image becomes the disk with all of that in its place. `touch` has a volume
say that it was used just now: a board without a clock starts with that time. `snapshot` makes a file
in the root directory that goes on to show the whole volume as it is now, and `show`
writes the volume that a snapshot shows. The oldest has number 1.

Options:
  --version 1|2         of the format, normally 2
  --attributes          files can have extended attributes; only in version 2
  --block BYTES         4096 to 65536, normally 8192
  --fragment BYTES      an eighth of a block or more, normally that, and 1024 at least
  --size BYTES          of the volume, such as 64M; normally what the files need, and more
  --inodes N            at least so many
  --groups N            at least so many cylinder groups
  --keep-owners         files belong to whom they belong here, and not to root
  --device PATH,char|block,major=N,minor=N[,mode=N]
                        a device node in the volume
  --journal BYTES       leave room for a journal behind the volume, in its partition
  --swap BYTES          partition b, to swap to
  --time SECONDS        since 1970: what `touch` would write, so that a board starts then
)";

using board::option_field;
using board::option_fields;

// The first part is the path and the others may come in any order, the last of a kind winning:
// dev/tty,char,major=1,minor=2,mode=620 gives a character device with the octal mode 0620. Without
// a mode it is 0600.
static volume::device_node parse_device(std::string_view text)
{
    option_fields fields(text);
    volume::device_node device{.path = std::string(fields.next().name),
                               .block = false,
                               .major = 0,
                               .minor = 0,
                               .mode = 0600};
    while (!fields.done()) {
        option_field f = fields.next();
        if ((f.name == "char" || f.name == "block") && f.value.empty())
            device.block = f.name == "block";
        else if (f.name == "major")
            device.major = static_cast<unsigned>(fields.number(f, 0, 0xfff));
        else if (f.name == "minor")
            device.minor = static_cast<unsigned>(fields.number(f, 0, 0xfffff));
        else if (f.name == "mode")
            device.mode = static_cast<unsigned>(std::stoul(std::string(f.value), nullptr, 8));
        else
            fields.refuse("unknown part");
    }
    return device;
}

static int make(std::span<char *> arguments)
{
    volume::wishes wishes;
    std::vector<std::string> names;
    // Zero stands for not given; the real value depends on the block size, which a later option
    // may still set.
    wishes.layout.fragment = 0;
    for (std::size_t i = 0; i < arguments.size(); i++) {
        std::string_view option = arguments[i];
        // Names and options can be mixed; the first name is the folder and the second the image.
        if (!option.starts_with("--")) {
            names.emplace_back(option);
            continue;
        }
        if (option == "--keep-owners") {
            wishes.keep_owners = true;
            continue;
        }
        if (option == "--attributes") {
            wishes.layout.attributes = true;
            continue;
        }
        // The options from here on take the next argument as their value, so the index moves on.
        if (++i == arguments.size())
            throw std::runtime_error(std::string(option) + " needs a value");
        option_fields fields(arguments[i]);
        // The value as one field under the option's name, for options that are a single number.
        option_field whole{option, arguments[i]};
        auto size = [&] { return fields.size(whole); };
        if (option == "--version")
            wishes.layout.version = static_cast<int>(fields.number(whole, 1, 2));
        else if (option == "--block")
            wishes.layout.block = static_cast<std::uint32_t>(size());
        else if (option == "--fragment")
            wishes.layout.fragment = static_cast<std::uint32_t>(size());
        else if (option == "--size")
            wishes.layout.size = size();
        else if (option == "--inodes")
            wishes.layout.inodes = static_cast<std::uint32_t>(size());
        else if (option == "--groups")
            wishes.layout.groups = static_cast<std::uint32_t>(fields.number(whole, 1, 1 << 20));
        else if (option == "--device")
            wishes.devices.push_back(parse_device(arguments[i]));
        else if (option == "--journal")
            wishes.journal_room = size();
        else if (option == "--swap")
            wishes.swap = size();
        else if (option == "--time")
            wishes.time = static_cast<std::int64_t>(fields.number(whole, 0, 1ull << 40));
        else
            throw std::runtime_error("unknown option " + std::string(option));
    }
    if (names.size() != 2)
        throw std::runtime_error("make needs a folder and an image");
    // Blocks of 8192 give 1024 and those of 65536 give 8192. Blocks of 4096 also give 1024, so
    // they have four fragments and not eight.
    if (wishes.layout.fragment == 0)
        wishes.layout.fragment = std::max(1024u, wishes.layout.block / 8);
    volume::make_volume(names[0], names[1], wishes);
    return 0;
}

static int touch(std::span<char *> arguments)
{
    if (arguments.size() != 1)
        throw std::runtime_error("touch needs an image");
    // The replay below changes this private mapping, not the file.
    const volume::image image(arguments[0]);
    volume::fault_list faults;
    auto sb = volume::find_superblock(image.bytes(), faults);
    if (!sb)
        throw std::runtime_error("there is no volume");
    sb->fs_time = std::time(nullptr);
    // Both in and out, as out alone would empty the image.
    std::fstream file(arguments[0], std::ios::in | std::ios::out | std::ios::binary);
    /* The kernel goes by what the journal has. */
    std::uint64_t place = std::uint64_t(sb->fs_sblockloc) + offsetof(fs, fs_time);
    // The place starts as the field's home on the disk and comes back as its position in the log
    // if the journal has newer contents for that block. A time written at home would then be lost
    // in the next replay.
    volume::replay_journal(image.bytes(), *sb, faults, &place);
    file.seekp(std::streamoff(place));
    // Flushed here, so that a failed write is noticed before success is reported.
    if (!file.write(reinterpret_cast<const char *>(&sb->fs_time), sizeof(sb->fs_time)).flush())
        throw std::runtime_error("the image cannot be changed");
    return 0;
}

static int check(std::span<char *> arguments)
{
    if (arguments.empty() || arguments.size() > 2)
        throw std::runtime_error("check needs an image");
    volume::image image(arguments[0]);
    // This also brings the bytes up to date from the journal, which is why they can be written out
    // below.
    std::vector<std::string> faults = volume::check_volume(image.bytes());
    for (const std::string &fault : faults)
        std::puts(fault.c_str());
    // The second image is written also when there are faults.
    if (arguments.size() == 2)
        volume::write_image(arguments[1], image.bytes());
    // 1 is for a volume with faults, 2 in main() for a command that failed.
    return faults.empty() ? 0 : 1;
}

static int snapshot(std::span<char *> arguments)
{
    if (arguments.size() != 2)
        throw std::runtime_error("snapshot needs an image and a name");
    volume::image old(arguments[0]);
    // Work on a copy in memory: write_image() replaces the image once the snapshot is complete,
    // and the file stays as it was if take_snapshot() throws.
    std::vector<std::uint8_t> disk(old.bytes().begin(), old.bytes().end());
    volume::take_snapshot(disk, arguments[1]);
    volume::write_image(arguments[0], disk);
    return 0;
}

static int show(std::span<char *> arguments)
{
    if (arguments.size() != 3)
        throw std::runtime_error("show needs an image, a number and another image");
    volume::image disk(arguments[0]);
    option_fields fields(arguments[1]);
    std::size_t number = fields.number({"NUMBER", arguments[1]}, 1, 20);
    volume::write_image(arguments[2], volume::shown_by(disk.bytes(), number));
    return 0;
}

int main(int count, char **arguments)
{
    std::string_view command = count > 1 ? arguments[1] : "--help";
    // Without a command both ends are the same and the span is empty; for "make a b" it holds a
    // and b.
    std::span<char *> rest(arguments + std::min(count, 2), arguments + count);

    try {
        if (command == "make")
            return make(rest);
        if (command == "check")
            return check(rest);
        if (command == "touch")
            return touch(rest);
        if (command == "snapshot")
            return snapshot(rest);
        if (command == "show")
            return show(rest);
        // Both spellings of help go on to the text and end with 0; another word throws.
        if (command != "--help" && command != "-h")
            throw std::runtime_error("unknown command " + std::string(command));
        std::fputs(help_text, stdout);
        return 0;
    } catch (const std::exception &error) {
        // Errors go to stderr, so they do not mix with the faults that check prints to stdout.
        std::fprintf(stderr, "volume: %s\n", error.what());
        return 2;
    }
}
