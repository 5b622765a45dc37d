/* What a silent boot shows instead of its messages: that it still runs. */
#pragma once

void config_twiddle_setup();
bool config_twiddles(); /* while the system is cold */
void config_twiddle();  /* one step further */
void config_twiddle_end();
