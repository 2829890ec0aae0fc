import { createHash, randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { isRecord, type JsonRecord, toRecord } from '#schema/record-reading'
import type { LocalProject } from '#schema/records/project'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import type { WorldBundle } from '#schema/records/world'
import { toOwnerKey } from '../../db'
import { sameWorkspaceDirectory } from './folder-bindings'
import { COMPUTER_ID_KEY, DOCUMENT_HISTORY_PREFIX, type DocumentHistory, readDocumentHistory } from './document-history'
import type { FolderSnapshotUpdate } from './folder-snapshots'
import type { StoreCore } from '../store-core'
import { workspaceFailure } from './workspace-failure'
import { moveWorkspaceBindings, type RepairContext, silentWorkspaceRepairSettingKey } from './workspace-relocation'
import { captureWorkspaceScopeCache, restoreIsolatedWorkspaceCache, type WorkspaceScopeCache } from './workspace-scope-cache'

/** A move of the workspace folder that has begun and not finished. */
export interface WorkspaceRelocation {
  sourceRoot: string
  targetRoot: string
  recoveryDirectory: string
}

const RELOCATION_KEY = 'local_workspace.pending_relocation.v1'
const RECOVERY_STATE_KEY = 'local_workspace.recovery_state.v1'
const WRITTEN_FILES_PREFIX = 'local_workspace.written_files.v1:'
const OWN_STAMPS_PREFIX = 'local_workspace.own_stamps.v1:'
const AWAITED_NODES_PREFIX = 'local_workspace.awaited_nodes.v1:'
const UPGRADE_BACKUP_KEY = 'local_workspace.upgrade_backup.v1'

const ACCOUNT_DIRECTORY_PREFIX = 'local_workspace.account_directory.v1:'
const ACCOUNT_DIRECTORY_NAME = /^[a-z0-9][a-z0-9_-]{2,31}$/
/** The workspace folder's own entries, and names that Windows keeps for its devices. */
const RESERVED_DIRECTORY_NAME = /^(local|projects|worlds|con|prn|aux|nul|com[0-9]|lpt[0-9])$/

/** All that must be remembered about the folders in which the user's projects and worlds are mirrored. */
export class WorkspaceFolders {
  readonly #core: StoreCore

  constructor(core: StoreCore) {
    this.#core = core
  }

  getLocalWorkspaceFolderPath(): string | null {
    return this.#core.folderBindings.getFolderPath(this.#userId)
  }

  setLocalWorkspaceFolderPath(folderPath: string): void {
    this.#core.folderBindings.setFolderPath(this.#userId, folderPath)
  }

  /** Keeps a folder that the account took over from the machine's other accounts, once it could be used. */
  claimInheritedLocalWorkspaceFolderPath(folderPath: string): void {
    const { folderBindings } = this.#core
    const inherited = folderBindings.getSoleFolderPath()
    if (folderBindings.hasOwnFolderPath(this.#userId) || !inherited || !sameWorkspaceDirectory(inherited, folderPath)) return
    this.setLocalWorkspaceFolderPath(folderPath)
    this.#core.emitChange('settings')
  }

  getRegisteredLocalWorkspaceScope(folderPath: string): string | null {
    return this.#core.folderBindings.findScope(folderPath)
  }

  /**
   * Gives the folder its local shared workspace and makes that the active one. A requested workspace that belongs to another
   * folder is only taken when it is transferred; otherwise the folder gets a new one, so that its content stays apart.
   */
  bindLocalWorkspaceScope(folderPath: string, requestedId: string, transfer = false): string {
    const workspaceId = this.#core.write(() => {
      const { folderBindings, repositories } = this.#core
      const roots = new Map(Object.entries(folderBindings.getScopeRoots()))
      const anonymous = folderBindings.listFolderPaths().find(({ userId }) => userId === null)
      if (roots.size === 0 && anonymous) roots.set(LOCAL_SHARED_WORKSPACE_ID, anonymous.folderPath)
      const bound = [...roots].find(([, root]) => sameWorkspaceDirectory(root, folderPath))?.[0]
      const id = bound ?? (transfer || !roots.has(requestedId) ? requestedId : `workspace_local_${randomUUID()}`)
      repositories.workspaces.ensureLocal(id)
      folderBindings.setScopeRoots(Object.fromEntries(roots.set(id, folderPath)))
      return id
    }, 'none')
    this.#core.activateLocalWorkspace(workspaceId)
    return workspaceId
  }

  getLocalWorkspaceFolderSnapshot(): unknown {
    return this.getLocalWorkspaceFolderSnapshotForUser(this.#userId)
  }

  /** Answers the revision that updates of it must name. */
  setLocalWorkspaceFolderSnapshot(snapshot: JsonRecord | null): string {
    return this.setLocalWorkspaceFolderSnapshotForUser(this.#userId, snapshot)
  }

  /** False when the account's snapshot is no longer of that revision. */
  updateLocalWorkspaceFolderSnapshot(revision: string, update: FolderSnapshotUpdate): boolean {
    return this.#core.folderSnapshots.update(this.#userId, revision, update)
  }

  getLocalWorkspaceFolderSnapshotForUser(userId: string | null): unknown {
    return this.#core.folderSnapshots.get(userId)
  }

  setLocalWorkspaceFolderSnapshotForUser(userId: string | null, snapshot: JsonRecord | null): string {
    return this.#core.folderSnapshots.set(userId, snapshot)
  }

  rewriteWorkspaceFolderSnapshots(folderPath: string, rewrite: (snapshot: JsonRecord) => JsonRecord): void {
    this.#core.write(
      () => this.#core.folderSnapshots.rewrite((snapshot) => (snapshot.rootPath === folderPath ? rewrite(snapshot) : undefined)),
      'none',
    )
  }

  getLocalWorkspaceAccountDirectoryName(userId: string): string | null {
    return this.#settings.getString(accountDirectoryKey(userId))
  }

  /** The first name that is stored stays, whatever the account is called later: a folder on disk has it. */
  setLocalWorkspaceAccountDirectoryName(userId: string, userName: string): void {
    const name = userName.trim().toLowerCase()
    if (!ACCOUNT_DIRECTORY_NAME.test(name))
      throw workspaceFailure('WORKSPACE_FOLDER_NOT_ALLOWED', 'The account username cannot be used as a Workspace directory name.')
    if (this.getLocalWorkspaceAccountDirectoryName(userId) !== null) return
    const directoryName = RESERVED_DIRECTORY_NAME.test(name) ? `@${name}` : name
    // Another cloud service, or a new account after a deleted one, may use the name again. Then the folder goes by the account's id.
    if (this.#settings.readByPrefix(ACCOUNT_DIRECTORY_PREFIX).some(({ value }) => value === directoryName)) return
    this.#settings.setJson(accountDirectoryKey(userId), directoryName)
    this.#core.emitChange('settings')
  }

  getWorkspaceRelocation(): WorkspaceRelocation | null {
    const stored = this.#settings.getJson(RELOCATION_KEY)
    if (!isRecord(stored)) return null
    const { sourceRoot, targetRoot, recoveryDirectory } = stored
    if (typeof sourceRoot !== 'string' || typeof targetRoot !== 'string' || typeof recoveryDirectory !== 'string') return null
    return { sourceRoot, targetRoot, recoveryDirectory }
  }

  setWorkspaceRelocation(relocation: WorkspaceRelocation | null): void {
    this.#store(RELOCATION_KEY, relocation)
  }

  /** The folder has moved: everything that names the old place names the new one from now on. */
  commitWorkspaceRelocation(sourceRoot: string, targetRoot: string): void {
    this.#core.write(() => moveWorkspaceBindings(this.#core, sourceRoot, targetRoot), 'none')
    this.#core.restoreLocalWorkspaceScope()
  }

  captureWorkspaceScopeCache(workspaceId: string, projectIds: readonly string[]): WorkspaceScopeCache {
    return captureWorkspaceScopeCache(this.#core.db, workspaceId, projectIds)
  }

  restoreIsolatedWorkspaceCache(
    workspaceId: string,
    bundles: readonly WorldBundle[],
    cache: WorkspaceScopeCache,
    canvasBlobHashes?: readonly string[],
  ): void {
    restoreIsolatedWorkspaceCache(this.#core, workspaceId, bundles, cache, canvasBlobHashes)
  }

  /** Each account has its own, beside those of the others. */
  getWorkspaceRecoveryDirectory(): string {
    const owner = createHash('sha256').update(toOwnerKey(this.#userId)).digest('hex').slice(0, 16)
    return join(this.#core.userDataFolder, 'workspace-recovery', owner)
  }

  getWorkspaceRecoveryState(): unknown {
    return this.#settings.getJson(RECOVERY_STATE_KEY)
  }

  setWorkspaceRecoveryState(state: JsonRecord | null): void {
    this.#store(RECOVERY_STATE_KEY, state)
  }

  /** By their hashes, the files that the studio has written into the project's folder last, each with its node. Null when it isn't known. */
  getWrittenFiles(projectId: string): Record<string, string> | null {
    const stored = this.#settings.getJson(WRITTEN_FILES_PREFIX + projectId)
    return isRecord(stored) ? Object.fromEntries(Object.entries(stored).map(([hash, nodeId]) => [hash, String(nodeId)])) : null
  }

  setWrittenFiles(projectId: string, files: Record<string, string>): void {
    this.#settings.setJson(WRITTEN_FILES_PREFIX + projectId, files)
  }

  /** By which the studios on several computers that share a folder know each other. */
  getComputerId(): string {
    return this.#settings.getString(COMPUTER_ID_KEY) ?? this.renewComputerId()
  }

  renewComputerId(): string {
    const id = randomUUID()
    this.#settings.setJson(COMPUTER_ID_KEY, id)
    return id
  }

  /** What the document in the folder of the project or World goes back to. */
  getDocumentHistory(id: string): DocumentHistory {
    return readDocumentHistory(this.#settings.getJson(DOCUMENT_HISTORY_PREFIX + id))
  }

  setDocumentHistory(id: string, history: DocumentHistory): void {
    this.#settings.setJson(DOCUMENT_HISTORY_PREFIX + id, history)
  }

  /** For the documents that this computer and others have had in common. */
  getKeptDocumentsFolder(id: string): string {
    return join(this.#core.userDataFolder, 'shared-canvases', createHash('sha256').update(id).digest('hex').slice(0, 32))
  }

  /** By their paths, the files of the project or World to which this computer gives other times than the manifest that it shares tells. */
  getOwnStamps(id: string): JsonRecord {
    return toRecord(this.#settings.getJson(OWN_STAMPS_PREFIX + id))
  }

  setOwnStamps(id: string, stamps: JsonRecord): void {
    if (Object.keys(stamps).length > 0) this.#settings.setJson(OWN_STAMPS_PREFIX + id, stamps)
    else this.#settings.delete(OWN_STAMPS_PREFIX + id)
  }

  /** By their ids, the project's deleted nodes whose files can't go to the recycle bin yet, each with what was connected to it. */
  getAwaitedNodes(projectId: string): JsonRecord {
    return toRecord(this.#settings.getJson(AWAITED_NODES_PREFIX + projectId))
  }

  setAwaitedNodes(projectId: string, nodes: JsonRecord): void {
    this.#settings.setJson(AWAITED_NODES_PREFIX + projectId, nodes)
  }

  getWorkspaceUpgradeBackup(): string | null {
    return this.#settings.getString(UPGRADE_BACKUP_KEY)
  }

  setWorkspaceUpgradeBackup(folderPath: string): void {
    this.#settings.setJson(UPGRADE_BACKUP_KEY, folderPath)
  }

  /** The copy is consistent although the program goes on writing. */
  async backupWorkspaceDatabase(filePath: string): Promise<void> {
    await this.#core.db.backup(filePath)
  }

  getAssetStorageRoot(): string {
    return this.#core.assetRoot
  }

  setAssetStorageRoot(folderPath: string): void {
    this.#core.assetRoot = folderPath
  }

  getLegacyAssetStorageRoot(): string {
    return this.#core.legacyAssetRoot
  }

  getSilentWorkspaceRepairReceipt(receiptKey: string, context: RepairContext = this.#repairContext()): unknown {
    return this.#settings.getJson(silentWorkspaceRepairSettingKey(receiptKey, context))
  }

  hasCompletedSilentWorkspaceRepairIncident(ownerId: string | null): boolean {
    return this.#settings.getBoolean(incidentKey(ownerId)) === true
  }

  completeSilentWorkspaceRepairIncident(ownerId: string | null): void {
    this.#settings.setJson(incidentKey(ownerId), true)
  }

  /** Whether the account has content from before it had a folder. The sample that came with the program is none. */
  hasLegacyWorkspaceContent(findSample: () => LocalProject | null = () => null): boolean {
    if (this.getLocalWorkspaceFolderPath() !== null) return false
    const sample = findSample()
    const { projects, worlds } = this.#core.repositories
    const own = this.#core
      .listWorkspaces()
      .filter(({ kind, ownerId }) => kind === 'local_shared' || (kind === 'personal' && ownerId === this.#userId))
    const content = [...projects.list(), ...worlds.listWorlds()].filter(({ id }) => id !== sample?.id && id !== sample?.activeWorldId)
    return content.some(({ workspaceId }) => own.some(({ id }) => id === workspaceId))
  }

  get #userId(): string | null {
    return this.#core.getAccessContext().userId
  }

  get #settings() {
    return this.#core.repositories.settings
  }

  #store(key: string, value: object | null): void {
    if (value) this.#settings.setJson(key, value)
    else this.#settings.delete(key)
  }

  #repairContext(): RepairContext {
    return {
      ownerId: this.#userId,
      rootPath: this.getLocalWorkspaceFolderPath(),
      localWorkspaceId: this.#core.getActiveLocalWorkspaceId(),
    }
  }
}

function accountDirectoryKey(userId: string): string {
  return ACCOUNT_DIRECTORY_PREFIX + userId
}

function incidentKey(ownerId: string | null): string {
  return `local_workspace.silent_repair_incident.v1:${toOwnerKey(ownerId)}`
}
