/** Draws a story's nodes: for the editor one by one, and whole for the stories that are only shown. */
import {
  type DOMOutputSpec,
  DOMSerializer,
  type Mark,
  type Node as ModelNode,
  type Schema,
} from '@tiptap/pm/model'
import { child } from '../../package/xml'
import { html } from '../../page/dom.page'
import { isGap } from '../../page/table-grid'
import { points } from '../format/values'
import { type Adornment, createAdorner } from '../look/adornments'
import { cssText, pt } from '../look/css'
import { tableLook } from '../look/tables'
import { createTextLook } from '../look/text'
import { type Story, type WordFile, wrapperChain } from '../model'
import { drawObject, nameOf } from './objects.page'
import type { Part } from './parts.page'

const WRAPPER_CLASSES: Record<string, string> = {
  'w:ins': 'inserted',
  'w:moveTo': 'inserted',
  'w:sdt': 'control',
}

export type Drawing = ReturnType<typeof createDrawing>

/** `part` is the one that the story lies in. */
export function createDrawing(file: WordFile, story: Story, part: Part) {
  const look = createTextLook(file, story)
  const adorn = createAdorner(file, story, look)

  const object = ({ attrs, type }: ModelNode) =>
    drawObject(story.objects[attrs.id]!, {
      theme: file.theme,
      part,
      draw: inner => createDrawing(file, inner, part).whole(type.schema),
    })
  const wrapper = ({ attrs }: Mark): DOMOutputSpec => {
    const names = wrapperChain(story, attrs.id).map(
      id => WRAPPER_CLASSES[story.wrappers[id]!.node.name],
    )
    return ['span', { class: names.join(' ') }, 0]
  }
  const marks: Record<string, (mark: Mark) => DOMOutputSpec> = {
    wrapper,
    control: wrapper,
    run: ({ attrs }) => ['span', { class: 'run', style: look.run(attrs) || null }, 0],
  }
  const nodes: Record<string, (node: ModelNode) => DOMOutputSpec> = {
    paragraph({ attrs }) {
      const { css, startsPage } = look.paragraph(attrs)
      return ['p', { style: css || null, class: startsPage ? 'new-page' : null }, 0]
    },
    hardBreak: () => ['br'],
    object,
    field: object,
    blockObject: node => html('div', {}, object(node)),
    table({ attrs }) {
      const { css, columns } = tableLook(file, story.tables[attrs.properties]!)
      const cols = columns.map(width => ['col', { style: `width:${width}` }])
      return ['table', { style: css }, ['colgroup', ...cols], ['tbody', 0]]
    },
    tableRow({ attrs }) {
      const height = child(story.rows[attrs.properties]!.node, 'w:trPr', 'w:trHeight')
      return ['tr', { style: cssText({ height: pt(points(height, 'w:val')) }) || null }, 0]
    },
    tableCell(cell) {
      const { colspan, rowspan } = cell.attrs
      return [
        'td',
        { colspan, rowspan, ...(isGap(cell) && { class: 'gap', contenteditable: 'false' }) },
        0,
      ]
    },
  }

  return {
    look,
    adorn,
    nodes,
    marks,
    nameOf: ({ attrs }: ModelNode) => story.objects[attrs.id] && nameOf(story.objects[attrs.id]!),

    whole(schema: Schema): Node[] {
      const doc = schema.nodeFromJSON({ type: 'doc', content: story.content })
      const adornments = new Map(adorn(doc).map(one => [one.from, one]))
      return drawContent(doc, 0, adornments)
    },
  }

  function drawContent(
    parent: ModelNode,
    start: number,
    adornments: Map<number, Adornment>,
  ): Node[] {
    const drawn: Node[] = []
    const add = (spec: DOMOutputSpec, content: Node[], position = -1) => {
      const { dom, contentDOM } = DOMSerializer.renderSpec(document, spec)
      contentDOM?.append(...content)
      for (const [name, value] of Object.entries(adornments.get(position)?.attributes ?? {})) {
        ;(dom as Element).setAttribute(name, value)
      }
      return dom
    }
    const drawText = (text: string, from: number) =>
      Array.from(text.matchAll(/\t|[^\t]+/g), ({ 0: piece, index }) =>
        piece === '\t' ? add(['span', 0], [new Text(piece)], from + index) : new Text(piece),
      )
    parent.forEach((node, offset) => {
      const from = start + offset
      const own = node.text
        ? drawText(node.text, from)
        : [add(nodes[node.type.name]!(node), drawContent(node, from + 1, adornments), from)]
      drawn.push(
        ...node.marks.reduceRight((inner, mark) => [add(marks[mark.type.name]!(mark), inner)], own),
      )
    })
    return parent.isTextblock && !drawn.length ? [html('br')] : drawn
  }
}
