/*
 * Runs the tree's operations as requests from the kernel itself and compares the results with what
 * each test knows it did. Tests that change the tree create a common node below CTL_VENDOR first,
 * hang theirs below it and take it all away at the end, so that the next one finds the place
 * empty. The first test makes random changes against a model and checks the whole tree after each;
 * the others go through single cases and edge values.
 */
#include "abi/errno.h"
#include "kern/sysctl/base.h"
#include "kern/sysctl/tree.h"
#include "kern/test/ktest.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"

static constexpr int TEST_NODE = 77; /* below "vendor" */

template <class... Number>
static int request(void *oldp, std::size_t *oldlen, const void *newp, std::size_t newlen,
                   Number... path)
{
    const int name[] = {path...};
    return old_sysctl(name, sizeof...(path), oldp, oldlen, newp, newlen, nullptr);
}

// `value` is the target's number for an alias, and `size` may be 0 where the type fixes it.
static int create(sysctllog **log, std::uint32_t flags, std::uint32_t type, const char *name,
                  std::uint64_t value, void *data, std::size_t size, int number)
{
    return sysctl_createv({.log = log,
                           .path = {CTL_VENDOR, TEST_NODE, number},
                           .name = name,
                           .type = type,
                           .flags = flags,
                           .value = value,
                           .data = data,
                           .size = size});
}

/* The node that all others here hang below. */
static void create_test_node(sysctllog **log)
{
    KCHECK_EQ(sysctl_createv({.log = log,
                              .path = {CTL_VENDOR, TEST_NODE},
                              .name = "test",
                              .type = CTLTYPE_NODE,
                              .flags = CTLFLAG_READWRITE}),
              0);
}

/* Children are in order, know their parent, and are no newer than it. */
static bool sound(const sysctlnode *parent)
{
    std::span<sysctlnode> children = sysctl_children(parent);
    // A node that has lost its last child must have given back the array as well.
    if (children.empty())
        return parent->sysctl_clen == 0 && parent->sysctl_csize == 0;
    // Goes through the unused slots too: they must have no name, yet know their parent.
    for (std::uint32_t i = 0; i < parent->sysctl_csize; i++) {
        const sysctlnode &slot = parent->sysctl_child[i];
        if (slot.sysctl_parent != parent)
            return false;
        if (i >= parent->sysctl_clen) {
            if (slot.sysctl_name[0])
                return false;
            continue;
        }
        // The numbers rise strictly, so a duplicate fails as well as a wrong order.
        if (slot.sysctl_ver > parent->sysctl_ver ||
            (i > 0 && slot.sysctl_num <= parent->sysctl_child[i - 1].sysctl_num))
            return false;
        if (SYSCTL_TYPE(slot.sysctl_flags) == CTLTYPE_NODE &&
            !(slot.sysctl_flags & CTLFLAG_ALIAS) && !sound(&slot))
            return false;
    }
    return true;
}

KTEST(nodes_come_and_go)
{
    constexpr unsigned INNER = 12, LEAVES = 20;
    bool inner[INNER] = {}, leaf[INNER][LEAVES] = {};
    sysctllog *log = nullptr;
    create_test_node(&log);

    for (unsigned step = 0; step < 3000; step++) {
        /* Every other inner node has few leaves, and so goes often while its neighbours stay. */
        unsigned i = ktest_random() % INNER, j = ktest_random() % (i % 2 ? 2 : LEAVES);
        // 5 has no common factor with 12, nor 7 with 20, so each index has a number of its own,
        // but out of order: i = 0, 1, 2 give 10, 15, 20 and i = 3 gives 13. New nodes thus also
        // land between old ones.
        int a = 10 + i * 5 % INNER, b = j * 7 % LEAVES;
        char name[3] = {'n', char('a' + j), 0};
        bool empty = true;
        for (bool used : leaf[i])
            empty &= !used;

        switch (ktest_random() % 4) {
        case 0: /* fails without a word when it has children */
            KREQUIRE(sysctl_destroyv(nullptr, {CTL_VENDOR, TEST_NODE, a}) == 0);
            inner[i] &= !empty;
            break;
        case 1:
            KREQUIRE(sysctl_destroyv(nullptr, {CTL_VENDOR, TEST_NODE, a, b}) == 0);
            leaf[i][j] = false;
            break;
        // Two of the four cases, so creating is as likely as both removals together. Either node
        // may exist already, which is a success.
        default:
            name[0] = 'm';
            name[1] = 'a' + i;
            KREQUIRE(create(nullptr, 0, CTLTYPE_NODE, name, 0, nullptr, 0, a) == 0);
            inner[i] = true;
            name[0] = 'n';
            name[1] = 'a' + j;
            KREQUIRE(sysctl_createv({.path = {CTL_VENDOR, TEST_NODE, a, b},
                                     .name = name,
                                     .type = CTLTYPE_INT,
                                     .flags = CTLFLAG_IMMEDIATE,
                                     .value = i * 100 + j}) == 0);
            leaf[i][j] = true;
        }

        int value = -1;
        std::size_t length = sizeof(value);
        int error = request(&value, &length, nullptr, 0, CTL_VENDOR, TEST_NODE, a, b);
        // Also right when the inner node is missing, since then no leaf is marked.
        KREQUIRE(error == (leaf[i][j] ? 0 : ENOENT));
        KREQUIRE(error || value == int(i * 100 + j));
        sysctl_lock(false);
        bool good = sound(&sysctl_root);
        sysctl_unlock();
        KREQUIRE(good);
    }

    // The log has only the test node, and that could not go while it has children. Every number is
    // tried, used or not, leaves before their parents.
    for (int i = 0; i < int(INNER); i++) {
        for (int j = 0; j < int(LEAVES); j++)
            sysctl_destroyv(nullptr, {CTL_VENDOR, TEST_NODE, 10 + i, j});
        sysctl_destroyv(nullptr, {CTL_VENDOR, TEST_NODE, 10 + i});
    }
    sysctl_teardown(&log);
    KCHECK_EQ(request(nullptr, nullptr, nullptr, 0, CTL_VENDOR, TEST_NODE, 1), ENOENT);
}

KTEST(values_are_checked_before_they_are_taken)
{
    int number = 5;
    std::uint64_t quad = 6;
    bool flag = false;
    char text[5] = "old";
    sysctllog *log = nullptr;
    create_test_node(&log);
    create(&log, CTLFLAG_READWRITE, CTLTYPE_INT, "int", 0, &number, 0, 1);
    create(&log, CTLFLAG_READWRITE, CTLTYPE_QUAD, "quad", 0, &quad, 0, 2);
    create(&log, CTLFLAG_READWRITE, CTLTYPE_BOOL, "bool", 0, &flag, 0, 3);
    create(&log, CTLFLAG_READWRITE, CTLTYPE_STRING, "string", 0, text, sizeof(text), 4);
    create(&log, 0, CTLTYPE_INT, "constant", 0, &number, 0, 5);

    // An int takes 4 bytes and nothing else, a quad 8, a bool 1. The string has 5 bytes, of which
    // one is for the final 0: four characters without one fit, five do not. Writing nothing is
    // allowed even where writing is not.
    constexpr struct {
        int node;
        std::size_t length;
        int error;
    } writes[] = {
        {1, 3, EINVAL}, {1, 4, 0},      {1, 5, EINVAL}, {2, 4, EINVAL}, {2, 8, 0},     {3, 1, 0},
        {3, 4, EINVAL}, {4, 5, EINVAL}, {4, 4, 0},      {4, 6, EINVAL}, {5, 4, EPERM}, {5, 0, 0},
    };
    const char fresh[8] = {1, 2, 3, 4, 5, 6, 7, 8};
    for (const auto &w : writes)
        KCHECK_EQ(request(nullptr, nullptr, fresh, w.length, CTL_VENDOR, TEST_NODE, w.node),
                  w.error);
    KCHECK_EQ(memcmp(&number, fresh, sizeof(number)), 0);
    KCHECK_EQ(memcmp(&quad, fresh, sizeof(quad)), 0);
    KCHECK(flag);
    KCHECK_EQ(strcmp(text, "\x01\x02\x03\x04"), 0);

    /* Too little room: what fits, the size it takes, and an error. */
    char part[3] = {};
    // Two bytes leave part[2] at 0 to end the text. The length reported is that of the whole
    // value, four characters and the 0.
    std::size_t length = 2;
    KCHECK_EQ(request(part, &length, nullptr, 0, CTL_VENDOR, TEST_NODE, 4), ENOMEM);
    KCHECK_EQ(length, 5);
    KCHECK_EQ(strcmp(part, "\x01\x02"), 0);
    sysctl_teardown(&log);
}

KTEST(strings_end_with_their_node)
{
    /* Nothing after the first four bytes belongs to the node, and nothing ends the text there. */
    char text[8] = {'a', 'b', 'c', 'd', 'e', 'f', 'g', 0};
    char got[8] = {};
    std::size_t length = sizeof(got);
    sysctllog *log = nullptr;
    create_test_node(&log);
    create(&log, 0, CTLTYPE_STRING, "bare", 0, text, 4, 1);
    KCHECK_EQ(request(got, &length, nullptr, 0, CTL_VENDOR, TEST_NODE, 1), 0);
    KCHECK_EQ(length, 4);
    KCHECK_EQ(strcmp(got, "abcd"), 0);

    // The node gets a copy, which ends with a 0 inside its 4 bytes, so "abc" is left. The change
    // to text[0] must not show.
    create(&log, CTLFLAG_OWNDATA, CTLTYPE_STRING, "owned", 0, text, 4, 2);
    text[0] = 'x';
    length = sizeof(got);
    // `got` still holds "abcd", so the 0 has to be copied to end it earlier.
    KCHECK_EQ(request(got, &length, nullptr, 0, CTL_VENDOR, TEST_NODE, 2), 0);
    KCHECK_EQ(length, 4);
    KCHECK_EQ(strcmp(got, "abc"), 0);
    sysctl_teardown(&log);
}

KTEST(refuses_bad_nodes)
{
    sysctllog *log = nullptr;
    int value = 0;
    create_test_node(&log);
    create(&log, 0, CTLTYPE_INT, "first", 0, &value, 0, 1);

    // The long name has 32 characters. The last size is so near the top of size_t that adding 3
    // would wrap it to 0.
    constexpr struct {
        const char *name;
        int number, flags, type;
        std::size_t size;
        int error;
    } cases[] = {
        {"first", 1, 0, CTLTYPE_INT, 0, 0}, /* the same once more */
        {"first", 2, 0, CTLTYPE_INT, 0, EEXIST},
        {"other", 1, 0, CTLTYPE_INT, 0, EEXIST},
        {"1st", 2, 0, CTLTYPE_INT, 0, EINVAL},
        {"", 2, 0, CTLTYPE_INT, 0, EINVAL},
        {"no space", 2, 0, CTLTYPE_INT, 0, EINVAL},
        {"a23456789012345678901234567890ab", 2, 0, CTLTYPE_INT, 0, ENAMETOOLONG},
        {"size", 2, 0, CTLTYPE_INT, 8, EINVAL},
        {"type", 2, 0, 7, 0, EINVAL},
        {"both", 2, CTLFLAG_OWNDATA | CTLFLAG_IMMEDIATE, CTLTYPE_INT, 0, EINVAL},
        {"sizeless", 2, 0, CTLTYPE_STRUCT, 0, EINVAL},
        {"any", 2, CTLFLAG_ANYNUMBER, CTLTYPE_INT, 0, EINVAL},
        {"huge", 2, CTLFLAG_OWNDATA, CTLTYPE_STRUCT, ~std::size_t{0} - 2, ENOMEM},
    };
    // Number 2 is used again and again: a case that left a node behind would turn the next into
    // EEXIST.
    for (const auto &c : cases)
        KCHECK_EQ(create(&log, c.flags, c.type, c.name, 0, &value, c.size, c.number), c.error);

    std::size_t length = 0;
    sysctlnode query = {};
    query.sysctl_flags = SYSCTL_VERSION;
    KCHECK_EQ(request(nullptr, &length, &query, sizeof(query), CTL_VENDOR, TEST_NODE, CTL_QUERY),
              0);
    KCHECK_EQ(length, sizeof(sysctlnode));
    KCHECK_EQ(request(nullptr, &length, &query, sizeof(query), CTL_VENDOR, TEST_NODE, 1, CTL_QUERY),
              ENOTDIR);
    query.sysctl_ver = 1;
    KCHECK_EQ(request(nullptr, &length, &query, sizeof(query), CTL_VENDOR, TEST_NODE, CTL_QUERY),
              EINVAL);
    // An unknown negative number is an unsupported operation at the end of a path, but a missing
    // node in the middle.
    KCHECK_EQ(request(nullptr, &length, nullptr, 0, CTL_VENDOR, TEST_NODE, -99), EOPNOTSUPP);
    KCHECK_EQ(request(nullptr, &length, nullptr, 0, CTL_VENDOR, -99, 1), ENOENT);
    sysctl_teardown(&log);
}

KTEST(aliases_end_somewhere)
{
    int value = 7;
    sysctllog *log = nullptr;
    create_test_node(&log);
    create(&log, 0, CTLTYPE_INT, "value", 0, &value, 0, 1);
    // Each alias stands for the number before it. From 5 it takes four steps to the value, by way
    // of 4, 3 and 2 to 1; from 6 it would take five, and that ends in ENOENT instead.
    for (int i = 2; i <= 6; i++) {
        char name[3] = {'a', char('0' + i), 0};
        create(&log, CTLFLAG_ALIAS, CTLTYPE_NODE, name, i - 1, nullptr, 0, i);
    }
    for (int i = 2; i <= 6; i++) {
        int got = 0;
        std::size_t length = sizeof(got);
        int error = request(&got, &length, nullptr, 0, CTL_VENDOR, TEST_NODE, i);
        KCHECK_EQ(error, i <= 5 ? 0 : ENOENT);
        KCHECK_EQ(got, i <= 5 ? 7 : 0);
    }
    sysctl_teardown(&log);
}

KTEST(teardown_spares_what_others_use)
{
    int value = 0;
    sysctllog *log = nullptr, *other = nullptr;
    create_test_node(&log);
    // The test node takes 3 + 2 numbers in the log and each leaf 3 + 3, so 185 in all, and the log
    // grows from 16 to 256.
    for (int i = 1; i <= 30; i++) { /* more than a log has room for at first */
        char name[4] = {'n', char('0' + i / 10), char('0' + i % 10), 0};
        create(&log, 0, CTLTYPE_INT, name, 0, &value, 0, i);
    }
    // In a log of its own, this one keeps the test node from being empty when the first log goes.
    create(&other, 0, CTLTYPE_INT, "foreign", 0, &value, 0, 99);
    sysctl_teardown(&log);
    KCHECK_EQ(log, nullptr);
    KCHECK_EQ(request(nullptr, nullptr, nullptr, 0, CTL_VENDOR, TEST_NODE, 1), ENOENT);
    KCHECK_EQ(request(nullptr, nullptr, nullptr, 0, CTL_VENDOR, TEST_NODE, 99), 0);
    sysctl_teardown(&other);
    // The first log is spent and the second never had the test node, so it goes by hand.
    KCHECK_EQ(sysctl_destroyv(nullptr, {CTL_VENDOR, TEST_NODE}), 0);
}

KTEST(descriptions_follow_each_other)
{
    int value = 0;
    sysctllog *log = nullptr;
    create_test_node(&log);
    create(&log, 0, CTLTYPE_INT, "plain", 0, &value, 0, 1);
    char text[] = "what it is for";
    sysctl_createv({.log = &log,
                    .path = {CTL_VENDOR, TEST_NODE, 2},
                    .name = "described",
                    .description = text,
                    .type = CTLTYPE_INT,
                    .flags = CTLFLAG_OWNDESC,
                    .data = &value});
    // CTLFLAG_OWNDESC made the node take a copy, so this must not show.
    text[0] = 'x';

    alignas(4) char records[64];
    std::size_t length = sizeof(records);
    KCHECK_EQ(request(records, &length, nullptr, 0, CTL_VENDOR, TEST_NODE, CTL_DESCRIBE), 0);
    // Each entry is 12 bytes and the text with its 0, rounded up to 4: 12 + 1 makes 16, 12 + 15
    // makes 28. A node without a description has an empty text.
    KCHECK_EQ(length, 16 + 28);
    auto *first = reinterpret_cast<sysctldesc *>(records);
    auto *second = reinterpret_cast<sysctldesc *>(records + 16);
    KCHECK(first->descr_num == 1 && first->descr_len == 1 && !first->descr_str[0]);
    KCHECK(second->descr_num == 2 && second->descr_len == 15);
    KCHECK_EQ(strcmp(second->descr_str, "what it is for"), 0);

    sysctlnode one = {};
    one.sysctl_flags = SYSCTL_VERSION;
    one.sysctl_num = 3;
    KCHECK_EQ(request(nullptr, &length, &one, sizeof(one), CTL_VENDOR, TEST_NODE, CTL_DESCRIBE),
              ENOENT);
    sysctl_teardown(&log);
}

KTEST(host_name_knows_its_length)
{
    char longest[256];
    memset(longest, 'h', sizeof(longest));
    // 255 characters are the most, and no 0 has to come with them: hostnamelen counts what was
    // written.
    KCHECK_EQ(request(nullptr, nullptr, longest, 256, CTL_KERN, 10), EINVAL);
    KCHECK_EQ(request(nullptr, nullptr, longest, 255, CTL_KERN, 10), 0);
    KCHECK_EQ(hostnamelen, 255);
    KCHECK_EQ(request(nullptr, nullptr, "board", 5, CTL_KERN, 10), 0);
    KCHECK_EQ(hostnamelen, 5);
    KCHECK_EQ(strcmp(hostname, "board"), 0);

    char arch[5] = {};
    std::size_t length = 4;
    // The full text takes 7 bytes with its 0; the first 4 arrive, and arch[4] ends them.
    KCHECK_EQ(request(arch, &length, nullptr, 0, CTL_HW, 10), ENOMEM);
    KCHECK_EQ(length, 7);
    KCHECK_EQ(strcmp(arch, "mips"), 0);
}
