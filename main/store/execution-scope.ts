import { AsyncLocalStorage } from 'node:async_hooks'
import { workspaceFailure } from './folders/workspace-failure'

/** The account and workspace for which an agent's tool call, a remote command or a resumed cloud task works. */
export interface DesktopExecutionScope {
  ownerId: string | null
  workspaceId: string
  /** The work sees nothing of the account's other workspaces. */
  confined?: boolean
  remoteCommandId?: string
  remoteCreditCap?: number
  /** The caps of the command's submissions, in their order. */
  remoteCreditCaps?: number[]
}

const scopes = new AsyncLocalStorage<DesktopExecutionScope | undefined>()

/** Everything that the work starts and awaits belongs to the scope. */
export function withDesktopExecutionScope<Result>(scope: DesktopExecutionScope, work: () => Result): Result {
  return scopes.run(scope, work)
}

/** Fails for another owner than the scope's: work begun for one account must not end up in another one's content. */
export function currentDesktopExecutionScope(ownerId: string | null): DesktopExecutionScope | undefined {
  const scope = scopes.getStore()
  if (scope && scope.ownerId !== ownerId)
    throw workspaceFailure('WORKSPACE_ACCOUNT_CHANGED', 'The active account changed during the operation.')
  return scope
}

/** The one workspace that a remote command may see; nothing for all other work. */
export function remoteWorkspaceId(): string | undefined {
  const scope = scopes.getStore()
  return scope?.confined ? scope.workspaceId : undefined
}

/** For what happens because of a piece of work without being part of it, such as the listeners to its changes. */
export function outsideDesktopExecutionScope<Result>(work: () => Result): Result {
  return scopes.run(undefined, work)
}
