/* Swap: where the pages of anonymous memory go when others need the memory more. */
#pragma once

extern "C" {
bool uvm_swapisfull(); /* nothing more can be written out; also without any swap */
void uvm_swap_free(int first_slot, int nslots);
void uvm_swap_markbad(int first_slot, int nslots); /* never used again */
}
