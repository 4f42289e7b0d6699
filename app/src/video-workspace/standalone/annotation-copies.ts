/** Notes that the user copies into a chat, until an agent's publication has dealt with them. */
import { refuse } from './http-answers'

const MOST_PATHS = 50

export interface CopyItem {
  number?: number
  annotation: { id: string; note: string; sceneName: string; frame: number }
  contextPath: string
  imagePath?: string
}

export function createAnnotationCopies(projectFolder: string) {
  /** By the path of the note's context file. */
  const delivered = new Map<string, { id: string; resolvedRevision?: string }>()

  return {
    transfer(items: CopyItem[]) {
      for (const { contextPath, annotation } of items)
        if (!delivered.has(contextPath)) delivered.set(contextPath, { id: annotation.id })
      const summaries = items.map(
        ({ number, annotation: { note, sceneName, frame } }, index) =>
          `${number ?? index + 1}. ${note}\n${sceneName} · 第 ${frame} 帧`,
      )
      const blocks = items.map(({ contextPath, imagePath }, index) =>
        [
          summaries[index],
          `批注文件：\n${contextPath}`,
          ...(imagePath ? [`截图：\n${imagePath}`] : []),
        ].join('\n\n'),
      )
      const text = [
        '请根据以下批注修改视频，保留其他内容。',
        `工程目录：\n${projectFolder}`,
        ...blocks,
        '请先读取批注文件，核对目标与保存修订，再按视频 Skill 的副本修改流程处理。发布时，将实际处理的批注文件传给 legacy_edit.py commit --annotations；成功后页面会移除对应意见。',
      ].join('\n\n')
      return { status: 'copy' as const, summary: summaries.join('\n\n'), text }
    },

    /** Throws unless all of these were handed over here. */
    check(paths: unknown = []): string[] {
      const isKnown =
        Array.isArray(paths) &&
        paths.length <= MOST_PATHS &&
        paths.every(path => typeof path === 'string' && delivered.has(path))
      if (isKnown) return paths
      throw refuse(400, '批注不属于当前编辑服务，请重新复制修改要求；当前工程未发布')
    },

    /** Marks the notes as dealt with, and returns their ids. */
    resolve(paths: string[], revision: string): string[] {
      return paths.map(path => {
        const entry = delivered.get(path)!
        entry.resolvedRevision = revision
        return entry.id
      })
    },

    resolvedIds: () =>
      [...delivered.values()].filter(entry => entry.resolvedRevision).map(({ id }) => id),

    clear: () => delivered.clear(),
  }
}
