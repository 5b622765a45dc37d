/* Much memory of which little may be used: untouched pages read as zeroes and cost nothing. */
#pragma once

#include <cstddef>
#include <cstdint>

namespace board
{

class zeroed_memory
{
public:
    explicit zeroed_memory(std::size_t size); /* throws std::bad_alloc */
    zeroed_memory(const zeroed_memory &) = delete;
    zeroed_memory &operator=(const zeroed_memory &) = delete;
    ~zeroed_memory();

    std::uint8_t *get() const { return bytes_; }
    std::uint8_t &operator[](std::size_t at) const { return bytes_[at]; }

private:
    std::size_t size_;
    std::uint8_t *bytes_;
};

} // namespace board
