ENTRY(start)
SECTIONS
{
    . = 0x80100000;
    .text : { *(.text.start) *(.text .text.*) }
    .rodata : { *(.rodata .rodata.*) }
    .data : { *(.data .data.* .sdata*) }
    . = ALIGN(8);
    __bss_start = .;
    .bss : { *(.sbss* .bss .bss.* COMMON) }
    . = ALIGN(8);
    _end = .;
    /DISCARD/ : { *(.reginfo .MIPS.abiflags .pdr .comment .gnu.attributes .note.* .eh_frame) }
}
