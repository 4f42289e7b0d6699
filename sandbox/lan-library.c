/*
 * A sample of the LAN library. It looks at no network, but it calls back as a real one would: from its own threads.
 *   start_discovery  returns at once and then reports two boxes
 *   stop_discovery   calls back during the call
 *   set_headers      calls back from a thread and waits for it; with "wait_for":"FILE" in the request it first
 *                    hangs until that file exists
 */
#include <pthread.h>
#include <stdio.h>
#include <string.h>
#include <unistd.h>

typedef void (*lan_cb)(const char *callback_name, const char *json);

static const char *BOXES[] = {
    "{\"name\":\"客厅的盒子\",\"websocket_url\":\"ws://192.0.2.10:19798\"}",
    "{\"name\":\"书房的盒子\",\"websocket_url\":\"ws://192.0.2.11:19798\"}",
};

static void *discover(void *callback) {
  for (int box = 0; box < 2; box++) {
    usleep(20000);
    ((lan_cb)callback)("", BOXES[box]);
  }
  return NULL;
}

static void *answer_headers(void *callback) {
  ((lan_cb)callback)("", "{\"type\":\"res\",\"ok\":true}");
  return NULL;
}

static void hang_if_asked(const char *request) {
  const char *member = strstr(request, "\"wait_for\":");
  char file[1024];
  if (!member || sscanf(member, "\"wait_for\":\"%1023[^\"]", file) != 1) return;
  while (access(file, F_OK) != 0) usleep(10000);
}

int lan_invoke(const char *request, lan_cb callback) {
  pthread_t thread;
  if (strstr(request, "\"function_name\":\"start_discovery\"")) {
    return pthread_create(&thread, NULL, discover, (void *)callback) || pthread_detach(thread);
  }
  if (strstr(request, "\"function_name\":\"stop_discovery\"")) {
    callback("", "{\"stopped\":true}");
    return 0;
  }
  if (strstr(request, "\"function_name\":\"set_headers\"")) {
    hang_if_asked(request);
    return pthread_create(&thread, NULL, answer_headers, (void *)callback) || pthread_join(thread, NULL);
  }
  callback("", NULL);
  return -1;
}
