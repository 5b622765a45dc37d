/* The buffer cache's windows: parts of files, mapped into the kernel. */
#pragma once

struct uvm_object;

extern "C" {
void ubc_purge(uvm_object *); /* forget the windows of an object that goes */
}
