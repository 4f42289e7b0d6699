/** Draws Mochi, the sample pet: a round rice cake with a sprout, in every pose of a sprite sheet. */

interface Pose {
  /** How far the body is above the ground. */
  lift?: number
  /** Above 0 the body is pressed flat, below 0 stretched. */
  squash?: number
  /**
   * In degrees, clockwise when positive, about the point between the feet.
   */
  tilt?: number
  eyes?: keyof typeof EYES
  mouth?: keyof typeof MOUTHS
  /** How far each arm is raised, in degrees. */
  arms?: [number, number]
  /**
   * How far each foot moves outwards from its place at 22: with 10 they stand at -32 and 32, with
   * -10 at -12 and 12.
   */
  stride?: number
  /**
   * Markup in the cell's own coordinates. It is drawn outside the body's group, so lift, tilt and
   * squash do not move it.
   */
  prop?: string
}

const INK = '#4a3b47'
const FUR = '#fff3df'

/**
 * Coordinates count from the point between the feet, with negative y upwards. Shapes without a
 * fill of their own are mere lines, as they inherit the sheet's pen.
 */
const EYES = {
  open: `<g fill="${INK}"><circle cx="-20" cy="-56" r="4"/><circle cx="20" cy="-56" r="4"/></g>`,
  shut: '<path d="M-26-55h12M14-55h12"/>',
  happy: '<path d="M-27-53q7-11 14 0M13-53q7-11 14 0"/>',
  dizzy: '<path d="M-25-61l10 10m0-10l-10 10M15-61l10 10m0-10l-10 10"/>',
}
const MOUTHS = {
  smile: '<path d="M-7-44q7 7 14 0"/>',
  wide: '<path d="M-8-45h16q-8 17-16 0z" fill="#f2788a"/>',
  round: '<circle cy="-41" r="4"/>',
  sad: '<path d="M-7-39q7-7 14 0"/>',
}

/**
 * `y` is measured from the top of the cell, so a smaller one is higher: in `waiting` the mark
 * rises from 66 to 60 as the body sways.
 */
const question = (y: number) =>
  `<path transform="translate(152 ${y})" d="M-9-14c0-13 19-13 19 0c0 7-10 7-10 16m0 11v.5" stroke="#f0a020" stroke-width="6"/>`
/**
 * A growing `y` lets it fall, in `failed` from 92 to 122 over six frames.
 */
const tear = (y: number) =>
  `<path transform="translate(146 ${y})" d="M0-12q14 20 0 20t0-20z" fill="#7cc4f5" stroke-width="2"/>`
/**
 * In `review` the body leans after it: at x 76 the tilt is -2.5, at 118 it is 2.75.
 */
const lens = (x: number) =>
  `<g transform="translate(${x} 134)"><circle r="16" fill="#bfe6ff" fill-opacity=".55"/><path d="M11 12l14 16" stroke-width="7"/></g>`

/** In the order of the sheet's rows. */
export const POSES: Record<string, Pose[]> = {
  idle: [0, 2, 4, 4, 2, 0].map((squash, frame) => ({
    squash,
    eyes: frame === 3 ? 'shut' : 'open',
  })),
  running: [1, 0.4, -0.4, -1, -0.4, 0.4].map(swing => ({
    lift: 8 - 7 * Math.abs(swing),
    tilt: 7,
    stride: 10 * swing,
    arms: [20 + 30 * swing, 20 - 30 * swing],
  })),
  waiting: [0, 3, 6, 6, 3, 0].map(sway => ({
    tilt: -sway,
    mouth: 'round',
    prop: question(66 - sway),
  })),
  failed: [4, 7, 10, 12, 12, 10].map((squash, frame) => ({
    squash,
    eyes: 'dizzy',
    mouth: 'sad',
    arms: [-20, -20],
    prop: tear(92 + 6 * frame),
  })),
  waving: [55, 90, 60, 95].map(angle => ({ arms: [0, angle], eyes: 'happy', tilt: -3 })),
  jumping: [0, 24, 40, 24, 0].map(lift => ({
    lift,
    squash: lift ? -4 : 10,
    eyes: 'happy',
    mouth: 'wide',
    arms: [2 * lift, 2 * lift],
  })),
  review: [76, 90, 104, 118, 104, 90].map(x => ({ tilt: (x - 96) / 8, prop: lens(x) })),
}

export function drawSheet(): string {
  // A pose's place in `POSES` gives its row, a frame's place its column. The third frame of
  // `running` thus starts at 384, 208. Rows with fewer frames leave the rest of their cells empty.
  const cells = Object.values(POSES).flatMap((poses, row) =>
    poses.map(
      (pose, column) => `<g transform="translate(${column * 192} ${row * 208})">${draw(pose)}</g>`,
    ),
  )
  const pen = `fill="none" stroke="${INK}" stroke-width="4" stroke-linecap="round" stroke-linejoin="round"`
  // Room for 8 columns of 192 and 7 rows of 208. Another pose needs a taller sheet, or it falls
  // outside.
  return `<svg xmlns="http://www.w3.org/2000/svg" width="1536" height="1456" ${pen}>${cells.join('')}</svg>`
}

/** The body's origin lies between its feet. */
function draw(pose: Pose): string {
  const { lift = 0, squash = 0, tilt = 0, stride = 0, arms = [0, 0] } = pose
  // Side -1 mirrors the arm, so the same angle raises either one outwards. It turns about the
  // shoulder: raised by 0 it hangs at 35 degrees, by 90 it points up at -55.
  const arm = (side: number, raised: number) =>
    `<ellipse transform="scale(${side} 1) translate(48 -46) rotate(${35 - raised})" cx="14" rx="16" ry="9" fill="${FUR}"/>`
  const foot = (x: number) => `<ellipse cx="${x}" cy="-4" rx="14" ry="8" fill="${FUR}"/>`
  // The transforms work from right to left: squash, then tilt, then the move to the ground line at
  // 192. As the origin lies at the feet, they stay on the ground while the body changes shape. A
  // squash of 10 makes it 1.1 times as wide and 0.9 times as high; a lift of 40 puts the origin at
  // 152. Feet and arms come first, so that the body covers their inner ends.
  return `<g transform="translate(96 ${192 - lift}) rotate(${tilt}) scale(${1 + squash / 100} ${1 - squash / 100})">
    ${foot(-22 - stride)}${foot(22 + stride)}${arm(-1, arms[0])}${arm(1, arms[1])}
    <path d="M0-102v-14c-4-18-22-18-28-14c2 14 16 18 28 14c6-22 24-22 30-18c-2 14-16 22-30 18" fill="#7ccf7a"/>
    <path d="M0-104c36 0 56 30 56 60s-22 37-56 37s-56-7-56-37s20-60 56-60z" fill="${FUR}"/>
    <g fill="#ffb9b9" stroke="none"><ellipse cx="-35" cy="-42" rx="9" ry="6"/><ellipse cx="35" cy="-42" rx="9" ry="6"/></g>
    ${EYES[pose.eyes ?? 'open']}${MOUTHS[pose.mouth ?? 'smile']}
  </g>${pose.prop ?? ''}`
}
