/*
 * Feeds made-up netstat and lsof listings to describePortOccupier through its execText option, so
 * no system command runs. The tables pair a listing, or a failure, with the pid that has to come
 * out of it. One test also records the arguments, to show when a command is run at all.
 */
import { expect, test } from 'vitest'
import { authorityOf } from '../../foundation/core/core-address'
import { describePortOccupier } from './port-occupier'

const at = (host = '127.0.0.1', port = 19798) => ({ host, port, addr: authorityOf(host, port) })

// The address is compared whole, so port 119798 doesn't pass for 19798. The established connection
// drops out because its foreign port is 50000 and not 0. In the last row pid 5 is listed first,
// yet 6 wins: the exact address is searched before the wildcard ones.
test.for([
  ['TCP [::]:19798 [::]:0 LISTENING 4242', 4242],
  ['TCP    127.0.0.1:19798   0.0.0.0:0    ABHÖREN    7', 7],
  ['TCP 127.0.0.1:119798 0.0.0.0:0 LISTENING 1;UDP 0.0.0.0:19798 0.0.0.0:0 2', undefined],
  ['TCP 127.0.0.1:19798 127.0.0.1:50000 ESTABLISHED 3', undefined],
  ['TCP 192.168.0.2:19798 0.0.0.0:0 LISTENING 4', undefined],
  ['TCP 0.0.0.0:19798 0.0.0.0:0 LISTENING 5;TCP 127.0.0.1:19798 0.0.0.0:0 LISTENING 6', 6],
] as const)("netstat's listener in %j", async ([lines, pid]) => {
  // A string pattern replaces only the first semicolon, so a row can hold two lines at most.
  const execText = async () => lines.replace(';', '\r\n')
  expect((await describePortOccupier(at(), { platform: 'win32', execText }))?.occupierPid).toBe(pid)
})

// An address belongs to the last `p` line above it, and the `f` lines are skipped.
test.for([
  ['127.0.0.1', 'p4242 f8 n127.0.0.1:19798', 4242],
  ['127.0.0.1', 'p1 f8 n192.168.0.2:19798 p2 f9 n*:19798 f10 n[::1]:19798', 2],
  ['127.0.0.1', 'p1 f8 n*:19798 p2 f9 n192.168.0.2:19798 f10 n127.0.0.1:19798', 2],
  ['localhost', 'p1 f8 n*:19798 p2 f9 n[::1]:19798', 2],
  ['::1', 'p1 f8 n127.0.0.1:19798', undefined],
  ['127.0.0.1', '', undefined],
] as const)("of %s, lsof's listener in %j", async ([host, words, pid]) => {
  const execText = async () => words.replaceAll(' ', '\n')
  expect(
    (await describePortOccupier(at(host), { platform: 'darwin', execText }))?.occupierPid,
  ).toBe(pid)
})

test('nobody is looked for at a name, and only netstat has to be told of IPv6', async () => {
  const asked: string[] = []
  const execText = async (_file: string, args: string[]) => {
    asked.push(args.at(-1)!)
    return 'TCP [::1]:19798 [::]:0 LISTENING 8'
  }
  const find = (host: string, platform: 'win32' | 'darwin') =>
    describePortOccupier(at(host), { platform, execText })
  // Node's isIP rejects the short form 127.1 as well. Both hosts return before execText, which is
  // why `asked` holds only the two netstat protocols below.
  for (const host of ['my-mac.local', '127.1']) expect(await find(host, 'darwin')).toBeNull()
  expect(await find('::1', 'win32')).toEqual({ occupierPid: 8 })
  await find('localhost', 'win32')
  expect(asked).toEqual(['tcpv6', 'tcp'])
})

// Null means that the system gave no answer, while an object with an undefined pid means that lsof
// ran and found nobody. Only empty output with exit code 1 counts as the latter.
test.for([
  ['win32', { code: 'ENOENT' }, null],
  ['darwin', { code: 'ENOENT', stderr: '' }, null],
  ['darwin', { code: 1, stdout: '', stderr: 'lsof: no memory' }, null],
  ['darwin', { code: 1, stdout: '', stderr: '' }, { occupierPid: undefined }],
  ['darwin', { code: 1, stdout: 'p7\nn*:19798\n', stderr: 'lsof: WARNING' }, { occupierPid: 7 }],
] as const)('as %s, a command that fails with %j', async ([platform, error, expected]) => {
  const execText = () => Promise.reject(error)
  expect(await describePortOccupier(at(), { platform, execText })).toEqual(expected)
})
