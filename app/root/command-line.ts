/** The short commands of other programs and the installer. Most of their time is loading, so each loads only its own modules. */
import type { CliDiagnostics, CliDiagnosticsOptions } from '../src/launch/cli/cli-diagnostics'

const electron = (): typeof import('electron') => require('electron')

export function initDeviceIdentity(): number {
  const {
    runDeviceIdentityInit,
  }: typeof import('../src/launch/cli/device-identity-init') = require('../src/launch/cli/device-identity-init')
  return runDeviceIdentityInit({
    configureLogging() {
      const {
        configureLogging,
      }: typeof import('../src/foundation/logging') = require('../src/foundation/logging')
      configureLogging({ app: electron().app })
    },
    loadEnsureDeviceId: () => loadIdentity().ensureDeviceId,
  })
}

export function answerProxy(): number {
  const diagnostics = startDiagnostics('orvodesk_proxy')
  const {
    runOrvodeskProxy,
  }: typeof import('../src/launch/cli/device-proxy') = require('../src/launch/cli/device-proxy')
  const code = runOrvodeskProxy(process.argv, {
    diagnostics,
    applyDeveloperOptions,
    getDeviceData() {
      const identity = loadIdentity()
      return { ORVO_SN: identity.ensureDeviceId(), ORVO_SN_SRC: identity.getDeviceIdSource() }
    },
  })
  diagnostics('exit_requested', { code })
  return code
}

export async function importLogin(): Promise<number> {
  const diagnostics = startDiagnostics('strict_login_import')
  const {
    runStrictImportCli,
  }: typeof import('../src/auth/strict-import/command') = require('../src/auth/strict-import/command')
  const code = await runStrictImportCli(process.argv, {
    app: electron().app,
    diagnostics,
    applyDeveloperOptions,
  })
  diagnostics('exit_requested', { code })
  return code
}

/** Ends the process when the strict import command has not given it a session. */
export function takeStrictSession() {
  const {
    startStrictHost,
  }: typeof import('../src/auth/strict-import/host') = require('../src/auth/strict-import/host')
  const { createCliDiagnostics } = cliDiagnostics()
  const host = startStrictHost(write =>
    markEntry(createCliDiagnostics({ action: 'strict_login_import', role: 'host', write })),
  )
  return host ?? process.exit(2)
}

function startDiagnostics(action: CliDiagnosticsOptions['action']) {
  const { createCliDiagnostics, createCliFileWriter } = cliDiagnostics()
  return markEntry(createCliDiagnostics({ action, role: 'cli', write: createCliFileWriter() }))
}

function cliDiagnostics(): typeof import('../src/launch/cli/cli-diagnostics') {
  return require('../src/launch/cli/cli-diagnostics')
}

function markEntry(diagnostics: CliDiagnostics) {
  diagnostics('entry')
  electron()
  diagnostics('electron_loaded')
  return diagnostics
}

function applyDeveloperOptions() {
  const options: typeof import('../src/launch/developer-options') = require('../src/launch/developer-options')
  const { app } = electron()
  options.configureDevUserData(app, process.argv)
  options.configureDevRuntimeOptions(process.argv, app.isPackaged)
}

function loadIdentity() {
  const {
    createCredential,
  }: typeof import('../src/foundation/identity/credential') = require('../src/foundation/identity/credential')
  const {
    createDeviceIdentity,
  }: typeof import('../src/foundation/identity/device-identity') = require('../src/foundation/identity/device-identity')
  return createDeviceIdentity({
    credential: createCredential({ packaged: electron().app.isPackaged }),
  })
}
