/** The log, statistics and beacon services: they keep what the client reports, decoded. */
import { text } from 'node:stream/consumers'
import { gunzipSync } from 'node:zlib'
import deployment from '../../app/deployment.json' with { type: 'json' }
import type { Sandbox } from '../routes.ts'

export interface Records {
  logs: Record<string, string>[]
  statistics: {
    header: Record<string, unknown>
    event: { time: number; key: string; acc: number; seg: Record<string, unknown> }[]
  }[]
  beacons: Record<string, string>[]
}

export default function telemetry({ route }: Sandbox): Records {
  const records: Records = { logs: [], statistics: [], beacons: [] }

  route(`POST ${deployment.logEndpoint}`, async ({ request }) => {
    records.logs.push(...JSON.parse(await text(request)).__logs__)
    return {}
  })
  route(`POST ${deployment.statisticsHost}/pstat/plog.php`, async ({ request }) => {
    const content = (await text(request)).replace('p=cssdk&content=', '')
    records.statistics.push(JSON.parse(gunzipSync(Buffer.from(content, 'base64')).toString()))
    return {}
  })
  route(`GET ${deployment.beaconHost}/tessal/p.htm`, ({ url }) => {
    records.beacons.push(Object.fromEntries(url.searchParams))
    return {}
  })

  return records
}
