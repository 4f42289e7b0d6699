/** A report of a hundred pages, for measuring. */
import { heading, item, paragraph, row, run, table, wordFile } from './report.fixture.ts'

const PAGES = 100

export function largeDocx() {
  const page = (_: unknown, number: number) => {
    const text = (index: number) =>
      paragraph(
        run(`第 ${number}.${index} 段：本季度各项业务保持稳定增长，`) +
          run('重点项目', '<w:b/>') +
          run('按计划推进，成本得到有效控制。Revenue grew in every region, ') +
          run('ahead of the plan', '<w:i/>') +
          run('，下一阶段将继续扩大投入。'),
      )
    const times = (count: number, make: (index: number) => string) =>
      Array.from({ length: count }, (_, index) => make(index)).join('')
    return [
      heading(
        `<w:bookmarkStart w:id="${number}" w:name="_Toc${number}"/>${run(`第 ${number} 部分`)}<w:bookmarkEnd w:id="${number}"/>`,
      ),
      times(13, text),
      table(times(5, index => row(`地区 ${index}`, '收入', `${number * index}`))),
      times(5, index => item(run(`行动计划 ${index}`), 1, index % 2)),
    ].join('')
  }
  return wordFile(Array.from({ length: PAGES }, page).join(''))
}
