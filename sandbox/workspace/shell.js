/** Shows the part of the document that belongs to its address. The scripts of the other parts do nothing. */

const SURFACES = {
  floating_work: 'quick-chat',
  floating_qa: 'quick-chat',
  desktop_voice: 'voice',
}
const surface = SURFACES[new URLSearchParams(location.search).get('orvodesk_surface')]
const partOf = name => document.querySelector(`template[data-part="${name}"]`)
const part =
  partOf(surface) ?? partOf(location.pathname.slice(1)) ?? document.querySelector('template')

sample.part = part.dataset.part
document.querySelector('header').after(part.content)
