/* A file as memory to be read: only what is looked at is fetched. */
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace board
{

class mapped_file
{
public:
    explicit mapped_file(const std::string &path);
    mapped_file(const mapped_file &) = delete;
    mapped_file &operator=(const mapped_file &) = delete;
    ~mapped_file();

    /* Empty when the file cannot be read. */
    std::span<const std::uint8_t> bytes() const { return bytes_; }

private:
    std::span<const std::uint8_t> bytes_;
};

} // namespace board
