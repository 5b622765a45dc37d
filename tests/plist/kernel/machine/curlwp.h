/* No code that runs on the host asks for the current thread. */
#pragma once

struct lwp;

extern "C" lwp *curlwp;
