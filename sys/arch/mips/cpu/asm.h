/*
 * For assembler sources: how a routine begins and ends, and the numbers of the
 * coprocessor-0 registers. Register $24 holds the current thread and is never written.
 */
#pragma once

#define ENTRY(name)                                                                                \
    .globl name;                                                                                   \
    .type name, @function;                                                                         \
    name:

#define END(name) .size name, .- name

/* A second name for the same routine. */
#define ALIAS(name, routine)                                                                       \
    .globl name;                                                                                   \
    name = routine

#define C0_INDEX     $0
#define C0_RANDOM    $1
#define C0_ENTRYLO0  $2
#define C0_ENTRYLO1  $3
#define C0_CONTEXT   $4
#define C0_USERLOCAL $4, 2
#define C0_PAGEMASK  $5
#define C0_WIRED     $6
#define C0_HWRENA    $7
#define C0_BADVADDR  $8
#define C0_COUNT     $9
#define C0_ENTRYHI   $10
#define C0_COMPARE   $11
#define C0_STATUS    $12
#define C0_CAUSE     $13
#define C0_EPC       $14
#define C0_PRID      $15
#define C0_EBASE     $15, 1
#define C0_CONFIG    $16
#define C0_WATCHLO   $18
#define C0_WATCHHI   $19
#define C0_ERRCTL    $26
#define C0_CACHEERR  $27
#define C0_ERROREPC  $30
