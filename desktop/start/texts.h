#pragma once

/// The program's texts in the string table.
enum TextId { USAGE = 101, LICENCE = 102, START_FAILURE = 103 };
