/*
 * A way through a schedule on which nobody had anything to do: descriptors that all rest,
 * and the links between them. As long as none of these bytes changes, there is no need to
 * go there again.
 */
#pragma once

#include "usb/controller/memory.h"

#include <algorithm>
#include <array>
#include <vector>

namespace board
{

class quiet_way
{
public:
    static constexpr std::uint32_t longest_place = 28;

    explicit quiet_way(controller_memory &memory) : memory_(memory) {}

    void begin()
    {
        places_.clear();
        complete_ = false;
        broken_ = false;
    }
    void add(std::uint32_t address, std::uint32_t size)
    {
        place p{memory_.view(address, size), size, {}};
        std::copy_n(p.bytes, size, p.before.begin());
        places_.push_back(p);
    }
    /* Somebody had something to do. */
    void spoil() { broken_ = true; }
    void end() { complete_ = !broken_; }

    bool holds() const
    {
        return complete_ && std::all_of(places_.begin(), places_.end(), [](const place &p) {
                   return std::equal(p.bytes, p.bytes + p.size, p.before.begin());
               });
    }

private:
    struct place {
        const std::uint8_t *bytes;
        std::uint32_t size;
        std::array<std::uint8_t, longest_place> before;
    };

    controller_memory &memory_;
    std::vector<place> places_;
    bool complete_ = false, broken_ = false;
};

} // namespace board
