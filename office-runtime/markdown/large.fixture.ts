/** A markdown file of 1 MiB, for measurements. */
const SIZE = 1024 * 1024

const section = (number: number) => `## 第 ${number} 节

本季度**收入增长 ${number}%**，主要来自华东地区的新客户。详见[年度计划](https://example.com/${number})。
${'The quick brown fox jumps over the *lazy* dog, and `report.enabled` stays on. '.repeat(4).trim()}

${'客户的信任比短期的数字更重要，我们会继续投入服务和产品。'.repeat(5)}

- [x] 汇总各地区数据
- [ ] 约见重点客户

| 地区 | 收入 |
| :--- | ---: |
| 华东 | ${number} |

`

export function largeMarkdown(): Uint8Array {
  const count = Math.ceil(SIZE / Buffer.byteLength(section(100)))
  return Buffer.from(Array.from({ length: count }, (_, index) => section(index + 1)).join(''))
}
