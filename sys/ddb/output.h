/*
 * What the debugger prints, a screenful at a time. Blanks are sent when something follows them, so
 * lines have none at their end.
 */
#pragma once

#include "kern/base/debugger.h"
#include "kern/base/printf.h"

extern "C" {
extern int db_max_width;
extern int db_max_line; /* of a page; up to 2: there are no pages */
extern int db_tab_stop_width;
}

void db_new_page();         /* before a prompt */
void db_force_whitespace(); /* send the blanks that wait */
int db_print_position();
void db_end_line(); /* a new line, if this one is full */
int db_tab_stops(); /* their distance, whatever the variable says */
