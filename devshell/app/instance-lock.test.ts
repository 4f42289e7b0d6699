import { expect, test } from 'vitest'
import { createHome, startScript } from '../fixture.ts'

const SCRIPT = `
  const isFirst = app.requestSingleInstanceLock({ typed: process.argv.slice(2) })
  log('first', isFirst)
  if (!isFirst) app.quit()
  app.on('second-instance', (event, ...launch) => log('launch', JSON.stringify(launch)))`

test('a later launch hands over its data and gets its arguments torn apart', async () => {
  const home = createHome()
  const first = startScript(SCRIPT, { home })
  await first.written('first true')
  const args = ['--open', 'a file', '-x', '-', '--mode=fast', '--', '--not-a-switch']
  const second = startScript(SCRIPT, { home, args })
  await second.ended
  expect(second.output()).toBe('first false\n')

  await first.written('launch')
  const [argv, workingDirectory, data] = JSON.parse(first.output().split('launch ')[1]!)
  expect(argv).toEqual([
    process.execPath,
    '--open',
    '-x',
    '--mode=fast',
    '--allow-file-access-from-files',
    expect.stringMatching(/^--original-process-start-time=\d+$/),
    `${home}/main.js`,
    'a file',
    '-',
    '--',
    '--not-a-switch',
  ])
  expect(workingDirectory).toBe(process.cwd())
  expect(data).toEqual({ typed: args })
})

test('the lock is free again when its holder was killed, and when it is leaving', async () => {
  const home = createHome()
  const killed = startScript(SCRIPT, { home })
  await killed.written('first true')
  killed.process.kill('SIGKILL')
  await killed.ended

  const leaving = startScript(SCRIPT, { home })
  await leaving.written('first true')
  await leaving.evaluate(({ app }) => app.whenReady().then(() => app.quit()))
  const last = startScript(SCRIPT, { home })
  await last.written('first true')
})

test('a process that gives the lock back may live on beside its successor', async () => {
  const home = createHome()
  const first = startScript(SCRIPT, { home })
  await first.written('first true')
  await first.evaluate(({ app }) => app.releaseSingleInstanceLock())
  const second = startScript(`log(app.requestSingleInstanceLock()); process.exit()`, { home })
  await second.ended
  expect(second.output()).toBe('true\n')
})
