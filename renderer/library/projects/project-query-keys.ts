export const projectQueryKeys = {
  /** The value is what `loadProjectState` answers. */
  state: ['local-store', 'projects', 'state'] as const,
}
