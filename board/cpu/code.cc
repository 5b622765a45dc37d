/*
 * Keeps decoded pages in one linked list per RAM frame, so that one index leads to all virtual
 * views of a frame. Dropping a page turns its slots back to its missing block and moves its blocks
 * to dropped_ without freeing them, since one may still be running. bury() then saves their run
 * counts for the profile and frees them, so it has to wait until no block runs.
 */
#include "cpu/code.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace board
{

code_cache::~code_cache()
{
    for (code_page *first : frames_) {
        // exchange steps to the next page before the old one is deleted.
        while (first)
            delete std::exchange(first, first->next);
    }
}

code_page *code_cache::find(std::uint32_t address, std::uint32_t frame) const
{
    // The frame is a byte address in RAM, not an index, and must lie below the RAM size.
    code_page *p = frames_[frame / page_size];
    while (p && p->address != address)
        p = p->next;
    return p;
}

code_page &code_cache::add(std::uint32_t address, std::uint32_t frame)
{
    code_page *&first = frames_[frame / page_size];
    /* A frame that gets another program's text keeps one page, not one for each program. */
    for (code_page *p = first; p && !is_unmapped(address); p = p->next) {
        // Only mapped pages are reused: jumps may be wired to the slots of an unmapped page, and a
        // new address would send them to other code.
        if (p->blocks.empty() && !is_unmapped(p->address)) {
            p->address = address;
            return *p;
        }
    }

    auto *p = new code_page{};
    p->address = address;
    p->frame = frame;
    p->missing.page = p;
    p->missing.count = std::numeric_limits<std::int32_t>::max();
    // No slot is ever null; one without a block leads to missing, whose count is too large to
    // afford.
    std::fill(std::begin(p->slot), std::end(p->slot), &p->missing);
    p->next = first;
    return *(first = p);
}

void code_cache::drop(code_page &p)
{
    if (p.blocks.empty())
        return;
    std::fill(std::begin(p.slot), std::end(p.slot), &p.missing);
    std::move(p.blocks.begin(), p.blocks.end(), std::back_inserter(dropped_));
    p.blocks.clear();
}

void code_cache::drop(std::uint32_t frame)
{
    for (code_page *p = frames_[frame / page_size]; p; p = p->next)
        drop(*p);
}

void code_cache::drop_all()
{
    for (code_page *first : frames_) {
        for (code_page *p = first; p; p = p->next)
            drop(*p);
    }
}

void code_cache::spent::add(const block &b)
{
    length = std::max<std::uint32_t>(length, b.count * 4);
    // Ten runs of 8 instructions with 3 cut off give 77.
    instructions += b.runs * b.count - b.unspent;
}

void code_cache::remember(block &b)
{
    if (b.runs)
        buried_[b.pc].add(b);
    // Cleared so that a block that lives on is not counted twice.
    b.runs = b.unspent = 0;
}

void code_cache::bury()
{
    for (const block_memory &m : dropped_)
        remember(block_in(m));
    dropped_.clear();
}

code_cache::profile code_cache::spent_by_block() const
{
    // A copy, so asking for the profile changes nothing.
    profile all = buried_;
    for (const code_page *first : frames_) {
        for (const code_page *p = first; p; p = p->next) {
            for (const block_memory &m : p->blocks) {
                if (block_in(m).runs)
                    all[block_in(m).pc].add(block_in(m));
            }
        }
    }
    return all;
}

} // namespace board
