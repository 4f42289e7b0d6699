// Asks macOS which application opens a file, and can first make ours the default for the file's type.
//
//   default-opener query|set FILE APPLICATION.app
//
// Prints one line of JSON. Exits with 0 when the system names an application, else with 1.
#import <AppKit/AppKit.h>
#include <stdio.h>
#include <string.h>

static int answer(BOOL known, BOOL isDefault) {
  printf("{\"known\":%s,\"isDefault\":%s}\n", known ? "true" : "false", isDefault ? "true" : "false");
  return known ? 0 : 1;
}

static NSURL *fileURL(const char *path) {
  return [NSURL fileURLWithFileSystemRepresentation:path isDirectory:NO relativeToURL:nil];
}

// Waits as long as the system asks the user. Its error is ignored, because the caller reads the result back.
static BOOL requestDefault(NSURL *application, NSURL *file) {
  if (@available(macOS 12.0, *)) {
    dispatch_semaphore_t finished = dispatch_semaphore_create(0);
    [NSWorkspace.sharedWorkspace setDefaultApplicationAtURL:application
                               toOpenContentTypeOfFileAtURL:file
                                          completionHandler:^(NSError *error) {
                                            dispatch_semaphore_signal(finished);
                                          }];
    // A run loop without any source would return at once, and this loop would spin.
    [NSRunLoop.mainRunLoop addPort:[NSPort port] forMode:NSDefaultRunLoopMode];
    while (dispatch_semaphore_wait(finished, DISPATCH_TIME_NOW) != 0)
      [NSRunLoop.mainRunLoop runUntilDate:[NSDate dateWithTimeIntervalSinceNow:0.05]];
    return YES;
  }
  return NO;
}

int main(int argc, const char *argv[]) {
  @autoreleasepool {
    if (argc != 4 || !*argv[2] || !*argv[3]) return answer(NO, NO);
    NSURL *file = fileURL(argv[2]);
    NSURL *application = fileURL(argv[3]).URLByResolvingSymlinksInPath;
    if (![NSFileManager.defaultManager fileExistsAtPath:file.path]) return answer(NO, NO);
    if (![application.pathExtension isEqualToString:@"app"]) return answer(NO, NO);

    if (strcmp(argv[1], "set") == 0) {
      if (!requestDefault(application, file)) return answer(NO, NO);
    } else if (strcmp(argv[1], "query") != 0) {
      return answer(NO, NO);
    }

    NSURL *opener = [NSWorkspace.sharedWorkspace URLForApplicationToOpenURL:file].URLByResolvingSymlinksInPath;
    if (!opener) return answer(NO, NO);
    NSString *ours = [NSBundle bundleWithURL:application].bundleIdentifier;
    NSString *theirs = [NSBundle bundleWithURL:opener].bundleIdentifier;
    return answer(YES, ours.length > 0 && [ours isEqual:theirs]);
  }
}
