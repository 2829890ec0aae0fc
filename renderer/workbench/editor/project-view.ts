/** A project is shown as a canvas or as the list of what is on it. */
export type ProjectView = 'canvas' | 'folder'

const storageKey = (projectId: string) => `tovan:project-view:${projectId}`

/** The view in which the user left the project. */
export function readProjectView(projectId: string): ProjectView {
  return localStorage.getItem(storageKey(projectId)) === 'folder' ? 'folder' : 'canvas'
}

export function storeProjectView(projectId: string, view: ProjectView): void {
  try {
    localStorage.setItem(storageKey(projectId), view)
  } catch {
    // The next time, the project opens in its earlier view.
  }
}
