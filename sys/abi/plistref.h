/* A property list's XML text in the memory of a program: part of the arguments of some ioctls. */
#pragma once

#include <cstdint>

struct prop_xml_ref {
    std::uint32_t pxr_addr;
    std::uint32_t pxr_len; /* from the kernel with the NUL; to it, the text may do without one */
};
static_assert(sizeof(prop_xml_ref) == 8);
