/* Interrupts that one CPU sends to another. */
#pragma once

struct cpu_info;

extern "C" {
void ipi_sysinit();
void ipi_percpu_init();
unsigned ipi_register(void (*)(void *), void *argument); /* 0: the table is full */
void ipi_unregister(unsigned id);
void ipi_trigger(unsigned id, cpu_info *);
}
