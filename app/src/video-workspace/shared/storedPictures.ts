/** Begins the key under which the editor's page stores the pictures of its notes. They are by far its largest entry. */
export const PICTURES_KEY = 'video-annotation-previews:'
