/*
 * Writes captures in the classic pcap form: the constructor puts out a 24-byte file header, then
 * each add() a 16-byte record header and the record. A failed open or a short write throws.
 */
#include "machine/capture_file.h"

#include <cerrno>
#include <system_error>

namespace board
{

void put_number(std::vector<std::uint8_t> &to, std::uint64_t value, unsigned size)
{
    // The lowest byte goes first on any host: 0xa1b2c3d4 in 4 bytes becomes d4 c3 b2 a1. The size
    // may be at most 8, the width of the value.
    for (unsigned i = 0; i < size; i++)
        to.push_back(value >> 8 * i & 0xff);
}

capture_file::capture_file(const std::string &path, std::uint32_t link_type)
    : path_(path), file_(std::fopen(path.c_str(), "wb"), std::fclose)
{
    if (!file_)
        throw std::system_error(errno, std::generic_category(), path);
    std::vector<std::uint8_t> header;
    put_number(header, 0xa1b2c3d4, 4);
    put_number(header, 2, 2);
    put_number(header, 4, 2);
    put_number(header, 0, 8);
    put_number(header, longest_record, 4);
    put_number(header, link_type, 4);
    write(header);
}

void capture_file::write(std::span<const std::uint8_t> bytes)
{
    if (std::fwrite(bytes.data(), 1, bytes.size(), file_.get()) != bytes.size())
        throw std::system_error(errno, std::generic_category(), path_);
}

void capture_file::add(std::uint64_t microseconds, std::span<const std::uint8_t> record,
                       std::size_t size)
{
    std::vector<std::uint8_t> header;
    // For example, 2500000 microseconds are stored as 2 and 500000.
    put_number(header, microseconds / 1000000, 4);
    put_number(header, microseconds % 1000000, 4);
    put_number(header, record.size(), 4);
    put_number(header, size, 4);
    write(header);
    write(record);
}

} // namespace board
