/* The XML form of property lists, written and read. */
#include "libprop/prop.h"

#include "kern/alloc/kern_malloc.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"
#include "libprop/prop_test.h"

// What the writer puts before the outermost value. The tests compare it byte for byte, so it has
// to change together with the writer.
static constexpr char HEADER[] = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
                                 "<!DOCTYPE plist PUBLIC \"-//Apple Computer//DTD PLIST 1.0//EN\" "
                                 "\"http://www.apple.com/DTDs/PropertyList-1.0.dtd\">\n"
                                 "<plist version=\"1.0\">\n";

/* An array with this inside, written again; into `text`, cut to its size. False: refused. */
static bool read_and_write(const char *body, char *text, std::size_t size)
{
    // The buffer serves for input and output, so the body must not lie in it. A body too long for
    // it loses the closing tags and is refused like a bad one.
    strlcpy(text, "<plist><array>", size);
    strlcat(text, body, size);
    strlcat(text, "</array></plist>", size);
    prop_array *array = prop_array_internalize(text);
    if (!array)
        return false;
    char *written = prop_array_externalize(array);
    strlcpy(text, written, size);
    kern_free(written);
    prop_object_release(array);
    return true;
}

namespace
{

struct random_text {
    char text[12];
    random_text()
    {
        // The length is 0 to 11, which leaves room for the terminator. The set has 12 characters
        // and its own terminator as the thirteenth, so a text can also end earlier. The two bytes
        // of the UTF-8 letter are drawn singly and often stand alone.
        unsigned length = ktest_random() % sizeof(text);
        for (unsigned i = 0; i < length; i++)
            text[i] = "ab<>&\"' \xc3\xa4;z"[ktest_random() % 13];
        text[length] = '\0';
    }
};

} // namespace

static prop_object *random_tree(unsigned depth)
{
    random_text text;
    unsigned members = ktest_random() % 6;
    // At depth 0 only the first five cases can be drawn, which ends the recursion.
    switch (ktest_random() % (depth > 0 ? 7 : 5)) {
    case 0:
        return prop_bool_create(ktest_random() % 2);
    case 1:
        return prop_string_create_copy(text.text);
    case 2:
        return prop_data_create_copy(text.text, ktest_random() % sizeof(text));
    case 3:
        // The random shift spreads the values over all magnitudes, with negative ones among them;
        // the shift below reaches beyond 32 bits.
        return prop_number_create_signed(std::int32_t(ktest_random()) >> ktest_random() % 32);
    case 4:
        return prop_number_create_unsigned(std::uint64_t(ktest_random()) << ktest_random() % 33);
    case 5: {
        prop_array *array = prop_array_create();
        while (members-- > 0) {
            prop_object *value = random_tree(depth - 1);
            prop_array_add(array, value);
            // The array holds a reference of its own, so the one from creation has to go, or the
            // count of living objects would not return to its start.
            prop_object_release(value);
        }
        return array;
    }
    default: {
        prop_dictionary *dictionary = prop_dictionary_create();
        // The temporary text lives until the whole call is done, so the key stays valid for it.
        // The call also takes over the reference to the new value. Keys may be empty or come
        // twice.
        while (members-- > 0)
            prop_dictionary_set_and_rel(dictionary, random_text().text, random_tree(depth - 1));
        return dictionary;
    }
    }
}

/* A text of some hundred bytes with everything in it. */
static char *sample()
{
    prop_dictionary *dictionary = prop_dictionary_create();
    prop_dictionary_set_uint32(dictionary, "flags", 31);
    prop_dictionary_set_int32(dictionary, "a&b", -1);
    prop_dictionary_set_string(dictionary, "name", "a<b");
    prop_dictionary_set_data(dictionary, "bytes", "\1\2\3\4", 4);
    prop_array *array = prop_array_create();
    for (bool value : {true, false}) {
        prop_object *boolean = prop_bool_create(value);
        prop_array_add(array, boolean);
        prop_object_release(boolean);
    }
    prop_array_add(array, dictionary);
    // The dictionary is already in the array, which holds the object itself and not a copy, so
    // this late member is written as well.
    prop_dictionary_set_and_rel(dictionary, "empty", prop_array_create());
    prop_dictionary *outer = prop_dictionary_create();
    prop_dictionary_set_and_rel(outer, "list", array);
    // The reference to the array went to the outer dictionary, but the array only added one to
    // this dictionary, so the first is still ours to drop.
    prop_object_release(dictionary);
    char *text = prop_dictionary_externalize(outer);
    prop_object_release(outer);
    return text;
}

// Pins the format: keys come out sorted and not in the order they were set, one tab is added for
// each level, unsigned numbers are hexadecimal (31 is 0x1f) and signed ones decimal, and empty
// containers are a single tag. The caller of sample() frees the text.
KTEST(writes_every_byte_as_fixed)
{
    char *text = sample();
    KREQUIRE(strncmp(text, HEADER, strlen(HEADER)) == 0);
    KCHECK(strcmp(text + strlen(HEADER), "<dict>\n"
                                         "\t<key>list</key>\n"
                                         "\t<array>\n"
                                         "\t\t<true/>\n"
                                         "\t\t<false/>\n"
                                         "\t\t<dict>\n"
                                         "\t\t\t<key>a&amp;b</key>\n"
                                         "\t\t\t<integer>-1</integer>\n"
                                         "\t\t\t<key>bytes</key>\n"
                                         "\t\t\t<data>AQIDBA==</data>\n"
                                         "\t\t\t<key>empty</key>\n"
                                         "\t\t\t<array/>\n"
                                         "\t\t\t<key>flags</key>\n"
                                         "\t\t\t<integer>0x1f</integer>\n"
                                         "\t\t\t<key>name</key>\n"
                                         "\t\t\t<string>a&lt;b</string>\n"
                                         "\t\t</dict>\n"
                                         "\t</array>\n"
                                         "</dict>\n"
                                         "</plist>\n") == 0);
    kern_free(text);
}

KTEST(reads_what_it_wrote)
{
    std::uint64_t alive = prop_objects_alive();
    for (unsigned round = 0; round < 300; round++) {
        prop_array *tree = prop_array_create();
        for (unsigned i = 0; i < 3; i++) {
            prop_object *value = random_tree(4);
            KREQUIRE(prop_array_add(tree, value));
            prop_object_release(value);
        }
        char *text = prop_array_externalize(tree);
        prop_array *copy = prop_array_internalize(text);
        // Equality of the objects comes first; comparing the texts below also covers what shows in
        // writing, such as whether a number is hexadecimal or decimal.
        KREQUIRE(copy && prop_array_equals(tree, copy));
        char *again = prop_array_externalize(copy);
        KREQUIRE(strcmp(text, again) == 0);
        kern_free(text);
        kern_free(again);
        prop_object_release(tree);
        prop_object_release(copy);
    }
    // Each round has released both trees, so the count must be back where it was.
    KCHECK_EQ(prop_objects_alive(), alive);
}

KTEST(accepts_and_refuses_elements)
{
    // Each row is the body of an array. Numbers that begin with exactly 0x stay hexadecimal, while
    // a space, a sign or 0X before the digits gives decimal, and 010 is octal 8. A size attribute
    // must match the decoded length: eight characters without padding are 6 bytes, so 6 passes and
    // 5 does not. Of two equal keys the later value stays.
    struct {
        const char *read;
        const char *written; /* null: refused */
    } static constexpr cases[] = {
        {"<integer>0x10</integer>", "<integer>0x10</integer>"},
        {"<integer>-0x10</integer>", "<integer>-16</integer>"},
        {"<integer> 0x10 </integer>", "<integer>16</integer>"},
        {"<integer>0X10</integer>", "<integer>16</integer>"},
        {"<integer>010</integer>", "<integer>8</integer>"},
        {"<integer>0x8000000000000000</integer>", "<integer>0x8000000000000000</integer>"},
        {"<integer>-9223372036854775808</integer>", "<integer>-9223372036854775808</integer>"},
        {"<integer>-9223372036854775809</integer>", nullptr},
        {"<integer>0x10000000000000000</integer>", nullptr},
        {"<integer>1 2</integer>", nullptr},
        {"<integer></integer>", nullptr},
        {"<integer/>", nullptr},
        {"<data>QQ==</data>", "<data>QQ==</data>"},
        {"<data> Zm9v\n\tYm E= </data>", "<data>Zm9vYmE=</data>"},
        {"<data size=\"6\">Zm9vYmFy</data>", "<data>Zm9vYmFy</data>"},
        {"<data size=\"5\">Zm9vYmFy</data>", nullptr},
        {"<data size=\"0xffffffff\">Zm9vYmFy</data>", nullptr},
        {"<data size=\"-1\"></data>", nullptr},
        {"<data size=\"\"></data>", nullptr},
        {"<data sizes=\"0\"></data>", nullptr},
        {"<data></data>", "<data/>"},
        {"<data/>", "<data/>"},
        {"<data>QQ=</data>", nullptr},
        {"<data>QQ===</data>", nullptr},
        {"<data>QQ=A</data>", nullptr},
        {"<data>=QQQ</data>", nullptr},
        {"<data>QQQ</data>", nullptr},
        {"<data>QQ?=</data>", nullptr},
        {"<string>&apos;&quot;&lt;&amp;&gt;</string>", "<string>'\"&lt;&amp;&gt;</string>"},
        {"<string> a\n</string>", "<string> a\n</string>"},
        {"<string></string>", "<string/>"},
        {"<string/>", "<string/>"},
        {"<string>&#65;</string>", nullptr},
        {"<string a=\"b\">c</string>", nullptr},
        {"<string>a<!-- b --></string>", nullptr},
        {"<true></true>", nullptr},
        {"</string>a</string>", nullptr},
        {"<real>1</real>", nullptr},
        {"<!-- <true/> --> <false/>", "<false/>"},
        {"<!--><true/>", nullptr},
        {"<dict><key>a</key><true/><key>a</key><false/></dict>",
         "<dict>\n\t\t<key>a</key>\n\t\t<false/>\n\t</dict>"},
        {"<dict><key></key><true/></dict>", "<dict>\n\t\t<key></key>\n\t\t<true/>\n\t</dict>"},
        {"<dict><key/><true/></dict>", nullptr},
        {"<dict><key>a</key></dict>", nullptr},
        {"<dict><true/></dict>", nullptr},
        {"<dict><key>a</key><array></dict>", nullptr},
        {"<dict a=\"b\"></dict>", nullptr},
    };
    std::uint64_t alive = prop_objects_alive();
    for (const auto &c : cases) {
        char text[400], wanted[400];
        bool accepted = read_and_write(c.read, text, sizeof(text));
        strlcpy(wanted, HEADER, sizeof(wanted));
        // The element stands one level deep, which is why the dictionaries in the table have two
        // tabs before their members and one before their end.
        strlcat(wanted, "<array>\n\t", sizeof(wanted));
        strlcat(wanted, c.written ? c.written : "", sizeof(wanted));
        strlcat(wanted, "\n</array>\n</plist>\n", sizeof(wanted));
        // An accepted body must have an expected form and match it, and a refused one must have
        // none. Only a failure is reported, with the body as its name.
        if (accepted ? !c.written || strcmp(text, wanted) != 0 : c.written != nullptr)
            ktest_check(false, c.read, __FILE_NAME__, __LINE__);
    }
    // Refused bodies count too: what was built before the error, such as a dictionary whose second
    // key has no value, must be gone.
    KCHECK_EQ(prop_objects_alive(), alive);
}

KTEST(looks_at_the_whole_document)
{
    // Whatever follows the closing plist tag is ignored, and the version's value is not looked at,
    // though the attribute's name is. A comment before the closing tag is refused, while a line
    // break there is not. The outermost value must be an array, since that is what is asked for.
    struct {
        const char *text;
        bool good;
    } static constexpr cases[] = {
        {"<plist><array/></plist>", true},
        {" <?xml ?><!-- > --><!DOCTYPE plist><!-- --><plist version=\"2.0\"><array/></plist> x",
         true},
        {"<plist><!-- --><array></array>\n</plist>", true},
        {"<plist><array/><!-- --></plist>", false},
        {"<plist versions=\"1.0\"><array/></plist>", false},
        {"<plist><dict/></plist>", false},
        {"<plist><array/>", false},
        {"<plist/>", false},
        {"<!DOCTYPE html><plist><array/></plist>", false},
        {"x<plist><array/></plist>", false},
        {"", false},
    };
    for (const auto &c : cases) {
        prop_array *array = prop_array_internalize(c.text);
        // The negations turn the pointer and the flag into comparable truth values.
        ktest_check(!array == !c.good, c.text, __FILE_NAME__, __LINE__);
        if (array)
            prop_object_release(array);
    }
}

KTEST(damaged_texts_leave_nothing_behind)
{
    std::uint64_t alive = prop_objects_alive();
    char *text = sample();
    std::size_t length = strlen(text);
    // The first cut removes the final '>', at length - 2, and the last leaves an empty text.
    // Cutting off just the line break at the end is left out, because that text would still be
    // complete.
    for (std::size_t cut = length - 1; cut-- > 0;) {
        char c = text[cut];
        text[cut] = '\0';
        KREQUIRE(!prop_dictionary_internalize(text));
        // Put back, so that each cut starts from the undamaged text.
        text[cut] = c;
    }
    for (unsigned round = 0; round < 5000; round++) {
        // Any byte behind the header can be hit, up to the last one, but not the terminator.
        char *place = text + strlen(HEADER) + ktest_random() % (length - strlen(HEADER));
        char c = *place;
        *place = ktest_random() % 2 ? "<>/\"=& a!-"[ktest_random() % 10] : char(ktest_random());
        // A changed byte may still give a good text, for instance inside a string, so neither
        // result is an error. What counts is that survivors are released and failures clean up
        // after themselves.
        if (prop_dictionary *survivor = prop_dictionary_internalize(text))
            prop_object_release(survivor);
        *place = c;
    }
    kern_free(text);
    KCHECK_EQ(prop_objects_alive(), alive);
}
