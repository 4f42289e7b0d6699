/** A position in the film, as minutes and seconds: 45 frames at 30 a second are 00:01.50. */
export function videoTime(frame: number, fps: number): string {
  const hundredths = Math.round((frame / fps) * 100)
  const minutes = Math.floor(hundredths / 6000)
  const seconds = ((hundredths % 6000) / 100).toFixed(2)
  return `${String(minutes).padStart(2, '0')}:${seconds.padStart(5, '0')}`
}
