/** Starts the page of an export: names the film that it draws. */
import { register } from 'lattice'
import { Video } from 'lattice-composition'

const { width, height, fps, scenes } = VIDEO_PROJECT

register({
  id: 'Video',
  component: Video,
  width,
  height,
  fps,
  frames: scenes.reduce((total, { durationFrames }) => total + durationFrames, 0),
  input: { project: VIDEO_PROJECT },
})
