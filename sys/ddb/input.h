/* A line from the console, with editing and a history. */
#pragma once

/* "db> ", and the line that was typed becomes the one that words are read from. Its length. */
int db_read_line();
