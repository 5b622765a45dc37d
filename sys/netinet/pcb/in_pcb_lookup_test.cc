/*
 * Checks the lookups of control blocks against answers found in other ways: a plain search of all
 * blocks, lists of expected owners and the measured length of chains. Each test builds a
 * pcb_fixture, which owns a table and zeroed blocks without sockets, and moves the blocks between
 * addresses and states with set. The hashes start small, so tests with many blocks also pass
 * through their growth. At the end the fixture takes its blocks out of the hashes before it frees
 * the memory of either.
 */
#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"
#include "netinet/ip/in.h"
#include "netinet/pcb/in_pcb.h"
#include <span>

static constexpr in_addr host1 = {0x0a000001};
static constexpr in_addr host2 = {0x0a000002};

/* A table, and blocks that belong to it but are in no state yet. */
struct pcb_fixture {
    inpcbtable table = {};
    std::span<inpcb> blocks;

    explicit pcb_fixture(unsigned count) : blocks(kmem_zalloc_array<inpcb>(count), count)
    {
        // Four heads are few enough that the fifth block in a hash already makes it grow.
        inpcb_hash_init(&table, 4, 4);
        for (inpcb &inp : blocks)
            inp.inp_table = &table;
    }

    ~pcb_fixture()
    {
        for (inpcb &inp : blocks) {
            // Attached and without a port, a block is in none of the three hashes, so no chain
            // leads to it when the heads and blocks are freed.
            inpcb_set_state(&inp, INPCB_ST_ATTACHED);
            inpcb_set_port(&inp, 0);
        }
        free_heads(table.inpt_port);
        free_heads(table.inpt_bound);
        free_heads(table.inpt_connected);
        kmem_free_array(blocks.data(), blocks.size());
    }

    static void free_heads(auto &hash)
    {
        // The size has to be that of the last resize, which the mask still tells.
        kmem_intr_free(hash.heads, (hash.mask + 1) * sizeof(*hash.heads));
    }

    void set(inpcb &inp, inpcb_state state, in_addr laddr, std::uint16_t lport,
             in_addr faddr = zeroin_addr, std::uint16_t fport = 0)
    {
        // Addresses and ports come before the state, because inpcb_set_state works out the key
        // from them. The block may still hang under its old key here; removal does not need that
        // key.
        inp.inp_local_addr() = laddr;
        inp.inp_foreign_addr() = faddr;
        inp.inp_fport = fport;
        inpcb_set_port(&inp, lport);
        inpcb_set_state(&inp, state);
    }
};

/* Few values, so that blocks meet in every way and share chains. */
static in_addr some_address()
{
    return {0x0a000000 + ktest_random() % 4};
}

static std::uint16_t some_port()
{
    // Gives 1, 129, 257 or 385. Their low seven bits are equal, so in a port hash of up to 128
    // heads they all share one chain.
    return std::uint16_t(1 + 128 * (ktest_random() % 4));
}

static bool is_found_by_both(const inpcb &inp, in_addr faddr, std::uint16_t fport, in_addr laddr,
                             std::uint16_t lport)
{
    return inp.inp_state == INPCB_ST_CONNECTED && inp.inp_foreign_addr() == faddr &&
           inp.inp_fport == fport && inp.inp_local_addr() == laddr && inp.inp_lport == lport;
}

static bool is_bound_to(const inpcb &inp, in_addr laddr, std::uint16_t lport)
{
    return inp.inp_state == INPCB_ST_BOUND && inp.inp_local_addr() == laddr &&
           inp.inp_lport == lport;
}

KTEST(blocks_are_found_as_a_search_of_all_would)
{
    pcb_fixture fixture(64);
    std::span<inpcb> blocks = fixture.blocks;
    unsigned hits = 0;

    for (unsigned round = 0; round < 3000; round++) {
        inpcb &inp = blocks[ktest_random() % blocks.size()];
        const auto state = inpcb_state(ktest_random() % 3);
        const in_addr local = ktest_random() % 3 ? some_address() : zeroin_addr;
        // Attached blocks get port 0 and so leave the port hash. Bound ones get a foreign port as
        // well, which must make no difference to finding them.
        fixture.set(inp, state, local, state == INPCB_ST_ATTACHED ? 0 : some_port(),
                    state == INPCB_ST_CONNECTED ? some_address() : zeroin_addr, some_port());

        const in_addr faddr = some_address(), laddr = some_address();
        const std::uint16_t fport = some_port(), lport = some_port();
        bool connected = false, bound = false, any = false;
        // The slow answer: look at each block and note whether anyone fits, without use of a hash.
        for (const inpcb &other : blocks) {
            connected |= is_found_by_both(other, faddr, fport, laddr, lport);
            bound |= is_bound_to(other, laddr, lport);
            any |= is_bound_to(other, zeroin_addr, lport);
        }

        const inpcb *found = inpcb_lookup(&fixture.table, faddr, fport, laddr, lport, nullptr);
        KCHECK_EQ(found != nullptr, connected);
        // Several blocks may have the same numbers here, so the test asks whether the one found
        // fits, not which one it is.
        KCHECK(!found || is_found_by_both(*found, faddr, fport, laddr, lport));
        hits += connected;

        found = inpcb_lookup_bound(&fixture.table, laddr, lport);
        KCHECK_EQ(found != nullptr, bound || any);
        // If somebody is bound to the exact address, an owner of the zero address must not be
        // returned in his place.
        KCHECK(!found || is_bound_to(*found, bound ? laddr : zeroin_addr, lport));
    }
    // Makes sure that the random numbers did produce connections to be found, and not just misses.
    KCHECK(hits > 10);
}

/* Ten thousand connections of one server, from one host that counts its ports. */
KTEST(the_table_grows_with_its_blocks)
{
    constexpr unsigned count = 10000;
    pcb_fixture fixture(count);

    for (unsigned i = 0; i < count; i++)
        fixture.set(fixture.blocks[i], INPCB_ST_CONNECTED, host1, 80, host2, 20000 + i);
    // Doubling from 4 heads, block 8193 brings the table to 16384, which is enough for all 10000.
    KCHECK(fixture.table.inpt_connected.mask + 1 >= count);
    for (unsigned i = 0; i < count; i++)
        KCHECK_EQ(inpcb_lookup(&fixture.table, host2, 20000 + i, host1, 80, nullptr),
                  &fixture.blocks[i]);
    // One port below the first that was used, so nobody may answer.
    KCHECK_EQ(inpcb_lookup(&fixture.table, host2, 19999, host1, 80, nullptr), nullptr);
}

/* Of two that share a port, one gets the datagrams, however many others there are. */
KTEST(growing_changes_no_receiver)
{
    constexpr unsigned count = 100;
    pcb_fixture fixture(count);

    for (unsigned i = 0; i < count; i++) {
        fixture.set(fixture.blocks[i], INPCB_ST_BOUND, host1, std::uint16_t(i < 2 ? 53 : 1000 + i));
        // Block 0 answers until block 1 arrives and is put before it. From then on block 1 must
        // stay first, although blocks 5, 9, 17, 33 and 65 each make the hash grow and move the
        // chains.
        KCHECK_EQ(inpcb_lookup_bound(&fixture.table, host1, 53), &fixture.blocks[i > 0]);
    }
}

KTEST(who_has_a_port)
{
    constexpr in_addr any = zeroin_addr;
    constexpr struct {
        in_addr laddr;
        in_addr faddr;
    } owners[] = {{any, any}, {host1, any}, {any, host2}, {host1, host2}};
    /* Which of the owners are there, and who is meant: -1 is nobody. */
    constexpr struct {
        // Bit i stands for owners[i]: 0b1100 means that the two with a peer are there.
        unsigned there;
        in_addr wanted;
        // Index of the owner expected without wildcard, where only one without a peer and with
        // just the wanted address will do.
        int exact;
        int wildcard;
    } cases[] = {
        {0b0001, any, 0, 0},    {0b0001, host1, -1, 0},  {0b0010, any, -1, 1},
        {0b0010, host1, 1, 1},  {0b0010, host2, -1, -1}, {0b0011, host1, 1, 1},
        {0b0011, any, 0, 0},    {0b0100, any, -1, 2},    {0b0101, host1, -1, 0},
        {0b1000, host1, -1, 3}, {0b1000, host2, -1, -1}, {0b1100, host1, -1, 3},
        {0b1100, any, -1, 2},   {0b1010, any, -1, 1},    {0b1111, host2, -1, 0},
    };
    pcb_fixture fixture(4);

    for (const auto &wanted : cases) {
        // Absent owners get port 135, which shares a chain with 7, so they must be told apart by
        // the port itself. The state stays attached because this lookup goes by the port hash
        // alone.
        for (int i = 0; i < 4; i++)
            fixture.set(fixture.blocks[i], INPCB_ST_ATTACHED, owners[i].laddr,
                        wanted.there >> i & 1 ? 7 : 7 + 128, owners[i].faddr);
        auto index = [&](bool wildcard) {
            inpcb *inp = inpcb_lookup_local(&fixture.table, wanted.wanted, 7, wildcard, nullptr);
            return inp ? int(inp - fixture.blocks.data()) : -1;
        };
        KCHECK_EQ(index(false), wanted.exact);
        // For 0b1100 and host1, owner 2 has a peer and the zero address, distance 2; owner 3 has a
        // peer and host1, distance 1. So 3 is expected.
        KCHECK_EQ(index(true), wanted.wildcard);
    }
}

/* However the ports of both sides go together, few connections meet in a chain. */
KTEST(chains_are_short)
{
    constexpr unsigned count = 2000;
    static constexpr struct {
        int lport, fport, faddr;
    } steps[] = {{1, -1, 0}, {1, 1, 0}, {0, 1, -1}, {0, 0, 256}, {0, 0, 1 << 26}, {0, 1024, 0}};
    pcb_fixture fixture(count);
    auto &hash = fixture.table.inpt_connected;

    for (const auto &step : steps) {
        // Setting a block again takes it out before it is filed, so the count stays at 2000 and
        // the hash at 2048 heads through the later steps. The term i / 64 keeps connections
        // distinct when ports wrap: with a step of 1024, block 64 is back at 40000 and becomes
        // 40001.
        for (int i = 0; i < int(count); i++)
            fixture.set(fixture.blocks[i], INPCB_ST_CONNECTED, host1,
                        std::uint16_t(20000 + i * step.lport),
                        {host2.s_addr + unsigned(i) * unsigned(step.faddr)},
                        std::uint16_t(40000 + i * step.fport + i / 64));
        unsigned longest = 0;
        for (unsigned long head = 0; head <= hash.mask; head++) {
            unsigned length = 0;
            for ([[maybe_unused]] const inpcb &inp : hash.heads[head])
                length++;
            longest = length > longest ? length : longest;
        }
        // With 2000 blocks on 2048 heads the average is about one, so 12 leaves room for chance
        // but not for a pattern that piles up.
        KCHECK(longest <= 12);
    }
}
