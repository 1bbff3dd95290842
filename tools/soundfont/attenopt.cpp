// build/lib/attenopt.o, for outside SoundFont tools: the options that they share.

#include <cstddef>
#include <cstdint>
#include <cstdio>

extern "C" {

#pragma pack(push, 4)
/// Only the tools know what the fields with a number mean.
struct awe_option_record {
  int32_t field_1, field_2, field_3, field_4, field_5;
  double attenuation_sensitivity;
  int32_t default_attenuation;
  int32_t field_8;
  double field_9;
  int32_t field_10;
};
#pragma pack(pop)
static_assert(sizeof(awe_option_record) == 48);
static_assert(offsetof(awe_option_record, attenuation_sensitivity) == 20);
static_assert(offsetof(awe_option_record, field_9) == 36);

awe_option_record awe_option = {0, -1, 0, 0, 70, 10.0, 32, 0, 50.0, 0};

int32_t awe_calc_def_atten(double sensitivity) {
  if (!(sensitivity > 0)) {
    std::fprintf(stderr, "calc_def_atten: illegal sense %g\n", sensitivity);
    return 0;
  }
  const double attenuation = 35.55 - 35.55 / sensitivity;
  return attenuation > INT32_MIN ? static_cast<int32_t>(attenuation) : INT32_MIN;
}

int32_t awe_init_option() {
  awe_option.default_attenuation = awe_calc_def_atten(awe_option.attenuation_sensitivity);
  return awe_option.default_attenuation;
}

}  // extern "C"
