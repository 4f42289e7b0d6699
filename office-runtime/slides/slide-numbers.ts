/** Updates slide-number fields after a slide has moved, both in the model and in its page. */
import type { Shape, Slide, TextBody } from './model'

/**
 * A slide that already has this number comes back as the same object, without a walk through its
 * shapes. Otherwise it is copied, and the slide that was passed in keeps its old number.
 */
export function renumber(slide: Slide, number: number): Slide {
  return number === slide.number
    ? slide
    : { ...slide, number, shapes: showNumber(slide.shapes, number) }
}

/** Shapes without a slide number are returned as the same objects. */
export function showNumber(shapes: Shape[], number: number): Shape[] {
  const text = `${number}`
  return mapChanged(shapes, renumberShape)

  function renumberShape(shape: Shape): Shape {
    if (shape.kind === 'group')
      return replace(shape, 'shapes', mapChanged(shape.shapes, renumberShape))
    if (shape.kind === 'table') {
      const rows = mapChanged(shape.rows, row =>
        replace(
          row,
          'cells',
          mapChanged(row.cells, cell => replace(cell, 'text', renumberText(cell.text))),
        ),
      )
      return replace(shape, 'rows', rows)
    }
    // A shape may lack `text` or have it unset, so both are tested before its paragraphs are read.
    return 'text' in shape && shape.text ? replace(shape, 'text', renumberText(shape.text)) : shape
  }

  function renumberText<Text extends Pick<TextBody, 'paragraphs'>>(body: Text): Text {
    const paragraphs = mapChanged(body.paragraphs, paragraph => {
      const runs = mapChanged(paragraph.runs, run =>
        run.isSlideNumber ? replace(run, 'text', text) : run,
      )
      return replace(paragraph, 'runs', runs)
    })
    return replace(body, 'paragraphs', paragraphs)
  }
}

const replace = <Whole extends object, Name extends keyof Whole>(
  whole: Whole,
  name: Name,
  value: Whole[Name],
): Whole => (whole[name] === value ? whole : { ...whole, [name]: value })

/**
 * Compares by identity, so `change` must return the same object where nothing differs, as
 * `replace` does. One changed run then gives new objects only for what contains it, and its
 * neighbours stay the same ones. An empty list comes back as it is.
 */
function mapChanged<One>(list: One[], change: (one: One) => One): One[] {
  const changed = list.map(change)
  return changed.every((one, at) => one === list[at]) ? list : changed
}
