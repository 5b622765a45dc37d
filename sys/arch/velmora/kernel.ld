/*
 * The kernel image. The boot loader puts it at 0x80020000 and jumps to its first byte.
 *
 * The stubs stand last in the text, so that the call patcher can tell them from their
 * callers by address alone.
 */
OUTPUT_ARCH(mips)
ENTRY(start)

SECTIONS
{
    . = 0x80020000;
    kernel_text = .;
    .text : {
        *(.text.start)
        *(.text .text.*)
        . = ALIGN(16);
        __stub_start = .;
        *(.stubs)
        __stub_end = .;
    }
    etext = .;

    .rodata : { *(.rodata .rodata.*) }
    ktests : { KEEP(*(ktests)) }

    .data ALIGN(32) : { *(.data .data.*) }
    _gp = ALIGN(16) + 0x7ff0;
    .sdata : { *(.sdata .sdata.*) }
    edata = ALIGN(32);

    .bss ALIGN(32) (NOLOAD) : { *(.sbss .sbss.*) *(.bss .bss.*) *(COMMON) }
    end = .;

    /* Nothing would run it. */
    .init_array : { *(.init_array .init_array.* .ctors .ctors.*) }
    ASSERT(SIZEOF(.init_array) == 0, "a global needs a constructor at run time")

    /* gdb finds no lines through .debug_aranges: it extends addresses with their sign. */
    /DISCARD/ : { *(.debug_aranges) }
    /DISCARD/ : { *(.MIPS.abiflags .reginfo .pdr .comment .gnu.attributes .mdebug.* .note.*) }
}
