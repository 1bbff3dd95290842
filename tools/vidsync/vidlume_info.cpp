// Prints what scripts need to know about a film: its length, frame rate, size and codec.

#include <getopt.h>
#include <unistd.h>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/avstring.h>
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <charconv>
#include <cinttypes>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "basics/number_text.h"
#include "tools/common/program.h"

namespace {

// Lets `Film` own an opened file. `avformat_close_input` wants the address of a pointer, which it
// sets to null; here that is only the parameter.
struct FilmCloser {
  void operator()(AVFormatContext* film) const { avformat_close_input(&film); }
};
using Film = std::unique_ptr<AVFormatContext, FilmCloser>;

// Serves both -h, with status 0, and wrong arguments, with status 1. As it doesn't return, the
// cases in `main` that call it need no `break`.
[[noreturn]] void usage(const char* program, int status) {
  std::printf(
      "%s - video file info\n"
      "usage: %s [Options] <video-file>\n"
      "Options:\n"
      "  -h   display this help and exit\n"
      "  -V   print version information and exit\n"
      "  -x   print XML (default).\n"
      "  -t   print duration of file in seconds.\n"
      "  -v   dump human readable video stream information.\n"
      "  -c   dump comma separated video stream information.\n"
      "       one line for each video stream:\n"
      "        file-duration,file-fps,stream-fps,width,height,codec,colorspace\n"
      "       Units: file-len: sec; fps: 1/sec; w&h: pixels; codec+fmt: text\n",
      program, program);
  std::exit(status);
}

/// Whether it was the file's header, and not its kind, that could not be read.
bool has_known_format(const char* url) {
  // FFmpeg gives the same error for an unknown kind of file and for a broken header, so the file
  // is opened again and only probed. If opening fails, `file` stays null, which `avio_closep`
  // accepts.
  AVIOContext* file = nullptr;
  const AVInputFormat* format = nullptr;
  const bool known = avio_open(&file, url, AVIO_FLAG_READ) >= 0 &&
                     av_probe_input_buffer(file, &format, url, nullptr, 0, 0) >= 0;
  avio_closep(&file);
  return known;
}

/// Whether the name looks like that of numbered images, but has no place for one number.
bool is_wrong_pattern(const char* path) {
  // "img%.jpg" is such a name: its ending belongs to the image format, but the % begins no number.
  // "film%.avi" is not, since its ending belongs to another format.
  const AVOutputFormat* const format = av_guess_format(nullptr, path, nullptr);
  return std::strchr(path, '%') && !av_filename_number_test(path) && format &&
         std::strcmp(format->name, "image2") == 0;
}

// Opens the film and reads enough of it to know its streams. The special errors are looked at
// before the general one, which would cover them too. A name that doesn't exist as a file is
// handed over unchanged, so that addresses and patterns such as "img%d.jpg" work.
Film open_film(const char* path) {
  // A plain file may have a colon in its name, as an address has.
  const std::string url = access(path, F_OK) == 0 ? std::string("file:") + path : path;
  AVFormatContext* opened = nullptr;
  const int error = avformat_open_input(&opened, url.c_str(), nullptr, nullptr);
  if (error == AVERROR_INVALIDDATA) {
    fail(
        has_known_format(url.c_str()) ? "%s: Error while parsing header\n" : "%s: Unknown format\n",
        path);
  }
  if (error == AVERROR(ENOENT) && is_wrong_pattern(path)) {
    fail(
        "%s: Incorrect image filename syntax.\n"
        "Use '%%d' to specify the image number:\n"
        "  for img1.jpg, img2.jpg, ..., use 'img%%d.jpg';\n"
        "  for img001.jpg, img002.jpg, ..., use 'img%%03d.jpg'.\n",
        path);
  }
  if (error < 0) fail("%s: Error while opening file\n", path);
  // Owned only from here on: when opening fails, FFmpeg frees the context itself.
  Film film(opened);
  // Headers don't always tell the pixel format or frame rate, so FFmpeg reads some packets to find
  // them.
  if (avformat_find_stream_info(opened, nullptr) < 0) {
    fail("%s: could not find codec parameters\n", path);
  }
  return film;
}

// FFmpeg marks an unknown time with a huge negative number, which would spoil the arithmetic and
// the output. It is shown as 0.
int64_t known(int64_t time) { return time == AV_NOPTS_VALUE ? 0 : time; }

// Whole seconds, cut off and not rounded: 95500000 microseconds give 95.
int64_t seconds(AVFormatContext* film) { return known(film->duration) / AV_TIME_BASE; }

std::string time_text(AVFormatContext* film) {
  // The tenths are cut off too: 95500000 / 100000 is 955, whose last digit is 5. Together with 95
  // seconds this gives 00:01:35.5.
  const int64_t time = seconds(film), tenths = known(film->duration) / (AV_TIME_BASE / 10) % 10;
  char text[64];
  std::snprintf(text, sizeof text, "%02" PRId64 ":%02" PRId64 ":%02" PRId64 ".%01" PRId64,
                time / 3600, time / 60 % 60, time % 60, tenths);
  return text;
}

/// The picture on a song's sleeve is no film.
bool is_film(const AVStream* stream) {
  // Sound has a width of 0. A cover picture has a width as well, but is marked as attached.
  return stream->codecpar->width != 0 && !(stream->disposition & AV_DISPOSITION_ATTACHED_PIC);
}

// Two decimals, so 30000/1001 becomes 29.97. An unknown rate may have a denominator of 0 and is
// printed as 0.00 instead of being divided.
std::string rate_text(AVRational rate) { return NumberText(rate.den == 0 ? 0 : av_q2d(rate), 2); }

// The name is that of the decoder which FFmpeg would choose, and can differ from the codec's own.
// It is empty if this build of FFmpeg has none.
std::string decoder_name(const AVStream* stream) {
  const AVCodec* const decoder = avcodec_find_decoder(stream->codecpar->codec_id);
  return decoder ? decoder->name : "";
}

std::string pixel_format(const AVStream* stream) {
  // There is no name for a format that FFmpeg could not find out, nor for a stream without
  // pictures.
  const char* const name =
      av_get_pix_fmt_name(static_cast<AVPixelFormat>(stream->codecpar->format));
  return name ? name : "unknown";
}

/// What both kinds of line end with.
std::string codec_and_format(const AVStream* stream) {
  const std::string decoder = decoder_name(stream);
  // Without a decoder the comma goes too: "mpeg4,yuv420p" becomes "yuv420p".
  return decoder + (decoder.empty() ? "" : ",") + pixel_format(stream);
}

// Describes the first film stream and stops there. A file without one prints nothing, and that is
// no error.
void print_text(AVFormatContext* film) {
  for (AVStream* const stream : std::span(film->streams, film->nb_streams)) {
    if (!is_film(stream)) continue;
    std::printf("%s - fps:%s w:%d h:%d #%s\n", time_text(film).c_str(),
                rate_text(av_guess_frame_rate(film, stream, nullptr)).c_str(),
                stream->codecpar->width, stream->codecpar->height,
                codec_and_format(stream).c_str());
    return;
  }
}

// Unlike `print_text` this prints a line for each film stream. The length is that of the whole
// file, so it is the same on all of them.
void print_csv(AVFormatContext* film) {
  for (AVStream* const stream : std::span(film->streams, film->nb_streams)) {
    if (!is_film(stream)) continue;
    const std::string rate = rate_text(av_guess_frame_rate(film, stream, nullptr));
    // FFmpeg answers 0/1 if it doesn't know the shape of the pixels, which is printed as 0:1.
    const AVRational aspect = av_guess_sample_aspect_ratio(film, stream, nullptr);
    // The columns for the file's and the stream's rate both get the stream's rate.
    std::printf("%" PRId64 ",%s,%s,%d,%d,%d:%d,%s\n", seconds(film), rate.c_str(), rate.c_str(),
                stream->codecpar->width, stream->codecpar->height, aspect.num, aspect.den,
                codec_and_format(stream).c_str());
  }
}

/// For XML: without control characters, and in UTF-8 whatever the file has.
std::string escaped(const std::string& text) {
  // Quotation marks stay as they are, so the result fits between tags but not inside an attribute.
  std::string result;
  const auto* at = reinterpret_cast<const uint8_t*>(text.data());
  const uint8_t* const end = at + text.size();
  while (at < end) {
    const uint8_t* const begin = at;
    int32_t code;
    // Moves `at` forward even when it fails, so the loop goes on after a bad sequence. With flags
    // of 0, control characters are decoded without an error and have to be sorted out below.
    if (av_utf8_decode(&code, &at, end, 0) < 0) {
      result += "\uFFFD";
    } else if (code == '&') {
      result += "&amp;";
    } else if (code == '<') {
      result += "&lt;";
    } else if (code == '>') {
      result += "&gt;";
    } else if (code >= ' ' && (code < 0x7f || code > 0x9f)) {
      // Copies the character's own bytes. Tabs and newlines are below the space and so are dropped
      // like other control characters.
      result.append(begin, at);
    }
  }
  return result;
}

// The value is escaped here, so callers pass it raw; escaping it before would turn & into
// "&amp;amp;". The name is printed as it is. An empty string for `%*s` gives the indentation.
void print_element(int indent, const char* name, const std::string& value) {
  std::printf("%*s<%s>%s</%s>\n", indent, "", name, escaped(value).c_str(), name);
}

// Takes int and unsigned as well. A literal 0 also ends up here, because a conversion between
// integers is preferred to making a string from a null pointer.
void print_element(int indent, const char* name, int64_t value) {
  print_element(indent, name, std::to_string(value));
}

void print_element(int indent, const char* name, AVRational value) {
  std::printf("%*s<%s>\n", indent, "", name);
  print_element(indent + 2, "numerator", value.num);
  print_element(indent + 2, "denominator", value.den);
  std::printf("%*s</%s>\n", indent, "", name);
}

// The film's own tag comes first, and a missing one gives an empty string. Upper and lower case in
// the name make no difference to `av_dict_get`.
std::string tag(const AVFormatContext* film, const char* name) {
  const AVDictionaryEntry* entry = av_dict_get(film->metadata, name, nullptr, 0);
  // In Ogg files the streams have the film's tags; elsewhere a stream's title is that of a track.
  if (film->iformat->name == std::string_view("ogg")) {
    // Ends at the first stream that has the tag.
    for (unsigned i = 0; !entry && i < film->nb_streams; ++i) {
      entry = av_dict_get(film->streams[i]->metadata, name, nullptr, 0);
    }
  }
  return entry ? entry->value : "";
}

/// For a year of "2008-05-01" and a track of "3/12".
void print_number_tag(const AVFormatContext* film, const char* element, const char* name) {
  const std::string text = tag(film, name);
  int number = 0;
  // Reading stops at the first character that is no digit, which leaves 2008 and 3. Without a
  // number at the start, 0 remains and the element is left out.
  std::from_chars(text.data(), text.data() + text.size(), number);
  if (number != 0) print_element(2, element, number);
}

std::string description(const AVStream* stream) {
  // `avcodec_string` describes a codec context, not the parameters a stream has. This one is
  // filled only for that and never opened; if filling it fails, the text stays empty.
  AVCodecContext* context = avcodec_alloc_context3(nullptr);
  char text[81] = "";
  if (avcodec_parameters_to_context(context, stream->codecpar) >= 0) {
    avcodec_string(text, sizeof text, context, 0);
  }
  avcodec_free_context(&context);
  return text;
}

// Prints the line about sound or video first, as an element beside the stream's own and not within
// it. Streams of other types, such as subtitles, have no such line.
void print_stream(AVFormatContext* film, AVStream* stream) {
  const AVCodecParameters& codec = *stream->codecpar;
  const char* type = "unknown";
  if (codec.codec_type == AVMEDIA_TYPE_AUDIO) {
    type = "audio";
    print_element(2, type, description(stream));
  } else if (codec.codec_type == AVMEDIA_TYPE_VIDEO) {
    type = "video";
    print_element(2, type, description(stream));
  } else if (codec.codec_type == AVMEDIA_TYPE_DATA) {
    type = "data";
  }
  std::printf("  <stream id=\"%d\" type=\"%s\">\n", stream->index, type);
  const std::string decoder = decoder_name(stream);
  print_element(4, "codec", decoder.empty() ? "unknown" : decoder);
  // Counted in the time base that follows, not in microseconds as for the whole film: 955 units of
  // 1/10 second are 95.5 seconds.
  print_element(4, "duration", known(stream->duration));
  print_element(4, "timebase", stream->time_base);
  print_element(4, "timerate", rate_text(av_inv_q(stream->time_base)));
  print_element(4, "bitrate", codec.bit_rate);
  // Only some formats have stream numbers of their own that are worth showing, and FFmpeg marks
  // these with a flag.
  if (film->iformat->flags & AVFMT_SHOW_IDS)
    std::printf("    <formatid>0x%x</formatid>\n", stream->id);
  // This asks only for a width, so a cover picture gets these elements too, although `is_film`
  // rejects it.
  if (codec.width != 0) {
    print_element(4, "width", codec.width);
    print_element(4, "height", codec.height);
    const AVRational aspect = av_guess_sample_aspect_ratio(film, stream, nullptr);
    // An unknown ratio is left out here, whereas the CSV line prints it.
    if (aspect.num != 0 && aspect.den != 0) print_element(4, "sampleaspect", aspect);
    print_element(4, "framerate", rate_text(av_guess_frame_rate(film, stream, nullptr)));
    print_element(4, "pixelformat", pixel_format(stream));
  }
  // These two are 0 for streams without sound.
  if (codec.ch_layout.nb_channels != 0) print_element(4, "channels", codec.ch_layout.nb_channels);
  if (codec.sample_rate != 0) print_element(4, "samplerate", codec.sample_rate);
  std::puts("  </stream>");
}

void print_xml(AVFormatContext* film, const char* path) {
  std::puts(
      "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
      "<!DOCTYPE av PUBLIC \"-//ffmpeg//AV file info//EN\" \"avinfo.dtd\">\n"
      "<av>\n"
      "  <xmlversion>0.2</xmlversion>");
  // The name as it was typed, without the "file:" that `open_film` may put before it.
  print_element(2, "filename", path);
  print_element(2, "length", seconds(film));
  print_element(2, "duration", known(film->duration));
  print_element(2, "avtimebase", AV_TIME_BASE);
  print_element(2, "time", time_text(film));
  print_element(2, "bitrate", film->bit_rate);
  // Some formats do their own reading and have no `pb`, and a stream may not know its size, which
  // gives a negative number. Both are shown as 0.
  print_element(2, "size", film->pb ? std::max<int64_t>(avio_size(film->pb), 0) : 0);
  print_element(2, "startoffset", known(film->start_time));
  print_element(2, "title", tag(film, "title"));
  print_element(2, "copyright", tag(film, "copyright"));
  print_element(2, "author", tag(film, "artist"));
  print_element(2, "album", tag(film, "album"));
  print_element(2, "comment", tag(film, "comment"));
  print_number_tag(film, "year", "date");
  print_number_tag(film, "track", "track");
  print_element(2, "genre", tag(film, "genre"));
  print_element(2, "muxrate", 0);  // FFmpeg doesn't tell it any more
  print_element(2, "streams", film->nb_streams);
  // Lists all streams, while the text and CSV forms pass over those that are no film.
  for (AVStream* const stream : std::span(film->streams, film->nb_streams)) {
    print_stream(film, stream);
  }
  std::puts("</av>");
}

}  // namespace

// Reads the options, opens the one film named and prints it in the chosen form. Long options yield
// the letters of the short ones, so the switch needs to know only letters, and the letter becomes
// the mode. If several forms are asked for, the last one wins; without any it is XML.
int main(int argc, char** argv) {
  constexpr option LONG_OPTIONS[] = {{"version", no_argument, nullptr, 'V'},
                                     {"xml", no_argument, nullptr, 'x'},
                                     {"time", no_argument, nullptr, 't'},
                                     {"duration", no_argument, nullptr, 't'},
                                     {"text", no_argument, nullptr, 'v'},
                                     {"csv", no_argument, nullptr, 'c'},
                                     {nullptr, 0, nullptr, 0}};
  int mode = 'x';
  for (int option; (option = getopt_long(argc, argv, "hxvctV", LONG_OPTIONS, nullptr)) != -1;) {
    switch (option) {
      case 'h':
        usage(argv[0], 0);
      case 'V':
        std::printf("%s version 0.4.0.rc3\ncompiled with LIBAVFORMAT_BUILD 0x%x = %i\n", argv[0],
                    LIBAVFORMAT_BUILD, LIBAVFORMAT_BUILD);
        return 0;
      // `getopt_long` has already printed what was wrong with the option.
      case '?':
        usage(argv[0], 1);
      default:
        mode = option;
    }
  }
  // `optind` is now the index of the first argument that is no option. Exactly one must remain, so
  // no film and two films both lead to the usage text.
  if (optind + 1 != argc) usage(argv[0], 1);

  // Set before the film is opened, or FFmpeg's own messages would mix with those printed here.
  av_log_set_level(AV_LOG_QUIET);
  const Film film = open_film(argv[optind]);
  switch (mode) {
    case 't':
      // Without a newline, which scripts that read the number must expect.
      std::printf("%" PRId64, seconds(film.get()));
      break;
    case 'v':
      print_text(film.get());
      break;
    case 'c':
      print_csv(film.get());
      break;
    default:
      print_xml(film.get(), argv[optind]);
  }
  // Output is buffered, so a full disk may show only when it is flushed. Without this check the
  // program would end with status 0 although its output was lost.
  if (std::fflush(stdout) != 0) fail("%s: standard output: %m\n", argv[0]);
}
