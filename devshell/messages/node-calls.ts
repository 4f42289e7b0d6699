/** The main process's half of node-modules.ts: it runs what a preload script asks of Node.js. */
import crypto from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { nameGaps } from '../shell-object.ts'
import { createBuffer, createNodeModules, type NodeResult } from './node-modules.ts'

/** Runs a function named like "fs.promises.stat". */
export async function callNode(name: string, args: unknown[]): Promise<NodeResult> {
  const run = name
    .split('.')
    .reduce((owner: object, key) => Reflect.get(owner, key), { crypto, fs, os })
  try {
    return { value: await Reflect.apply(run as () => unknown, null, args) }
  } catch (error) {
    return { failure: { ...(error as object), message: (error as Error).message } }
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
