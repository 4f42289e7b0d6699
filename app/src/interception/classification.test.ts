import { expect, test } from 'vitest'
import { deployment } from '../foundation/deployment'
import * as classification from './classification'

const { workHost, bootstrapEntryHost, cloudApiHosts, webOfficeHost, loginHosts } = deployment()
const WORK = `https://${workHost}`
const VM = `https://${'a'.repeat(33)}.${workHost}`
const ANY = 'https://a.test'
const OFFICE_FILE = '/weboffice/weboffice-static/a.js'
const tests = { ...classification }
const at = (site: string, paths: string) => paths.split(' ').map(path => site + path)

test.each([
  ['isNoCacheHost', [`http://${loginHosts[0]!.toUpperCase()}:81/`], [`https://${loginHosts[0]}./`]],
  [
    'isWebOfficeRequest',
    [`https://${webOfficeHost}:443${OFFICE_FILE}`],
    [
      `https://${webOfficeHost}:444${OFFICE_FILE}`,
      `http://${webOfficeHost}${OFFICE_FILE}`,
      ...at(`https://${webOfficeHost}/weboffice`, '/weboffice-staticx/a /weboffice-static/../a'),
    ],
  ],
  [
    'isVkpassPspJumpRequest',
    [`${WORK}/psp_jump.html?a`],
    [
      ...at(WORK, '/psp_jump.html/ /psp_jump.htm :8443/psp_jump.html'),
      `http://${workHost}/psp_jump.html`,
      `${VM}/psp_jump.html`,
    ],
  ],
  ['isDownloadRequest', at(ANY, '/typ/a.pdf /pyp/'), at(ANY, '/typ /a/typ/b')],
  [
    'isUploadRequest',
    at(ANY, '/s3/uploads/part /files/s3/upload'),
    at(ANY, '/S3/upload /?/s3/upload'),
  ],
  [
    'isWorkspaceSubdomain',
    [VM],
    [WORK, `${VM}./`, `https://x${workHost}`, `https://${bootstrapEntryHost}`],
  ],
  [
    'shouldAttachInstallChannelHeader',
    [
      ...at(VM, '/orvo/api/x /api/x'),
      `https://${bootstrapEntryHost}/api/x`,
      `https://${cloudApiHosts[1]}/api/x`,
    ],
    [
      ...at(WORK, '/api /orvo/x /chat /api/s3/upload'),
      `https://${cloudApiHosts[0]}/orvo/api/x`,
      `${ANY}/api/x`,
      `wss://${workHost}/api/x`,
    ],
  ],
  [
    'isImageAttachmentUrl',
    at(ANY, '/?attname=photo.png.txt /?filename=&ov_name=a.b.JPG'),
    at(ANY, '/logo.png /?attname=a.jpeg5 /?attname=a&attname=b.png'),
  ],
  [
    'isMediaUrl',
    at(ANY, '/live/seg-01.ts /v.MP4 /?file_name=a%2Emp3'),
    at(ANY, '/x.mp4v /mp4 /?name=a.mp4 /#.mp4'),
  ],
  [
    'isHashedAssetUrl',
    at(ANY, '/assets/index-AbCd_-12.js /static/assets/x-AbCd1234.css?v'),
    at(
      ANY,
      '/assets/index-AbCd12.js /static/index-AbCdEf12.js /assets/js/index-AbCdEf12.js /assets/index-AbCdEf12.JS /assets/-AbCdEf12.js',
    ),
  ],
  [
    'isUserInfoUrl',
    at(ANY, '/api/user/info?a /api/user/info/extra /orvo/api/user/employee'),
    at(ANY, '/api/user/infox /orvo/api/user/info'),
  ],
  ['isJsonDataRequest', [`${ANY}/orvo/api/vude/my`], [`${ANY}/api`]],
] as const)('%s', (name, accepted, refused) => {
  expect([...accepted, ...refused, 'no address'].filter(url => tests[name](url))).toEqual(accepted)
})
