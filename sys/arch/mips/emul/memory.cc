/*
 * Loads and stores: those of the floating-point registers, and the others for when they stand
 * behind a floating-point branch.
 */
#include "arch/mips/cpu/instruction.h"
#include "arch/mips/emul/emul.h"
#include "arch/mips/trap/copy.h"
#include "arch/mips/trap/trap.h"

// False means that the signal has been sent and the caller has only to return. The caller has
// checked the address before.
static bool load_word(trapframe *tf, std::uint32_t cause, vaddr_t address, std::uint32_t *value)
{
    if (_ufetch_32(user_ptr<const std::uint32_t>(address), value) == 0)
        return true;
    send_address_fault(tf, cause, T_TLB_LD_MISS, address);
    return false;
}

// The counterpart for a store, with the same meaning of the result.
static bool emul_store(trapframe *tf, std::uint32_t cause, vaddr_t address, std::uint32_t value)
{
    if (_ustore_32(user_ptr<std::uint32_t>(address), value) == 0)
        return true;
    send_address_fault(tf, cause, T_TLB_ST_MISS, address);
    return false;
}

/* Floating-point registers. */

void mips_emul_lwc1(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    const mips_instruction i = {instruction};
    const vaddr_t address = effective_address(tf, i);

    // Each step runs only if the one before has succeeded, so the program counter stays after a
    // fault. It may be worked out last: rt is at most 31, and the load cannot reach the status
    // word at index 32, which next_pc reads.
    if (check_address(tf, cause, T_ADDR_ERR_LD, address, 4) &&
        load_word(tf, cause, address, &fp_registers()[i.rt()]))
        tf->tf_regs[TF_PC] = next_pc(tf, cause);
}

void mips_emul_swc1(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    const mips_instruction i = {instruction};
    const vaddr_t address = effective_address(tf, i);

    // No register changes here, so the order matters only for faults: nothing moves on unless the
    // word is stored.
    if (check_address(tf, cause, T_ADDR_ERR_ST, address, 4) &&
        emul_store(tf, cause, address, fp_registers()[i.rt()]))
        tf->tf_regs[TF_PC] = next_pc(tf, cause);
}

/* A double is in two registers, its high word in the odd one, and in memory before the other. */
void mips_emul_ldc1(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    const mips_instruction i = {instruction};
    const vaddr_t address = effective_address(tf, i);
    std::uint32_t high, low;

    // Both words are read before a register is written, so that a fault leaves the old pair whole.
    if (!check_address(tf, cause, T_ADDR_ERR_LD, address, 8) ||
        !load_word(tf, cause, address, &high) || !load_word(tf, cause, address + 4, &low))
        return;
    std::uint32_t *f = fp_registers();
    // An odd number means the same pair as the even one below it: 4 and 5 both put the low word in
    // f4 and the high one in f5.
    f[i.rt() & ~1] = low;
    f[i.rt() | 1] = high;
    tf->tf_regs[TF_PC] = next_pc(tf, cause);
}

void mips_emul_sdc1(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    const mips_instruction i = {instruction};
    const vaddr_t address = effective_address(tf, i);
    const std::uint32_t *f = fp_registers();

    // The high word goes to the lower address. As the address is a multiple of 8, both words are
    // on one page.
    if (check_address(tf, cause, T_ADDR_ERR_ST, address, 8) &&
        emul_store(tf, cause, address, f[i.rt() | 1]) &&
        emul_store(tf, cause, address + 4, f[i.rt() & ~1]))
        tf->tf_regs[TF_PC] = next_pc(tf, cause);
}

/* General registers. */

template <class T>
static void load_register(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    const mips_instruction i = {instruction};
    const vaddr_t address = effective_address(tf, i);
    // T decides the size, the alignment that is asked for and how the value is extended.
    T value;

    if (!check_address(tf, cause, T_ADDR_ERR_LD, address, sizeof(T)))
        return;
    if (copyin(user_ptr<const T>(address), &value)) {
        send_address_fault(tf, cause, T_TLB_LD_MISS, address);
        return;
    }
    // Must come before the register is written, as the branch is worked out from the frame.
    const vaddr_t next = next_pc(tf, cause);
    // The conversion from T extends: a byte 0x80 becomes 0xffffff80 as int8_t and 0x80 as uint8_t.
    tf->tf_regs[i.rt()] = value;
    tf->tf_regs[TF_PC] = next;
}

// T gives the width only; the upper bits of the register are cut off, so an unsigned type does for
// every value.
template <class T>
static void store_register(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    const mips_instruction i = {instruction};
    const vaddr_t address = effective_address(tf, i);

    if (!check_address(tf, cause, T_ADDR_ERR_ST, address, sizeof(T)))
        return;
    // register_value makes a store of register 0 write zeros and not what its place in the frame
    // holds.
    if (copyout(T(register_value(tf, i.rt())), user_ptr<T>(address))) {
        send_address_fault(tf, cause, T_TLB_ST_MISS, address);
        return;
    }
    tf->tf_regs[TF_PC] = next_pc(tf, cause);
}

// Sign-extended, in contrast to lbu.
void mips_emul_lb(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    load_register<std::int8_t>(instruction, tf, cause);
}

void mips_emul_lbu(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    load_register<std::uint8_t>(instruction, tf, cause);
}

// Sign-extended, in contrast to lhu.
void mips_emul_lh(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    load_register<std::int16_t>(instruction, tf, cause);
}

void mips_emul_lhu(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    load_register<std::uint16_t>(instruction, tf, cause);
}

void mips_emul_lw(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    load_register<std::uint32_t>(instruction, tf, cause);
}

void mips_emul_sb(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    store_register<std::uint8_t>(instruction, tf, cause);
}

void mips_emul_sh(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    store_register<std::uint16_t>(instruction, tf, cause);
}

void mips_emul_sw(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    store_register<std::uint32_t>(instruction, tf, cause);
}

/*
 * The two halves of an access to a word that is not aligned. `mask` has ones for the bytes of the
 * register that take part, which lie `left` or `right` bits away from their place in memory.
 */
namespace
{
// At least one of the two shifts is 0, so both can be applied in turn without asking which half it
// is. Neither exceeds 24, which keeps them below the width of the word.
struct part {
    unsigned left, right;
    std::uint32_t mask;
};
} // namespace

// From the address to the end of its word. For an address with 1 in the last two bits, the shift
// is 8 and the mask 0xffffff00: three bytes, at the top of the register.
static constexpr part upper_part(vaddr_t address)
{
    const unsigned shift = (address & 3) * 8;
    return {shift, 0, ~0u << shift};
}

// From the start of the word up to the address. For the same address the shift is 16 and the mask
// 0xffff: two bytes, at the bottom of the register.
static constexpr part lower_part(vaddr_t address)
{
    const unsigned shift = (3 - (address & 3)) * 8;
    return {0, shift, ~0u >> shift};
}

static void load_part(mips_instruction i, trapframe *tf, std::uint32_t cause,
                      part (*part_at)(vaddr_t))
{
    const vaddr_t address = effective_address(tf, i);
    const part p = part_at(address);
    std::uint32_t word;

    // A size of 1 lets any alignment pass; the word around the address is what is read.
    if (!check_address(tf, cause, T_ADDR_ERR_LD, address, 1) ||
        !load_word(tf, cause, address & ~3, &word))
        return;
    const vaddr_t next = next_pc(tf, cause);
    const std::uint32_t old = register_value(tf, i.rt());
    // With the word 0x11223344, the register 0xaabbccdd and 1 in the last two bits of the address,
    // the upper part gives 0x223344dd and the lower part 0xaabb1122.
    tf->tf_regs[i.rt()] = word << p.left >> p.right | (old & ~p.mask);
    tf->tf_regs[TF_PC] = next;
}

static void store_part(mips_instruction i, trapframe *tf, std::uint32_t cause,
                       part (*part_at)(vaddr_t))
{
    const vaddr_t address = effective_address(tf, i);
    const part p = part_at(address);
    std::uint32_t word;

    if (!check_address(tf, cause, T_ADDR_ERR_ST, address, 1))
        return;
    // The other bytes of the word must be kept, so it is read first. To the program this is a
    // store, and a fault is reported as one.
    if (_ufetch_32(user_ptr<const std::uint32_t>(address & ~3), &word)) {
        send_address_fault(tf, cause, T_TLB_ST_MISS, address);
        return;
    }
    const std::uint32_t value = register_value(tf, i.rt()) & p.mask;
    // The shifts run the other way than in load_part, from the register to memory. With the
    // numbers used there, the upper part covers 0x00ffffff and the word becomes 0x11aabbcc.
    const std::uint32_t covered = p.mask >> p.left << p.right;
    if (emul_store(tf, cause, address & ~3, value >> p.left << p.right | (word & ~covered)))
        tf->tf_regs[TF_PC] = next_pc(tf, cause);
}

// An unaligned word takes two instructions: at an address ending in 1, this one brings three
// bytes, and lwr at the address plus 3 the fourth.
void mips_emul_lwl(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    load_part({instruction}, tf, cause, upper_part);
}

void mips_emul_lwr(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    load_part({instruction}, tf, cause, lower_part);
}

// Writes the upper bytes of the register, from the address to the end of the word.
void mips_emul_swl(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    store_part({instruction}, tf, cause, upper_part);
}

// Writes the lower bytes of the register, from the start of the word up to the address.
void mips_emul_swr(std::uint32_t instruction, trapframe *tf, std::uint32_t cause)
{
    store_part({instruction}, tf, cause, lower_part);
}
