/** The executable files of the sample runtimes: each is the same launcher of program.ts. */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import { createRequire } from 'node:module'
import os from 'node:os'
import path from 'node:path'

const PROGRAM = path.join(import.meta.dirname, 'program.ts')
const WINDOWS_SOURCE = path.join(import.meta.dirname, 'launcher.c')
const WINDOWS_COMPILER = 'x86_64-w64-mingw32-gcc'
const windowsLaunchers = new Map<string, Buffer>()

export interface ProgramOptions {
  /** The node.exe of a client under Wine, or on Windows: the programs are then true Windows programs. */
  windowsNode?: string
}

const HOST: ProgramOptions = { windowsNode: process.platform === 'win32' ? process.execPath : '' }

export function makeLauncher({ windowsNode = HOST.windowsNode }: ProgramOptions = {}): Buffer {
  if (!windowsNode) {
    const [node, program] = [process.execPath, PROGRAM].map(quoteForShell)
    return Buffer.from(`#!/bin/sh\nNODE_OPTIONS= exec ${node} ${program} "$0" "$@"\n`)
  }
  if (!windowsLaunchers.has(windowsNode)) windowsLaunchers.set(windowsNode, compile(windowsNode))
  return windowsLaunchers.get(windowsNode)!
}

/** A real 7-Zip. Its package installs it without the right to run. */
export function copySevenZip(file: string, { windowsNode }: ProgramOptions = {}): string {
  const require = createRequire(import.meta.url)
  const source = windowsNode
    ? require.resolve('7zip-bin/win/x64/7za.exe')
    : require('7zip-bin').path7za
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.copyFileSync(source, file)
  fs.chmodSync(file, 0o755)
  return file
}

/** Windows starts no scripts. Needs MinGW-w64 on the search path. */
function compile(windowsNode: string): Buffer {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'sample-launcher-'))
  try {
    const command = [windowsNode, PROGRAM].map(file => `"${asWindowsPath(file)}"`).join(' ')
    const [header, output] = [path.join(folder, 'command.h'), path.join(folder, 'launcher.exe')]
    fs.writeFileSync(header, `#define COMMAND L${JSON.stringify(command)}\n`)
    execFileSync(WINDOWS_COMPILER, ['-Os', '-s', '-include', header, WINDOWS_SOURCE, '-o', output])
    return fs.readFileSync(output)
  } finally {
    fs.rmSync(folder, { recursive: true, force: true })
  }
}

/** Wine shows the machine's root as drive Z. */
function asWindowsPath(file: string): string {
  return file.startsWith('/') ? path.win32.join('Z:', file) : file
}

function quoteForShell(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`
}
