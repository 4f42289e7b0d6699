/** The first of the Python package indexes, as the sample pip asks it: it has the tracing SDK and nothing else. */
import deployment from '../../app/deployment.json' with { type: 'json' }
import type { Sandbox } from '../routes.ts'

export default function packageIndex({ route }: Sandbox) {
  const index = deployment.pipIndexUrls[0]!.replace('https:', 'http:')
  route(`GET ${index}/langfuse/`, () => ({}))
}
