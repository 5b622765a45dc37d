ENTRY(start)
SECTIONS
{
    . = 0x80020000;
    .text : { *(.text) *(.rodata) }
    /DISCARD/ : { *(.MIPS.abiflags) *(.reginfo) *(.pdr) }
}
