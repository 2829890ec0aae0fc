/*
 * Defines what a project package holds and converts between that and the files in the zip. On the
 * way out, `toSharedCanvas` trims the canvas before the manifest, files and blob hashes are
 * derived from one `ProjectContents`. On the way in, `readProjectFiles` checks the parts against
 * the manifest and strips the canvas and media versions. The entries of the media versions stay
 * unchecked until `readMediaVersions` sorts out the usable ones. An embedded world is a world
 * package of its own, kept under a path prefix.
 */
import { z } from 'zod'
import { isBlobHash } from '#schema/blob-hash'
import { withoutReplacedWork } from '#schema/canvas/replaced-work/index'
import { blobPackagePath } from '#schema/package-file-name'
import { isRecord, type JsonRecord, toList } from '#schema/record-reading'
import { isLocalCanvasMediaVersion, type LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import { type ArrivingProject, isStorableProject, type LocalProject } from '#schema/records/project'
import type { ArrivingWorldBundle, TravellingWorldBundle } from '#schema/records/world'
import { collectBundleBlobHashes } from '#schema/worlds/world-bundle-contents'
import { collectBlobHashesFromJsonValue } from '#schema/worlds/reference-rewriting'
import { withoutExecutableGeneration } from './executable-generation'
import { withoutOutsideAddresses } from './outside-addresses'
import { type PackageBlob, packageBlobs, readManifest } from './package-manifest'
import type { StoredZip } from './stored-zip-reader'
import { readWorldFiles, worldFiles, worldManifest } from './world-contents'

export interface ProjectContents {
  project: LocalProject
  canvas: JsonRecord | null
  mediaVersions: readonly LocalCanvasMediaVersion[]
  world: TravellingWorldBundle | null
}

/**
 * `mediaVersions` is only known to be an array here, so its entries must go through
 * `readMediaVersions` before use. `blobs` is the list from the manifest, not one collected from
 * the contents.
 */
export interface ArrivingProjectContents {
  project: ArrivingProject
  canvas: JsonRecord | null
  mediaVersions: readonly unknown[]
  world: ArrivingWorldBundle | null
  blobs: PackageBlob[]
}

/**
 * Put directly before file names, so it needs its closing slash: the manifest lands at
 * `world/embedded-world.world/manifest.json`.
 */
const EMBEDDED_WORLD = 'world/embedded-world.world/'

const manifestFields = z.object({ projectId: z.string(), embeddedWorldId: z.string().nullish(), blobs: packageBlobs })
/**
 * The embedded manifest lists blobs too, but an import goes by the outer list, since
 * `collectProjectBlobHashes` includes those of the world.
 */
const embeddedManifestFields = z.object({ worldId: z.string() })

/**
 * A value of the wrong type becomes null instead of failing the whole version: a `width` of "640"
 * is read as null. A bad `blobHash` has no such fallback.
 */
const optionalText = z.string().nullable().catch(null)
const optionalNumber = z.number().nullable().catch(null)
/** Drops facts that a version can do without when they are wrong. */
const mediaFacts = z.looseObject({
  blobHash: z.string().refine(isBlobHash),
  mimeType: optionalText,
  sizeBytes: optionalNumber,
  width: optionalNumber,
  height: optionalNumber,
  durationSeconds: optionalNumber,
  generationRunId: optionalText,
  generationTaskId: optionalText,
})

export function projectManifest({ project, world }: ProjectContents): object {
  return {
    schemaVersion: 1,
    packageType: 'project',
    projectId: project.id,
    projectName: project.name,
    activeWorldId: project.activeWorldId,
    embeddedWorldId: world?.world.id ?? null,
    createdAt: new Date().toISOString(),
  }
}

export function projectFiles({ project, canvas, mediaVersions, world }: ProjectContents): [path: string, value: unknown][] {
  // The canvas file is written even when the canvas is null, because the reader asks for it
  // without checking that it exists. `world-ref.json` names the active world even if that isn't
  // embedded.
  return [
    ['workspace.json', project],
    ['canvas.json', canvas],
    ['media-versions.json', mediaVersions],
    ['world/world-ref.json', { worldId: project.activeWorldId, embedded: world !== null }],
    ...(world ? embeddedWorldFiles(world) : []),
  ]
}

export function collectProjectBlobHashes({ canvas, mediaVersions, world }: ProjectContents): Set<string> {
  const shown = collectBlobHashesFromJsonValue(canvas)
  // The set removes repeats: a canvas showing h1 and versions with h1 and h2 give h1 and h2 once
  // each.
  return new Set([...shown, ...mediaVersions.map(({ blobHash }) => blobHash), ...(world ? collectBundleBlobHashes(world) : [])])
}

/**
 * Builds new objects and leaves the given canvas unchanged. Nodes without a record as `data` pass
 * through as they are, so the number and order of windows stay the same.
 */
export function toSharedCanvas(canvas: JsonRecord): JsonRecord {
  const windows = toList(canvas.windows).map((node) =>
    isRecord(node) && isRecord(node.data) ? { ...node, data: withoutReplacedWork(node.data) } : node,
  )
  return { ...canvas, windows }
}

/** Everything of the package but its blobs, checked. */
export async function readProjectFiles(zip: StoredZip): Promise<ArrivingProjectContents> {
  const manifest = await readManifest(zip, 'project', manifestFields, 'Unsupported .tovanproject package.')
  const project = await zip.readJson('workspace.json')
  // The shape is tested first, since `project.id` can only be relied on after that.
  if (!isStorableProject(project) || project.id !== manifest.projectId) {
    throw new Error('Invalid .tovanproject package: workspace does not match manifest.')
  }
  const canvas = await zip.readJson('canvas.json')
  if (canvas !== null && !isRecord(canvas)) throw new Error('Invalid .tovanproject package: canvas must be an object or null.')
  // A package without this file counts as one without media versions, but a file holding something
  // other than an array is refused.
  const mediaVersions = zip.has('media-versions.json') ? await zip.readJson('media-versions.json') : []
  if (!Array.isArray(mediaVersions)) throw new Error('Invalid .tovanproject package: media versions must be an array.')
  // The manifest decides: if it names no embedded world, files under the prefix are not read.
  const world = manifest.embeddedWorldId ? await readEmbeddedWorld(zip) : null
  if (world && world.world.id !== manifest.embeddedWorldId) {
    throw new Error('Invalid .tovanproject package: embedded World does not match manifest.')
  }
  return {
    project,
    canvas: withoutOutsideAddresses(withoutExecutableGeneration(canvas)),
    mediaVersions: withoutOutsideAddresses(mediaVersions as unknown[]),
    world,
    blobs: manifest.blobs,
  }
}

/** Without those that aren't versions. Of each node, the one that it shows comes last. */
export function readMediaVersions(values: readonly unknown[]): LocalCanvasMediaVersion[] {
  // A failed parse leaves undefined, which the filter then drops, so one broken entry doesn't stop
  // the import. Sorting puts current versions after all others, whatever their time: a current one
  // from 10:00 follows an older-state one from 11:00. Within both groups the later `createdAt`
  // comes later.
  return values
    .map((value): unknown => mediaFacts.safeParse(value).data)
    .filter((value) => isLocalCanvasMediaVersion(value))
    .sort((one, other) => Number(one.isCurrent) - Number(other.isCurrent) || compareTexts(one.createdAt, other.createdAt))
}

function embeddedWorldFiles(world: TravellingWorldBundle): [path: string, value: unknown][] {
  const blobs = collectBundleBlobHashes(world).map((hash) => ({ hash, packagePath: blobPackagePath(hash), included: true }))
  // The prefix goes to `worldFiles` as well, so that `readWorldFiles` finds the files again when
  // given the same one.
  return [[`${EMBEDDED_WORLD}manifest.json`, { ...worldManifest(world), blobs }], ...worldFiles(world, EMBEDDED_WORLD)]
}

async function readEmbeddedWorld(zip: StoredZip): Promise<ArrivingWorldBundle> {
  const path = `${EMBEDDED_WORLD}manifest.json`
  const { worldId } = await readManifest(zip, 'world', embeddedManifestFields, 'Unsupported embedded .world package.', path)
  const bundle = await readWorldFiles(zip, EMBEDDED_WORLD)
  // The world must match its own manifest here; the caller then compares it with the id in the
  // project's manifest.
  if (bundle.world.id !== worldId) throw new Error('Invalid embedded .world package: manifest worldId does not match world data.')
  return bundle
}

/**
 * Compares by code units rather than by locale, so the order is the same on machines with
 * different languages.
 */
function compareTexts(one: string, other: string): number {
  if (one === other) return 0
  return one < other ? -1 : 1
}
