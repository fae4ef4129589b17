/* The Talvo SDK for C programs. */
#ifndef TALVO_TALVO_H
#define TALVO_TALVO_H

#define TALVO_API __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

/* What a status number that any function returned means. The text is never freed. */
TALVO_API const char* talvo_status_message(int status);

#ifdef __cplusplus
}
#endif

#endif
