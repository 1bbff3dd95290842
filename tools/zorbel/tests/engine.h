#pragma once

#ifdef __cplusplus
extern "C"
#endif
    /* Plays what it hears until all periods are done; answers how many of them failed, or -1 when
     * the device doesn't open or start. `lead` periods of silence are written first. */
    int
    play_what_is_heard(const char* device, int count, int flags, int lead, int periods);
