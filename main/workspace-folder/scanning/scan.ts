import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import { accessibleScopes, type EntityKind, mediaVersionsDirectoryName, worldAssetDirectoryNames } from '../formats'
import { ArrivingDocumentError } from '../mirror/arrivals'
import { joinLeftFolder } from '../mirror/left-folders'
import { removeAbandonedFiles } from '../mirror/new-files'
import { forgetOthers } from '../mirror/shared-histories'
import { type Adoption, mirrorEntity, mirrorFolder, recycleBinHost, type UnfinishedFolder } from '../mirror/mirror-entity'
import { makeRoomForSample } from '../projects/sample-project'
import {
  collectWorkspaceCasGarbage,
  LegacyMediaMigrationIncompleteError,
  migrateLegacyMediaToWorkspace,
  releaseReplacedFilms,
} from '../recovery'
import { reconcileExternalTrashMoves } from '../recycle-bin'
import { renewFormerIds } from '../repair'
import type { FolderContext } from '../service/folder-context'
import { describeFailure } from '../service/public-errors'
import { ensureScopeStructure } from '../structure/folder-structure'
import { migrateEntityDirectoryLayout, migratePersonalScopeDirectories } from '../structure/layout-migrations'
import { assertMountedRoot } from '../structure/mounted-root'
import { failureStatus, WorkspaceMountError } from '../structure/root-validation'
import { Baseline } from './baseline'
import { captureEntityFolder, type EntityFolder, isSameRecord } from './capture'
import { emptyRequest, type ScanRequest } from './pending-changes'
import { hasLayoutChanged, type MountedFolder, planFullScan, planIncrementalScan, type ScanPlan } from './scan-plan'
import { scopeSignature } from './store-changes'
import { readStoredBaseline } from './stored-baseline'

const GOING_ON = { phase: 'scanning_local', percent: 10, completed: null, total: null } as const

interface ScanOptions {
  full?: boolean
  /** Leaves out what waits for a longer pause in its edits. */
  onlyDue?: boolean
  /** The user has chosen the folder's version of every document. */
  folderWins?: boolean
  /** Whoever asked for the scan opens the folder for changes later. */
  staysInitializing?: boolean
}

/** Brings folder and store in line. Answers whether the scan got to its end; what failed shows in the state. */
export function enqueueScan(context: FolderContext, options: ScanOptions = {}): Promise<boolean> {
  return context.scans.run(async () => {
    const { rootPath, workspaceId, status } = context.state
    if (!rootPath || !workspaceId || status === 'conflict' || !context.isSameAccount || mustEnd(context, options)) return false
    const request = context.pending.take(options)
    request.full ||= options.full === true || status === 'unavailable'
    const { dirty, changedFolders, namedFolders } = request
    const isIdle = !request.full && [dirty.project, dirty.world, changedFolders, namedFolders].every(({ size }) => size === 0)
    if (status === 'ready' && isIdle && context.legacyMedia !== 'waiting') return true
    if (request.full || status !== 'ready') context.updateState({ status: 'scanning', message: null, conflict: null })
    try {
      return await context.runMaintenance(() =>
        scan(context, { rootPath, workspaceId, scopes: accessibleScopes(context.store, rootPath) }, request, options),
      )
    } catch (error) {
      console.error('[TovanStudio][local-workspace] The scan failed.', error)
      context.pending.putBack(request)
      if (isOfDrive(describeFailure(error))) context.pending.retryLater()
      if (context.isSameAccount)
        context.updateState({
          status: failureStatus(error),
          initializing: false,
          initializationProgress: null,
          message: describeFailure(error),
          conflict: null,
        })
      return false
    }
  })
}

async function scan(context: FolderContext, mounted: MountedFolder, request: ScanRequest, options: ScanOptions): Promise<boolean> {
  const { store } = context
  const { rootPath, workspaceId } = mounted
  const startedAt = new Date().toISOString()
  const plan = await context.turns.run(() => prepare(context, mounted, request))
  const opensFolder = context.state.initializing && !options.staysInitializing
  const openingEnd = opensFolder ? performance.now() + context.timeLimits.openingMs : Number.POSITIVE_INFINITY
  const { errors, isComplete, goesOn } = await mirrorPlan(context, plan, createAdoption(context, request, options), {
    openingEnd,
    mustEnd: (id) => mustEnd(context, options, id),
  })

  await context.turns.run(async () => {
    await assertMountedRoot(store, rootPath, workspaceId)
    if (!context.isSameAccount)
      throw workspaceFailure('WORKSPACE_ACCOUNT_CHANGED', 'The active account changed during the Workspace operation.')
    // What the store changed and the folder still lacks is found by this time, also after a restart.
    if (isComplete && !goesOn && errors.size === 0 && plan.entities.length > 0 && !request.isPartial) context.baseline.advanceTo(startedAt)
    context.saveBaseline()
    context.unknownFolders = null
  })
  // After the projects, which take most of it into their folders.
  if (isComplete && !goesOn && (context.legacyMedia === 'waiting' || (context.legacyMedia === 'incomplete' && request.full))) {
    const failure = await migrateMedia(context, rootPath, openingEnd)
    if (failure) errors.add(failure)
  }
  if (!isComplete) return false

  if ([...errors].some(isOfDrive)) context.pending.retryLater()
  if (context.legacyMedia === 'incomplete') errors.add('[WORKSPACE_LEGACY_MEDIA_INCOMPLETE]')
  const isInitializing = context.accountInitialization !== null
  context.updateState({
    status: errors.size > 0 ? 'error' : 'ready',
    message: [...errors].join('\n') || null,
    initializing: isInitializing || options.staysInitializing === true,
    initializationProgress: isInitializing ? context.state.initializationProgress : null,
    lastScanAt: new Date().toISOString(),
    conflict: null,
  })
  if (goesOn && !context.state.initializing) context.pending.goOn()
  if (request.full && !options.staysInitializing) collectGarbageLater(context, rootPath)
  return true
}

/** Makes the request a full one when folders have come or gone. */
async function prepare(context: FolderContext, mounted: MountedFolder, request: ScanRequest): Promise<ScanPlan> {
  const { store } = context
  const { rootPath, workspaceId, scopes } = mounted
  await assertMountedRoot(store, rootPath, workspaceId)
  context.unknownFolders = null
  request.full ||= await hasLayoutChanged(context, request)
  if (!request.full) return planIncrementalScan(mounted, request)

  if (await migratePersonalScopeDirectories(store, rootPath)) {
    context.saveBaseline()
    context.baseline = new Baseline({ rootPath, workspaceId }, readStoredBaseline(store, rootPath))
  }
  context.scopeSignature = scopeSignature(scopes)
  for (const scope of scopes) {
    await ensureScopeStructure(rootPath, scope, { isKnown: context.baseline.holdsEntitiesOf(scope) })
    await migrateEntityDirectoryLayout(store, rootPath, scope)
    await renewFormerIds(rootPath, scope)
  }
  await reconcileExternalTrashMoves(recycleBinHost(context))
  const plan = await planFullScan(context, mounted, request)
  const moved = await makeRoomForSample(store, plan.folders)
  const isMoved = ({ id }: { id: string }) => moved.some((entity) => entity.id === id)
  return { ...plan, entities: [...moved, ...plan.entities.filter((entity) => !isMoved(entity))] }
}

/**
 * One entity that fails keeps no other from its turn, and is tried again by the next scan. While the folder is being opened, only
 * what was changed in it has to be taken in; the rest goes on once it is open.
 */
async function mirrorPlan(
  context: FolderContext,
  plan: ScanPlan,
  adoption: Adoption,
  { openingEnd, mustEnd }: { openingEnd: number; mustEnd: (id?: string) => boolean },
): Promise<{ errors: Set<string>; isComplete: boolean; goesOn: boolean }> {
  const errors = new Set(
    [...plan.duplicates].map((identity) => `Duplicate Workspace entity identity; both directories retained: ${identity}`),
  )
  const left = { ...emptyRequest(), full: errors.size > 0 }
  const visited = new Set<string | undefined>()
  let [isComplete, goesOn] = [true, false]
  const attempt = async (id: string | undefined, work: () => Promise<UnfinishedFolder | undefined>, putBack: () => void): Promise<void> => {
    if (mustEnd(id)) {
      isComplete = false
      return putBack()
    }
    const unfinished = await context.turns.run(work).catch((error: unknown) => {
      if (error instanceof WorkspaceMountError) throw error
      errors.add(describeFailure(error))
      putBack()
    })
    if (!unfinished) return
    const reading = readOn(context, unfinished)
    // The user can work while a large video is being read or written. Only a project that is new here has nothing to show before.
    if (adoption.newProjectIds.size === 0 && !(await endsBy(openingEnd, reading))) {
      goesOn = true
      const lookAgain = () => {
        if (context.state.initializing) context.pending.putBack({ changedFolders: new Set([unfinished.directory]) })
        else if (!context.stopping) context.pending.noteChangeIn(unfinished.directory)
      }
      return void reading.then(lookAgain, lookAgain)
    }
    // The page tells of it when it lasts.
    if (!context.state.initializationProgress) context.updateState({ initializationProgress: GOING_ON })
    await reading
    if (!context.stopping) {
      // Whoever chooses another folder has ended it, and a resolved conflict needs it all the same.
      if (context.reading.signal.aborted && !mustEnd(id)) context.reading = new AbortController()
      return attemptFolder(unfinished)
    }
    isComplete = false
    left.changedFolders.add(unfinished.directory)
  }
  const attemptFolder = (folder: EntityFolder) =>
    attempt(
      context.baseline.get(folder.directory)?.id,
      async () => ((await isOwnEcho(context, folder)) ? undefined : mirrorFolder(context, folder, adoption)),
      () => left.changedFolders.add(folder.directory),
    )
  const mirrorKind = async (wanted: EntityKind) => {
    for (const folder of plan.folders.filter(({ kind }) => kind === wanted)) {
      await attemptFolder(folder)
      visited.add(context.baseline.get(folder.directory)?.id)
    }
    for (const { kind, id } of plan.entities.filter(({ kind, id }) => kind === wanted && !visited.has(id))) {
      if (performance.now() > openingEnd) {
        goesOn = true
        left.dirty[kind].add(id)
        continue
      }
      await attempt(
        id,
        () => mirrorEntity(context, kind, id, adoption),
        () => left.dirty[kind].add(id),
      )
    }
  }
  // A project can only be bound to a world that the store has.
  await mirrorKind('world')
  await mirrorKind('project')
  for (const folder of plan.left) {
    const join = () =>
      joinLeftFolder(context, folder).catch((error: unknown) => {
        if (!(error instanceof ArrivingDocumentError)) throw error
        left.full = true
        context.pending.retryLater()
      })
    await attempt(
      folder.id,
      () => join().then(() => undefined),
      () => (left.full = true),
    )
  }
  context.pending.putBack(left)
  return { errors, isComplete, goesOn }
}

/** Once at a time, however many scans ask for it. */
function readOn({ folderReadings }: FolderContext, { directory, readOn: read }: UnfinishedFolder): Promise<void> {
  const reading = folderReadings.get(directory) ?? read().finally(() => folderReadings.delete(directory))
  folderReadings.set(directory, reading)
  return reading
}

async function endsBy(time: number, reading: Promise<void>): Promise<boolean> {
  if (time === Number.POSITIVE_INFINITY) return reading.then(() => true)
  if (time <= performance.now()) return false
  const isOver = new AbortController()
  const limit = delay(time - performance.now(), false, { signal: isOver.signal, ref: false }).catch(() => false)
  return Promise.race([reading.then(() => true), limit]).finally(() => isOver.abort())
}

/**
 * Whether nothing has happened in the folder but what the last scan wrote there. It is only asked while the store's edits wait
 * for a pause, which the folder's own look would cut short; that look comes with them.
 */
async function isOwnEcho({ baseline, pending }: FolderContext, { directory, kind }: EntityFolder): Promise<boolean> {
  const known = baseline.get(directory)
  if (known?.id === undefined || !pending.isWaiting(kind, known.id)) return false
  return isSameRecord(await captureEntityFolder(directory, kind, known), known)
}

function createAdoption(context: FolderContext, { full }: ScanRequest, { folderWins = false }: ScanOptions): Adoption {
  let hasLooked = full
  if (full) context.fileReadings.clear()
  return {
    host: recycleBinHost(context),
    folderWins,
    startedAt: performance.now(),
    unsettledPaths: new Set(),
    newProjectIds: new Set(),
    async takeBackFromRecycleBin() {
      if (hasLooked) return false
      hasLooked = true
      await reconcileExternalTrashMoves(recycleBinHost(context))
      return true
    },
  }
}

/**
 * Goes on later when the folder is to be opened, and with the next start when the studio is closed. Answers what is wrong with the
 * drive: the media can still be used where they are, and the folder without them.
 */
async function migrateMedia(context: FolderContext, rootPath: string, openingEnd: number): Promise<string | undefined> {
  const mustWait = () => context.stopping || context.waitingChanges > 0 || openingEnd <= performance.now()
  const inTurn = (work: () => Promise<void>) =>
    context.turns.run(async () => {
      if (mustWait()) throw new Error('The legacy media wait for another scan.')
      await work()
    })
  try {
    await migrateLegacyMediaToWorkspace(context.store, rootPath, inTurn)
    context.legacyMedia = 'migrated'
  } catch (error) {
    if (mustWait()) {
      context.pending.retryLater()
      return undefined
    }
    if (isOfDrive(describeFailure(error))) return describeFailure(error)
    if (!(error instanceof LegacyMediaMigrationIncompleteError)) throw error
    context.legacyMedia = 'incomplete'
    console.warn('[local-workspace] Legacy media migration remains incomplete.', error.failures)
  }
  return undefined
}

/** Room that was made on it, that it can be written again, or that another program has closed a file, causes no scan. */
function isOfDrive(message: string): boolean {
  return /WORKSPACE_(STORAGE_FULL|READ_ONLY|PERMISSION_DENIED|RESOURCE_BUSY|FILE_HELD|STORAGE_IO_FAILED)/.test(message)
}

/** Nobody waits for it. */
function collectGarbageLater(context: FolderContext, rootPath: string): void {
  context.turns
    .run(() =>
      context.runMaintenance(async () => {
        await context.store.packages.removeUnfinishedImports()
        await releaseReplacedFilms(recycleBinHost(context))
        await collectWorkspaceCasGarbage(context.store, rootPath)
        for (const [directory] of context.baseline.list()) {
          await forgetOthers(context, directory)
          for (const inner of ['', mediaVersionsDirectoryName, ...Object.values(worldAssetDirectoryNames)])
            await removeAbandonedFiles(join(directory, inner))
        }
        context.saveBaseline()
      }),
    )
    .catch((error: unknown) => console.warn('[TovanStudio][local-workspace] Unused media could not be removed.', error))
}

/**
 * When the service stops, also if there is not enough time left for that entity. Whoever chooses another folder waits for no scan but
 * those that a resolved conflict needs.
 */
function mustEnd({ stopDeadline, pending, waitingChanges }: FolderContext, { staysInitializing }: ScanOptions, id = ''): boolean {
  if (stopDeadline !== null && Date.now() + pending.getWriteMs(id) > stopDeadline) return true
  return waitingChanges > 0 && !staysInitializing
}
