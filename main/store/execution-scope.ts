import { AsyncLocalStorage } from 'node:async_hooks'

/** The account and workspace for which an agent's tool call, a remote command or a resumed cloud task works. */
export interface DesktopExecutionScope {
  ownerId: string | null
  workspaceId: string
  remoteCommandId?: string
  remoteCreditCap?: number
  /** The caps of the command's submissions, in their order. */
  remoteCreditCaps?: number[]
}

const scopes = new AsyncLocalStorage<DesktopExecutionScope>()

/** Everything that the work starts and awaits belongs to the scope. */
export function withDesktopExecutionScope<Result>(scope: DesktopExecutionScope, work: () => Result): Result {
  return scopes.run(scope, work)
}

/** Fails for another owner than the scope's: work begun for one account must not end up in another one's content. */
export function currentDesktopExecutionScope(ownerId: string | null): DesktopExecutionScope | undefined {
  const scope = scopes.getStore()
  if (scope && scope.ownerId !== ownerId) throw new Error('The active account changed during the operation.')
  return scope
}
