/*
 * Property lists that programs and the kernel hand each other, as XML texts. The reference to
 * the text is in the kernel's memory, where the ioctl layer has put it; the text is the
 * program's.
 *
 * What comes in belongs to the caller. EIO: the text is no such object. What goes out is new
 * memory of the program, which it may unmap.
 */
#pragma once

#include "abi/plistref.h"
#include <cstddef>

struct prop_array;
struct prop_dictionary;
struct prop_object;

extern "C" {
extern std::uint32_t prop_object_copyin_limit; /* a text must be shorter */

int prop_dictionary_copyin(const prop_xml_ref *, prop_dictionary **);
int prop_dictionary_copyin_size(const prop_xml_ref *, prop_dictionary **, std::size_t limit);
int prop_array_copyin(const prop_xml_ref *, prop_array **);
int prop_array_copyin_size(const prop_xml_ref *, prop_array **, std::size_t limit);
int prop_dictionary_copyout(prop_xml_ref *, prop_object *);
int prop_array_copyout(prop_xml_ref *, prop_object *);

/* EFAULT when the ioctl's command does not move its argument that way. */
int prop_dictionary_copyin_ioctl(const prop_xml_ref *, unsigned long command, prop_dictionary **);
int prop_dictionary_copyin_ioctl_size(const prop_xml_ref *, unsigned long command,
                                      prop_dictionary **, std::size_t limit);
int prop_array_copyin_ioctl(const prop_xml_ref *, unsigned long command, prop_array **);
int prop_array_copyin_ioctl_size(const prop_xml_ref *, unsigned long command, prop_array **,
                                 std::size_t limit);
int prop_dictionary_copyout_ioctl(prop_xml_ref *, unsigned long command, prop_object *);
int prop_array_copyout_ioctl(prop_xml_ref *, unsigned long command, prop_object *);
}
