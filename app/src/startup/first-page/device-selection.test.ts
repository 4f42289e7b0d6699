import { expect, test } from 'vitest'
import {
  type DeviceRecord,
  selectStartupVm,
  VUDE_TYPE,
  vmIdFromVudeHostUrl,
} from './device-selection'

const ID = '0123456789abcdef0123456789abcdef'
const OWN = 'mid_1'
const own = { type: VUDE_TYPE.elec, status: 'online', box_sn: OWN, url: `https://n${ID}.work.test` }
const cloud = { type: VUDE_TYPE.cloud, status: 'online', url: `https://p${ID}.work.test` }

test.each([
  ['a cloud device', VUDE_TYPE.cloud, `https://p${ID}.work.test/x`, `p${ID}`],
  ['a box behind a cloud prefix', VUDE_TYPE.box, `HTTP://p${ID}.work.test`, `o${ID}`],
  ['a test box behind a wsl prefix', VUDE_TYPE.box, `https://l${ID}.work.test`, `m${ID}`],
  ['a cloud device behind a test box prefix', VUDE_TYPE.cloud, `m${ID}.work.test`, `t${ID}`],
  ['a box without any prefix', VUDE_TYPE.box, `https://${ID}.work.test`, ID],
  ['a label of another length', VUDE_TYPE.wsl, 'https://short.work.test', 'short'],
  ['a desktop device', VUDE_TYPE.elec, `https://n${ID}.work.test`, `n${ID}`],
  ['a device without an address', VUDE_TYPE.elec, '  ', ''],
  ['a label that would name another host', VUDE_TYPE.elec, 'https://1249763844/x', ''],
  ['a label with a login', VUDE_TYPE.elec, 'https://a@b.work.test', ''],
])('takes the prefixed id of %s from its address', (_, type, url, vmId) => {
  expect(vmIdFromVudeHostUrl({ type, url })).toBe(vmId)
})

test.each<[string, (DeviceRecord | null)[], string | undefined, string, string | undefined]>([
  ['the last used device', [own, cloud], `p${ID}`, 'hit_lastvmid', `p${ID}`],
  ['this computer', [cloud, own], undefined, 'hit_elec', `n${ID}`],
  [
    'this computer when the last one is starting',
    [{ ...cloud, status: 'pending' }, own],
    `p${ID}`,
    'hit_elec',
    `n${ID}`,
  ],
  [
    'the first device when this computer has no address',
    [{ ...own, url: '' }, cloud],
    undefined,
    'hit_first',
    `p${ID}`,
  ],
  ['nothing without an address', [{ ...own, url: '' }], undefined, 'no_openable_vm', undefined],
  [
    'nothing for an older binding of this machine',
    [{ ...own, box_sn: 'mid_0' }],
    undefined,
    'not_bound',
    undefined,
  ],
  [
    'nothing for a reclaimed binding',
    [{ ...own, status: 'reclaimed' }, cloud],
    undefined,
    'not_bound',
    undefined,
  ],
  [
    'nothing when no device may be opened',
    [
      null,
      { ...own, status: 'reclaimed' },
      { ...cloud, vm_status: 3 },
      { ...cloud, origin_status: 8 },
      { ...cloud, type: VUDE_TYPE.local },
      { ...cloud, type: VUDE_TYPE.wsl, status: 'offline' },
    ],
    undefined,
    'no_valid_devices',
    undefined,
  ],
])('opens %s', (_, list, lastVMId, reason, vmId) => {
  const trace: Record<string, unknown> = {}
  expect(selectStartupVm(list, { deviceIdSource: OWN, lastVMId, trace })?.vmId).toBe(vmId)
  expect(trace.reason).toBe(reason)
})
