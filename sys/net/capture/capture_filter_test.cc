/*
 * Tests the checker of capture filters, bpf_validate(), and bpf_filter(), which runs them.
 * Ready-made programs must pick the expected frames, short handwritten ones must be accepted or
 * refused as listed, and random ones must end once they are accepted. The last test reads numbers
 * from a chain of buffers directly, as a filter does when a packet lies in pieces.
 */
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"
#include "net/capture/filter.h"
#include "net/capture/libpcap_filters.h"

KTEST(filters_of_libpcap_decide_as_libpcap_does)
{
    // Bit i of both masks stands for frames[i]: a program that takes frames 0 and 2 alone gives 5.
    // The same frame is tried in one buffer and split in two, and both masks must equal the
    // expected one.
    for (const compiled_filter &filter : filters) {
        KCHECK(bpf_validate(filter.program.data(), filter.program.size()));
        unsigned whole = 0, in_pieces = 0;
        for (unsigned i = 0; i < std::size(frames); i++) {
            auto frame = const_cast<char *>(reinterpret_cast<const char *>(frames[i].data()));
            const int size = frames[i].size();
            if (bpf_filter(filter.program.data(), frame, size, size))
                whole |= 1u << i;

            // The split after 15 bytes puts a halfword at offset 14 half into each piece. The
            // first header lies on the stack and points into the frame itself; the rest is copied
            // to an mbuf. A buffer length of 0 then says that the pointer is a chain.
            m_hdr second = {};
            second.m_data = frame + 15;
            second.m_len = size - 15;
            mbuf *m = m_get(M_MAYSLEEP, MT_DATA);
            memcpy(m->m_data, second.m_data, second.m_len);
            m->m_len = second.m_len;
            m_hdr first = {};
            first.m_data = frame;
            first.m_len = 15;
            first.m_next = m;
            if (bpf_filter(filter.program.data(), &first, size, 0))
                in_pieces |= 1u << i;
            // Only the second piece was allocated.
            m_freem(m);
        }
        KCHECK_EQ(whole, filter.accepted);
        KCHECK_EQ(in_pieces, filter.accepted);
    }
}

// take_all returns a constant, take_a whatever is in the accumulator, so that one depends on what
// ran before.
static constexpr bpf_insn take_all = {BPF_RET, 0, 0, ~0u}, take_a = {BPF_RET | BPF_A, 0, 0, 0};

KTEST(programs_that_could_go_wrong_are_refused)
{
    // Scratch word 3 may be loaded only if every path to the load has stored it. In the program of
    // six, a false comparison skips two instructions and returns at index 3; a true one stores,
    // then jumps from index 2 over 3 to the load at 4. Words 0 to 15 exist. A constant divisor of
    // 0 is refused, but X is known only at run time.
    constexpr bpf_insn load_3 = {BPF_LD | BPF_MEM, 0, 0, 3}, store_3 = {BPF_ST, 0, 0, 3};
    static constexpr struct {
        bpf_insn program[6];
        int count;
        bool valid;
    } cases[] = {
        {{take_all}, 1, true},
        {{take_all}, 0, false},
        {{take_all}, -1, false},
        {{{BPF_RET | BPF_X, 0, 0, 0}}, 1, false},
        {{load_3, take_a}, 2, false},
        {{store_3, load_3, take_a}, 3, true},
        {{{BPF_JMP | BPF_JEQ, 1, 0, 0}, store_3, load_3, take_a}, 4, false}, /* on one path only */
        {{{BPF_JMP | BPF_JEQ, 0, 2, 0}, store_3, {BPF_JMP, 0, 0, 1}, take_all, load_3, take_a},
         6,
         true}, /* another path ends before */
        {{{BPF_ST, 0, 0, 15}, take_all}, 2, true},
        {{{BPF_ST, 0, 0, 16}, take_all}, 2, false},
        {{{BPF_ALU | BPF_DIV, 0, 0, 0}, take_a}, 2, false},
        {{{BPF_ALU | BPF_MOD, 0, 0, 0}, take_a}, 2, false},
        {{{BPF_ALU | BPF_DIV | BPF_X, 0, 0, 0}, take_a}, 2, true},
        {{{BPF_ALU | 0xb0, 0, 0, 1}, take_a}, 2, false},
        {{{BPF_JMP | BPF_JGT, 0, 0, 0}, take_all}, 2, true},
        {{{BPF_JMP | BPF_JGT, 0, 1, 0}, take_all}, 2, false},
        {{{BPF_JMP, 0, 0, ~0u}, take_all}, 2, false},
        {{{BPF_JMP | 0x50, 0, 0, 0}, take_all}, 2, false},
        {{{BPF_LD | 0xc0, 0, 0, 0}, take_all}, 2, false},
        {{{BPF_MISC | BPF_COP, 0, 0, 0}, take_all}, 2, false},
    };

    // The index is mixed into both sides so that a mismatch tells its case: 10 against 11 means
    // that case 5 was refused though it is valid.
    for (unsigned i = 0; i < std::size(cases); i++)
        KCHECK_EQ(i * 2 + bpf_validate(cases[i].program, cases[i].count), i * 2 + cases[i].valid);
}

/*
 * Programs of the shapes that pass most checks: whatever they do, they end and read only the
 * packet.
 */
KTEST(random_programs_are_refused_or_end)
{
    static constexpr std::uint8_t common[] = {
        0x00, 0x20, 0x28, 0x30, 0x40, 0x48, 0x50, 0x80, 0x01, 0x81, 0xb1, 0x02, 0x03, 0x60, 0x61,
        0x04, 0x1c, 0x3c, 0x64, 0x9c, 0x84, 0x05, 0x15, 0x25, 0x3d, 0x45, 0x07, 0x87, 0x16, 0x06};
    static bpf_insn program[40];
    auto *packet = kmem_zalloc_array<char>(60); /* what lies behind it is watched */
    unsigned accepted = 0;

    for (int round = 0; round < 20000; round++) {
        const int count = 1 + ktest_random() % 12;
        // One opcode in fifty is any byte. Seven operands in eight are below 70, so they fall
        // inside the packet of 60 bytes or just behind it; the others are any number. Jumps skip
        // at most 3.
        for (int i = 0; i < count; i++)
            program[i] = {ktest_random() % 50 ? common[ktest_random() % sizeof(common)]
                                              : std::uint8_t(ktest_random()),
                          std::uint8_t(ktest_random() % 4), std::uint8_t(ktest_random() % 4),
                          ktest_random() % 8 ? ktest_random() % 70 : ktest_random()};
        // A program has to end with a return; left to chance, few would pass.
        program[count - 1] = take_a;
        if (!bpf_validate(program, count))
            continue;
        accepted++;
        // The result doesn't matter, only that the call comes back and stays within the packet.
        bpf_filter(program, packet, 60, 60);
    }
    // Without this the test would also pass if everything were refused.
    KCHECK(accepted > 100);
    kmem_free_array(packet, 60);
}

KTEST(numbers_are_read_across_buffers)
{
    static char bytes[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14};
    static constexpr struct {
        std::uint32_t (*read)(const m_hdr *, std::uint32_t, int *);
        std::uint32_t offset, value; /* 0: it cannot be read */
    } cases[] = {
        {m_xword, 2, 0}, /* in all three */
        {m_xword, 3, 0x04050607}, {m_xword, 4, 0x05060708}, {m_xword, 10, 0x0b0c0d0e},
        {m_xword, 11, 0},         {m_xhalf, 2, 0x0304},     {m_xhalf, 3, 0x0405},
        {m_xhalf, 13, 0},         {m_xbyte, 3, 4},          {m_xbyte, 13, 14},
        {m_xbyte, 14, 0},         {m_xbyte, ~0u, 0},
    };
    // The buffers hold bytes 1 to 3, then 4, then 5 to 14. A word at offset 3 takes 4 from the
    // second and 5, 6, 7 from the third; one at offset 2 would need all three, which counts as
    // unreadable.
    mbuf *pieces[3];
    const int lengths[] = {3, 1, 10};
    char *at = bytes;
    for (int i = 0; i < 3; i++) {
        pieces[i] = m_get(M_MAYSLEEP, MT_DATA);
        memcpy(pieces[i]->m_data, at, lengths[i]);
        pieces[i]->m_len = lengths[i];
        at += lengths[i];
        if (i > 0)
            pieces[i - 1]->m_next = pieces[i];
    }

    for (auto &test : cases) {
        // 2 is neither answer, so the reader has to set it in both cases.
        int failed = 2;
        KCHECK_EQ(test.read(pieces[0], test.offset, &failed), test.value);
        KCHECK_EQ(failed, test.value == 0);
    }
    m_freem(pieces[0]);
}
