/*
 * Drives dictionaries, arrays, strings, numbers and data through their public calls and compares
 * the outcome with plain arrays, tables of cases or literal texts. Several tests note how many
 * objects are alive before they start and expect the same number at the end, so a reference that
 * is lost on the way shows up there. Others read the count of a single object to see who still
 * holds it.
 */
#include "libprop/prop.h"

#include "kern/alloc/kern_malloc.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"
#include "libprop/prop_test.h"

static unsigned references(prop_object *object)
{
    return object->po_refcount;
}

/* Keys and values from a few, so that replacing and removing happen all the time. */
KTEST(dictionary_agrees_with_a_row_of_values)
{
    constexpr unsigned KEYS = 40;
    // Left unset: an element is read only once its flag in present[] is true, and both are written
    // together.
    std::int32_t values[KEYS];
    bool present[KEYS] = {};
    unsigned count = 0;
    std::uint64_t alive = prop_objects_alive();
    prop_dictionary *dictionary = prop_dictionary_create();

    for (unsigned step = 0; step < 2000; step++) {
        unsigned number = ktest_random() % KEYS;
        // Two digits, so that the order of the texts is the order of the numbers: 7 becomes "k07"
        // and comes before "k10". The walk below depends on that.
        char key[] = {'k', char('0' + number / 10), char('0' + number % 10), '\0'};
        // Made before the change, to see afterwards whether the change has cut it off.
        prop_object_iterator *iterator = prop_dictionary_iterator(dictionary);
        if (ktest_random() % 3) {
            std::int32_t value = ktest_random() % 8;
            KREQUIRE(prop_dictionary_set_int32(dictionary, key, value));
            bool inserted = !present[number];
            count += inserted;
            values[number] = value;
            present[number] = true;
            // A new key ends an iterator that is under way, so it yields null. Replacing the value
            // of a key that was there leaves it usable, and it still finds a first key.
            KREQUIRE(!prop_object_iterator_next(iterator) == inserted);
        } else {
            prop_dictionary_remove(dictionary, key);
            count -= present[number];
            present[number] = false;
        }
        KREQUIRE(prop_dictionary_count(dictionary) == count);

        // After a reset the iterator starts over with the dictionary as it is now, whatever
        // happened since it was made.
        prop_object_iterator_reset(iterator);
        for (unsigned i = 0; i < KEYS; i++) {
            if (!present[i])
                continue;
            prop_object *keysym = prop_object_iterator_next(iterator);
            KREQUIRE(keysym);
            const char *text = prop_dictionary_keysym_value(keysym);
            // Undoes the making of the key: "k27" gives 2 * 10 + 7 = 27. The next key symbol has
            // to be that of the next number present, with none left out or out of order.
            KREQUIRE(unsigned(text[1] - '0') * 10 + text[2] - '0' == i);
            KREQUIRE(prop_number_equals_signed(prop_dictionary_get_keysym(dictionary, keysym),
                                               values[i]));
        }
        KREQUIRE(!prop_object_iterator_next(iterator));
        prop_object_iterator_release(iterator);
    }
    prop_object_release(dictionary);
    KCHECK_EQ(prop_objects_alive(), alive);
}

KTEST(array_keeps_its_order)
{
    prop_array *array = prop_array_create();
    for (unsigned i = 0; i < 17; i++) {
        // Looked at before the element goes in: nothing is set aside for an empty array, the first
        // element brings room for 16, and the one at index 16 makes it 32.
        KCHECK_EQ(prop_array_capacity(array), i == 0 ? 0 : 16);
        prop_number *number = prop_number_create_unsigned(i);
        KCHECK(prop_array_set(array, i, number));
        // The array now has i + 1 elements, so i + 1 would append, while i + 2 would leave a hole
        // and is refused.
        KCHECK(!prop_array_set(array, i + 2, number));
        prop_object_release(number);
    }
    KCHECK_EQ(prop_array_capacity(array), 32);

    prop_string *word = prop_string_create_copy("word");
    prop_object_iterator *iterator = prop_array_iterator(array);
    // Index 16 is the last of 17, so this replaces. Unlike in a dictionary, replacing an element
    // ends an iterator that is under way.
    KCHECK(prop_array_set(array, 16, word));
    KCHECK_EQ(prop_object_iterator_next(iterator), nullptr);
    prop_object_iterator_release(iterator);
    // The rest moves down by one: 1 to 15 are now at 0 to 14 and the word is at 15. Index 16 is
    // then past the end, and removing it changes nothing.
    prop_array_remove(array, 0);
    prop_array_remove(array, 16);
    KCHECK_EQ(prop_array_count(array), 16);
    KCHECK_EQ(prop_array_get(array, 15), word);
    KCHECK_EQ(prop_array_get(array, 16), nullptr);
    for (unsigned i = 0; i < 15; i++)
        KCHECK_EQ(prop_number_unsigned_value(prop_array_get(array, i)), i + 1);
    // One reference is the test's own and one the array's; removing the element gives back the
    // latter.
    KCHECK_EQ(references(word), 2);
    prop_array_remove(array, 15);
    KCHECK_EQ(references(word), 1);

    // From here on the array refuses changes. A plain copy of it refuses them too, while a mutable
    // copy accepts the word and thereby stops being equal.
    prop_array_make_immutable(array);
    prop_array *twin = prop_array_copy(array), *draft = prop_array_copy_mutable(array);
    prop_array_remove(array, 0);
    KCHECK(!prop_array_add(array, word) && !prop_array_set(array, 0, word));
    KCHECK(!prop_array_add(twin, word) && prop_array_equals(array, twin));
    KCHECK(prop_array_add(draft, word) && !prop_array_equals(array, draft));
    release(array, twin, draft, word);
}

KTEST(equal_values_are_one_object)
{
    std::uint64_t alive = prop_objects_alive();
    char text[] = "abc";
    prop_string *lent = prop_string_create_nocopy(text);
    text[0] = 'x'; /* the string outlives what it was made from */
    prop_string *string = prop_string_create_copy("abc");
    prop_string *draft = prop_string_create_cstring("ab");
    KCHECK_EQ(string, lent);
    KCHECK_EQ(references(string), 2);
    // The draft now reads "abc" as well, but it is mutable and so stays an object of its own:
    // equal to the shared string, not identical. The shared one cannot be appended to.
    KCHECK(prop_string_append_cstring(draft, "c") && !prop_string_append_cstring(string, "d"));
    KCHECK(draft != string && prop_string_equals(draft, string));

    prop_number *five = prop_number_create_signed(5);
    prop_number *same = prop_number_create_signed(5);
    prop_number *positive = prop_number_create_unsigned(5);
    // These two have the same 64 bits and differ only in sign, which must be enough to keep them
    // unequal.
    prop_number *most = prop_number_create_unsigned(~0ull);
    prop_number *minus = prop_number_create_signed(-1);
    KCHECK_EQ(five, same);
    KCHECK(five != positive && prop_number_equals(five, positive));
    KCHECK(!prop_number_equals(most, minus));

    prop_dictionary *one = prop_dictionary_create(), *two = prop_dictionary_create();
    KCHECK(prop_dictionary_set_bool(one, "key", true) && prop_dictionary_set_bool(two, "key", 0));
    prop_array *keys = prop_dictionary_all_keys(one), *others = prop_dictionary_all_keys(two);
    // Key symbols are shared between dictionaries, so the same text gives the same object in both
    // lists. The dictionaries still differ, by the value under that key.
    KCHECK_EQ(prop_array_get(keys, 0), prop_array_get(others, 0));
    KCHECK(prop_array_equals(keys, others) && !prop_dictionary_equals(one, two));

    /* The keys outlive both dictionaries. */
    release(one, two, others);
    KCHECK(strcmp(prop_dictionary_keysym_value(prop_array_get(keys, 0)), "key") == 0);
    release(keys, string, lent, draft, five, same, positive, most, minus);
    KCHECK_EQ(prop_objects_alive(), alive);
}

KTEST(data_is_lent_or_copied)
{
    char bytes[] = "abcd", buffer[4];
    prop_data *lent = prop_data_create_nocopy(bytes, 4);
    prop_data *own = prop_data_create_copy(bytes, 4);
    prop_data *draft = prop_data_create_data(bytes, 4);
    prop_data *empty = prop_data_create_copy(bytes, 0);
    KCHECK(prop_data_equals(lent, own) && prop_data_equals(own, draft));
    // Lent data points at the caller's bytes and shows the change; data that was copied does not.
    bytes[0] = 'x';
    KCHECK(prop_data_equals_data(lent, "xbcd", 4) && prop_data_equals_data(own, "abcd", 4));
    KCHECK(!prop_data_equals_data(own, nullptr, 4) && !prop_data_equals(own, empty));

    // Data that cannot change is copied by handing out the same object again, whereas a mutable
    // one gets a real duplicate.
    prop_data *same = prop_data_copy(lent), *other = prop_data_copy(draft);
    KCHECK_EQ(same, lent);
    KCHECK(other != draft && prop_data_equals(other, draft));
    // Four bytes do not fit in three, and empty data has nothing to copy, so it is refused however
    // large the buffer is.
    KCHECK(!prop_data_copy_value(own, buffer, 3) && !prop_data_copy_value(empty, buffer, 4));
    KCHECK(prop_data_copy_value(own, buffer, 4) && memcmp(buffer, "abcd", 4) == 0);
    release(lent, own, draft, empty, same, other);
}

KTEST(numbers_go_only_where_they_fit)
{
    // The size is the width the number needs under its own sign, and the flags tell which types
    // can hold it. A signed 255 is above 127 and needs 16 bits, yet fits uint8; a signed -129 is
    // below -128 and fits int32 and int64 but none of the unsigned types.
    struct {
        std::uint64_t bits;
        bool is_unsigned;
        int size;
        bool int8, uint8, int32, uint32, int64, uint64;
    } static constexpr cases[] = {
        {0, false, 8, 1, 1, 1, 1, 1, 1},
        {127, true, 8, 1, 1, 1, 1, 1, 1},
        {128, true, 8, 0, 1, 1, 1, 1, 1},
        {255, false, 16, 0, 1, 1, 1, 1, 1},
        {256, true, 16, 0, 0, 1, 1, 1, 1},
        {std::uint64_t(-1), false, 8, 1, 0, 1, 0, 1, 0},
        {std::uint64_t(-128), false, 8, 1, 0, 1, 0, 1, 0},
        {std::uint64_t(-129), false, 16, 0, 0, 1, 0, 1, 0},
        {0x80000000, false, 64, 0, 0, 0, 1, 1, 1},
        {0xffffffff, true, 32, 0, 0, 0, 1, 1, 1},
        {1ull << 32, true, 64, 0, 0, 0, 0, 1, 1},
        {1ull << 63, true, 64, 0, 0, 0, 0, 0, 1},
        {1ull << 63, false, 64, 0, 0, 0, 0, 1, 0},
    };
    prop_dictionary *dictionary = prop_dictionary_create();
    for (const auto &c : cases) {
        if (c.is_unsigned)
            prop_dictionary_set_uint64(dictionary, "n", c.bits);
        else
            prop_dictionary_set_int64(dictionary, "n", std::int64_t(c.bits));
        KCHECK_EQ(prop_number_size(prop_dictionary_get(dictionary, "n")), c.size);
// The name picks the type, the getter and the flag of the case. The variable starts at 77, which
// is the value of no case, so a refused get that stored something would be noticed.
#define CHECK_TYPE(name)                                                                           \
    do {                                                                                           \
        std::name##_t value = 77;                                                                  \
        KCHECK_EQ(prop_dictionary_get_##name(dictionary, "n", &value), c.name);                    \
        KCHECK_EQ(value, c.name ? std::name##_t(c.bits) : 77);                                     \
    } while (0)
        CHECK_TYPE(int8);
        CHECK_TYPE(uint8);
        CHECK_TYPE(int32);
        CHECK_TYPE(uint32);
        CHECK_TYPE(int64);
        CHECK_TYPE(uint64);
    }
    prop_object_release(dictionary);
}

KTEST(wrong_kinds_and_values_are_refused)
{
    prop_array *array = prop_array_create();
    prop_dictionary *dictionary = prop_dictionary_create();
    char key[130];
    memset(key, 'k', sizeof(key));
    // 129 letters are one too many for a key; cutting the text to 128 makes the same call succeed.
    key[129] = '\0';
    KCHECK(!prop_dictionary_set(dictionary, key, array));
    key[128] = '\0';
    KCHECK(prop_dictionary_set(dictionary, key, array));
    KCHECK_EQ(prop_dictionary_get(dictionary, key), array);

    bool truth = false;
    const void *bytes = nullptr;
    char buffer[4];
    KCHECK(prop_dictionary_set_int(dictionary, "n", 1));
    KCHECK(!prop_dictionary_get_bool(dictionary, "n", &truth));
    KCHECK(prop_dictionary_set_data(dictionary, "d", "", 0));
    // Empty data counts as not found here, and the pointer keeps its null.
    KCHECK(!prop_dictionary_get_data(dictionary, "d", &bytes, nullptr) && !bytes);
    KCHECK(prop_dictionary_set_string(dictionary, "s", "abc"));
    prop_object *string = prop_dictionary_get(dictionary, "s");
    // The three letters need a fourth byte for the terminator.
    KCHECK(!prop_string_copy_value(string, buffer, 3) && prop_string_copy_value(string, buffer, 4));
    KCHECK_EQ(prop_string_compare(string, array), PROP_NO_STRING);
    KCHECK(!prop_dictionary_get(nullptr, "s") && !prop_dictionary_get(array, "s"));
    KCHECK(!prop_array_get(dictionary, 0) && prop_object_type(nullptr) == PROP_TYPE_UNKNOWN);

    prop_dictionary_make_immutable(dictionary);
    // An extra reference for the call below to use up. It does so even when it refuses the value,
    // which leaves two: the test's own and the one under the long key.
    prop_object_retain(array);
    KCHECK(!prop_dictionary_set_and_rel(dictionary, "n", array));
    KCHECK_EQ(references(array), 2);
    prop_object_release(dictionary);
    prop_object_release(array);
}

/* Far deeper than recursion on a kernel stack could go. */
KTEST(nesting_is_only_bounded_by_memory)
{
    constexpr unsigned LEVELS = 1000;
    std::uint64_t alive = prop_objects_alive();
    prop_object *trees[3];
    // The first two trees end in an empty array and the third in a boolean, so they differ only
    // below a thousand equal levels.
    for (prop_object *&tree : trees) {
        tree = &tree == &trees[2] ? (prop_object *)prop_bool_create(true)
                                  : (prop_object *)prop_array_create();
        for (unsigned level = 0; level < LEVELS; level++) {
            prop_dictionary *outer = prop_dictionary_create();
            KREQUIRE(prop_dictionary_set_int(outer, "level", level));
            // Passes the reference to the inner tree on to the outer one, so that each root is the
            // only thing left to release.
            KREQUIRE(prop_dictionary_set_and_rel(outer, "inner", tree));
            tree = outer;
        }
    }
    // Set beforehand, to see that a comparison that succeeds clears it.
    bool error = true;
    KCHECK(prop_object_equals_with_error(trees[0], trees[1], &error) && !error);
    KCHECK(!prop_object_equals(trees[0], trees[2]));
    // The second comparison ended early, deep inside both trees. It must have let go of the locks
    // of the levels it was still in.
    for (prop_object *at : trees)
        for (; prop_object_type(at) == PROP_TYPE_DICTIONARY; at = prop_dictionary_get(at, "inner"))
            KREQUIRE(!rw_lock_held(&static_cast<prop_dictionary *>(at)->pc_lock));

    char *text = prop_dictionary_externalize(trees[0]);
    KREQUIRE(text);
    prop_dictionary *copy = prop_dictionary_internalize(text);
    KCHECK(prop_dictionary_equals(copy, trees[0]));
    kern_free(text);
    prop_object_release(copy);
    for (prop_object *tree : trees)
        prop_object_release(tree);
    KCHECK_EQ(prop_objects_alive(), alive);
}
