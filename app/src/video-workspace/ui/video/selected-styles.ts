/** What the preview reports of a selected text's look, as the values that the text editor starts from. */
import {
  VIDEO_DESIGN_DEFAULTS,
  type VideoAnnotationSelection,
  type VideoDesignPatch,
  type VideoElementRecord,
} from '../../shared/videoEdit'
import type { VideoTranslation } from '../../shared/videoMoveGeometry'
import {
  VIDEO_TYPOGRAPHY_KEYS,
  videoHexColor,
  videoObservedTypography,
} from '../../shared/videoTypography'

const HIGHEST_LINE = 2500

export function readLineHeights({
  autoLineHeightPx,
  selection,
}: {
  autoLineHeightPx?: unknown
  selection?: unknown
}) {
  const auto = Number.isFinite(autoLineHeightPx) ? Number(autoLineHeightPx) : 0
  const { lineHeight } = (selection as VideoAnnotationSelection | undefined)?.styles ?? {}
  const rendered = /^(\d+(?:\.\d+)?)px$/.exec(String(lineHeight))?.[1]
  return {
    autoLineHeightPixels: auto > 0 && auto <= HIGHEST_LINE ? auto : undefined,
    renderedLineHeightPixels: rendered === undefined ? undefined : Number(rendered),
  }
}

export function observedDesign(
  selection: VideoAnnotationSelection | undefined,
  element: VideoElementRecord | undefined,
  translate: VideoTranslation | undefined,
  hasOtherFill: boolean,
): VideoDesignPatch {
  const styles = selection?.styles ?? {}
  const own = Object.fromEntries(
    VIDEO_TYPOGRAPHY_KEYS.filter(key => element?.[key] !== undefined).map(key => [
      key,
      element![key],
    ]),
  )
  const fontSize = Number.parseFloat(styles.fontSize ?? '')
  const opacity = Number.parseFloat(styles.opacity ?? '')
  const color = videoHexColor(styles.color ?? '')
  return {
    ...videoObservedTypography(styles),
    ...own,
    ...(translate && { translate: `${round(translate.x)}px ${round(translate.y)}px` }),
    text: element?.text ?? selection?.text ?? '',
    fontSize: Number.isFinite(fontSize)
      ? fontSize
      : (element?.fontSize ?? VIDEO_DESIGN_DEFAULTS.fontSize),
    // A gradient or a transparent colour can't be named, and each choice changes it.
    ...(color?.length === 7 && !hasOtherFill && { color }),
    opacity: Number.isFinite(opacity) ? opacity : VIDEO_DESIGN_DEFAULTS.opacity,
  }
}

/** A moving text can stand at 7e-7 px, which no field accepts. */
const round = (value: number) => Math.round(value * 1000) / 1000
