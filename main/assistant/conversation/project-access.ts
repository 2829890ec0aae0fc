import type { LocalStore } from '../../store'

export const activeUser = (store: LocalStore) => store.getAccessContext().userId

/** Whether the active account is still that owner's, and has the project. */
export function hasProject(store: LocalStore, projectId: string, owner = activeUser(store)): boolean {
  return owner === activeUser(store) && Boolean(store.repositories.projects.get(projectId))
}

export function assertProject(store: LocalStore, projectId: string, owner?: string | null): void {
  if (!hasProject(store, projectId, owner)) throw new Error('AGENT_ACCESS_CHANGED')
}

/** Whether it has a film to go on with. Otherwise one may have to be made. */
export const hasFilm = ({ production }: LocalStore, projectId: string): boolean =>
  production.listEpisodes({ projectId }).some(({ id }) => production.listShots(id).length > 0)
