/*
 * What kernels spend their time on, in a few loops: the same work on every machine, and a
 * line printed before and after each loop for whoever holds the watch.
 */
#include "console.h"

extern "C" int main();
extern "C" void exception_taken(u32 *) {}

static u32 words[4096];

/* Registers only. */
static u32 mixing(u32 rounds)
{
    u32 a = 1, b = 2;
    while (rounds--) {
        a = (a << 5 | a >> 27) + b;
        b ^= a + rounds;
        b += a & 0xff;
    }
    return a + b;
}

/* Loads and stores, as a copy or a checksum does. */
static u32 copying(u32 rounds)
{
    u32 sum = 0;
    while (rounds--) {
        for (u32 i = 0; i < 2048; i++) {
            words[i + 2048] = words[i] + i;
            sum += words[i ^ 1];
        }
    }
    return sum;
}

/* Calls, short branches and pointers, as most of a kernel. */
struct node {
    node *left, *right;
    u32 key;
};
static node nodes[1023];

[[gnu::noinline]] static node *build(u32 from, u32 to)
{
    if (from >= to)
        return nullptr;
    const u32 middle = (from + to) / 2;
    nodes[middle] = {build(from, middle), build(middle + 1, to), middle * 3};
    return &nodes[middle];
}

[[gnu::noinline]] static const node *find(const node *n, u32 key)
{
    while (n && n->key != key)
        n = key < n->key ? n->left : n->right;
    return n;
}

static u32 searching(u32 rounds)
{
    const node *const root = build(0, 1023);
    u32 found = 0;
    while (rounds--)
        found += find(root, rounds * 7 & 4095) != nullptr;
    return found;
}

static void run(const char *name, u32 (*loop)(u32), u32 rounds)
{
    put(name);
    put("\n");
    put_hex(loop(rounds));
    put("\n");
}

int main()
{
    run("registers", mixing, 60'000'000);
    run("memory", copying, 15'000);
    run("calls and branches", searching, 6'000'000);
    return 0;
}
