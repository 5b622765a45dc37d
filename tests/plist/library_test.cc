/*
 * What the kernel's own tests cannot bring about: threads that really run at once, and allocations
 * that fail.
 */
#include "host_kernel.h"
#include "kern/alloc/kern_malloc.h"
#include "libprop/prop.h"
#include <gtest/gtest.h>
#include <thread>

namespace
{

// The library is set up once for the suite, before its first test. After each test no block may be
// alive, so a test has to release all it makes, or the leak shows here.
class PropertyLists : public testing::Test
{
protected:
    static void SetUpTestSuite() { prop_kern_init(); }
    void TearDown() override { EXPECT_EQ(host_blocks_alive(), 0); }
};

} // namespace

/* Each object dies and comes back all the time, while the other threads look for it. */
TEST_F(PropertyLists, SharedObjectsAreFreedOnce)
{
    // All threads use the same keys, text and number, so a release in one can meet a lookup in
    // another. The text is dropped by an explicit remove, the number by the release of its
    // dictionary, so both ways are run.
    auto work = [] {
        for (int i = 0; i < 30000; i++) {
            prop_dictionary *dictionary = prop_dictionary_create();
            EXPECT_TRUE(prop_dictionary_set_string(dictionary, "key", "text"));
            EXPECT_TRUE(prop_dictionary_set_int(dictionary, "number", 1));
            prop_dictionary_remove(dictionary, "key");
            prop_object_release(dictionary);
        }
    };
    std::thread threads[] = {std::thread(work), std::thread(work), std::thread(work)};
    for (std::thread &thread : threads)
        thread.join();
}

// The caller frees the text with kern_free. Each level wraps the tree in one more dictionary, so
// 20 levels give 21 of them, one inside the other.
static char *nested_text(int levels)
{
    prop_dictionary *tree = prop_dictionary_create();
    prop_dictionary_set_string(tree, "text", "a text that makes the whole longer than a buffer");
    prop_dictionary_set_data(tree, "data", "1234", 4);
    prop_dictionary_set_uint(tree, "number", 5);
    for (int level = 0; level < levels; level++) {
        prop_dictionary *outer = prop_dictionary_create();
        // This hands over the reference to `tree`, so releasing the outermost dictionary at the
        // end releases them all.
        prop_dictionary_set_and_rel(outer, "inner", tree);
        tree = outer;
    }
    char *text = prop_dictionary_externalize(tree);
    prop_object_release(tree);
    return text;
}

/* Deeper than the stack that needs no memory. */
TEST_F(PropertyLists, EveryAllocationMayFail)
{
    char *text = nested_text(20);
    long before = host_blocks_alive();
    bool complete = false;
    long allocations = 0;
    // Each round moves the point of failure one allocation further, until a round gets everything
    // done.
    for (; !complete; allocations++) {
        host_fail_after(allocations);
        prop_dictionary *one = prop_dictionary_internalize(text);
        prop_dictionary *two = one ? prop_dictionary_internalize(text) : nullptr;
        if (two) {
            bool error;
            bool equal = prop_object_equals_with_error(one, two, &error);
            // Both come from the same text, so only a failure can keep them from being equal:
            // exactly one of the two has to be true.
            EXPECT_NE(equal, error);
            char *written = prop_dictionary_externalize(one);
            prop_string *string = prop_string_create_cstring("a");
            bool appended = prop_string_append_cstring(string, "b");
            prop_dictionary *copy = prop_dictionary_copy(one);
            complete = equal && written && appended && copy;
            if (written) {
                // A failure may give no text, but not a shortened one.
                EXPECT_STREQ(written, text);
                kern_free(written);
            }
            for (prop_object *object :
                 {static_cast<prop_object *>(string), static_cast<prop_object *>(copy)})
                if (object)
                    prop_object_release(object);
            prop_object_release(two);
        }
        if (one)
            prop_object_release(one);
        host_fail_after(-1);
        // `text` is still alive, hence the comparison with `before` and not with 0.
        ASSERT_EQ(host_blocks_alive(), before) << "after " << allocations << " allocations";
    }
    // If no failure were brought about, the first round would be complete and leave 1 here.
    EXPECT_GT(allocations, 100);
    kern_free(text);
}
