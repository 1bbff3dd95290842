/*
 * Enters the built-in audio objects, MIDI devices, chain operators and controllers into maps under
 * their keywords. Each group is a constant table, and each public function but the one for presets
 * hands its table to Register(), which goes through it from top to bottom. A row names either a
 * function that makes a prototype or an earlier row whose prototype it shares. So the order of
 * rows matters: a shared prototype must be in the map before the row that asks for it.
 */
#include "setup/vmr-static-object-maps.h"

#include <span>

#include "audioio/audioio-alsa.h"
#include "audioio/audioio-jack.h"
#include "audioio/audioio-null.h"
#include "audioio/audioio-oss.h"
#include "audioio/audioio-resample.h"
#include "audioio/audioio-reverse.h"
#include "audioio/audioio-rtnull.h"
#include "audioio/audioio-typeselect.h"
#include "audioio/midiio-aseq.h"
#include "audioio/midiio-raw.h"
#include "base/vmr-logger.h"
#include "formats/audioio-aac.h"
#include "formats/audioio-af.h"
#include "formats/audioio-cdr.h"
#include "formats/audioio-flac.h"
#include "formats/audioio-mikmod.h"
#include "formats/audioio-mp3.h"
#include "formats/audioio-ogg.h"
#include "formats/audioio-raw.h"
#include "formats/audioio-sndfile.h"
#include "formats/audioio-timidity.h"
#include "formats/audioio-vwf.h"
#include "formats/audioio-wave.h"
#include "operators/audiofx_amplitude.h"
#include "operators/audiofx_analysis.h"
#include "operators/audiofx_compressor.h"
#include "operators/audiofx_envelope_modulation.h"
#include "operators/audiofx_filter.h"
#include "operators/audiofx_misc.h"
#include "operators/audiofx_mixing.h"
#include "operators/audiofx_timebased.h"
#include "operators/audiogate.h"
#include "operators/generic-controller.h"
#include "operators/generic-linear-envelope.h"
#include "operators/linear-envelope.h"
#include "operators/midi-cc.h"
#include "operators/osc-gen-file.h"
#include "operators/osc-gen.h"
#include "operators/osc-sine.h"
#include "operators/two-stage-linear-envelope.h"
#include "operators/volume-analyze-controller.h"
#include "setup/vmr-object-factory.h"
#include "setup/vmr-object-map.h"
#include "setup/vmr-preset-map.h"

namespace {

constexpr MODULE_LOG Log("vmr-static-object-maps");

using OBJECT = std::unique_ptr<VMR_OBJECT>;

// The address of an instance is a plain function pointer that fits ROW::make, so the tables can be
// constexpr; the object is built when Register() calls it.
template <typename Class>
OBJECT Make() {
  return std::make_unique<Class>();
}

/// For those that stand in front of another audio object.
template <typename Class>
OBJECT MakeProxy() {
  // The function itself is handed over, not an object that it made, so the proxy can get its
  // target later.
  return std::make_unique<Class>(VMR_OBJECT_FACTORY::create_audio_object);
}

// The map gets a GENERIC_CONTROLLER in each case; the source, built with its defaults, goes into
// it and isn't registered itself.
template <typename Source>
OBJECT MakeController() {
  return std::make_unique<GENERIC_CONTROLLER>(std::make_unique<Source>());
}

// A row sets either `make` or `same_as`; if both were set, Register() would take `make`. Members
// left out at the end are null, so a keyword and a function are a complete row.
struct ROW {
  // Goes unescaped into the default expression, so a keyword with a character that is special
  // there, such as a dot or a plus, needs an expression of its own.
  const char* keyword;
  /// Makes the prototype; none: it is that of the keyword `same_as` above.
  OBJECT (*make)();
  /// The texts that mean it; none: exactly the keyword.
  const char* expression = nullptr;
  // Looked up in the map that is being filled, so it must be the keyword of an earlier row of the
  // same table.
  const char* same_as = nullptr;
};

// The digits are optional: "/dev/dsp" and "/dev/dsp1" both fit the first row. "alsahw" and
// "alsaplugin" share the one prototype of "alsahw_09", whose expression takes "alsaplugin_09" too.
constexpr ROW kRealtimeDevices[] = {
    {"/dev/dsp", Make<OSSDEVICE>, "/dev/dsp[0-9]*"},
    {"/dev/sound/dsp", nullptr, "/dev/sound/dsp[0-9]*", "/dev/dsp"},
    {"rtnull", Make<REALTIME_NULL>},
    {"alsahw_09", Make<AUDIO_IO_ALSA_PCM>, "(^alsahw_09$)|(^alsaplugin_09$)"},
    {"alsa_09", Make<AUDIO_IO_ALSA_PCM_NAMED>},
    {"jack", Make<AUDIO_IO_JACK>, "(^jack$)|(^jack_alsa$)|(^jack_auto$)|(^jack_generic$)"},
    {"alsahw", nullptr, nullptr, "alsahw_09"},
    {"alsaplugin", nullptr, nullptr, "alsahw_09"},
    {"alsa", nullptr, nullptr, "alsa_09"},
};

/// Most are looked up by a file name's ending.
constexpr ROW kFilesAndStreams[] = {
    {"wav", Make<WAVEFILE>, "wav$"},
    {"vwf", MakeProxy<VWFFILE>, "vwf$"},
    {"cdr", Make<CDRFILE>, "cdr$"},
    {"raw", Make<RAWFILE>, "raw$"},
    {"mp3", Make<MP3FILE>, "mp3$"},
    {"mp2", nullptr, "mp2$", "mp3"},
    {"ogg", Make<OGG_VORBIS_INTERFACE>, "ogg$"},
    {"mikmod", Make<MIKMOD_INTERFACE>,
     "(^mikmod$)|(xm$)|(669$)|(amf$)|(dsm$)|(far$)|(gdm$)|(imf$)|(it$)|(m15$)|(ed$)|(mod$)|(mtm$)|"
     "(s3m$)|(stm$)|(stx$)|(ult$)|(uni$)"},
    {"mid", Make<TIMIDITY_INTERFACE>, "(mid$)|(midi$)"},
    {"flac", Make<FLAC_FORKED_INTERFACE>, "flac$"},
    {"aac", Make<AAC_FORKED_INTERFACE>, "aac$"},
    {"mp4", nullptr, "mp4$", "aac"},
    {"m4a", nullptr, "m4a$", "aac"},
    {"sndfile", Make<SNDFILE_INTERFACE>,
     "(^sndfile$)|(w64$)|(voc$)|(paf$)|(iff$)|(nist$)|(mat[45]$)|(xi$)|(htk$)|(aif*$)|(au$)|(snd$"
     ")"},
    {"audiofile", Make<AUDIOFILE_INTERFACE>, "(^audiofile$)"},
    {"-", nullptr, nullptr, "raw"},
    {"stdin", nullptr, nullptr, "raw"},
    {"stdout", nullptr, nullptr, "raw"},
    {"null", Make<NULLFILE>},
    {"typeselect", MakeProxy<AUDIO_IO_TYPESELECT>},
    {"resample", MakeProxy<AUDIO_IO_RESAMPLE>},
    {"resample-hq", MakeProxy<AUDIO_IO_RESAMPLE>},
    {"resample-lq", MakeProxy<AUDIO_IO_RESAMPLE>},
    {"reverse", MakeProxy<AUDIO_IO_REVERSE>},
};

constexpr ROW kMidiDevices[] = {
    {"rawmidi", Make<MIDI_IO_RAW>},
    {"alsaseq", Make<MIDI_IO_ASEQ>},
};

// Some keywords begin others, so the exact match matters: "^ea$" keeps "ea" apart from "eac",
// "eal" and "eaw". A new row has to agree with all-effects-test.cpp, which expects 40 keywords,
// casts each prototype to CHAIN_OPERATOR and allows very short output only where the keyword
// begins with "g".
constexpr ROW kChainOperators[] = {
    {"eS", Make<EFFECT_AUDIO_STAMP>},
    {"ea", Make<EFFECT_AMPLIFY>},
    {"eac", Make<EFFECT_AMPLIFY_CHANNEL>},
    {"eal", Make<EFFECT_LIMITER>},
    {"eaw", Make<EFFECT_AMPLIFY_CLIPCOUNT>},
    {"ec", Make<EFFECT_COMPRESS>},
    {"vmr", Make<ADVANCED_COMPRESSOR>},
    {"eemb", Make<EFFECT_PULSE_GATE_BPM>},
    {"eemp", Make<EFFECT_PULSE_GATE>},
    {"eemt", Make<EFFECT_TREMOLO>},
    {"ef1", Make<EFFECT_RESONANT_BANDPASS>},
    {"ef3", Make<EFFECT_RESONANT_LOWPASS>},
    {"ef4", Make<EFFECT_RC_LOWPASS_FILTER>},
    {"efa", Make<EFFECT_ALLPASS_FILTER>},
    {"efb", Make<EFFECT_BANDPASS>},
    {"efc", Make<EFFECT_COMB_FILTER>},
    {"efh", Make<EFFECT_HIGHPASS>},
    {"efi", Make<EFFECT_INVERSE_COMB_FILTER>},
    {"efl", Make<EFFECT_LOWPASS>},
    {"efr", Make<EFFECT_BANDREJECT>},
    {"efs", Make<EFFECT_RESONATOR>},
    {"ei", Make<EFFECT_PITCH_SHIFT>},
    {"enm", Make<EFFECT_NOISEGATE>},
    {"epp", Make<EFFECT_NORMAL_PAN>},
    {"erc", Make<EFFECT_CHANNEL_COPY>},
    {"erm", Make<EFFECT_MIX_TO_CHANNEL>},
    {"etc", Make<EFFECT_CHORUS>},
    {"etd", Make<EFFECT_DELAY>},
    {"ete", Make<ADVANCED_REVERB>},
    {"etf", Make<EFFECT_FAKE_STEREO>},
    {"etl", Make<EFFECT_FLANGER>},
    {"etm", Make<EFFECT_MULTITAP_DELAY>},
    {"etp", Make<EFFECT_PHASER>},
    {"etr", Make<EFFECT_REVERB>},
    {"ev", Make<EFFECT_VOLUME_BUCKETS>},
    {"evp", Make<EFFECT_VOLUME_PEAK>},
    {"ezf", Make<EFFECT_DCFIND>},
    {"ezx", Make<EFFECT_DCFIX>},
    {"gc", Make<TIME_CROP_GATE>},
    {"ge", Make<THRESHOLD_GATE>},
};

// "kl" begins "kl2" and "klg", so these rows rely on the exact match as well.
constexpr ROW kControllers[] = {
    {"kf", MakeController<GENERIC_OSCILLATOR_FILE>},
    {"kog", MakeController<GENERIC_OSCILLATOR>},
    {"kl", MakeController<LINEAR_ENVELOPE>},
    {"kl2", MakeController<TWO_STAGE_LINEAR_ENVELOPE>},
    {"klg", MakeController<GENERIC_LINEAR_ENVELOPE>},
    {"km", MakeController<MIDI_CONTROLLER>},
    {"kos", MakeController<SINE_OSCILLATOR>},
    {"ksv", MakeController<VOLUME_ANALYZE_CONTROLLER>},
};

void Register(VMR_OBJECT_MAP& map, const char* function, std::span<const ROW> rows) {
  Log(VMR_LOGGER::SYSTEM, function);
  for (const ROW& row : rows) {
    // "null" gives "^null$", while "mp3" keeps its own "mp3$", which also fits the end of a longer
    // name.
    const std::string expression =
        row.expression ? row.expression : "^" + std::string(row.keyword) + "$";
    // "mp3" makes an MP3FILE; the next row, "mp2", makes nothing and is entered with the object
    // found under "mp3". Each row with a function makes an object of its own, so the three
    // resample keywords have three prototypes of one class.
    if (row.make)
      map.register_object(row.keyword, expression, row.make());
    else
      map.register_alias(row.keyword, expression, map.object(row.same_as));
  }
}

}  // namespace

void register_audio_io_rt_objects(VMR_OBJECT_MAP& map) {
  Register(map, "register_audio_io_rt_objects()", kRealtimeDevices);
}

void register_audio_io_nonrt_objects(VMR_OBJECT_MAP& map) {
  Register(map, "register_audio_io_nonrt_objects()", kFilesAndStreams);
}

void register_midi_device_objects(VMR_OBJECT_MAP& map) {
  Register(map, "register_midi_device_objects()", kMidiDevices);
}

void register_chain_operator_objects(VMR_OBJECT_MAP& map) {
  Register(map, "register_chain_operator_objects()", kChainOperators);
}

void register_controller_objects(VMR_OBJECT_MAP& map) {
  Register(map, "register_controller_objects()", kControllers);
}

// The parameter has no name because the map isn't touched; a call leaves only the log line.
void register_preset_objects(VMR_PRESET_MAP&) {
  Log(VMR_LOGGER::SYSTEM, "register_preset_objects()");
}
