import type { LocalWorkspaceState } from '#bridge/local-store/workspace-folder'
import type { JsonRecord } from '#schema/record-reading'
import type { LocalStore, MediaTools, OtherLibrary } from '../../store'
import type { WorkspaceSnapshot } from '../formats'
import type { FileStamp } from '../mirror/indexed-files'
import type { KeptDocument } from '../mirror/kept-documents'
import type { IndexedFile } from '../mirror/own-stamps'
import type { ChangedFile } from '../projects/file-merge'
import type { TakenEdit } from '../projects/taken-edits'
import type { RecycleBinDeps } from '../recycle-bin'
import { Baseline } from '../scanning/baseline'
import { FolderWatchers } from '../scanning/folder-watchers'
import { PendingChanges } from '../scanning/pending-changes'
import { OwnWork } from './own-work'
import { SerialQueue } from './serial-queue'

export interface FolderDeps {
  store: LocalStore
  /** The workspace folder may neither be one of them nor lie inside one. */
  forbiddenFolders: readonly string[]
  platform: RecycleBinDeps['platform']
  probeMedia: MediaTools['probeCanvasExternalMedia']
  /** What two computers have made of the same canvas, which both go back to `base` where that is known. */
  uniteCanvases: (base: JsonRecord | undefined, theirs: JsonRecord, ours: JsonRecord) => JsonRecord
  /** The same for the file of a World. */
  uniteWorlds: FolderDeps['uniteCanvases']
  /** In which other installations of the studio on this computer may keep their data. */
  listOtherDataFolders?: () => readonly string[]
  timeLimits?: typeof TIME_LIMITS
}

/** Nobody waits longer for the folder to open, or at the end for what it still lacks. The rest follows, then or after the next start. */
const TIME_LIMITS = { openingMs: 3000, lastScanMs: 2000 }

type KeptState = Omit<LocalWorkspaceState, 'projectCount' | 'worldCount' | 'legacyBrowse' | 'writable' | 'recoveryDirectory'>

/** A canvas or world file as the service wrote it last, or took it over from another computer. */
export interface WrittenDocument {
  hash: string
  sizeBytes: number
  modifiedAtMs: number
  /** When the file came to its place. A cloud drive cuts the other time to whole seconds, in which a canvas may change without growing. */
  placedAtMs: number
  /** The hash of what the store has made of another computer's file, which stays as it is. */
  storedAs?: string
  /** When the project had been edited last by then. Merely moving about on its canvas is no edit. */
  editedAt?: string
}

/** What came of reading a project's file as it was at that time. */
export interface FileReading {
  sizeBytes: number
  modifiedAtMs: number
  result: { file: ChangedFile } | { error: unknown }
  /** In the time of `performance.now`. */
  readAt: number
}

/** By node, the canvas on which it was last. */
export type RemovedNodes = Map<string, JsonRecord>

/** What all parts of the folder service share. */
export class FolderContext {
  readonly deps: FolderDeps
  readonly store: LocalStore
  readonly timeLimits: typeof TIME_LIMITS
  readonly ownWork: OwnWork
  readonly pending: PendingChanges
  readonly watchers: FolderWatchers
  readonly stateListeners = new Set<(state: LocalWorkspaceState) => void>()
  readonly writeRequiredListeners = new Set<() => void>()

  /** Mounting, choosing and moving the folder, and resolving a conflict. */
  readonly lifecycle = new SerialQueue()
  readonly scans = new SerialQueue()
  /** Whatever changes the folder. A scan takes one turn for each entity, so that no save waits for the whole of it. */
  readonly turns = new SerialQueue()

  state: Readonly<KeptState> = {
    rootPath: null,
    workspaceId: null,
    status: 'not_configured',
    initializing: false,
    initializationProgress: null,
    lastScanAt: null,
    message: null,
    conflict: null,
  }
  /** The account for which the service was started. */
  userId: string | null
  /** Set while the service is stopped: the time until which a scan may go on. */
  stopDeadline: number | null = null
  /** How many wait to choose another folder. A scan that goes on for long is put back for them. */
  waitingChanges = 0
  accountInitialization: { background: boolean } | null = null
  /** "pending" lets media through that was on its way before. */
  relocation: 'pending' | 'running' | null = null
  legacyMedia: 'waiting' | 'incomplete' | 'migrated' = 'waiting'
  /** What a conflict that waits for the user was found against. */
  conflictBaseline: WorkspaceSnapshot | null = null
  baseline = new Baseline()
  /** The scope folders that the last scan has seen. */
  scopeSignature = ''
  /** By entity identity. */
  readonly writtenDocuments = new Map<string, WrittenDocument>()
  /** By their paths. Reading one may take many seconds, so it happens outside the folder's turns, and not with every scan. */
  readonly fileReadings = new Map<string, FileReading>()
  /** By project or World, documents that its folder and the store have had in common, latest first. */
  readonly keptDocuments = new Map<string, KeptDocument[]>()
  /** The nodes that this computer has moved to the recycle bin since the service began. */
  readonly recycledNodes = new Set<string>()
  /** The paths at which files of projects have been since the service began. */
  readonly seenFiles = new Set<string>()
  /** By folder, since when files have been missing from it or changed in it. */
  readonly openQuestions = new Map<string, Map<string, number>>()
  /** By folder, since when a part of what another computer has written is awaited. */
  readonly arrivals = new Map<string, number>()
  /** By project, until when another computer's work is likely to go on arriving in its folder. */
  readonly quietUntil = new Map<string, number>()
  /** By folder and path, the entries that the studio has found or written last, each with the time that its file has on this computer. */
  readonly ownEntries = new Map<string, Map<string, IndexedFile>>()
  /** By their paths, what the studio has taken from files that other programs have edited. */
  readonly takenEdits = new Map<string, TakenEdit>()
  /** By their paths, what storyboards' workbooks have said since a spreadsheet program opened them: it may save that with a correction. */
  readonly earlierWorkbooks = new Map<string, Uint8Array[]>()
  /** Those of other installations on this computer that were closed when somebody asked for them. */
  earlierLibraries: OtherLibrary[] | undefined
  /** What other programs had open when the folder that had its turn last was written. */
  readonly heldFiles = new Set<string>()
  /** By their blobs and paths, files that were found to hold something else. To look again would take a turn each time. */
  readonly brokenMedia = new Map<string, FileStamp>()
  /** By the folders whose files are being read now. */
  readonly folderReadings = new Map<string, Promise<void>>()
  /** Ends the reading of files when the service stops or the folder is changed. */
  reading = new AbortController()
  /** By project, the nodes that have left their canvas and are not in the recycle bin yet. */
  readonly removedNodes = new Map<string, RemovedNodes>()
  /** The folders that the baseline doesn't know, by entity identity. Whoever may have added one empties it. */
  unknownFolders: Promise<Map<string, string[]>> | null = null

  constructor(deps: FolderDeps, onScanDue: () => void) {
    this.deps = deps
    this.store = deps.store
    this.timeLimits = deps.timeLimits ?? TIME_LIMITS
    this.userId = deps.store.getAccessContext().userId
    this.ownWork = new OwnWork(deps.store)
    this.pending = new PendingChanges(onScanDue)
    this.watchers = new FolderWatchers(this.pending, () => this.announceRecycleBinChange())
  }

  get stopping(): boolean {
    return this.stopDeadline !== null
  }

  get isSameAccount(): boolean {
    return this.userId === this.store.getAccessContext().userId
  }

  /** A folder whose last scan failed stays active. One whose first scan failed never was. */
  hasActiveFolder(): boolean {
    const { rootPath, status, lastScanAt } = this.state
    if (!rootPath || !this.isSameAccount || status === 'conflict' || status === 'unavailable') return false
    return status === 'ready' || lastScanAt !== null
  }

  get isWritable(): boolean {
    return this.hasActiveFolder() && !this.state.initializing && !this.stopping
  }

  requireActiveRoot(): string {
    const { rootPath } = this.state
    if (!rootPath || !(this.hasActiveFolder() || this.ownWork.mirrorsItself)) throw new Error('A ready local Workspace is required.')
    return rootPath
  }

  getState(): LocalWorkspaceState {
    const { projects, worlds, workspaces } = this.store
    return {
      ...structuredClone(this.state),
      projectCount: projects.listProjects().length,
      worldCount: worlds.listWorlds().length,
      legacyBrowse:
        this.state.status === 'not_configured' &&
        workspaces.hasLegacyWorkspaceContent(() => this.store.starterProject.findStarterProject()),
      writable: this.isWritable,
      recoveryDirectory: workspaces.getWorkspaceRecoveryDirectory(),
    }
  }

  updateState(patch: Partial<KeptState>): void {
    this.state = { ...this.state, ...patch }
    this.ownWork.outside(() => {
      for (const listener of this.stateListeners) listener(this.getState())
    })
  }

  /** The interface reads the recycle bin again after every scan. */
  announceRecycleBinChange(): void {
    if (this.hasActiveFolder()) this.updateState({ lastScanAt: new Date().toISOString() })
  }

  /** For the service's own work, which may write before the folder is ready and is not mirrored back. */
  runMaintenance<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.ownWork.run(work, { mirrorsItself: true })
  }

  closeWatchers(): void {
    this.watchers.close()
    this.pending.cancelScan()
  }

  saveBaseline(): void {
    this.baseline.save(this.store)
  }
}
