/** A project's film: its scenes, one after the other. */
import { Layer, Sequence } from 'lattice'
import SceneContent from 'lattice-scene'
import type { VideoProject } from '../shared/videoEdit'
import { VideoSceneSurface } from './Element'

/**
 * `next` starts from zero at every drawing, so the starts follow from the order of the scenes
 * alone and nothing is kept between drawings.
 */
export function Video({ project }: { project: VideoProject }) {
  const { width, height, scenes } = project
  let next = 0
  return (
    <Layer style={{ fontFamily: 'OrvoVideoSans, sans-serif' }}>
      {scenes.map(scene => {
        // Read before `next` grows: scenes of 30 and 45 frames start at 0 and 30. The surface adds
        // this start to its own frame number.
        const start = next
        next += scene.durationFrames
        return (
          <Sequence key={scene.id} name={scene.name} start={start} frames={scene.durationFrames}>
            <VideoSceneSurface scene={scene} frameOffset={start} width={width} height={height}>
              <SceneContent scene={scene} />
            </VideoSceneSurface>
          </Sequence>
        )
      })}
    </Layer>
  )
}
