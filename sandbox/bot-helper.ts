#!/usr/bin/env node
/**
 * A sample of the bot helper: `bot-helper.ts start --mid CREDENTIAL [more]` runs until it is ended, and
 * `bot-helper.ts stop` ends the running one. Only the first instance of a state folder runs.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'

const STATE_FOLDER = process.env.ORVODESK_STATE_DIR || path.join(os.homedir(), '.orvodesk')
const PID_FILE = path.join(STATE_FOLDER, 'ovbot.pid')

const [command, option, credential, ...extras] = process.argv.slice(2)
if (command === 'start' && option === '--mid' && credential) start()
else if (command === 'stop') stop()
else {
  console.error('usage: ovbot start --mid CREDENTIAL | ovbot stop')
  process.exitCode = 2
}

function start() {
  if (runningPid()) return console.log('ovbot is already running')
  fs.mkdirSync(path.dirname(PID_FILE), { recursive: true })
  fs.writeFileSync(PID_FILE, String(process.pid))
  process.on('SIGTERM', () => {
    fs.rmSync(PID_FILE, { force: true })
    process.exit()
  })
  // Also ends with its state folder, so that a test that fails leaves nothing running.
  setInterval(() => fs.existsSync(PID_FILE) || process.exit(), 1000)
  console.log(`ovbot started with ${JSON.stringify(extras)}`)
}

function stop() {
  const pid = runningPid()
  if (pid) process.kill(pid)
}

function runningPid(): number | undefined {
  try {
    const pid = Number(fs.readFileSync(PID_FILE, 'utf8'))
    return pid > 1 && process.kill(pid, 0) ? pid : undefined
  } catch {
    return // no file, or no such process
  }
}
