/*
 * Moves property lists between programs and the kernel as XML text. On the way in, the length is
 * checked and the text is copied to a kernel buffer, ended with a NUL and parsed. On the way out,
 * the object becomes text and is copied to fresh anonymous memory of the current process, whose
 * address and size go into the reference. The typed functions choose a parser or a limit for these
 * two paths, and the ioctl variants test the command's direction first.
 */
#include "io/descriptor/prop_copy.h"
#include "abi/errno.h"
#include "abi/ioctl.h"
#include "kern/alloc/kern_malloc.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"
#include "libprop/prop.h"
#include "machine/copy.h"
#include "uvm/mman/mmap.h"

constinit std::uint32_t prop_object_copyin_limit = 128 * 1024;

template <class Object>
static int copy_in(const prop_xml_ref *ref, Object *(*internalize)(const char *), Object **result,
                   std::size_t limit)
{
    // A length equal to the limit is refused too, so the byte added below for the NUL stays within
    // the limit and the sum cannot wrap to zero: by default 131071 passes and 131072 does not.
    if (ref->pxr_len >= limit)
        return E2BIG;
    auto *text = kern_malloc_array<char>(ref->pxr_len + 1);
    if (!text)
        return ENOMEM;
    int error = copyin(user_ptr<const void>(ref->pxr_addr), text, ref->pxr_len);
    if (error == 0) {
        // The parser is given no length, so it needs this end; the program's length need not count
        // a NUL.
        text[ref->pxr_len] = '\0';
        Object *object = internalize(text);
        if (object)
            *result = object;
        else
            error = EIO;
    }
    kern_free(text);
    return error;
}

static int _prop_object_copyout(prop_xml_ref *ref, prop_object *object)
{
    char *text;
    // The object's own type decides, not the function called: prop_array_copyout() would write out
    // a dictionary as well.
    switch (prop_object_type(object)) {
    case PROP_TYPE_ARRAY:
        text = prop_array_externalize(object);
        break;
    case PROP_TYPE_DICTIONARY:
        text = prop_dictionary_externalize(object);
        break;
    default:
        return ENOTSUP;
    }
    if (!text)
        return ENOMEM;

    const std::size_t size = strlen(text) + 1;
    vaddr_t address = 0;
    int error = uvm_mmap_anon(curproc(), &address, size);
    if (error == 0)
        error = copyout(text, user_ptr<void>(address), size);
    // The size counts the NUL, so a text of 300 characters is reported as 301. After a failure the
    // caller's reference is unchanged.
    if (error == 0)
        *ref = {std::uint32_t(address), std::uint32_t(size)};
    kern_free(text);
    return error;
}

int prop_dictionary_copyin_size(const prop_xml_ref *ref, prop_dictionary **result,
                                std::size_t limit)
{
    return copy_in(ref, prop_dictionary_internalize, result, limit);
}

int prop_dictionary_copyin(const prop_xml_ref *ref, prop_dictionary **result)
{
    return prop_dictionary_copyin_size(ref, result, prop_object_copyin_limit);
}

int prop_array_copyin_size(const prop_xml_ref *ref, prop_array **result, std::size_t limit)
{
    return copy_in(ref, prop_array_internalize, result, limit);
}

int prop_array_copyin(const prop_xml_ref *ref, prop_array **result)
{
    return prop_array_copyin_size(ref, result, prop_object_copyin_limit);
}

int prop_dictionary_copyout(prop_xml_ref *ref, prop_object *dictionary)
{
    return _prop_object_copyout(ref, dictionary);
}

int prop_array_copyout(prop_xml_ref *ref, prop_object *array)
{
    return _prop_object_copyout(ref, array);
}

int prop_dictionary_copyin_ioctl(const prop_xml_ref *ref, unsigned long command,
                                 prop_dictionary **result)
{
    // Without IOC_IN the ioctl layer has not fetched the reference from the program, so its fields
    // would mean nothing.
    return command & IOC_IN ? prop_dictionary_copyin(ref, result) : EFAULT;
}

int prop_dictionary_copyin_ioctl_size(const prop_xml_ref *ref, unsigned long command,
                                      prop_dictionary **result, std::size_t limit)
{
    return command & IOC_IN ? prop_dictionary_copyin_size(ref, result, limit) : EFAULT;
}

int prop_array_copyin_ioctl(const prop_xml_ref *ref, unsigned long command, prop_array **result)
{
    return command & IOC_IN ? prop_array_copyin(ref, result) : EFAULT;
}

int prop_array_copyin_ioctl_size(const prop_xml_ref *ref, unsigned long command,
                                 prop_array **result, std::size_t limit)
{
    return command & IOC_IN ? prop_array_copyin_size(ref, result, limit) : EFAULT;
}

int prop_dictionary_copyout_ioctl(prop_xml_ref *ref, unsigned long command, prop_object *dictionary)
{
    return command & IOC_OUT ? prop_dictionary_copyout(ref, dictionary) : EFAULT;
}

int prop_array_copyout_ioctl(prop_xml_ref *ref, unsigned long command, prop_object *array)
{
    return command & IOC_OUT ? prop_array_copyout(ref, array) : EFAULT;
}
