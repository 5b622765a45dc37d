/* A kernel image: the bytes that go into RAM and the names of its functions. */
#pragma once

#include "machine/mapped_file.h"

#include <cstdint>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

namespace board
{

/* The first byte of every kernel, and where it starts running. */
inline constexpr std::uint32_t kernel_start = 0x80020000;

struct symbol {
    std::uint32_t address;
    std::uint32_t size; /* reaches up to the next symbol when the image names none */
    std::string name;
};

class kernel_image
{
public:
    struct segment {
        std::uint32_t address; /* virtual, in the unmapped window */
        std::uint32_t size;    /* in memory; what the file does not fill is zero */
        std::span<const std::uint8_t> bytes;
    };

    /* Throws std::runtime_error with one clear line when it is no kernel for these boards. */
    explicit kernel_image(const std::string &path);

    const std::vector<segment> &segments() const { return segments_; }

    /* The function around an address, or null. */
    const symbol *function_at(std::uint32_t address) const;
    /* "name+0x1c", or the bare number when there is no function. */
    std::string describe(std::uint32_t address) const;

private:
    void read_segments();
    const std::vector<symbol> &functions() const;
    void read_functions() const;
    std::uint32_t image_end() const;

    std::string path_;
    mapped_file file_; /* most of it is for debuggers */
    std::vector<segment> segments_;
    mutable std::vector<symbol> functions_; /* by address; read when first asked for */
};

} // namespace board
