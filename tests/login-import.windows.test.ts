/** The strict import as true Windows processes: a named pipe between them, and the caller's pipes as standard handles. */
import { once } from 'node:events'
import http from 'node:http'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { shareWindows } from '../devshell/wine/fixture.ts'
import { serveGateway } from '../sandbox/core/gateway.ts'
import { strictRequest } from '../sandbox/login-caller.ts'
import { loginOf, SAMPLE_USER } from '../sandbox/samples.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { openWorkspace, until } from './client.ts'
import { locateConstants } from './harness/constants.ts'
import {
  accountOf,
  BINDING,
  boundLogin,
  encryptFor,
  loginAtCore,
  readLogs,
  resultLine,
  strictEnvironment,
  strictSessions,
} from './login.ts'

const REGISTER = path.join(import.meta.dirname, '..', 'devshell', 'register.cjs')
const windows = await shareWindows()

test('the caller gets one line and the end of its pipes, from a cold client and from a running one', async () => {
  const workspace = await openWorkspace({ platform: 'win32', windows, binding: BINDING })
  await workspace.launch('--init-device-identity')
  // No core is installed. The client searches for a gateway late in its start, and finds this one.
  const core = http.createServer().listen(workspace.ports.core, '0.0.0.0')
  await once(core, 'listening')
  serveGateway(core, { stateDir: workspace.stateFolder, isElsewhere: true })
  const env = {
    ...strictEnvironment(workspace),
    ORVODESK_CORE_ADDR: `127.0.0.2:${workspace.ports.core}`,
    DEVSHELL_HEADLESS: '1',
    DEVSHELL_CONSTANTS: JSON.stringify(locateConstants({ LATE_ACTIVATION_MS: 0 })),
  }
  onTestFinished(({ task }) => {
    if (task.result?.state === 'fail') console.log(readLogs(workspace))
    core.close()
  })

  const script = [REGISTER, path.join(BUILD_FOLDER, 'index.js')].map(windows.path)
  const request = JSON.stringify(strictRequest(encryptFor(workspace, loginOf(SAMPLE_USER))))
  const calling = windows.run(
    ({ require }, { script, inputs }) =>
      inputs.map(input => {
        // It returns only when no process holds its pipes any more.
        const { status, stdout } = require('node:child_process').spawnSync(
          process.execPath,
          ['--require', ...script, '--import-qt-strict'],
          { input, encoding: 'utf8' },
        )
        return [status, stdout]
      }),
    { script, inputs: ['', request, request] },
    { home: workspace.home, env },
  )

  await until('three commands', () => readLogs(workspace).split('"exit_requested"').length > 3)
  // Under Wine the client keeps the test's own output open.
  await windows.run((_guest, pid) => process.kill(pid), strictSessions(workspace)[0]!.childPid)

  const targetUrl = `https://n${accountOf(workspace).bindings[0]?.mid}.work.orvodesk.test/?src=tarnnav`
  expect(await calling).toEqual([
    [2, resultLine('STDIN_EMPTY', { error: 'STDIN_EMPTY' })],
    [0, resultLine(0, { targetUrl })],
    [0, resultLine(0, { targetUrl })],
  ])
  expect(await loginAtCore(workspace)).toEqual(boundLogin(workspace))
})
