/*
 * Keeps a list of points that is filled through numbered parameters, and value() draws the line
 * between the two points around the present position. Parameter 1 sets the number of points; after
 * it each point has an even number for its position and the next odd one for its value.
 */
#include "operators/generic-linear-envelope.h"

#include <algorithm>

#include "base/vmr-logger.h"
#include "operators/envelope-points.h"
#include "operators/parameter-table.h"

constexpr MODULE_LOG Log("generic-linear-envelope");

void GENERIC_LINEAR_ENVELOPE::set_parameter(int param, float value) {
  if (param == 1) {
    // New points start at position 0 with value 0, and a smaller count drops the last ones. The
    // names have to follow the count.
    points_.resize(std::clamp(whole_number(value), 0, kMaxEnvelopePoints));
    parameter_names_ = envelope_parameter_names("point_count", static_cast<int>(points_.size()));
  } else if (param > 1 && param / 2 <= static_cast<int>(points_.size())) {
    // Parameters 4 and 5 both lead to index 1, the second point.
    Point& point = points_[param / 2 - 1];
    (param % 2 == 0 ? point.position : point.value) = value;
  }
}

float GENERIC_LINEAR_ENVELOPE::get_parameter(int param) const {
  if (param == 1) return static_cast<float>(points_.size());
  // Parameter 0 needs the first test: its half, 0, would pass the second and lead to index -1.
  if (param < 1 || param / 2 > static_cast<int>(points_.size())) return 0;
  const Point& point = points_[param / 2 - 1];
  return param % 2 == 0 ? point.position : point.value;
}

void GENERIC_LINEAR_ENVELOPE::init() {
  initialized_ = true;
  Log(VMR_LOGGER::INFO, "Envelope created.");
}

double GENERIC_LINEAR_ENVELOPE::value() {
  if (points_.empty()) return 0;
  const double now = position_in_seconds();
  if (!initialized_ || now < points_.front().position) return points_.front().value;

  // The point found lies after now and the one before it doesn't, so the division below is never
  // by 0. Two points at one position make a jump.
  const auto to = std::find_if(points_.begin() + 1, points_.end(),
                               [&](const Point& point) { return now < point.position; });
  if (to == points_.end()) return points_.back().value;
  const auto from = to - 1;
  // Between 0.2 at 1 s and 0.6 at 3 s, 1.5 s gives (0.5 * 0.6 + 1.5 * 0.2) / 2 = 0.3.
  return ((now - from->position) * to->value + (to->position - now) * from->value) /
         (to->position - from->position);
}
