"""Holds the lock of a project until standard input ends: says "locked" as soon as it has it."""

import errno
import os
import sys
import threading


def end_with_caller():
    while os.read(0, 4096):
        pass
    os._exit(0)  # also while the lock is still being waited for


def wait_for_lock(file):
    try:
        import fcntl
    except ImportError:
        import msvcrt

        while True:
            try:
                return msvcrt.locking(file, msvcrt.LK_LOCK, 1)
            except OSError as error:
                if error.errno != errno.EDEADLOCK:  # it gives up after ten seconds
                    raise
    fcntl.flock(file, fcntl.LOCK_EX)


caller = threading.Thread(target=end_with_caller, daemon=True)
lock_file = os.open(sys.argv[1], os.O_RDWR | os.O_CREAT, 0o600)
caller.start()
wait_for_lock(lock_file)
os.write(1, b"locked\n")
caller.join()
