/*
 * Compiles a small C library under the names of two Windows DLLs and calls `windowsNative` through
 * it, so that the declarations are tried against C functions instead of mocks. A called function
 * writes its arguments as text into its library's buffer, and the test reads them back through
 * `last_call`. Both libraries must be loaded before the first call, since that call looks them up
 * by name.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import koffi from 'koffi'
import { expect, test } from 'vitest'
import { windowsNative } from './windows-native'

/** The window manager's functions, which write down their arguments and fill the buffers. */
const LIBRARY_SOURCE = `
#include <stdint.h>
#include <stdio.h>
#include <string.h>

static char call[200];
const char *last_call(void) { return call; }
#define NOTE(...) snprintf(call, sizeof call, __VA_ARGS__)

int SetWindowPos(void *hwnd, void *after, int x, int y, int cx, int cy, uint32_t flags) {
  NOTE("%p %d %d %d %d %d %x", hwnd, (int)(intptr_t)after, x, y, cx, cy, flags);
  return 1;
}
int ShowWindow(void *hwnd, int command) { NOTE("%p %d", hwnd, command); return 24; }
int GetWindowRect(void *hwnd, int32_t *rect) { NOTE("%p", hwnd); rect[3] = -4; return 1; }
void *MonitorFromWindow(void *hwnd, uint32_t flags) {
  NOTE("%p %u", hwnd, flags);
  return (void *)0x7654321076543210;
}
int GetMonitorInfoW(void *monitor, uint32_t *info) {
  NOTE("%p %u", monitor, info[0]);
  info[9] = 1;
  return 1;
}
uint32_t GetDpiForWindow(void *hwnd) { NOTE("%p", hwnd); return 144; }
int32_t DwmGetWindowAttribute(void *hwnd, uint32_t attribute, int32_t *value, uint32_t size) {
  NOTE("%p %u %u", hwnd, attribute, size);
  value[0] = -7;
  return 0;
}
int32_t DwmSetWindowAttribute(void *hwnd, uint32_t attribute, uint32_t *value, uint32_t size) {
  NOTE("%p %u %x %u", hwnd, attribute, value[0], size);
  return (int32_t)0x80070057;
}
`
/**
 * If gcc is missing, `spawnSync` doesn't throw but gives a null status, so the test is skipped.
 */
const hasCompiler = process.platform === 'linux' && spawnSync('gcc', ['--version']).status === 0

test.skipIf(!hasCompiler)('calls the system as it expects (needs gcc and Linux)', context => {
  // A library that is loaded already is found by its bare name, here as on Windows.
  const [user32, dwmapi] = ['user32.dll', 'dwmapi.dll'].map(name => {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'windows-native-'))
    // Registered before compiling, so the folder also goes when gcc fails.
    context.onTestFinished(() => fs.rmSync(folder, { recursive: true }))
    const file = path.join(folder, name)
    // The loader compares a bare name with the soname, which differs from the path in the
    // temporary folder. The lone `-` makes gcc read the source from its input.
    const options = ['-shared', '-fPIC', `-Wl,-soname,${name}`, '-x', 'c', '-', '-o', file]
    execFileSync('gcc', options, { input: LIBRARY_SOURCE })
    return koffi.load(file).func('const char *last_call()')
  })
  const rect = Buffer.alloc(16)
  const info = Buffer.alloc(40)
  info.writeUInt32LE(40)
  const hwnd = 0x12345678n

  expect(windowsNative.SetWindowPos(hwnd, -2, -5, 6, 7, 8, 0x13)).toBe(1)
  expect(user32?.()).toBe('0x12345678 -2 -5 6 7 8 13')
  expect(windowsNative.ShowWindow(hwnd, 9)).toBe(24)
  expect(user32?.()).toBe('0x12345678 9')
  expect(windowsNative.GetWindowRect(hwnd, rect)).toBe(1)
  expect(rect.readInt32LE(12)).toBe(-4)
  // This handle needs all 64 bits. Cut to 32 it would be 0x76543210, and a plain number would lose
  // its last digits; the next call would then note another value.
  const monitor = windowsNative.MonitorFromWindow(hwnd, 2)
  expect(user32?.()).toBe('0x12345678 2')
  expect(windowsNative.GetMonitorInfoW(monitor, info)).toBe(1)
  expect(user32?.()).toBe('0x7654321076543210 40')
  expect(info.readUInt32LE(36)).toBe(1)
  expect(windowsNative.GetDpiForWindow(hwnd)).toBe(144)

  expect(windowsNative.DwmGetWindowAttribute(hwnd, 9, rect, 16)).toBe(0)
  expect(dwmapi?.()).toBe('0x12345678 9 16')
  expect(rect.readInt32LE()).toBe(-7)
  const color = Buffer.from([0xfe, 0xff, 0xff, 0xff])
  // 0x80070057 read as signed is 2147942487 - 4294967296 = -2147024809. Read as unsigned it would
  // be positive, and failures are recognized by their sign.
  expect(windowsNative.DwmSetWindowAttribute(hwnd, 34, color, 4)).toBe(-2147024809)
  expect(dwmapi?.()).toBe('0x12345678 34 fffffffe 4')
})
