#pragma once

/// Plays the sampler from the ALSA sequencer's port "Carvex Sampler", in a thread of its own.
/// Answers 0; -1 without a sequencer, -2 when it refuses the port.
int midi_start();
/// Ends the thread, within 100 ms.
void midi_stop();
