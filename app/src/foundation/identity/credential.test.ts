import { execFileSync, spawnSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, type TestContext, test } from 'vitest'
import { createCredential } from './credential'

const KEY = '0123456789abcdef'.repeat(4)
const MID = '827d09324e8c5892c659c1450d276d3d'
const QID = '1786092898123'
const TOKEN =
  'AAECAwQFBgcICQoLuTateTbeETqurvFwQoeb8iv6IYe4wR4omL61-mu3SmV5-r5eQIjWryN4_o1vL-IfPEADRKCJcQqJ3_49PBY'
const BASE64URL = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_'

function open(options: { packaged?: boolean; key?: string } = {}) {
  const { packaged = false, key = KEY } = options
  const env = { ORVODESK_CREDENTIAL_KEY: key }
  return createCredential({ packaged, env, platform: 'linux', log: () => {} })
}

test('speaks the format of the service', () => {
  const credential = open()
  expect(credential.openCredential(TOKEN)).toEqual({ mid: MID, qid: QID })

  const sealed = credential.sealCredential(MID, QID)
  expect(sealed).toMatch(/^[\w-]{99}$/)
  expect(sealed).not.toBe(credential.sealCredential(MID, QID))
  expect(credential.openCredential(sealed)).toEqual({ mid: MID, qid: QID })
})

test('no altered token opens', () => {
  const credential = open()
  const altered = Array.from(TOKEN, (character, index) => {
    // The next digit: at the token's end it differs only in bits that a decoder drops.
    const other = BASE64URL[(BASE64URL.indexOf(character) + 1) % 64]
    return TOKEN.slice(0, index) + other + TOKEN.slice(index + 1)
  })
  for (const token of [...altered, `${TOKEN}=`, `${TOKEN}\n`]) {
    expect(() => credential.openCredential(token), token).toThrow()
  }
  expect(() => credential.openCredential(TOKEN.slice(0, 37))).toThrow('token too short')
})

test('the first colon parts mid and qid, and neither may be empty', () => {
  const credential = open()
  const reopen = (mid: string, qid: string) =>
    credential.openCredential(credential.sealCredential(mid, qid))
  expect(reopen('a', 'b:c')).toEqual({ mid: 'a', qid: 'b:c' })
  expect(() => reopen('', 'b')).toThrow('malformed credential payload')
  expect(() => reopen('a', '')).toThrow('malformed credential payload')
})

test('without the library an installed build has no production key', () => {
  const installed = open({ packaged: true })
  expect(() => installed.sealCredential(MID, QID)).toThrow('only in the native')
  expect(() => installed.openCredential(TOKEN, 'prod')).toThrow('only in the native')
  expect(installed.openCredential(installed.sealCredential(MID, QID, 'dev'), 'test').mid).toBe(MID)
})

test.each(['', KEY.slice(1), `${KEY}00`, KEY.replace('0', 'x')])(
  'no environment works with the key setting %j',
  key => {
    for (const environment of ['prod', 'test', 'dev'] as const) {
      const credential = open({ key })
      expect(() => credential.sealCredential(MID, QID, environment)).toThrow('64 hex digits')
      expect(() => credential.openCredential(TOKEN, environment)).toThrow('64 hex digits')
    }
  },
)

/** Answers with what arrived; a mid or token that begins with "!" fails. */
const LIBRARY_SOURCE = `
#include <stdio.h>
#include <string.h>

int orvo_seal_credential(const char *mid, const char *qid, int is_prod, char *out, int out_cap) {
  if (mid[0] == '!') return -7;
  return snprintf(out, out_cap, "%d.%d.%s.%s", is_prod, out_cap, mid, qid);
}

int orvo_open_credential(const char *token, int is_prod, char *mid, int mcap, char *qid, int qcap) {
  if (token[0] == '!') return 3;
  memset(mid, 'm', mcap);
  snprintf(qid, qcap, "%d.%d.%d.%s", is_prod, mcap, qcap, token);
  return 0;
}
`
const hasCompiler = process.platform !== 'win32' && spawnSync('gcc', ['--version']).status === 0

/** A client on Windows whose installation holds the file that `write` leaves at the library's path. */
function openInstalled(context: TestContext, write: (library: string) => void) {
  const resources = fs.mkdtempSync(path.join(os.tmpdir(), 'credential-'))
  const library = path.join(resources, 'bundled-ovcore', 'win32-x64', 'orvo_credential.dll')
  fs.mkdirSync(path.dirname(library), { recursive: true })
  write(library)
  const shell = process as { resourcesPath?: string }
  shell.resourcesPath = resources
  context.onTestFinished(() => {
    delete shell.resourcesPath
    fs.rmSync(resources, { recursive: true })
  })

  const lines: string[] = []
  const credential = createCredential({
    packaged: false,
    env: { ORVODESK_CREDENTIAL_KEY: KEY },
    platform: 'win32',
    arch: 'x64',
    log: line => lines.push(line),
  })
  return { credential, library, lines }
}

test.skipIf(!hasCompiler)('calls the native library (needs gcc to build one)', context => {
  const { credential, library, lines } = openInstalled(context, file => {
    execFileSync('gcc', ['-shared', '-fPIC', '-x', 'c', '-', '-o', file], { input: LIBRARY_SOURCE })
  })
  expect(credential.isUsingNative()).toBe(true)
  expect(credential.sealCredential('mid', '12')).toBe('1.512.mid.12')
  expect(credential.sealCredential('mid', '12', 'dev')).toBe('0.512.mid.12')
  expect(credential.openCredential('tökén')).toEqual({
    mid: 'm'.repeat(1024),
    qid: '1.1024.1024.tökén',
  })

  // The setting's key must neither open nor seal in the place of the library's own.
  expect(() => credential.openCredential('!')).toThrow('native open_credential failed rc=3')
  expect(() => credential.sealCredential('!', '12')).toThrow('only in the native')
  expect(lines).toEqual([
    `[orvo-cred] 原生凭证库加载成功: ${library}`,
    '[orvo-cred] 原生 seal 失败 rc= -7',
  ])
})

test('a damaged library is tried once, and the setting takes over', context => {
  const { credential, lines } = openInstalled(context, file => fs.writeFileSync(file, 'damaged'))
  expect(credential.openCredential(TOKEN).mid).toBe(MID)
  expect(credential.isUsingNative()).toBe(false)
  expect(lines).toEqual([expect.stringMatching(/^\[orvo-cred\] 原生凭证库不可用/)])
})
