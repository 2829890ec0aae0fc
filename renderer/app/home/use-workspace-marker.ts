/*
 * Looks up a workspace id in the queried list and turns it into the marker for display.
 */
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import { useI18n } from '../../foundation/texts/i18n'
import { describeWorkspace, type WorkspaceMarker } from '../../library/collections/workspace-marker'
import { useWorkspacesQuery } from '../../library/worlds/world-queries'

/** Names the workspace of a project or world as its users see it. */
export function useWorkspaceMarker(): (workspaceId: string) => WorkspaceMarker {
  const { t } = useI18n()
  const { data: workspaces = [] } = useWorkspacesQuery()
  return (workspaceId) => {
    const workspace = workspaces.find(({ id }) => id === workspaceId)
    if (workspace?.kind === 'team') return { name: workspace.name }
    // The shared id counts as local even before the list has loaded, unless its entry says
    // personal. Other ids without a team entry get the non-local description.
    const isLocal = workspace?.kind !== 'personal' && workspaceId === LOCAL_SHARED_WORKSPACE_ID
    return describeWorkspace(!isLocal, t)
  }
}
