/**
 * Describes the places where a user can be and keeps the bounded list of those already visited.
 * pushLocation uses the comparison below to leave out a repeat of the newest entry, and it returns
 * a new array instead of changing the one passed in.
 */
export type HomeSection = 'all' | 'projects' | 'worlds'

/** The part of the library to go back to from a World. */
export type WorldReturnSection = 'all' | 'worlds'

interface ProjectLocation {
  kind: 'project'
  projectId: string
}

interface WorldLocation {
  kind: 'world'
  worldId: string
  returnSection: WorldReturnSection
}

/** Where the user is. */
export type WorkspaceNavigationLocation =
  { kind: 'home' | 'projects' | 'worlds' | 'profile' | 'settings' | 'trash' } | ProjectLocation | WorldLocation

const LONGEST_HISTORY = 32

/**
 * The returnSection of a World is left out: it tells where to go afterwards, not where the user
 * is.
 */
export function isSameWorkspaceNavigationLocation(one: WorkspaceNavigationLocation, other: WorkspaceNavigationLocation): boolean {
  if (one.kind === 'project') return other.kind === 'project' && one.projectId === other.projectId
  if (one.kind === 'world') return other.kind === 'world' && one.worldId === other.worldId
  return one.kind === other.kind
}

/** The way back, oldest first. */
export function pushLocation(
  history: readonly WorkspaceNavigationLocation[],
  location: WorkspaceNavigationLocation,
): readonly WorkspaceNavigationLocation[] {
  const last = history.at(-1)
  if (last && isSameWorkspaceNavigationLocation(last, location)) return history
  // A negative start keeps the newest entries: of 33 the first is dropped, while shorter lists
  // stay whole.
  return [...history, location].slice(-LONGEST_HISTORY)
}
