import { randomUUID } from 'node:crypto'
import {
  PACKAGE_IMPORT_MODES,
  type PackageImportMode,
  type ProjectImportModes,
  type ProjectPackageInspection,
} from '#bridge/local-store/packages'
import { packageExportFileName } from '#schema/package-file-name'
import type { JsonRecord } from '#schema/record-reading'
import { answer, type Handlers } from '../../platform/bridge'
import type { AppWindow } from '../../platform/windows/app-window'
import type { LocalStore } from '../local-store'
import { importWorldFromLink, type ShareLinkImport } from '../packages/world-share-links'
import { optionalBoolean, optionalOneOf, requireRecord, requireString } from './argument-readers'
import type { FileDialogs } from './file-dialogs'
import { byId, byInput } from './request-forms'

export interface PackageOptions {
  /** The project package that every store receives once. */
  starterPackagePath: string
  shareLinks: Omit<ShareLinkImport, 'url' | 'packages'>
}

interface Selection {
  selectionId: string
  filePath: string
  inspection: ProjectPackageInspection
}

const WORLD_FILES = { name: { en: 'Tovan World', zh: 'Tovan 世界', ja: 'Tovan ワールド' }, extensions: ['world'] }
const PROJECT_FILES = { name: { en: 'Tovan Project', zh: 'Tovan 项目', ja: 'Tovan プロジェクト' }, extensions: ['tovanproject'] }

export function packageRequests(
  store: LocalStore,
  dialogs: FileDialogs,
  options: PackageOptions,
  keepReplacedCanvas: (projectId: string, before: JsonRecord) => void,
): Handlers<'localStore'> {
  const { packages } = store
  const selections = new WeakMap<AppWindow, Selection>()

  return {
    exportWorldPackage: byId('World id', async (worldId, sender) => {
      const world = store.worlds.getWorld(worldId)?.world
      if (!world) throw new Error(`World ${worldId} was not found.`)
      const defaultPath = packageExportFileName(world.name, 'world')
      const filePath = await dialogs.chooseDestination(sender, { defaultPath, filters: [WORLD_FILES] })
      return filePath === null ? null : packages.exportWorldPackage(worldId, filePath)
    }),
    importWorldPackage: byInput(worldPackageImportOptions, async (modes, sender) => {
      const filePath = await dialogs.showRememberedOpenDialog(sender, [WORLD_FILES])
      return filePath === null ? null : packages.importWorldPackage(filePath, modes)
    }),
    importWorldFromLink: byInput(
      (url) => url as string,
      (url) => importWorldFromLink({ ...options.shareLinks, url, packages }),
    ),
    createStarterProject: () => store.starterProject.createStarterProject(options.starterPackagePath),

    exportProjectPackage: answer(
      (projectId, exportOptions) => [requireString(projectId, 'Project id'), projectPackageExportOptions(exportOptions)],
      async (projectId, exportOptions, sender) => {
        const defaultPath = packageExportFileName(store.requireProject(projectId).name, 'project')
        const filePath = await dialogs.chooseDestination(sender, { defaultPath, filters: [PROJECT_FILES] })
        return filePath === null ? null : packages.exportProjectPackage(projectId, filePath, exportOptions)
      },
    ),
    selectProjectPackage: async (sender) => {
      const filePath = await dialogs.showRememberedOpenDialog(sender, [PROJECT_FILES])
      if (filePath === null) return null
      const inspection = await packages.inspectProjectPackage(filePath)
      const selectionId = randomUUID()
      selections.set(sender.window, { selectionId, filePath, inspection })
      return { ...inspection, selectionId }
    },
    importProjectPackage: answer(
      // The modes are checked when their turn comes: an outdated selection is the more useful thing to hear of.
      (selectionId, modes) => [requireString(selectionId, 'Project package selection id'), modes as ProjectImportModes],
      async (selectionId, modes, sender) => {
        const { window } = sender
        const selection = selections.get(window)
        if (selection?.selectionId !== selectionId) throw new Error('Project package import selection is no longer available.')
        const inspection = await packages.inspectProjectPackage(selection.filePath)
        if (!isSameSituation(inspection, selection.inspection)) {
          forget(window, selection)
          throw new Error('Project package or local conflicts changed. Select the file again.')
        }
        const replaced = inspection.projectConflict ? store.canvas.peekCanvasDocument(inspection.sourceProjectId) : null
        const onProgress = (share: number) => sender.send('localStore.onProjectPackageImportProgress', { selectionId, share })
        const imported = await packages.importProjectPackage(selection.filePath, projectPackageImportOptions(modes), onProgress)
        if (replaced && imported.projectImportMode === 'replace') keepReplacedCanvas(imported.projectId, replaced)
        forget(window, selection)
        return imported
      },
    ),
    discardProjectPackageImportSelection: byId('Project package selection id', (selectionId, { window }) => {
      if (selections.get(window)?.selectionId === selectionId) selections.delete(window)
    }),
  }

  /** The user may have selected another file meanwhile. */
  function forget(window: AppWindow, selection: Selection): void {
    if (selections.get(window) === selection) selections.delete(window)
  }
}

function isSameSituation(one: ProjectPackageInspection, other: ProjectPackageInspection): boolean {
  return (['sourceProjectId', 'embeddedWorldId', 'projectConflict', 'worldConflict'] as const).every((key) => one[key] === other[key])
}

function worldPackageImportOptions(value: unknown): { mode?: PackageImportMode } {
  if (value === undefined || value === null) return {}
  return { mode: optionalImportMode(requireRecord(value, 'World package import options').mode, 'World import mode') }
}

function projectPackageExportOptions(value: unknown): { embedWorld?: boolean } {
  if (value === undefined || value === null) return {}
  return { embedWorld: optionalBoolean(requireRecord(value, 'Project package export options').embedWorld, 'Embed World') }
}

function projectPackageImportOptions(value: unknown): { projectMode?: PackageImportMode; worldMode?: PackageImportMode } {
  if (value === undefined || value === null) return {}
  const options = requireRecord(value, 'Project package import options')
  return {
    projectMode: optionalImportMode(options.projectMode, 'Project import mode'),
    worldMode: optionalImportMode(options.worldMode, 'World import mode'),
  }
}

function optionalImportMode(value: unknown, label: string): PackageImportMode | undefined {
  return optionalOneOf(PACKAGE_IMPORT_MODES, value, `${label} must be replace, duplicate, or merge.`)
}
