/**
 * The look that words take along to another deck, where they otherwise look like the text around them. Fonts are left out,
 * and sizes are only compared with those of the text that is replaced.
 */
import { type Fields, textOf } from '../../../app/src/lib/values'
import { child, firstNamed, type XmlNode } from '../../package/xml'
import type { OwnLook } from '../model'
import type { ReadContext } from './context'
import { FILLS, plainColorOf } from './paint'

const VALUES: Record<string, RegExp> = {
  sz: /^\d{1,6}$/,
  b: /^([01]|true|false)$/,
  i: /^([01]|true|false)$/,
  u: /^(none|sng|dbl|heavy|wavy)$/,
  strike: /^(noStrike|sngStrike|dblStrike)$/,
  baseline: /^-?\d{1,5}$/,
  color: /^[\dA-F]{6}$/,
  address: /^(https?:\/\/|mailto:|tel:)[^\s]{1,1000}$/i,
}
/** The names by which a theme calls its colours for texts and backgrounds. */
const GROUND = /^(tx|bg|dk|lt)\d$/
/** Between the channels of a colour that still looks grey, of 255. */
const GREY_RANGE = 24

export function readOwnLook(properties: XmlNode | undefined, context: ReadContext) {
  if (!properties) return undefined
  const link = child(properties, 'a:hlinkClick')?.attributes['r:id']
  const address = context.part.addresses.get(link ?? '')
  const color = link ? undefined : colorIn(properties, context)
  const look = checkedLook({ ...properties.attributes, color, address })
  return Object.keys(look).length ? look : undefined
}

/** What another deck or program says of a look may be anything. */
export function checkedLook(fields: Fields): OwnLook {
  const known = Object.entries(VALUES).flatMap(([name, values]) => {
    const value = textOf(fields[name])
    return values.test(value) ? [[name, value]] : []
  })
  return Object.fromEntries(known)
}

/** Black, white, greys and the theme's text colours suit the background of their own deck, and may vanish on another. */
function colorIn(properties: XmlNode, context: ReadContext): string | undefined {
  const fill = firstNamed(properties, FILLS)
  if (!fill || GROUND.test(child(fill, 'a:schemeClr')?.attributes.val ?? '')) return undefined
  const color = plainColorOf(fill, context)?.match(/^#(\w{6})/)?.[1]
  const channels = color?.match(/\w\w/g)?.map(hex => Number.parseInt(hex, 16)) ?? [0]
  return Math.max(...channels) - Math.min(...channels) > GREY_RANGE ? color : undefined
}
