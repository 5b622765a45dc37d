/*
 * From instructions to blocks.
 *
 * A branch ends its block, and its delay slot comes first wherever nobody can tell: the
 * slot's instruction must not change what the branch looks at. Otherwise the condition or
 * the target is latched, then the slot runs, then the branch. Either way an exception in
 * the slot reports the branch.
 */
#include "cpu/core.h"
#include "cpu/decode.h"

#include <algorithm>
#include <cstddef>
#include <new>

namespace board
{

using o = operation;
using shape = branch::shape;

static constexpr unsigned longest_block = 64;

/* Can the delay slot's operations run before the branch itself? */
static bool slot_may_lead(const branch &b, const op_list &slot)
{
    for (unsigned i = 0; i < slot.ops().size(); i++) {
        const op &s = slot.ops()[i];
        if (s.c == b.a || s.c == b.b)
            return false;
        /* The return address is written before the slot runs, also when that one fails. */
        if (b.link && (!is_plain(slot.kind(i)) || s.a == b.link || s.b == b.link || s.c == b.link))
            return false;
    }
    return true;
}

static void add_branch(op_list &to, branch b, const op_list &slot, std::uint32_t pc, bool traced)
{
    const std::uint32_t behind = pc + 8;
    const bool call = b.link != reg::zero, back = b.what == o::jr && b.a == reg::link;

    if (b.unless != o::nop) {
        if (b.link)
            to.add(o::li, 0, 0, b.link, behind);
        to.add(b.unless, b.a, b.b);
        to.add(slot);
        to.add(o::jump);
        return;
    }

    if (slot_may_lead(b, slot)) {
        to.add(slot);
    } else {
        /* Two equal registers leave 0 behind; a sign or a target is kept as it is. */
        if (b.what == o::beq || b.what == o::bne)
            to.add(o::xor_, b.a, b.b, reg::latch);
        else if (b.how != shape::absolute)
            to.add(o::move, b.a, 0, reg::latch);
        if (b.link)
            to.add(o::li, 0, 0, b.link, behind);
        to.add(slot);
        if (b.how != shape::absolute)
            b.a = reg::latch;
        b.b = reg::zero;
        b.link = reg::zero;
        if (b.what == o::jalr)
            b.what = o::jr;
    }

    if (traced && (call || back || b.how != shape::conditional))
        to.add(call   ? o::trace_call
               : back ? o::trace_return
                      : o::trace_jump,
               b.a, 0, reg::nowhere, b.target);
    if (b.link && b.how == shape::conditional)
        to.add(o::li, 0, 0, b.link, behind);
    if (b.link && b.how == shape::absolute)
        b.what = o::call;
    to.add(b.what, b.a, b.b, b.link ? b.link : reg::nowhere, behind);
}

block **processor::core::exit_to(std::uint32_t target, code_page &from, far_exit &far)
{
    const std::uint32_t page = target & -page_size;
    if (page == from.address)
        return &from.slot[target % page_size / 4];
    if (is_unmapped(target) && is_unmapped(from.address) && memory.is_ram(target & 0x1fffffff)) {
        const std::uint32_t frame = page & 0x1fffffff;
        code_page *const to = code.find(page, frame);
        return &(to ? *to : code.add(page, frame)).slot[target % page_size / 4];
    }

    far.slot = &far.code;
    far.code.pc = target;
    far.code.ops[0] = {handler_of(o::far), 0, 0, 0, 0, target};
    return &far.slot;
}

/* A delay slot cannot be stopped at: its branch is where the processor can stand. */
bool processor::core::has_breakpoint(std::uint32_t address, bool is_branch) const
{
    return !breakpoints.empty() &&
           (breakpoints.contains(address) || (is_branch && breakpoints.contains(address + 4)));
}

/*
 * Decode up to `limit` instructions from `start`. The block cannot last when its last
 * delay slot lies in another page that the TLB may move.
 */
block_memory processor::core::build(code_page &page, std::uint32_t start, unsigned limit,
                                    bool &lasting)
{
    const bool dsp = identity.has_dsp();
    const auto word_at = [&](std::uint32_t address, std::uint32_t frame) {
        const std::uint8_t *at = instruction_bytes(address, frame | address % page_size);
        return instruction{std::uint32_t(at[0]) << 24 | at[1] << 16 | at[2] << 8 | at[3]};
    };
    op_list list;
    block b{};
    std::uint32_t exits[2] = {};

    b.pc = start;
    b.page = &page;
    lasting = true;
    if (profiling)
        list.add(o::count_run);

    for (std::uint32_t pc = start;; pc += 4) {
        const instruction i = word_at(pc, page.frame);
        const branch to = decode_branch(i, pc);
        const bool last = pc % page_size == page_size - 4;

        if (has_breakpoint(pc, to.how != shape::none)) {
            if (pc != start) {
                list.add(o::go_on);
                exits[0] = pc;
                break;
            }
            /* Before the run is counted. */
            op_list first;
            first.add(o::breakpoint);
            first.add(list);
            list = first;
        }
        list.at = b.count;
        if (watches_page_of(pc, access::fetch))
            list.add(o::watch_fetch);

        if (to.how != shape::none) {
            /* Straight code before a branch into the next page is worth keeping. */
            if (last && pc != start && !is_unmapped(pc)) {
                list.add(o::go_on);
                exits[0] = pc;
                break;
            }
            op_list slot;
            slot.at = b.delay_slot = b.count + 1;
            if (watches_page_of(pc + 4, access::fetch))
                slot.add(o::watch_fetch);
            if (!last) {
                decode(slot, word_at(pc + 4, page.frame), dsp);
            } else {
                const place next = translate(pc + 4, access::fetch);
                lasting = is_unmapped(pc) && is_unmapped(pc + 4);
                if (next.fault == place::found && memory.is_ram(next.physical))
                    decode(slot, word_at(pc + 4, next.physical), dsp);
                else
                    slot.add(o::fetch, 0, 0, reg::nowhere, pc + 4);
            }
            add_branch(list, to, slot, pc, tracer);
            b.count += 2;
            exits[0] = pc + 8;
            exits[1] = to.target;
            break;
        }

        decode(list, i, dsp);
        b.count++;
        if (last || unsigned(b.count) == limit || i.word == instruction::eret) {
            list.add(o::go_on);
            exits[0] = pc + 4;
            break;
        }
    }

    list.chain();
    const std::span<const op> ops = list.ops();
    const std::size_t size = (offsetof(block, ops) + ops.size_bytes() + 15) / 16 * 16;
    block_memory memory(new std::byte[size + 2 * sizeof(far_exit)]);
    block *made = new (memory.get()) block(b);
    std::copy(ops.begin(), ops.end(), made->ops);
    for (unsigned i = 0; i < 2; i++) {
        auto *far = new (memory.get() + size + i * sizeof(far_exit)) far_exit{};
        made->exits[i] = exit_to(exits[i], page, *far);
    }
    return memory;
}

/* From now on, writing to these instructions must be noticed. */
void processor::core::keep(code_page &page, const block &b)
{
    const std::uint32_t first = page.frame + b.pc % page_size;
    for (std::uint32_t line = first & -64u; line < first + 4 * b.count; line += 64) {
        if (!memory.is_ram(line))
            break;
        if (!memory.code_lines(line))
            close_windows_to(memory.ram(line & -page_size), false);
        memory.add_code_line(line);
    }
}

block *processor::core::enter(block **slot)
{
    block *b = *slot;
    code_page *const page = b->page;
    const bool missing = page && b == &page->missing;

    pc = missing ? page->address + 4 * (slot - page->slot) : b->pc;
    if (left <= 0)
        return nullptr;

    bool lasting = true;
    if (missing) {
        block_memory made = build(*page, pc, longest_block, lasting);
        b = &block_in(made);
        if (lasting) {
            keep(*page, *b);
            *slot = b;
            page->blocks.push_back(std::move(made));
        } else {
            code.remember(block_in(single));
            single = std::move(made);
        }
    }
    if (b->count <= left)
        return b;

    /* Time ends within the block: go one instruction at a time. */
    code.remember(block_in(single));
    single = build(*page, pc, 1, lasting);
    return &block_in(single);
}

} // namespace board
