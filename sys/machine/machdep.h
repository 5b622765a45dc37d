/* What start-up and shutdown ask of the machine. */
#pragma once

extern "C" {
void consinit();
void cpu_startup();   /* reports version, processor and memory */
void cpu_configure(); /* attaches all devices; ends with interrupts open */
void cpu_rootconf();
void cpu_dumpconf();
void cpu_initclocks();
void setstatclockrate(int rate);

[[noreturn]] void cpu_reboot(int howto, char *bootstr);
void delay(unsigned microseconds); /* busy */
}
