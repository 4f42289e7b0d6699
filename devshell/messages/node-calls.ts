/** The main process's half of node-modules.ts: it runs what a preload script asks of Node.js. */
import crypto from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { nameGaps } from '../shell-object.ts'
import { createBuffer, createNodeModules, type NodeResult } from './node-modules.ts'
import { fromText, toText } from './wire.ts'

const LARGE_FILE_BYTES = 256 * 1024
/** Node.js refuses to read a larger file whole. */
const MAX_FILE_BYTES = 2 ** 31 - 1

/** Runs a function named like "fs.promises.stat". Arguments and result are texts of wire.ts. */
export async function callNode(name: string, args: string): Promise<string> {
  const run = name
    .split('.')
    .reduce((owner: object, key) => Reflect.get(owner, key), { crypto, fs, os })
  let result: NodeResult
  try {
    result = { value: await Reflect.apply(run as () => unknown, null, fromText(args) as []) }
  } catch (error) {
    result = { failure: { ...(error as object), message: (error as Error).message } }
  }
  return toText(result)
}

/**
 * The file that a call wants to read, if it is large and readable. Chromium then reads it itself, through a file input:
 * as a message, 20 MiB take seconds.
 */
export async function largeFileOf(name: string, args: string): Promise<string | undefined> {
  const [file, encoding] = fromText(args) as [string, unknown]
  if (name !== 'fs.promises.readFile' || encoding) return undefined
  try {
    await fs.promises.access(file, fs.constants.R_OK)
    const stats = await fs.promises.stat(file)
    const isLarge = stats.size > LARGE_FILE_BYTES && stats.size <= MAX_FILE_BYTES
    // Under Wine the path is a Windows one, which Chromium could not open.
    return stats.isFile() && isLarge && file.startsWith('/') ? file : undefined
  } catch {
    return undefined // `callNode` meets the same error and reports it
  }
}

/** The source text of a function that builds the modules inside a frame. */
export function nodeModulesSource(): string {
  const natives = (process as unknown as { binding(name: string): { path: string } }).binding
  const options = [
    `nameGaps: ${nameGaps}`,
    `createBuffer: ${createBuffer}`,
    `loadPath(primordials, require, module) {\n${natives('natives').path}\n}`,
    `isWindows: ${path.sep === '\\'}`,
  ]
  return `(main, process) => (${createNodeModules})({ ${options.join()} }, main)`
}
