/**
 * The worker that parses and writes: that of pdf.js, with a few additions. Where its fonts lack a character, as for
 * all Chinese text, pdf.js saves notes and fields without an appearance, and most readers then show nothing.
 */
/// <reference path="../generated.d.ts" />
import {
  ChoiceWidgetAnnotation,
  type Dict,
  FreeTextAnnotation,
  TextWidgetAnnotation,
  WidgetAnnotation,
} from 'pdf:worker-internals'
import { LINE_HEIGHT, NOTE, widthOf, wrapLines } from '../lettering.page'
import { setAppearance } from './appearance.page'
import { takeOverDrawing } from './need-appearances.page'

const FIELD_PADDING = 2
const USUAL_FIELD_SIZE = 12
const SMALLEST_FIELD_SIZE = 4

const { createNewAnnotation } = FreeTextAnnotation
const { mustBeViewed } = FreeTextAnnotation.prototype
const { save, setDefaultAppearance, setValue } = WidgetAnnotation.prototype
const { _getAppearance } = ChoiceWidgetAnnotation.prototype

/** While the user can edit, text areas stand in for the editor's own notes. */
FreeTextAnnotation.prototype.mustBeViewed = function (storage, isEditing) {
  const isReplaced = isEditing && this.data.titleObj?.str === NOTE.author
  return !isReplaced && mustBeViewed.call(this, storage, isEditing)
}

/** If this were true, a field that is scrolled back into view would show its old text and not what was typed. */
Object.defineProperty(TextWidgetAnnotation.prototype, 'hasTextContent', { value: false })

/** An XFA form keeps its values a second time. pdf.js can update them only in a part of their own. */
WidgetAnnotation.prototype.setDefaultAppearance = function (params) {
  setDefaultAppearance.call(this, params)
  const xfa = params.annotationGlobals.acroForm.get('XFA')
  this.data.hasFixedCopy = !!xfa && !(Array.isArray(xfa) && xfa.includes('datasets'))
}

/** Called with the field that got a new value: its formatted text is still the old one. */
WidgetAnnotation.prototype.amendSavedDict = (_storage, field) => field.delete('RV')

/** Where check boxes share a field, pdf.js keeps the value of the first, although that is the one now cleared. */
WidgetAnnotation.prototype.setValue = function (dict, value, xref, changes) {
  const parent = dict.has('T') ? undefined : dict.getRaw('Parent')
  const field = parent && changes.get(parent)
  if (!field) return setValue.call(this, dict, value, xref, changes)
  if (value.name !== 'Off') field.data.set('V', value)
  return null
}

/** pdf.js leaves out a list's border and background. */
ChoiceWidgetAnnotation.prototype._getAppearance = async function (...options) {
  const drawing = await _getAppearance.apply(this, options)
  const background = this.getBorderAndBackgroundAppearances(options[3])
  return drawing && !this.data.combo ? `q ${background}Q ${drawing}` : drawing
}

FreeTextAnnotation.createNewAnnotation = async (xref, note, changes, options) => {
  note.oldAnnotation?.delete('AP')
  const made = await createNewAnnotation.call(FreeTextAnnotation, xref, note, changes, options)
  const { data } = changes.get(made.ref)!
  const { value, lines, rotation, rect } = note
  const [left = 0, bottom = 0, right = 0, top = 0] = rect
  const box = upright(right - left, top - bottom, rotation)
  // pdf.js would squeeze a wrapped note into one line.
  if (!data.has('AP') || lines.length > value.split('\n').length) {
    setAppearance(data, { ...box, ...NOTE, lines, x: 0, y: 0, alignment: 0 }, xref, changes)
  }
  return made
}

WidgetAnnotation.prototype.save = async function (evaluator, task, storage, changes) {
  const { xref } = evaluator
  const drawsAll = takeOverDrawing(xref, storage, changes)
  await save.call(this, evaluator, task, storage, changes)
  const { id, fieldType, fieldValue, password, options, combo, defaultAppearanceData } = this.data
  if (!this.ref || password || (fieldType !== 'Tx' && fieldType !== 'Ch')) return

  const written = changes.get(this.ref)
  const text = [(written ? storage?.get(id)?.value : undefined) ?? fieldValue ?? '']
    .flat()
    .map(value => options?.find(one => one.exportValue === value)?.displayValue ?? value)
    .join('\n')
  // pdf.js draws a list without asking whether the font has its characters.
  const isGarbled = !!options && !combo && /[^\n -~]/.test(text)
  const data = written?.data ?? (xref.fetchIfRef(this.ref) as Dict).clone()
  const lacksAppearance = !data.has('AP')
  if (written ? !lacksAppearance && !isGarbled : !drawsAll || (!lacksAppearance && !text)) return

  const look = {
    ...fitIntoField(text, this),
    color: Array.from(defaultAppearanceData.fontColor),
    background: this.getBorderAndBackgroundAppearances(storage),
  }
  setAppearance(data, look, xref, changes)
  changes.put(this.ref, { ...written, data, needAppearances: false })
}

function fitIntoField(text: string, { data, width, height, rotation }: WidgetAnnotation) {
  const box = upright(width, height, rotation)
  const room = box.width - 2 * FIELD_PADDING
  const isMultiLine = data.multiLine || (!!data.options && !data.combo)
  const linesAt = (size: number) => (isMultiLine ? wrapLines(text, size, room) : [text])
  const fits = (size: number) =>
    isMultiLine
      ? linesAt(size).length * size * LINE_HEIGHT <= box.height
      : size <= box.height && widthOf(text, size) <= room
  let size = Math.min(data.defaultAppearanceData.fontSize || USUAL_FIELD_SIZE, box.height)
  while (size > SMALLEST_FIELD_SIZE && !fits(size)) size *= 0.95
  const y = isMultiLine ? 0 : (box.height - size * LINE_HEIGHT) / 2
  const alignment = data.textAlignment ?? 0
  return { ...box, lines: linesAt(size), size, x: FIELD_PADDING, y, alignment }
}

function upright(width: number, height: number, rotation: number) {
  return rotation % 180 ? { width: height, height: width, rotation } : { width, height, rotation }
}
