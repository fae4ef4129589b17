/* What ../convert.cpp does, in plain C: logs in with an API key and takes the noise out of speech, one frame
   at a time.

     TALVO_API_KEY=... convert_c STORAGE MODELS < before.f32 > after.f32

   STORAGE is a folder for the SDK's data, MODELS the one with the model files. The samples are mono 32-bit
   floats at 16 kHz, as `sox before.wav -t f32 -r 16000 -c 1 -` writes them. */
#include <stdio.h>
#include <stdlib.h>
#include <threads.h>

#include "talvo/talvo.h"

enum { RATE = 16000, FRAME = RATE / 100 };
enum { SILENT_FRAMES = 100 }; /* at most, after the last input */

/* Whether the call succeeded. Tells what went wrong. */
static bool ok(int status, const char* call) {
  if (status != TALVO_OK) fprintf(stderr, "convert_c: %s: %s\n", call, talvo_status_message(status));
  return status == TALVO_OK;
}

static bool log_in(talvo_sdk* sdk, const char* api_key) {
  talvo_sdk_result* login;
  if (!ok(talvo_sdk_activate_api_key(sdk, api_key, &login), "login")) return false;
  const bool success = login->success;
  if (!success) fprintf(stderr, "convert_c: login: %s\n", login->message);
  talvo_sdk_result_free(login);
  return success;
}

static talvo_processor* create_noise_cancellation(talvo_sdk* sdk) {
  talvo_processor_attributes attributes = talvo_processor_attributes_default();
  attributes.audio_attributes.sampling_rate = RATE;
  attributes.audio_attributes.model_name = "nc";
  attributes.audio_attributes.cloud_inferencing = false; /* on this machine */
  talvo_processor* processor;
  ok(talvo_sdk_create_audio_processor(sdk, &attributes, &processor), "processor");
  return processor;
}

/* A call has a steady pace, and the SDK counts on it. Here a pause between frames makes it. After the last input
   silence brings out the rest. */
static bool convert(talvo_processor* processor) {
  const struct timespec frame_time = {.tv_nsec = 10 * 1000 * 1000};
  size_t awaited = 0; /* samples */
  for (int silent = 0; silent == 0 || (awaited > 0 && silent < SILENT_FRAMES);) {
    float samples[FRAME] = {0};
    const size_t count = fread(samples, sizeof *samples, FRAME, stdin);
    awaited += count;
    if (count == 0) ++silent;
    const talvo_audio_frame spoken = {samples, FRAME};
    talvo_audio_frame converted;
    if (!ok(talvo_processor_process_frame(processor, &spoken, &converted), "frame")) return false;
    fwrite(converted.samples, sizeof *converted.samples, converted.frame_count, stdout);
    awaited -= converted.frame_count < awaited ? converted.frame_count : awaited;
    thrd_sleep(&frame_time, NULL);
  }
  return true;
}

int main(int argc, char** argv) {
  const char* api_key = getenv("TALVO_API_KEY");
  if (argc != 3 || !api_key) {
    fprintf(stderr, "usage: TALVO_API_KEY=... convert_c STORAGE MODELS\n");
    return EXIT_FAILURE;
  }
  talvo_init_params params = talvo_init_params_default();
  params.storage_dir = argv[1];
  params.models_dir = argv[2];
  talvo_sdk* sdk;
  if (!ok(talvo_sdk_create(&params, &sdk), "start")) return EXIT_FAILURE;

  bool success = false;
  if (log_in(sdk, api_key)) {
    talvo_processor* processor = create_noise_cancellation(sdk);
    if (!processor) fprintf(stderr, "convert_c: see the log in %s/logs\n", params.storage_dir);
    success = processor && convert(processor);
    talvo_processor_destroy(processor);
  }
  talvo_sdk_destroy(sdk);
  return success ? EXIT_SUCCESS : EXIT_FAILURE;
}
