/* A disk image, mapped into memory. */
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace volume
{

class image
{
public:
    /* A new file of this size, all zeros. */
    image(const std::string &path, std::uint64_t size);
    /* An existing one. What is changed in memory does not reach the file. */
    explicit image(const std::string &path);
    image(const image &) = delete;
    image &operator=(const image &) = delete;
    ~image();

    std::span<std::uint8_t> bytes() const { return bytes_; }

private:
    std::span<std::uint8_t> bytes_;
};

/*
 * Make a file of these bytes, which takes no room for zeros. One that was there is replaced at the
 * end: it stays as it was when there is too little room.
 */
void write_image(const std::string &path, std::span<const std::uint8_t> bytes);

/* A record in a disk's bytes. The caller knows that it is there. */
template <class Record>
Record *record_at(std::span<std::uint8_t> disk, std::uint64_t offset)
{
    return reinterpret_cast<Record *>(disk.data() + offset);
}

} // namespace volume
