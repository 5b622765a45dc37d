#include "libprop/prop_data.h"

#include "kern/alloc/kern_malloc.h"
#include "lib/libkern/string.h"
#include "libprop/prop_base64.h"
#include "libprop/prop_externalize.h"
#include "libprop/prop_pools.h"

static void _prop_data_free(prop_object *object)
{
    auto *data = static_cast<prop_data *>(object);
    if (data->pd_bytes && !(data->pd_flags & PD_F_NOCOPY))
        kern_free(const_cast<void *>(data->pd_bytes));
    prop_object_free(data);
}

static void _prop_data_externalize(prop_object_externalize_context *context, prop_object *object)
{
    auto *data = static_cast<prop_data *>(object);
    if (data->pd_size == 0) {
        _prop_object_externalize_empty_tag(context, "data");
        return;
    }
    _prop_object_externalize_start_tag(context, "data");
    if (char *text = _prop_object_externalize_append(context, base64_size(data->pd_size)))
        base64_encode(text, data->pd_bytes, data->pd_size);
    _prop_object_externalize_end_tag(context, "data");
}

static bool _prop_data_equals(prop_object *a, prop_object *b)
{
    auto *right = static_cast<prop_data *>(b);
    return static_cast<prop_data *>(a)->pd_size == right->pd_size &&
           (right->pd_size == 0 || prop_data_equals_data(a, right->pd_bytes, right->pd_size));
}

constinit const prop_kind _prop_object_type_data = {
    .type_code = PROP_TYPE_DATA,
    .objects = &_prop_data_pool,
    .free = _prop_data_free,
    .externalize = _prop_data_externalize,
    .equals = _prop_data_equals,
};

/* Takes the bytes over, even when there is no memory for the object. */
static prop_data *prop_data_make(const void *bytes, std::size_t size, std::uint32_t flags)
{
    auto *data = prop_object_alloc<prop_data>();
    if (data) {
        data->pd_bytes = bytes;
        data->pd_size = size;
        data->pd_flags = flags;
    } else if (bytes && !(flags & PD_F_NOCOPY)) {
        kern_free(const_cast<void *>(bytes));
    }
    return data;
}

static void *data_duplicate(const void *bytes, std::size_t size)
{
    void *copy = kern_malloc(size, 0);
    return copy ? memcpy(copy, bytes, size) : nullptr;
}

static prop_data *create_copy(const void *bytes, std::size_t size, std::uint32_t flags)
{
    if (!bytes || size == 0)
        return prop_data_make(nullptr, 0, flags);
    void *copy = data_duplicate(bytes, size);
    return copy ? prop_data_make(copy, size, flags) : nullptr;
}

prop_data *_prop_data_instantiate(void *bytes, std::size_t size)
{
    return prop_data_make(bytes, size, 0);
}

prop_data *prop_data_create_data(const void *bytes, std::size_t size)
{
    return create_copy(bytes, size, PD_F_MUTABLE);
}

prop_data *prop_data_create_copy(const void *bytes, std::size_t size)
{
    return create_copy(bytes, size, 0);
}

prop_data *prop_data_create_nocopy(const void *bytes, std::size_t size)
{
    return bytes && size > 0 ? prop_data_make(bytes, size, PD_F_NOCOPY)
                             : prop_data_make(nullptr, 0, 0);
}

prop_data *prop_data_create_data_nocopy(const void *bytes, std::size_t size)
{
    return prop_data_create_nocopy(bytes, size);
}

prop_data *prop_data_copy(prop_object *object)
{
    auto *data = prop_as<prop_data>(object);
    if (!data)
        return nullptr;
    if (data->pd_flags & PD_F_MUTABLE)
        return prop_data_create_data(data->pd_bytes, data->pd_size);
    prop_object_retain(data);
    return data;
}

std::size_t prop_data_size(prop_object *object)
{
    auto *data = prop_as<prop_data>(object);
    return data ? data->pd_size : 0;
}

const void *prop_data_value(prop_object *object)
{
    auto *data = prop_as<prop_data>(object);
    return data ? data->pd_bytes : nullptr;
}

const void *prop_data_data_nocopy(prop_object *data)
{
    return prop_data_value(data);
}

void *prop_data_data(prop_object *data)
{
    const void *bytes = prop_data_value(data);
    return bytes ? data_duplicate(bytes, prop_data_size(data)) : nullptr;
}

bool prop_data_copy_value(prop_object *data, void *buffer, std::size_t size)
{
    const void *bytes = prop_data_value(data);
    if (!bytes || !buffer || size < prop_data_size(data))
        return false;
    memcpy(buffer, bytes, prop_data_size(data));
    return true;
}

bool prop_data_equals(prop_object *a, prop_object *b)
{
    return prop_equals_as<prop_data>(a, b);
}

bool prop_data_equals_data(prop_object *object, const void *bytes, std::size_t size)
{
    auto *data = prop_as<prop_data>(object);
    return data && bytes && data->pd_size == size && memcmp(data->pd_bytes, bytes, size) == 0;
}
