/** Runs once before the tests of the built client. */
import { whyOutdated } from '../../scripts/build-record.ts'

export function setup() {
  const reason = whyOutdated()
  if (reason)
    throw new Error(`These tests run the built client, but ${reason}: run "npm run build".`)
}
