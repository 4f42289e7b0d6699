/** Draws a scene for which the project has no module of its own: its text elements, faded in. */
import { Layer, ramp, useFrame } from 'lattice'
import type { VideoScene } from '../shared/videoEdit'
import { VideoElement } from './Element'

export default function Scene({ scene }: { scene: VideoScene }) {
  const opacity = ramp(useFrame(), [0, 20], [0.65, 1])
  return (
    <Layer style={{ backgroundColor: scene.background }}>
      <Layer style={{ opacity }}>
        {scene.elements.map(element => (
          <VideoElement key={element.id} element={element} />
        ))}
      </Layer>
    </Layer>
  )
}
