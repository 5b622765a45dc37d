/*
 * Sends dictionaries of chosen lengths to a process's memory and reads them back, then offers
 * texts that are of the wrong kind, cut short, too long or out of reach. One helper places a text
 * in user memory, the other builds a dictionary whose text has an exact length. Both tests run
 * inside a process, since mapping and copying work on the current address space.
 */
#include "abi/errno.h"
#include "abi/ioctl.h"
#include "io/descriptor/prop_copy.h"
#include "kern/alloc/kern_malloc.h"
#include "kern/test/processes.h"
#include "lib/libkern/string.h"
#include "libprop/prop.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include "uvm/mman/mmap.h"
#include <initializer_list>

/* A text in the program's memory, without a NUL behind it. */
static prop_xml_ref in_program(const char *text)
{
    const std::size_t length = strlen(text);
    vaddr_t address = 0;
    KCHECK_EQ(uvm_mmap_anon(curproc(), &address, 3 * PAGE_SIZE), 0);
    KCHECK_EQ(copyout(text, user_ptr<void>(address), length), 0);
    // With other bytes right behind the text, a parser that ran past the given length would fail.
    KCHECK_EQ(copyout("garbage", user_ptr<void>(address + length), 7), 0);
    return {std::uint32_t(address), std::uint32_t(length)};
}

/* A dictionary whose text has that length. */
static prop_dictionary *of_length(std::size_t wanted)
{
    prop_dictionary *dictionary = prop_dictionary_create();
    auto *filling = kern_malloc_array<char>(wanted);
    std::size_t length = 1;
    // The first round measures what surrounds a one-character string and corrects the length; the
    // second sets the right string. If 300 are wanted and the surroundings take 200, the first
    // text has 201 characters, length becomes 1 + 99 = 100, and the second text has 300.
    for (int i = 0; i < 2; i++) {
        memset(filling, 'x', length);
        filling[length] = '\0';
        KCHECK(prop_dictionary_set_string(dictionary, "text", filling));
        char *text = prop_dictionary_externalize(dictionary);
        length += wanted - strlen(text);
        kern_free(text);
    }
    kern_free(filling);
    return dictionary;
}

KTEST(a_dictionary_goes_out_and_comes_back)
{
    run_process([] {
        // With its NUL, a text of PAGE_SIZE - 1 fills one page exactly, and one of PAGE_SIZE needs
        // a second.
        for (std::size_t length : {std::size_t{300}, PAGE_SIZE - 1, PAGE_SIZE + 0}) {
            vm_map *map = &curproc()->p_vmspace->vm_map_;
            const vsize_t before = map->size;
            prop_dictionary *dictionary = of_length(length), *copy = nullptr;
            prop_xml_ref ref = {};

            KCHECK_EQ(prop_dictionary_copyout_ioctl(&ref, IOC_IN, dictionary), EFAULT);
            KCHECK_EQ(prop_dictionary_copyout_ioctl(&ref, IOC_OUT, dictionary), 0);
            KCHECK_EQ(ref.pxr_len, length + 1);
            KCHECK_EQ(map->size - before, round_page(length + 1));
            // Takes the NUL out of the length, so the way back has to add its own.
            ref.pxr_len--;
            KCHECK_EQ(prop_dictionary_copyin_ioctl(&ref, IOC_OUT, &copy), EFAULT);
            KCHECK_EQ(prop_dictionary_copyin_ioctl(&ref, IOC_IN, &copy), 0);
            KCHECK(prop_dictionary_equals(copy, dictionary));
            prop_object_release(copy);
            prop_object_release(dictionary);
        }
    });
}

KTEST(texts_of_programs_are_not_believed)
{
    run_process([] {
        prop_array *array = prop_array_create(), *copy = nullptr;
        prop_dictionary *dictionary = nullptr;
        char *text = prop_array_externalize(array);
        prop_xml_ref ref = in_program(text);

        KCHECK_EQ(prop_dictionary_copyin(&ref, &dictionary), EIO);
        KCHECK_EQ(prop_array_copyin(&ref, &copy), 0);
        KCHECK_EQ(prop_array_count(copy), 0u);
        KCHECK_EQ(prop_array_copyin_size(&ref, &copy, ref.pxr_len), E2BIG);
        ref.pxr_len -= 10;
        KCHECK_EQ(prop_array_copyin(&ref, &copy), EIO);
        // The first equals the limit. The second is the largest 32-bit length, where one more for
        // the NUL would give zero in 32 bits.
        for (std::uint32_t length : {131072u, 0xffffffffu}) {
            ref.pxr_len = length;
            KCHECK_EQ(prop_array_copyin(&ref, &copy), E2BIG);
        }
        // One below the limit passes the length check, but runs past the mapped pages, so copyin()
        // fails.
        ref.pxr_len = 131071;
        KCHECK_EQ(prop_array_copyin(&ref, &copy), EFAULT);
        ref = {0x80001000, 100};
        KCHECK_EQ(prop_array_copyin(&ref, &copy), EFAULT);
        KCHECK_EQ(dictionary, nullptr);

        prop_string *string = prop_string_create_copy("text");
        KCHECK_EQ(prop_array_copyout(&ref, string), ENOTSUP);
        prop_object_release(string);
        // Still the array of the one successful call: the failures after it have not touched the
        // pointer.
        prop_object_release(copy);
        prop_object_release(array);
        kern_free(text);
    });
}
