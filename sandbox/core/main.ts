/** The sample core's command line: `--version`, `daemon` and `service`. */
import { parseArgs } from 'node:util'
import { coreVersion } from './behaviour.ts'

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    version: { type: 'boolean' },
    json: { type: 'boolean' },
    host: { type: 'string', default: '127.0.0.1' },
    port: { type: 'string', default: '19798' },
    'parent-pid': { type: 'string' },
    'run-mode': { type: 'string', default: 'standalone' },
  },
})
const [command, action = ''] = positionals

if (values.version) {
  console.log(`ovcore ${coreVersion()}`)
} else if (command === 'daemon') {
  const { runDaemon } = await import('./daemon.ts')
  await runDaemon({
    host: values.host,
    port: Number(values.port),
    parentPid: Number(values['parent-pid']) || undefined,
    runMode: values['run-mode'],
  })
} else if (command === 'service') {
  const { runServiceCommand } = await import('./service.ts')
  runServiceCommand(action)
} else {
  console.error(`unknown command: ${positionals.join(' ')}`)
  process.exitCode = 2
}
