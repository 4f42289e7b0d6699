/** Runs the sample service on its own until Ctrl+C: `node sandbox/start.ts`. */
import { startSandboxService } from './service.ts'

const { port, hostRules, fingerprint } = await startSandboxService()
console.log(JSON.stringify({ port, hostRules, fingerprint }))
