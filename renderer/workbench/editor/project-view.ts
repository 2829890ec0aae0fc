/** A project is shown as a canvas or as the list of what is on it. */
export type ProjectView = 'canvas' | 'folder'

/** The view in which the user left the project. */
export function readProjectView(projectId: string): ProjectView {
  return localStorage.getItem(`tovan:project-view:${projectId}`) === 'folder' ? 'folder' : 'canvas'
}
