/** As Electron's, for code that also runs in pages. */
export interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}
