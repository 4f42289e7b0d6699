/**
 * A form can ask readers to draw its fields anew, as LibreOffice's do. Many then use the form's font alone and lose
 * all Chinese text. So a save of such text draws every field itself, and withdraws the request.
 */
import { type Changes, Dict, type Storage, type Xref } from 'pdf:worker-internals'

const MAX_FIELD_DEPTH = 8
const decisions = new WeakMap<Changes, boolean>()

/** Whether this save must draw every field. The first call of a save decides. */
export function takeOverDrawing(xref: Xref, storage: Storage | undefined, changes: Changes) {
  if (!decisions.has(changes)) decisions.set(changes, withdraw())
  return decisions.get(changes)!

  function withdraw(): boolean {
    const catalog = xref.trailer.get('Root') as Dict
    const form = catalog.get('AcroForm')
    if (!(form instanceof Dict) || form.get('NeedAppearances') !== true) return false
    const typed = [...(storage?.values() ?? [])].filter(entry => !entry.annotationType)
    if (!typed.some(({ value }) => /[\u0100-\uffff]/.test(String(value)))) return false
    if (hasBareButton(form.get('Fields'), undefined, 0)) return false

    const changed = form.clone()
    changed.delete('NeedAppearances')
    const place = catalog.getRaw('AcroForm')
    if (place instanceof Dict) {
      const data = catalog.clone()
      data.set('AcroForm', changed)
      changes.put(xref.trailer.getRaw('Root'), { data })
    } else changes.put(place, { data: changed })
    return true
  }

  /** Only a reader draws a button that has no appearance. */
  function hasBareButton(fields: unknown, outerType: unknown, depth: number): boolean {
    if (!Array.isArray(fields) || depth > MAX_FIELD_DEPTH) return false
    return fields.some(ref => {
      const field = xref.fetchIfRef(ref)
      if (!(field instanceof Dict)) return false
      const type = (field.get('FT') as { name?: string } | undefined)?.name ?? outerType
      if (field.has('Kids')) return hasBareButton(field.get('Kids'), type, depth + 1)
      return type === 'Btn' && !field.has('AP')
    })
  }
}
