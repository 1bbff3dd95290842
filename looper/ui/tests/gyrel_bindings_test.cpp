/*
 * Sends inputs written as text through an input matrix and compares the events that come out,
 * which the text helper joins with " | ". Each matrix is built from a few XML declarations and
 * bindings. An input that no binding takes comes back as "echo" and the input itself, so the tests
 * can tell it from one that was consumed. Variables keep their values from one Send to the next,
 * and several tests read them back as expressions to see what a binding did.
 */
#include "looper/ui/gyrel_bindings.h"

#include <gtest/gtest.h>
#include <libxml/parser.h>

#include <string>

#include "looper/core/gyrel_config.h"
#include "looper/events/tests/audio_period_watch.h"
#include "looper/ui/tests/text_events.h"

namespace {

/// An input matrix with these declarations and bindings.
struct Matrix {
  // The content has to be well-formed XML, since the root element is used at once. Elements are
  // created in the order of the text, so the variables of kVariables exist before the bindings
  // that are appended to them.
  explicit Matrix(const std::string& content) {
    const std::string text = "<events>" + content + "</events>";
    xmlDoc* const document = xmlReadMemory(text.data(), text.size(), nullptr, nullptr, 0);
    for (xmlNode* node = xmlDocGetRootElement(document)->children; node; node = node->next) {
      // The first letter is enough to tell a declare from a binding. The white space between
      // elements arrives as nodes named "text", which match neither letter and are passed over.
      if (node->name[0] == 'd') im.CreateVariable(*node);
      if (node->name[0] == 'b') im.CreateBinding(*node);
    }
    // The tests send their events after this point, so a variable or binding that still pointed
    // into the XML tree would read freed memory.
    xmlFreeDoc(document);
    events.Follow(im);
  }

  // The expression is parsed anew on each call and evaluated without an event, so it shows the
  // variables as the last Send left them.
  std::string Value(const std::string& expression) {
    return im.ParseExpression(expression).Evaluate(nullptr).GetText();
  }

  // The order matters: im is built from events.app and settings, so both must be declared before
  // it, and they also outlive it.
  TextEvents events;
  GyrConfig settings;
  InputMatrix im{events.app, settings};
};

// "whole" is declared twice and the later value counts, so whole+1 is 9 and not 8. "wrong" has a
// type that isn't known. "byte" starts at 100 so that doubling it leaves the range of a signed
// char.
constexpr char kVariables[] = R"(<declare var="whole" type="int" init="7"/>
                                 <declare var="half" type="float" init=".5"/>
                                 <declare var="byte" type="char" init="100"/>
                                 <declare var="notes" type="range" init="10>20"/>
                                 <declare var="whole" type="int" init="8"/>
                                 <declare var="wrong" type="double"/>)";

TEST(BindingsTest, Calculates) {
  Matrix matrix(kVariables);
  // Operators have no precedence and work from left to right: 1+2*3 is (1+2)*3 = 9. A division
  // gives a float even for two integers, and dividing by zero leaves the left side, so whole/0
  // stays 8. A char wraps: 100+100 = 200, and 200-256 = -56. Adding to a range moves both its
  // ends, and an unknown name counts as 0.
  const std::pair<const char*, const char*> cases[] = {
      {"1+2*3", "9"},       {"7/2", "3.50"},  {"-1", "-1"},         {"2.5", "2.50"},
      {"3>7", "3>7"},       {"", "0"},        {"whole+1", "9"},     {"half*whole", "4.00"},
      {"byte+byte", "-56"}, {" 4 5", "4"},    {"notes+8", "18>28"}, {"whole/0", "8"},
      {"unknown+5", "5"},   {"5/wrong", "5"},
  };
  for (const auto& [text, value] : cases) EXPECT_EQ(matrix.Value(text), value) << text;
}

TEST(BindingsTest, FindsTheBinding) {
  // A digit after "key=" means that character, so key=1 fits code 49, while key=whole compares
  // with the number 8. Key 97 fits three bindings: those with a condition go before the one
  // without, and the earlier of them wins. An unknown output is skipped, but the gap at output3
  // ends the list before output4. An unknown word in a condition keeps the binding from matching,
  // while one in the parameters is merely dropped.
  const struct {
    const char* bindings;
    const char* input;
    const char* sent;
  } cases[] = {
      // Conditions
      {R"(<binding input="key" conditions="key=space and keydown=1" output="tap-pulse"/>)",
       "key key=32 keydown=1", "tap-pulse"},
      {R"(<binding input="key" conditions="key=space and keydown=1" output="tap-pulse"/>)",
       "key key=32", "echo key key=32"},
      {R"(<binding input="key" conditions="key=1" output="tap-pulse"/>)", "key key=49",
       "tap-pulse"},
      {R"(<binding input="key" conditions="whole=0>8 and key=whole" output="tap-pulse"/>)",
       "key key=8", "tap-pulse"},
      {R"(<binding input="midikey" output="tap-pulse"/>)", "midikey midichannel=5", "tap-pulse"},
      {R"(<binding input="midikey" conditions="midichannel=-1" output="tap-pulse"/>)",
       "midikey midichannel=-1", "tap-pulse"},
      {R"(<binding input="midicontroller" conditions="controlnum=20>27" output="tap-pulse"/>)",
       "midicontroller controlnum=25", "tap-pulse"},
      {R"(<binding input="midicontroller" conditions="controlnum=127" output="tap-pulse"/>)",
       "midicontroller", "echo midicontroller"},
      // Which one of several
      {R"(<binding input="key" output="tap-pulse"/>
          <binding input="key" conditions="key=a" output="erase-all-loops"/>
          <binding input="key" conditions="key=a" output="exit-gyrelle"/>)",
       "key key=97", "erase-all-loops"},
      // Several outputs, some of them wrong
      {R"(<binding input="key" output="tap-pulse" output1="no-such" output2="tap-pulse"
                   parameters2="pulse=2" output4="exit-gyrelle"/>)",
       "key", "tap-pulse | tap-pulse pulse=2"},
      {R"(<binding input="key" output1="tap-pulse"/>)", "key", "tap-pulse"},
      {R"(<binding input="key" output="no-such"/>)", "key key=1", "echo key key=1"},
      {R"(<binding input="tap-pulse" output="exit-gyrelle"/>)", "key", "echo key"},
      // The input itself
      {R"(<binding input="key" echo="1" output="tap-pulse"/>)", "key", "tap-pulse | echo key"},
      {R"(<binding input="go-sub" conditions="sub=1" echo="1" output="tap-pulse"/>)",
       "go-sub sub=1", "tap-pulse"},
      {"", "go-sub sub=1", ""},
      // Words that nobody knows
      {R"(<binding input="key" conditions="keydown=1 and kye=a" output="erase-all-loops"/>)",
       "key keydown=1", "echo key keydown=1"},
      {R"(<binding input="key" conditions="key=spcae" output="erase-all-loops"/>)", "key",
       "echo key"},
      {R"(<binding input="key" output="trigger-loop" parameters="vol=lots and valume=2"/>)", "key",
       "trigger-loop"},
  };
  for (const auto& [bindings, input, sent] : cases) {
    // Every row gets a matrix of its own, so no variable or binding carries over to the next row.
    EXPECT_EQ(Matrix(std::string(kVariables) + bindings).events.Send(input), sent) << bindings;
  }
}

TEST(BindingsTest, SetsParameters) {
  Matrix matrix(std::string(kVariables) + R"(
      <binding input="midicontroller" output="go-sub"
               parameters="sub=3 and param1=controlval-1 and param2=controlval/100"
               output1="trigger-loop" parameters1="loopid=whole"/>
      <binding input="go-sub" conditions="sub=3 and param1=49"
               output="trigger-loop" parameters="loopid=param1+1*2 and vol=param2 and
                                                 overdubfeedback=half"
               output1="set-variable" parameters1="var=whole and value=param2*10"/>)");
  // With 50, param1 is 49 and param2 is 0.50, so the subroutine runs: loopid is (49+1)*2 = 100,
  // and whole becomes 0.50*10 = 5. It finishes before the caller's next output, which therefore
  // already sees whole as 5.
  EXPECT_EQ(matrix.events.Send("midicontroller controlval=50"),
            "trigger-loop loopid=100 vol=0.50 overdubfeedback=0.50 | trigger-loop loopid=5");
  // Now param1 is 50 and the subroutine's condition fails. Only the caller's second output is
  // left, with the 5 from before.
  EXPECT_EQ(matrix.events.Send("midicontroller controlval=51"), "trigger-loop loopid=5");
}

TEST(BindingsTest, ChangesVariables) {
  Matrix matrix(R"(
      <declare var="knob" type="int" init="50"/>
      <declare var="mode" type="char" init="1"/>
      <binding input="midicontroller" output="set-variable"
               parameters="var=knob and value=controlval and maxjumpcheck=1 and maxjump=10"/>
      <binding input="key" output="toggle-variable" parameters="var=mode and maxvalue=2"/>
      <binding input="joybutton" output="adjust-midi-transpose" parameters="adjust=button"/>)");
  // From 50 to 70 is a jump of 20, more than maxjump, so the value is refused. The 55 below is a
  // jump of 5 and is taken.
  matrix.events.Send("midicontroller controlval=70");
  EXPECT_EQ(matrix.Value("knob"), "50");
  matrix.events.Send("midicontroller controlval=55");
  EXPECT_EQ(matrix.Value("knob"), "55");

  // The toggle counts up to maxvalue and then starts again at 0: 1, 2, 0.
  matrix.events.Send("key");
  EXPECT_EQ(matrix.Value("mode"), "2");
  matrix.events.Send("key");
  EXPECT_EQ(matrix.Value("mode"), "0");

  matrix.events.Send("joybutton button=7");
  matrix.events.Send("joybutton button=-12");
  // Adjustments add up: 7 - 12 = -5.
  EXPECT_EQ(matrix.settings.transpose, -5);

  // What belongs to the program is only shown.
  const Relaxed<int32_t> field = 12;
  // Linking replaces the declared variable of the same name. The 13 sent next is within the
  // allowed jump from 12, so it is the link and not maxjump that keeps the value at 12.
  matrix.im.LinkSystemVariable("knob", field);
  matrix.events.Send("midicontroller controlval=13");
  EXPECT_EQ(matrix.Value("knob"), "12");
}

// Subroutines that call one another run on the stack of the thread that brings the input.
TEST(BindingsTest, EndsEveryChain) {
  // The subroutine calls itself three times over, which without a limit would never return. The
  // expected ending shows that the outputs after a cut chain still run, the caller's own last.
  Matrix matrix(R"(
      <binding input="key" output="go-sub" output1="tap-pulse" parameters1="pulse=1"/>
      <binding input="go-sub" output="go-sub" output1="go-sub" output2="go-sub"
               output3="tap-pulse"/>)");
  std::string sent;
  Thread midi;
  ASSERT_TRUE(midi.Start("TEST", 0x10000, [&] { sent = matrix.events.Send("key"); }));
  // The thread writes to "sent" by reference, so it has to be finished before the string is read.
  midi.Join();
  EXPECT_TRUE(sent.ends_with("tap-pulse | tap-pulse pulse=1"));
}

TEST(BindingsTest, ASubroutineReachesEveryPlace) {
  // With sub=1 the second binding doesn't fit, so the open one below runs and calls go-sub 32
  // times with sub=2. Those calls go to the binding with the condition; otherwise the open one
  // would call itself.
  std::string bindings = R"(
      <binding input="key" output="go-sub" parameters="sub=1"/>
      <binding input="go-sub" conditions="sub=2" output="tap-pulse" parameters="pulse=param1"/>
      <binding input="go-sub")";
  for (int i = 1; i <= 32; ++i) {
    const std::string n = std::to_string(i);
    bindings += " output" + n + "='go-sub' parameters" + n + "='sub=2 and param1=" + n + "'";
  }
  EXPECT_TRUE(Matrix(bindings + "/>").events.Send("key").ends_with("tap-pulse pulse=32"));
}

// In the audio thread, where nothing else is allowed, but keys must not wait for the heap either.
TEST(BindingsTest, NeitherAllocatesNorWaits) {
  Matrix matrix(std::string(kVariables) + R"(
      <binding input="midiclock" output="go-sub" parameters="sub=1 and param1=whole*2"
               output1="show-debug-info" parameters1="show=1"
               output2="set-variable" parameters2="var=byte and value=byte+1"
               output3="toggle-variable" parameters3="var=byte and maxvalue=110"
               output4="set-variable" parameters4="var=byte and value=byte+1"/>
      <binding input="key" conditions="key=a and half=0>1" output="go-sub" parameters="sub=1"/>
      <binding input="go-sub" conditions="sub=1" output="trigger-loop"
               parameters="loopid=param1+whole and overdubfeedback=half"/>)");
  matrix.settings.showdebug = 1;
  for (const char* const input : {"midiclock", "key key=97", "key key=98"}) {
    // Making the event allocates, so it happens before the period begins.
    const std::unique_ptr<Event> event = TextEvents::Make(input);
    // The answer is dropped: this call is there to clear what was counted earlier, so that the
    // check below concerns this input alone.
    AudioPeriodFaults();
    {
      const AudioPeriod period;
      matrix.im.ReceiveEvent(*event, nullptr);
    }
    EXPECT_EQ(AudioPeriodFaults(), 0) << input;
  }
  // Only midiclock changes the byte, three times by one: 101, 102 by the toggle, which is still
  // below its 110, and 103.
  EXPECT_EQ(matrix.Value("byte"), "103");
}

// The cast to a key event relies on the matrix offering nothing but keys to a hook, which the
// midikey in the test below passes by.
struct Typing : EventHook {
  explicit Typing(InputMatrix& matrix) : im(matrix) {}

  /// Takes every key; the return key ends it.
  bool HookEvent(Event& ev, EventProducer*) override {
    // The hook takes itself out while the matrix is still calling it, and the return key counts as
    // taken all the same.
    if (static_cast<KeyInputEvent&>(ev).keysym == 13) im.RemoveEventHook(*this);
    return true;
  }

  InputMatrix& im;
};

TEST(BindingsTest, LetsOneHookTakeTheKeys) {
  Matrix matrix(R"(<binding input="key" output="tap-pulse"/>)");
  Typing first(matrix.im), second(matrix.im);
  EXPECT_TRUE(matrix.im.AddEventHook(first));
  EXPECT_FALSE(matrix.im.AddEventHook(second));
  // Removing a hook that was never accepted must leave the first one in place, as the next key
  // shows.
  matrix.im.RemoveEventHook(second);
  EXPECT_EQ(matrix.events.Send("key key=97"), "");
  EXPECT_EQ(matrix.events.Send("midikey"), "echo midikey");
  EXPECT_EQ(matrix.events.Send("key key=13"), "");
  EXPECT_EQ(matrix.events.Send("key key=97"), "tap-pulse");
}

}  // namespace
