// What the editor shows and lets its user change: where each field stands, on the screen and in the
// voice, and where the cursor goes from it.
#pragma once

#include <array>
#include <cstdint>
#include <limits>

#include "tools/opvoicer/voice.h"

enum FieldKind : uint8_t {
  NAME_FIELD = 1,
  PERCENT,
  EIGHT,
  FREQUENCY_MODE,
  COARSE,
  FINE,
  CENTRED,
  FOUR,
  DIAGRAM,
  CURVE,
  KEY,
  KEY_OF_C,
  SWITCH,
  WAVE,
};

/// The largest value of each kind.
constexpr uint8_t vtypemax[] = {0, 0, 99, 7, 1, 31, 99, 14, 3, 31, 3, 99, 48, 1, 5};

struct Field {
  FieldKind kind;
  uint8_t offset;  ///< in the unpacked voice
  uint8_t column, row;
  uint8_t up, down;  ///< indexes of fields
};
static_assert(sizeof(Field) == 6);

constexpr int FIELDS = 146;

/// In the order in which Left and Right go through them.
constexpr std::array<Field, FIELDS> veParm = [] {
  std::array<Field, FIELDS> fields{};
  int count = 0;
  const auto add = [&](FieldKind kind, int offset, int column, int row) {
    fields[count++] = {kind,
                       static_cast<uint8_t>(offset),
                       static_cast<uint8_t>(column),
                       static_cast<uint8_t>(row),
                       0,
                       0};
  };
  const auto add_envelope = [&](int rates, int levels, int row) {
    for (int i = 0; i < 4; ++i) {
      add(PERCENT, rates + i, 5 + 7 * i, row);
      add(PERCENT, levels + i, 8 + 7 * i, row);
    }
  };

  add(NAME_FIELD, NAME, 31, 0);
  for (int number = 1; number <= OPERATORS; ++number) {
    const int block = OperatorBlock(number), row = number + 3;
    add_envelope(block + RATES, block + LEVELS, row);
    add(EIGHT, block + RATE_SCALING, 33, row);
    add(FREQUENCY_MODE, block + OSCILLATOR_MODE, 36, row);
    add(COARSE, block + FREQUENCY_COARSE, 38, row);
    add(FINE, block + FREQUENCY_FINE, 41, row);
    add(CENTRED, block + DETUNE, 44, row);
    add(PERCENT, block + OUTPUT_LEVEL, 54, row);
    add(EIGHT, block + VELOCITY_SENSITIVITY, 58, row);
    add(FOUR, block + AMPLITUDE_SENSITIVITY, 60, row);
  }
  add_envelope(PITCH_RATES, PITCH_LEVELS, 10);
  add(DIAGRAM, ALGORITHM, 48, 11);
  add(PERCENT, LFO_SPEED, 35, 12);
  add(EIGHT, FEEDBACK, 49, 12);
  for (int number = 1; number <= OPERATORS; ++number) {
    const int block = OperatorBlock(number), row = number + 12;
    add(CURVE, block + LEFT_CURVE, 5, row);
    add(PERCENT, block + LEFT_DEPTH, 10, row);
    add(KEY, block + BREAK_POINT, 13, row);
    add(CURVE, block + RIGHT_CURVE, 18, row);
    add(PERCENT, block + RIGHT_DEPTH, 23, row);
    switch (row) {
      case 13:
        add(PERCENT, LFO_DELAY, 35, row);
        add(KEY_OF_C, TRANSPOSE, 46, row);
        break;
      case 14:
        add(PERCENT, LFO_PITCH_DEPTH, 35, row);
        add(SWITCH, OSCILLATOR_SYNC, 47, row);
        break;
      case 15:
        add(PERCENT, LFO_AMPLITUDE_DEPTH, 35, row);
        break;
      case 16:
        add(SWITCH, LFO_SYNC, 34, row);
        break;
      case 17:
        add(WAVE, LFO_WAVE, 34, row);
        break;
      case 18:
        add(EIGHT, PITCH_SENSITIVITY, 36, row);
        break;
    }
  }

  // Up and Down go to the nearest field, from the screen's end to its beginning, too. A row counts
  // as much as three columns, so that the cursor stays in its column but doesn't skip short rows.
  constexpr int ROWS = 19;
  const auto nearest = [&](const Field& from, int direction) {
    int best = 0, shortest = std::numeric_limits<int>::max();
    for (int i = 0; i < FIELDS; ++i) {
      const int rows = (direction * (fields[i].row - from.row) + ROWS) % ROWS;
      const int columns = fields[i].column - from.column;
      const int distance = (columns < 0 ? -columns : columns) + 3 * rows;
      if (rows > 0 && distance < shortest) {
        best = i;
        shortest = distance;
      }
    }
    return static_cast<uint8_t>(best);
  };
  for (Field& field : fields) {
    field.up = nearest(field, -1);
    field.down = nearest(field, 1);
  }
  return fields;
}();
// From the name down to level 4 of operator 1, and up to the last field; from rate 1 of operator 1
// up to the left curve of operator 6.
static_assert(veParm[0].down == 8 && veParm[0].up == 145 && veParm[1].up == 140);
