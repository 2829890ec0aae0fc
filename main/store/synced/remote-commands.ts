import { isEqual } from '#schema/is-equal'
import { type RemoteCommandOutboxItem, RemoteCommandRepository } from '../../db'
import { currentDesktopExecutionScope } from '../execution-scope'
import type { StoreCore } from '../store-core'

export interface RemoteCommandClaim {
  id: string
  deviceId: string
  workspaceId: string
  requestDigest: string
  agentSessionId: string
  /** What the user allows one agent session in all. */
  maxGenerationSubmissions: number
  /** What this command will submit. */
  generationSubmissions: number
}

const LARGEST_BATCH = 50
const AFTER_RESTART =
  'The desktop restarted during execution. Inspect these existing tasks in TovanStudio; no operation was repeated. Do not submit another generation to recover this command.'

/** The ledger of remote commands: each runs at most once, within the user's allowance, and its result is kept until it is delivered. */
export class RemoteCommands {
  readonly #core: StoreCore
  readonly #commands: RemoteCommandRepository

  constructor(core: StoreCore) {
    this.#core = core
    this.#commands = new RemoteCommandRepository(core.db)
  }

  /** False for a command that is recorded already, and must not run again. */
  claimRemoteCommand({ maxGenerationSubmissions, generationSubmissions: count, ...claim }: RemoteCommandClaim): boolean {
    const command = { ...claim, ownerId: this.#requireOwner() }
    this.#core.requireExecutionWorkspace(claim.workspaceId)
    const recorded = this.#commands.get(claim.id)
    if (recorded && !isEqual(recorded, command)) throw new Error('REMOTE_COMMAND_CONFLICT')
    if (recorded) return false
    if (!Number.isInteger(count) || count < 0 || count > LARGEST_BATCH) throw new Error('REMOTE_INVALID_GENERATION_COUNT')
    this.#core.write(() => {
      const isOver = count > 0 && this.#commands.countSubmissions(command) + count > maxGenerationSubmissions
      if (isOver) throw new Error('REMOTE_GENERATION_LIMIT_EXCEEDED')
      this.#commands.insert(command, count)
    }, 'none')
    return true
  }

  /** Inside the command's own execution scope. */
  completeRemoteCommand(id: string, result: string): void {
    const ownerId = this.#core.getAccessContext().userId
    const workspaceId = currentDesktopExecutionScope(ownerId)?.workspaceId ?? ''
    if (!this.#commands.finish({ id, ownerId, workspaceId }, { outcome: 'completed', result }))
      throw new Error('REMOTE_COMMAND_SCOPE_CHANGED')
  }

  /** Commands that the program's end cut off are not run again: their result names the tasks that they left. */
  recoverRemoteCommands(deviceId: string, workspaceId: string): void {
    const ownerId = this.#requireOwner()
    this.#core.requireExecutionWorkspace(workspaceId)
    this.#core.write(() => {
      for (const id of this.#commands.listExecutingIds({ deviceId, ownerId, workspaceId })) {
        const tasks = this.#commands.listTasks(id, workspaceId)
        const text = JSON.stringify({ status: 'uncertain', remoteCommandId: id, tasks, next: AFTER_RESTART })
        const result = JSON.stringify({ content: [{ type: 'text', text }] })
        this.#commands.finish({ id, ownerId, workspaceId }, { outcome: 'uncertain', result })
      }
    }, 'none')
  }

  listRemoteCommandOutbox(deviceId: string): RemoteCommandOutboxItem[] {
    return this.#commands.listOutbox({ deviceId, ownerId: this.#requireOwner() })
  }

  markRemoteCommandDelivered(id: string): void {
    this.#commands.markDelivered(id)
  }

  #requireOwner(): string {
    const { userId } = this.#core.getAccessContext()
    if (userId === null) throw new Error('REMOTE_ACCOUNT_REQUIRED')
    return userId
  }
}
