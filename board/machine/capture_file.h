/* Files of captured packets, as tcpdump writes them and tshark reads them. */
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace board
{

/* A number's bytes in this form's order, appended. */
void put_number(std::vector<std::uint8_t> &, std::uint64_t value, unsigned size);

class capture_file
{
public:
    static constexpr std::uint32_t longest_record = 256 << 10;

    /* What the records begin with has a number: the link type. Throws std::system_error. */
    capture_file(const std::string &path, std::uint32_t link_type);

    /* `size` is that of the whole packet, of which the record may be only the start. */
    void add(std::uint64_t microseconds, std::span<const std::uint8_t> record, std::size_t size);

private:
    void write(std::span<const std::uint8_t>);

    std::string path_;
    std::unique_ptr<std::FILE, int (*)(std::FILE *)> file_;
};

} // namespace board
