/**
 * What the engine adds when it compiles these templates with a project.
 *
 * `video-nodes` is `engine/VideoPreviewDrag`, which finds and changes the nodes of the picture. A project's own
 * instrumented source gets `videoSourceNode` of `Instance`.
 */

/** Draws a scene: with the project's own module for it, or with `Scene`. */
declare module 'lattice-scene' {
  const SceneContent: import('react').ComponentType<{
    scene: import('../shared/videoEdit').VideoScene
  }>
  export default SceneContent
}

/** `Composition`, for the project that is compiled. */
declare module 'lattice-composition' {
  export const Video: typeof import('./Composition').Video
}

declare const VIDEO_PROJECT: import('../shared/videoEdit').VideoProject

/** 64 hex digits. */
declare const VIDEO_REVISION: string
