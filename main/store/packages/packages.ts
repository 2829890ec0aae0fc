/*
 * Turns stored worlds and projects into package files and takes such files back into the store. An
 * export gathers its contents from the repositories, then hands `PackageFiles` a manifest, the
 * JSON files and the blob hashes to write. An import opens the zip, reads and checks the manifest
 * and contents, and only then calls `PackageFiles.import` with a callback that stores the records.
 * That callback is given `register`, which takes the workspace id of what arrives. Inspecting a
 * project ends after the reading and changes nothing in the store.
 */
import { collectBundleBlobHashes } from '#schema/worlds/world-bundle-contents'
import { readString, toList } from '#schema/record-reading'
import { z } from 'zod'
import type {
  ExportedProjectPackage,
  ExportedWorldPackage,
  ImportedProjectPackage,
  ImportedWorldPackage,
  PackageImportMode,
  ProjectPackageInspection,
} from '#bridge/local-store/packages'
import { runInSteps } from '../../platform/run-in-steps'
import type { BlobStore } from '../blobs/blob-store'
import type { CanvasMediaVersions } from '../canvas/canvas-media-versions'
import type { StoreCore } from '../store-core'
import type { StoreSettings } from '../store-settings'
import { storeWorldBundle } from '../worlds/world-bundles'
import { PackageFiles } from './package-files'
import { packageBlobs, readManifest } from './package-manifest'
import { collectProjectBlobHashes, projectFiles, projectManifest, readProjectFiles, toSharedCanvas } from './project-contents'
import { type ProjectImportOptions, storeArrivingProject } from './project-import'
import { readStoredZip } from './stored-zip-reader'
import { readWorldFiles, worldFiles, worldManifest } from './world-contents'
import { planWorldImport } from './world-import'

const worldManifestFields = z.object({ worldId: z.string(), blobs: packageBlobs })

/** Worlds and projects on their way from one machine to another, as files with all media that they show. */
export class Packages {
  readonly #core: StoreCore
  readonly #settings: StoreSettings
  readonly #history: CanvasMediaVersions
  readonly #files: PackageFiles

  constructor(core: StoreCore, settings: StoreSettings, blobs: BlobStore, history: CanvasMediaVersions) {
    this.#core = core
    this.#settings = settings
    this.#history = history
    this.#files = new PackageFiles(core, blobs)
  }

  /** What an import has left behind that the end of the program cut off. */
  removeUnfinishedImports(): Promise<void> {
    return this.#files.removeUnfinishedImports()
  }

  async exportWorldPackage(worldId: string, filePath: string): Promise<ExportedWorldPackage> {
    // The bundle is read once, and manifest, files and hashes all come from it, so the three agree
    // with each other.
    const bundle = this.#core.repositories.worlds.getTravellingWorld(worldId)
    if (!bundle) throw new Error(`World ${worldId} was not found.`)
    const written = await this.#files.write(filePath, {
      manifest: worldManifest(bundle),
      files: worldFiles(bundle),
      blobHashes: collectBundleBlobHashes(bundle),
    })
    return { worldId, filePath, ...written }
  }

  /** "replace" unless another mode is given. The result tells the one that was possible. */
  importWorldPackage(filePath: string, { mode }: { mode?: PackageImportMode } = {}): Promise<ImportedWorldPackage> {
    // The whole import runs inside this callback, because the blobs are still read from `zip`
    // after the JSON files.
    return readStoredZip(filePath, async (zip) => {
      const { worldId, blobs } = await readManifest(zip, 'world', worldManifestFields, 'Unsupported .world package.')
      const bundle = await readWorldFiles(zip)
      // Thrown before `PackageFiles.import` is called, so a package that contradicts itself stores
      // no world.
      if (bundle.world.id !== worldId) throw new Error('Invalid .world package: manifest worldId does not match world data.')
      return this.#files.import(zip, blobs, (register) => {
        // The plan comes first: it settles the bundle to store, the workspace and the mode that
        // was possible. The workspace id is registered before anything is stored under it, so keep
        // these calls in this order.
        const arriving = planWorldImport(this.#core, bundle, mode)
        register(arriving.workspaceId)
        const { world } = storeWorldBundle(this.#core, arriving.bundle, arriving.workspaceId, 'package')
        const { mode: importMode, removedAssetCount } = arriving
        // `worldId` is the id of the stored world and `sourceWorldId` the one in the package;
        // callers should not assume that they are equal.
        return { worldId: world.id, worldName: world.name, importMode, removedAssetCount, sourceWorldId: worldId }
      })
    })
  }

  /**
   * Without `embedWorld`, without an active world, or when that world can't be found, the project
   * still travels, with `embeddedWorldId` null. A missing project, by contrast, ends the export.
   */
  async exportProjectPackage(projectId: string, filePath: string, { embedWorld = true } = {}): Promise<ExportedProjectPackage> {
    const project = this.#core.requireProject(projectId)
    const { canvasDocuments, worlds } = this.#core.repositories
    // Undefined when somebody has gone on meanwhile.
    const canvas = (await runInSteps(canvasDocuments.getInSteps(projectId))) ?? canvasDocuments.get(projectId)
    // What was deleted is nobody else's business, and may be gone.
    const nodeIds = new Set(toList(canvas?.windows).map((node) => readString(node, 'id')))
    // Media versions are kept by the nodes still on the canvas: with versions for nodes a and b
    // and only a left among the windows, those of b stay behind. The hashes are collected from
    // these reduced contents further down, not from the full history.
    const contents = {
      project,
      canvas: canvas && toSharedCanvas(canvas),
      mediaVersions: this.#history.listProjectCanvasMediaVersions(projectId).filter(({ windowId }) => nodeIds.has(windowId)),
      world: embedWorld && project.activeWorldId ? worlds.getTravellingWorld(project.activeWorldId) : null,
    }
    const written = await this.#files.write(filePath, {
      manifest: projectManifest(contents),
      files: projectFiles(contents),
      blobHashes: collectProjectBlobHashes(contents),
    })
    return { projectId, filePath, ...written, embeddedWorldId: contents.world?.world.id ?? null }
  }

  /**
   * Runs the same checks as an import, so a malformed package throws here too. The conflicts tell
   * whether the ids in the package are already taken in this store; without an embedded world,
   * `worldConflict` is false.
   */
  inspectProjectPackage(filePath: string): Promise<ProjectPackageInspection> {
    return readStoredZip(filePath, async (zip) => {
      const { project, world } = await readProjectFiles(zip)
      const { projects, worlds } = this.#core.repositories
      return {
        sourceProjectId: project.id,
        projectName: project.name,
        embeddedWorldId: world?.world.id ?? null,
        projectConflict: projects.get(project.id) !== null,
        worldConflict: world !== null && worlds.getWorldRecord(world.world.id) !== null,
      }
    })
  }

  /** As `importWorldPackage`. The project becomes the active one; what was being generated in it isn't any more. */
  importProjectPackage(
    filePath: string,
    options: ProjectImportOptions = {},
    onProgress?: (share: number) => void,
  ): Promise<ImportedProjectPackage> {
    return readStoredZip(filePath, async (zip) => {
      const contents = await readProjectFiles(zip)
      const store = (register: (workspaceId: string) => void) => {
        // `project` is taken out so that the whole record doesn't end up in the result; the rest
        // of what the import reports is passed on as it is.
        const { project, ...imported } = storeArrivingProject(this.#core, this.#history, contents, options, register)
        this.#settings.setActiveProjectId(project.id)
        // The order of keys matters: a field in `imported` would replace one of the same name
        // above it, while `sourceProjectId` comes after the spread and keeps the id from the
        // package.
        return {
          projectId: project.id,
          projectName: project.name,
          embeddedWorldId: contents.world?.world.id ?? null,
          ...imported,
          sourceProjectId: contents.project.id,
        }
      }
      return this.#files.import(zip, contents.blobs, store, onProgress)
    })
  }
}
