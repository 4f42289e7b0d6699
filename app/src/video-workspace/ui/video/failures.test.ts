import { expect, test } from 'vitest'
import {
  extractFormattedUserVisibleFailure as extract,
  USER_VISIBLE_FAILURE_CATALOG,
  USER_VISIBLE_FAILURE_TEXTS,
  videoFailureMessage,
} from './failures'

const NETWORK = '网络暂不可用，请检查网络后重试。'
const ID = '0f8fad5b-d9cb-469f-A165-70867728950e'
const LABEL = `诊断 ID：${ID}`
const SIZES = '为 12.5 MiB，上限 10 MiB（超出 2.5 MiB）。'

test('every code has a text', () => {
  const keys = Object.values(USER_VISIBLE_FAILURE_CATALOG).map(({ messageKey }) => messageKey)
  expect(keys).toHaveLength(49)
  expect([...new Set(keys)].sort()).toEqual(Object.keys(USER_VISIBLE_FAILURE_TEXTS).sort())
})

test.for([
  [`${NETWORK}\n${LABEL}`, `${NETWORK}\n${LABEL}`],
  [`${ID} before ${NETWORK} and words`, `${NETWORK}\n${LABEL}`],
  [`数据保存失败，请重试。${NETWORK}${LABEL}`, `${NETWORK}\n${LABEL}`],
  [
    `${NETWORK}动态站点部署包解压后${SIZES}${LABEL}`,
    `${NETWORK}\n动态站点部署包解压后${SIZES}\n${LABEL}`,
  ],
  [
    `${NETWORK}动态站点部署包中的 a/b 为 c ${SIZES}${LABEL}`,
    `${NETWORK}\n动态站点部署包中的 a/b 为 c ${SIZES}\n${LABEL}`,
  ],
  [`${NETWORK}动态站点部署包中的 a/../b ${SIZES}${LABEL}`, `${NETWORK}\n${LABEL}`],
  [`${NETWORK}动态站点部署包中的 Password ${SIZES}${LABEL}`, `${NETWORK}\n${LABEL}`],
  [`${NETWORK}${LABEL.replace('-469f', '-069f')}`, null],
  [LABEL, null],
])('%s', ([message, expected]) => {
  expect(extract(message!)).toBe(expected)
})

test.for([
  ["Error invoking remote method 'orvo-video-workspace:request': Error: 稍候", '稍候'],
  ["Error invoking remote method 'videoEdit:open': TypeError: x", 'TypeError: x'],
  [
    "Error invoking remote method 'other': Error: x",
    "Error invoking remote method 'other': Error: x",
  ],
])('%s', ([message, expected]) => {
  expect(videoFailureMessage(new Error(message!))).toBe(expected)
})
