/*
 * Decoded code: blocks of operations, kept by page.
 *
 * A page of code is one physical page seen at one virtual address. It has a slot for every
 * instruction, which leads to the block that starts there, or to the page's `missing` block.
 * Jumps keep the address of the target's slot, never of the target's block, so dropping a
 * page's blocks (their memory was written) needs no search for who jumps there.
 */
#pragma once

#include "cpu/operations.h"
#include "machine/memory_map.h"

#include <cstddef>
#include <cstdint>
#include <limits>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

namespace board
{

/* The segments whose mapping is fixed, so that jumps between their pages can be wired. */
constexpr bool is_unmapped(std::uint32_t address)
{
    return address >> 30 == 2;
}

struct op {
    const void *handler;
    std::uint8_t a, b, c;
    std::uint8_t at; /* which instruction of the block this belongs to */
    std::uint32_t imm;
};
static_assert(sizeof(op) == 16);

struct code_page;

struct block {
    static constexpr unsigned no_slot = 255;

    std::uint32_t pc;
    std::int32_t count;                /* instructions, so cycles */
    block **exits[2];                  /* slots: the code behind, the branch target */
    code_page *page;                   /* null for a far exit */
    std::uint8_t delay_slot = no_slot; /* which instruction stands in one */
    std::uint64_t runs = 0;            /* counted while profiling */
    std::uint64_t unspent = 0;         /* instructions of those runs that an exception cut off */
    op ops[1];                         /* really as many as needed */
};

/* A block of no instructions that finds its way by address: a jump to where mappings can change. */
struct far_exit {
    block *slot;
    block code;
};

/* A block, its far exits in one piece. */
using block_memory = std::unique_ptr<std::byte[]>;
inline block &block_in(const block_memory &m)
{
    return *reinterpret_cast<block *>(m.get());
}

struct code_page {
    static constexpr unsigned slots = page_size / 4;

    block *slot[slots];
    block missing; /* never affordable, so entering it ends in the slow path */
    std::uint32_t address;
    std::uint32_t frame;
    code_page *next; /* of the same frame */
    std::vector<block_memory> blocks;
};

/* All pages of code, and the blocks that were dropped but may still be running. */
class code_cache
{
public:
    explicit code_cache(std::uint32_t ram_size) : frames_(ram_size / page_size) {}
    ~code_cache();

    /* The page of code at this virtual address in this frame of RAM, or null. */
    code_page *find(std::uint32_t address, std::uint32_t frame) const;
    /* A new one; it may be an old page of the frame, which then nobody may lead to. */
    code_page &add(std::uint32_t address, std::uint32_t frame);
    /* Forget every block that starts in this frame. */
    void drop(std::uint32_t frame);
    void drop_all();
    /* Call when no block is running: dropped ones lose their memory. */
    void bury();

    /* Instructions spent in blocks so far, by their first address. */
    struct spent {
        std::uint32_t length = 0;
        std::uint64_t instructions = 0;
        void add(const block &);
    };
    using profile = std::unordered_map<std::uint32_t, spent>;
    profile spent_by_block() const;
    /* Take over what was spent in a block that is kept elsewhere. */
    void remember(block &);

private:
    void drop(code_page &);

    std::vector<code_page *> frames_;
    std::vector<block_memory> dropped_;
    profile buried_;
};

} // namespace board
