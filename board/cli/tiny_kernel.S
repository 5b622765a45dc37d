/*
 * A tiny kernel for the tests of the program `board`: it counts its boots in RAM, prints
 * a prompt on the console and obeys single letters.
 */
    .set noreorder

#define UART      0xb8020000
#define DATA      0x00
#define STATUS    0x14
#define RESET     0xb806001c
#define BOOTS     0x80010000

    .macro function name
    .globl \name
    .type \name, @function
    .ent \name
\name:
    .endm

    .macro endfunction name
    .end \name
    .size \name, . - \name
    .endm

    .text
function start
    li      $sp, 0x8001ffe8
    mtc0    $zero, $12
    ehb
    la      $a0, greeting
    jal     print
     nop
    li      $t0, BOOTS
    lw      $a0, 0($t0)
    addiu   $a0, $a0, 1
    sw      $a0, 0($t0)
    jal     print_character
     addiu  $a0, $a0, '0'
1:  jal     obey
     nop
    b       1b
     nop
endfunction start

/* Ask for a letter and do what it means. */
function obey
    addiu   $sp, $sp, -24
    sw      $ra, 20($sp)
    la      $a0, prompt
    jal     print
     nop
    jal     key
     nop
    li      $t0, 'r'
    beq     $v0, $t0, reset
     li     $t0, 'p'
    beq     $v0, $t0, panic
     li     $t0, 's'
    beq     $v0, $t0, spin
     li     $t0, 'w'
    beq     $v0, $t0, wild_store
     li     $t0, 'e'
    beq     $v0, $t0, trap_in_leaf
     nop
    move    $a0, $v0
    lw      $ra, 20($sp)
    bnez    $a0, print_in_its_place
     addiu  $sp, $sp, 24
    jr      $ra
     nop
endfunction obey

function reset
    li      $t0, RESET
    li      $t1, 1 << 24
    sw      $t1, 0($t0)
1:  b       1b
     nop
endfunction reset

/* The end of obey, which it reaches by a branch. */
print_in_its_place:
    j       print_character
     nop

function panic
    la      $a0, last_words
    jal     print
     nop
    j       reset
     nop
endfunction panic

function spin
1:  b       1b
     nop
endfunction spin

/* Nobody answers at this address. */
function wild_store
    li      $t0, 0xbd000000
    sw      $zero, 0($t0)
1:  b       1b
     nop
endfunction wild_store

/* An exception in a function that has no stack frame. */
function trap_in_leaf
    jal     leaf
     nop
endfunction trap_in_leaf

function leaf
    li      $t0, 0x80000180
    la      $t1, vector
    lw      $t2, 0($t1)
    sw      $t2, 0($t0)
    sw      $zero, 4($t0)
    teq     $zero, $zero
    jr      $ra
     nop
endfunction leaf

vector:
    j       exception

function exception
    addiu   $sp, $sp, -48
    sw      $ra, 40($sp)
    mfc0    $k0, $14
    sw      $k0, 44($sp)
    jal     spin
     nop
endfunction exception

function print
    addiu   $sp, $sp, -32
    sw      $ra, 28($sp)
    sw      $s0, 24($sp)
    move    $s0, $a0
    lbu     $a0, 0($s0)
1:  jal     print_character
     addiu  $s0, $s0, 1
    lbu     $a0, 0($s0)
    bnez    $a0, 1b
     nop
    lw      $ra, 28($sp)
    lw      $s0, 24($sp)
    jr      $ra
     addiu  $sp, $sp, 32
endfunction print

function print_character
    li      $t0, UART
1:  lw      $t1, STATUS($t0)
    andi    $t1, $t1, 0x20
    beqz    $t1, 1b
     nop
    jr      $ra
     sw     $a0, DATA($t0)
endfunction print_character

/* The next key; a break counts as 'B'. */
function key
    li      $t0, UART
1:  lw      $t1, STATUS($t0)
    andi    $t2, $t1, 0x01
    beqz    $t2, 1b
     andi   $t1, $t1, 0x10
    lw      $v0, DATA($t0)
    bnezl   $t1, 2f
     li     $v0, 'B'
2:  jr      $ra
     nop
endfunction key

    .section .rodata
greeting:
    .asciz "boot "
prompt:
    .asciz "\r\nkey? "
last_words:
    .asciz "\r\npanic: as you wish\r\n"
