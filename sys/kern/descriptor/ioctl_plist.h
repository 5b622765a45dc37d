/* Property lists as arguments of ioctl(): the program sees them as XML texts. */
#pragma once

#include <cstdint>

struct prop_dictionary;

/* Where the text is, in the program's memory. The kernel's answers count the NUL. */
struct prop_xml_ref {
    std::uint32_t pxr_addr;
    std::uint32_t pxr_len;
};

extern "C" {
/* The program gets new memory with the text in it. EFAULT: the command does not answer. */
int prop_dictionary_copyout_ioctl(prop_xml_ref *, unsigned long command, prop_dictionary *);
}
