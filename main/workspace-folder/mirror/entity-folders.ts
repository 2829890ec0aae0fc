import { randomUUID } from 'node:crypto'
import { lstat, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { createUniqueNumberedEntityName } from '#schema/copy-names'
import { findDuplicateName } from '#schema/entity-names'
import { timestampAfter } from '../../db'
import type { LocalStore } from '../../store'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import {
  accessibleScopes,
  cleanEntityName,
  entityDirectoryName,
  type EntityKind,
  mappedTitleIsUnchanged,
  readEntityId,
  replaceFile,
  scopeForWorkspace,
  serializeJson,
  sha256Hex,
  soleEntityDirectory,
  temporaryNameMark,
  type WorkspaceScope,
} from '../formats'
import { assertSafeWorkspacePath, lstatOrNull, numberedName, pathExists } from '../paths'
import { moveWithoutOverwrite, setDamagedFileAside } from '../paths/safe-move'
import { findLiveEntity, relocateRegisteredFiles } from '../recycle-bin'
import {
  type EntityFolder,
  entityIdentity,
  followMove,
  type FolderRecord,
  listScopeEntities,
  manifestNames,
  readEntityManifest,
} from '../scanning/capture'
import type { FolderContext } from '../service/folder-context'
import { awaitRest } from './arrivals'
import { unlessHeld } from './held-files'
import { takeReturnedFolder } from './returned-folders'
import { isSharedScope } from './shared-histories'
import { uniqueDirectory } from '../structure/layout-migrations'

export interface NamedEntity {
  id: string
  name: string
  workspaceId: string
}

/** Looks where the baseline has it, and else among the folders that the baseline doesn't know. */
export async function findEntityDirectory(
  context: FolderContext,
  scope: WorkspaceScope,
  kind: EntityKind,
  id: string,
): Promise<string | undefined> {
  const known = context.baseline.findDirectory(kind, id)
  if (known && (await lstatOrNull(known))?.isDirectory()) return known
  context.unknownFolders ??= indexUnknownFolders(context)
  const unknown = await context.unknownFolders.catch((error: unknown) => {
    context.unknownFolders = null
    throw error
  })
  const found = soleEntityDirectory(unknown.get(entityIdentity(kind, id)))
  if (!found || dirname(found) !== scope.rootPath) return undefined
  const record = known && context.baseline.get(known)
  if (record) context.baseline.set(found, followMove(record, known, found))
  return found
}

/** The entity's folder, which is made when it never had one. Undefined for an entity that belongs in no folder. */
export async function provideEntityFolder(context: FolderContext, kind: EntityKind, id: string): Promise<EntityFolder | undefined> {
  const entity = findLiveEntity(context.store, kind, id)
  const scope = entity && scopeForWorkspace(context.store, context.requireActiveRoot(), entity.workspaceId)
  if (!scope) return undefined
  const found = await findEntityDirectory(context, scope, kind, id)
  if (found) return { scope, kind, directory: found }
  const known = context.baseline.findDirectory(kind, id)
  if (known) {
    // It was deleted on disk, which deletes the entity.
    if (!(await pathExists(known))) context.pending.requestFullScan()
    throw workspaceFailure(
      'WORKSPACE_CONTENT_CHANGED',
      `Workspace ${kind} directory changed during synchronization. Rescan to reconcile it.`,
    )
  }
  await assertSafeWorkspacePath(context.requireActiveRoot(), scope.rootPath)
  const wanted = await placeFor(context, { scope, kind }, { id, name: entity.name })
  const directory = (await pathExists(wanted)) ? await uniqueDirectory(scope.rootPath, entity.name, kind) : wanted
  if (await takeReturnedFolder(context, scope, kind, id, directory)) {
    rememberPlace(context, { scope, kind, directory }, id)
    return { scope, kind, directory }
  }
  // It gets its name together with its manifest: a folder without one would be taken for a new entity.
  const staging = join(scope.rootPath, temporaryNameMark + randomUUID())
  await mkdir(staging)
  try {
    await writeFile(join(staging, manifestNames[kind]), serializeJson(createManifest(kind, { ...entity, id })))
    await moveWithoutOverwrite(staging, directory)
  } catch (error) {
    await rm(staging, { recursive: true, force: true })
    throw error
  }
  rememberPlace(context, { scope, kind, directory }, id)
  return { scope, kind, directory }
}

/** Lists no file yet. */
export function createManifest(kind: EntityKind, { id, name, workspaceId }: NamedEntity): object {
  const own = kind === 'project' ? { projectId: id, canvasHash: null, activeWorldId: null } : { worldId: id }
  return { format: `tovan-${kind}-directory`, version: 1, ...own, workspaceId, name, assets: [], updatedAt: new Date().toISOString() }
}

/** The store knows the entity of a known folder, so a manifest that was lost or damaged is written again. */
export async function restoreManifest(context: FolderContext, { scope, kind, directory }: EntityFolder, id: string): Promise<void> {
  const entity = context.baseline.get(directory)?.id === id && findLiveEntity(context.store, kind, id)
  if (!entity || (await readEntityId(directory, kind)) !== undefined) return
  const path = join(directory, manifestNames[kind])
  // A cloud drive may be about to take the whole folder away, which another computer has renamed.
  if (!(await pathExists(path)) && (await isSharedScope(context, scope))) awaitRest(context, directory)
  await setDamagedFileAside(path)
  await replaceFile(path, serializeJson(createManifest(kind, { ...entity, id })))
}

/** The folder counts as changed until a scan has been through it. */
export function rememberPlace({ baseline }: FolderContext, { kind, directory }: EntityFolder, id: string): void {
  if (baseline.get(directory)?.id !== id) baseline.set(directory, { kind, id, entries: new Map() })
}

export function scopeOfDirectory(context: FolderContext, directory: string): WorkspaceScope | undefined {
  return accessibleScopes(context.store, context.requireActiveRoot()).find(({ rootPath }) => rootPath === dirname(directory))
}

export function damagedFolderError({ kind, directory }: EntityFolder): Error {
  return new Error(`Workspace ${kind} document is missing or invalid; original files and client records were retained: ${directory}`)
}

/** "A-2" is a folder of "A" too. */
export function isNamedAfter({ kind, directory }: EntityFolder, name: string): boolean {
  return mappedTitleIsUnchanged(undefined, cleanEntityName(directory), cleanEntityName(entityDirectoryName(name, `.${kind}`)))
}

/** For an entity that the store gets from this folder: the name in its manifest when the folder's was made from that, and one that is free. */
export function nameForAdoption(context: FolderContext, folder: EntityFolder, manifestName?: string, id?: string): string {
  const name = manifestName && isNamedAfter(folder, manifestName) ? manifestName : cleanEntityName(folder.directory)
  if (id !== undefined) return settleName(context, folder, { id, name })
  return createUniqueNumberedEntityName(name, listEntities(context.store, folder.kind))
}

/**
 * The name, or with a number when another has it. Two computers may have given it to two entities before they heard of each other: then the
 * same of them gets the number on both.
 */
export function settleName(context: FolderContext, folder: EntityFolder, entity: Pick<NamedEntity, 'id' | 'name'>): string {
  const { store, pending } = context
  const others = listEntities(store, folder.kind)
  const rival = findDuplicateName(others, entity.name, entity.id)
  if (!rival || !hasNumberOf(folder.directory, entity.id) || rival.id < entity.id)
    return createUniqueNumberedEntityName(entity.name, others, entity.id)
  renameInStore(store, folder.kind, rival.id, createUniqueNumberedEntityName(entity.name, [...others, entity], rival.id))
  pending.markDirty(folder.kind, rival.id)
  return entity.name
}

/**
 * What the entity is called in its folder, where `sharedName` is written. A number that `settleName` has added stays out of it: every computer
 * adds the same, and would write over what another is writing there.
 */
export function nameInFolder(
  { store }: FolderContext,
  { kind }: Pick<EntityFolder, 'kind'>,
  { id, name }: Pick<NamedEntity, 'id' | 'name'>,
  sharedName: string,
): string {
  if (name === sharedName) return name
  return createUniqueNumberedEntityName(sharedName, listEntities(store, kind), id) === name ? sharedName : name
}

/** For writing it. Where two computers give an entity another name at once, the later one counts. */
export function withName<Manifest extends { name: string; namedAt?: string }>(manifest: Manifest, name: string): Manifest {
  return name === manifest.name ? manifest : { ...manifest, name, namedAt: timestampAfter(manifest.namedAt ?? '') }
}

/** Whether a studio has named the folder. One that users have copied has neither the name in its manifest nor its entity's number. */
export function isNamedByStudio({ kind, directory }: EntityFolder, id: string, name: string): boolean {
  return hasNumberOf(directory, id) || cleanEntityName(directory) === cleanEntityName(entityDirectoryName(name, `.${kind}`))
}

const listEntities = ({ projects, worlds }: LocalStore, kind: EntityKind): readonly { id: string; name: string }[] =>
  kind === 'project' ? projects.listProjects() : worlds.listWorlds()

function renameInStore({ projects, worlds }: LocalStore, kind: EntityKind, id: string, name: string): void {
  if (kind === 'project') projects.renameProject(id, name)
  else worlds.updateWorld(id, { name })
}

/**
 * A folder that was renamed on disk renames its entity, unless the store refuses the name. So does another computer's studio, which writes
 * the name into the manifest too. Where the entity has got a new name as well, or the folder was never seen here (`known` is what the
 * baseline had of it), the later change counts.
 */
export function takeFolderName(
  context: FolderContext,
  folder: EntityFolder,
  known: FolderRecord | undefined,
  entity: NamedEntity & { updatedAt: string },
  manifest: { name: string; updatedAt: string },
): void {
  if (isNamedAfter(folder, nameInFolder(context, folder, entity, manifest.name))) return
  const formerName = known?.formerName
  // The name is the entity's own, such as one that the account's sync has brought. The folder follows.
  if (known && formerName === undefined) return
  const isNamedByStudio = isNamedAfter(folder, manifest.name)
  const keepsFormerName = formerName !== undefined && isNamedAfter({ ...folder, directory: formerName }, entity.name)
  if (isNamedByStudio && !keepsFormerName && !(Date.parse(manifest.updatedAt) > Date.parse(entity.updatedAt))) return
  try {
    const { id } = entity
    const name = isNamedByStudio ? settleName(context, folder, { id, name: manifest.name }) : nameWithoutNumber(folder.directory, id)
    renameInStore(context.store, folder.kind, entity.id, name)
  } catch (error) {
    console.warn('[TovanStudio][local-workspace] The name of a folder could not be taken over.', error)
  }
}

/** For writing what the store has: a folder that another computer has renamed keeps its name. */
export function takeNewerFolderName(
  context: FolderContext,
  folder: EntityFolder,
  entity: NamedEntity & { updatedAt: string },
  manifest: { name: string; updatedAt: string },
): void {
  const known = context.baseline.get(folder.directory)
  if (known) takeFolderName(context, folder, known, entity, manifest)
}

/** Answers the folder as it is called afterwards: by its former name while another program has one of its files open. */
export async function followEntityName(
  context: FolderContext,
  folder: EntityFolder,
  { id, name }: Pick<NamedEntity, 'id' | 'name'>,
): Promise<EntityFolder> {
  if (isNamedAfter(folder, name)) return folder
  const manifest = await readEntityManifest(folder.directory, folder.kind)
  if (manifest && isNamedAfter(folder, nameInFolder(context, folder, { id, name }, manifest.name))) return folder
  const wanted = await placeFor(context, folder, { id, name })
  const isUsable = await isOwnDestination(folder.directory, wanted).then(
    () => true,
    () => false,
  )
  const directory = isUsable ? wanted : await uniqueDirectory(folder.scope.rootPath, name, folder.kind)
  return { ...folder, directory: await renameUnlessHeld(context, folder.directory, directory) }
}

/**
 * The folder for an entity of that name, free or not. Two computers that share the workspace folder may give two entities one name before they
 * hear of each other, and a cloud drive would make one folder of both. So there each has a number of its own.
 */
export async function placeFor(
  context: FolderContext,
  { scope, kind }: Pick<EntityFolder, 'scope' | 'kind'>,
  { id, name }: Pick<NamedEntity, 'id' | 'name'>,
): Promise<string> {
  const number = (await isSharedScope(context, scope)) ? numberOf(id) : 1
  return join(scope.rootPath, `${numberedName(cleanEntityName(entityDirectoryName(name, `.${kind}`)), number)}.${kind}`)
}

const hasNumberOf = (directory: string, id: string) => cleanEntityName(directory).endsWith(`-${numberOf(id)}`)

/** Another computer's studio renames the folder before it writes the name into the manifest. */
function nameWithoutNumber(directory: string, id: string): string {
  const name = cleanEntityName(directory)
  return hasNumberOf(directory, id) ? name.slice(0, name.lastIndexOf('-')) : name
}

const numberOf = (id: string) => 1000 + (Number.parseInt(sha256Hex(id).slice(0, 8), 16) % 9000)

/** Answers where the folder is afterwards. */
export async function renameUnlessHeld(context: FolderContext, source: string, target: string): Promise<string> {
  const rename = () => renameEntityDirectory(context, source, target).then(() => target)
  return unlessHeld(context, rename, source)
}

/** False for a free destination, true for the folder itself, as in another case on a drive that ignores case. Fails for any other. */
export async function isOwnDestination(source: string, target: string): Promise<boolean> {
  if (!(await pathExists(target))) return false
  const [one, other] = await Promise.all([lstat(source, { bigint: true }), lstat(target, { bigint: true })])
  if (other.isDirectory() && one.dev === other.dev && one.ino === other.ino) return true
  throw new Error(`Workspace rename destination already exists: ${basename(target)}`)
}

export async function renameEntityDirectory(context: FolderContext, source: string, target: string): Promise<void> {
  if (source === target) return
  await assertSafeWorkspacePath(context.requireActiveRoot(), source)
  const move = (await isOwnDestination(source, target)) ? rename : moveWithoutOverwrite
  context.watchers.unwatchEntity(source)
  await move(source, target).catch((error: unknown) => {
    context.watchers.watchEntity(source)
    throw error
  })
  relocateRegisteredFiles(context.store, source, target)
  context.baseline.move(source, target)
  context.unknownFolders = null
  context.watchers.watchEntity(target)
}

async function indexUnknownFolders(context: FolderContext): Promise<Map<string, string[]>> {
  const index = new Map<string, string[]>()
  for (const scope of accessibleScopes(context.store, context.requireActiveRoot())) {
    for (const { directory, kind } of await listScopeEntities(scope)) {
      const id = context.baseline.get(directory) ? undefined : await readEntityId(directory, kind)
      if (id !== undefined) index.set(entityIdentity(kind, id), [...(index.get(entityIdentity(kind, id)) ?? []), directory])
    }
  }
  return index
}
