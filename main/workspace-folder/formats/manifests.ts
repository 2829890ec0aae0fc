/*
 * Reads the manifests that lie in the folders of projects and worlds and gives them a known shape.
 * A reader loads the JSON and hands it to the parser, which refuses the whole manifest if its
 * format, version, ids or name don't fit. Lesser gaps are filled or left out, and a listed file
 * that lacks a needed field is dropped while the rest stay. Both kinds of file entry share one
 * parser for what they have in common.
 */
import { join } from 'node:path'
import { isOneOf, type JsonRecord, toList } from '#schema/record-reading'
import { assertManifestRelativePath, readManifestPath } from '../paths'
import { readJson } from './atomic-files'
import { projectManifestName, worldManifestName } from './folder-names'
import { hasFormat, hasTexts, pickTexts, timeOrNow } from './markers'
import { PROJECT_FILE_KINDS, type ProjectFileKind } from './project-files'

/** A file of an entity's folder as it was when the store and the folder last agreed on it. */
interface IndexedFile {
  /** From the entity's folder. */
  relativePath: string
  /** The title from which the file's name was made. */
  sourceTitle?: string
  blobHash: string
  sizeBytes: number
  modifiedAtMs: number
}

export interface ProjectAsset extends IndexedFile {
  windowId: string
  kind: ProjectFileKind
}

export interface WorldAsset extends IndexedFile {
  entityId: string
  kind: (typeof WORLD_FILE_KINDS)[number]
}

/** Since when the entity is called so. Older manifests don't say. */
interface NamedManifest {
  name: string
  namedAt?: string
}

export interface ProjectManifest extends NamedManifest {
  format: 'tovan-project-directory'
  version: 1
  projectId: string
  workspaceId: string
  /** The SHA-256 of the canvas file; null when it is not known. */
  canvasHash: string | null
  /** Older manifests don't say, which is not the same as null. */
  activeWorldId?: string | null
  assets: ProjectAsset[]
  updatedAt: string
}

export interface WorldManifest extends NamedManifest {
  format: 'tovan-world-directory'
  version: 1
  worldId: string
  workspaceId: string
  assets: WorldAsset[]
  updatedAt: string
}

const WORLD_FILE_KINDS = ['character', 'scene', 'prop', 'draft'] as const

/**
 * Builds a new record from the known fields, so anything else in the file is not carried along.
 */
export function parseProjectManifest(value: unknown): ProjectManifest | undefined {
  if (!hasFormat(value, 'tovan-project-directory') || !hasTexts(value, 'projectId', 'workspaceId', 'name')) return undefined
  // A canvas hash that is no text becomes null. The active world is kept only as a text or null;
  // otherwise the field stays absent, so that "not said" and "none" remain apart.
  const { projectId, workspaceId, name, canvasHash, activeWorldId } = value
  return {
    format: 'tovan-project-directory',
    version: 1,
    projectId,
    workspaceId,
    name,
    ...pickTexts(value, 'namedAt'),
    canvasHash: typeof canvasHash === 'string' ? canvasHash : null,
    ...((typeof activeWorldId === 'string' || activeWorldId === null) && { activeWorldId }),
    assets: toList(value.assets).flatMap((entry) => parseProjectAsset(entry) ?? []),
    updatedAt: timeOrNow(value.updatedAt),
  }
}

export function parseWorldManifest(value: unknown): WorldManifest | undefined {
  if (!hasFormat(value, 'tovan-world-directory') || !hasTexts(value, 'worldId', 'workspaceId', 'name')) return undefined
  const { worldId, workspaceId, name } = value
  // The parser answers undefined for an entry it can't use, and the empty list in its place makes
  // flatMap skip it.
  const assets = toList(value.assets).flatMap((entry) => parseWorldAsset(entry) ?? [])
  const named = { name, ...pickTexts(value, 'namedAt') }
  return { format: 'tovan-world-directory', version: 1, worldId, workspaceId, ...named, assets, updatedAt: timeOrNow(value.updatedAt) }
}

function parseProjectAsset(entry: unknown): ProjectAsset | undefined {
  if (!hasTexts(entry, 'windowId')) return undefined
  const file = parseIndexedFile(entry)
  // An unknown or missing kind counts as an image here, whereas a world's entry without a known
  // kind is dropped.
  return file && { ...file, windowId: entry.windowId, kind: isOneOf(PROJECT_FILE_KINDS, entry.kind) ? entry.kind : 'image' }
}

function parseWorldAsset(entry: unknown): WorldAsset | undefined {
  if (!hasTexts(entry, 'entityId') || !isOneOf(WORLD_FILE_KINDS, entry.kind)) return undefined
  const file = parseIndexedFile(entry)
  return file && { ...file, entityId: entry.entityId, kind: entry.kind }
}

/**
 * Undefined if the manifest is missing, is no JSON or doesn't have the expected form. A file that
 * can't be read just now rejects instead, so callers must not treat the two alike.
 */
export async function readProjectManifest(directory: string): Promise<ProjectManifest | undefined> {
  return parseProjectManifest(await readJson(join(directory, projectManifestName)))
}

export async function readWorldManifest(directory: string): Promise<WorldManifest | undefined> {
  return parseWorldManifest(await readJson(join(directory, worldManifestName)))
}

function parseIndexedFile(entry: JsonRecord): IndexedFile | undefined {
  if (!hasTexts(entry, 'relativePath', 'blobHash')) return undefined
  const { relativePath, blobHash, sizeBytes, modifiedAtMs } = entry
  // Size and time must both be numbers; an entry with only one of them is dropped.
  if (typeof sizeBytes !== 'number' || typeof modifiedAtMs !== 'number') return undefined
  // The path is checked as it stands in the manifest, before it is converted for use.
  assertManifestRelativePath(relativePath)
  return { relativePath: readManifestPath(relativePath), ...pickTexts(entry, 'sourceTitle'), blobHash, sizeBytes, modifiedAtMs }
}
