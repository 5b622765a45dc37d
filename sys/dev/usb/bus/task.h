/*
 * Work of the USB code that has to sleep, done by two threads of the system.
 *
 * A task is on one queue or on none, as `queue` says. A running task is on none, and may be
 * queued again. A queue's lock is a leaf, so tasks are queued from anywhere.
 */
#pragma once

#include "kern/base/annotations.h"
#include "lib/libkern/list.h"

struct kmutex;

enum : unsigned {
    USB_TASKQ_HC = 0,     /* for host controllers */
    USB_TASKQ_DRIVER = 1, /* for drivers */
    USB_NUM_TASKQS = 2,   /* on none */
};

struct usb_task {
    tailq_link<usb_task> next;
    void (*fun)(void *);
    void *arg;
    volatile unsigned queue;
};

inline void usb_init_task(usb_task *task, void (*function)(void *), void *argument)
{
    task->fun = function;
    task->arg = argument;
    task->queue = USB_NUM_TASKQS;
}

extern "C" {
void usb_start_task_threads();

/* One that waits already stays where it is. */
void usb_add_task(usb_task *, unsigned queue);
bool usb_rem_task(usb_task *); /* false: it did not wait; it may be running */
/* The same, and return once it does not run. */
void usb_rem_task_wait(usb_task *, unsigned queue);

inline bool usb_task_pending(const usb_task *task)
{
    return task->queue != USB_NUM_TASKQS;
}
}
