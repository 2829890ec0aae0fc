import { afterEach, expect, test, vi } from 'vitest'
import type { WorldBundle } from '#schema/records/world'
import { exportStoredProjectPackage, importStoredProjectPackage, selectStoredProjectPackage } from '../projects/project-packages'
import { storeRequest } from '../local-store'
import { getStoredProjectCanvasDocumentById } from '../projects/stored-canvas-documents'
import { createStoredProjectFromWorld, deleteStoredProject, loadProjectState } from '../projects/stored-projects'
import { materializeStoredGeneratedWorldAsset } from '../worlds/stored-draft-assets'
import { archiveStoredWorld, createStoredProp, createStoredWorld, getStoredWorld } from '../worlds/stored-worlds'
import { exportStoredWorldPackage, importStoredWorldPackage } from '../worlds/world-packages'
import { chooseFiles, watchDownloads } from './test-files'

afterEach(() => localStorage.clear())

const hash = (digit: string) => `sha256:${digit.repeat(64)}`
const readAll = () => Object.fromEntries(Object.entries(localStorage))
const toFile = (content: BlobPart) => new File([content], 'package.json')

async function createWorldWithScene(): Promise<WorldBundle> {
  const { id: worldId } = await createStoredWorld({ name: 'Harbour', style: { styleRefBlobs: [hash('b')] } })
  const image = { blobHash: hash('a'), imageVersion: { source: 'generated' } } as const
  return (await materializeStoredGeneratedWorldAsset({ worldId, kind: 'scene', name: 'Quay', ...image })).world
}

async function exportWorld(worldId: string): Promise<Blob> {
  const downloads = watchDownloads()
  const exported = await exportStoredWorldPackage(worldId)
  expect(exported).toMatchObject({ filePath: 'Harbour.world', includedBlobCount: 0, missingBlobHashes: [hash('a'), hash('b')] })
  return downloads[0] as Blob
}

test('a world comes back from its package as it was, in place of what it has become, or merged with it', async () => {
  const exported = await createWorldWithScene()
  const worldId = exported.world.id
  const file = await exportWorld(worldId)
  const bring = (mode?: 'replace' | 'merge') => chooseFiles([toFile(file)], () => importStoredWorldPackage({ mode }))

  await createStoredProp(worldId, { name: 'Rope' })
  expect(await bring('merge')).toMatchObject({ worldId, worldName: 'Harbour', importMode: 'merge' })
  expect(await getStoredWorld(worldId)).toMatchObject({ scenes: [{ name: 'Quay' }], props: [{ name: 'Rope' }] })
  await bring()
  expect(await getStoredWorld(worldId)).toEqual(exported)
  await archiveStoredWorld(worldId)
  await createStoredWorld({ name: 'harbour' })
  expect(await bring('merge')).toMatchObject({ worldId, worldName: 'Harbour-1' })
  expect(await chooseFiles([], () => importStoredWorldPackage())).toBeNull()
})

test('a copy of a world shares no id with it', async () => {
  const original = await createWorldWithScene()
  const file = await exportWorld(original.world.id)
  const copyOnce = () => chooseFiles([toFile(file)], () => importStoredWorldPackage({ mode: 'duplicate' }))
  await copyOnce()
  const second = await copyOnce()
  expect(second).toMatchObject({ worldName: 'Harbour copy 2', sourceWorldId: original.world.id })
  const copy = (await getStoredWorld(second?.worldId ?? '')) as WorldBundle
  const [scene] = copy.scenes
  expect(copy).toMatchObject({ sceneAssets: [{ parentId: scene?.id }], assetImageVersions: [{ entityId: scene?.id, isCurrent: true }] })
  const { world, scenes, sceneAssets, assetImageVersions } = original
  for (const { id } of [world, ...scenes, ...sceneAssets, ...assetImageVersions]) expect(JSON.stringify(copy)).not.toContain(id)
})

test('a package that is not whole changes nothing', async () => {
  const { world, ...assets } = await createWorldWithScene()
  const before = readAll()
  const broken: unknown[] = [
    {},
    { bundle: { world } },
    { bundle: { ...assets, world: { ...world, name: 7 } } },
    { bundle: { ...assets, world, scenes: [] } },
    { bundle: { ...assets, world, scenes: assets.scenes.map((scene) => ({ ...scene, worldId: 'other' })) } },
  ]
  for (const content of broken) {
    const bring = chooseFiles([toFile(JSON.stringify(content))], () => importStoredWorldPackage())
    await expect(bring).rejects.toThrow('Invalid .world package.')
  }
  const project = chooseFiles([toFile(JSON.stringify({ project: { id: 'p' } }))], () => selectStoredProjectPackage())
  await expect(project).rejects.toThrow('Invalid .tovanproject package.')
  expect(readAll()).toEqual(before)
})

async function exportProject() {
  const { world, scenes } = await createWorldWithScene()
  const project = await createStoredProjectFromWorld('Night ferry', world.id)
  const canvas = {
    title: 'Night ferry',
    windows: [{ data: { entityId: scenes[0]?.id, image: `tovan://blob/${encodeURIComponent(hash('c'))}` } }],
  }
  await storeRequest('saveCanvasDocument')(project.id, canvas)
  const downloads = watchDownloads()
  const exported = await exportStoredProjectPackage(project)
  expect(exported).toMatchObject({ embeddedWorldId: world.id, missingBlobHashes: [hash('c'), hash('a'), hash('b')] })
  const select = () => chooseFiles([toFile(downloads[0] as Blob)], () => selectStoredProjectPackage())
  return { project, canvas, world, select }
}

test('a project and its world are imported as copies that belong together', async () => {
  const { project, world, select } = await exportProject()
  const selection = await select()
  expect(selection).toMatchObject({ sourceProjectId: project.id, projectConflict: true, worldConflict: true })
  const imported = await importStoredProjectPackage(selection?.selectionId ?? '', { projectMode: 'duplicate', worldMode: 'duplicate' })
  expect(imported).toMatchObject({ projectName: 'Night ferry copy', worldImportMode: 'duplicate', embeddedWorldId: world.id })
  const { projects, activeProjectId } = await loadProjectState()
  expect(activeProjectId).toBe(imported.projectId)
  expect(projects.find(({ id }) => id === imported.projectId)).toMatchObject({ activeWorldId: imported.importedWorldId })
  const copiedWorld = await getStoredWorld(imported.importedWorldId ?? '')
  const copiedCanvas = await getStoredProjectCanvasDocumentById(imported.projectId)
  expect(copiedCanvas).toMatchObject({ windows: [{ data: { entityId: copiedWorld?.scenes[0]?.id } }] })
  await expect(importStoredProjectPackage(selection?.selectionId ?? '')).rejects.toThrow('no longer available')
})

test('a deleted project comes back from its package', async () => {
  const { project, canvas, select } = await exportProject()
  await deleteStoredProject(project)
  expect(Object.keys(localStorage).filter((key) => key.includes(project.id))).toEqual([])
  const outdated = await select()
  const selection = await select()
  await importStoredProjectPackage(selection?.selectionId ?? '')
  expect(await loadProjectState()).toMatchObject({
    projects: [{ id: project.id, createdAt: project.createdAt }],
    activeProjectId: project.id,
  })
  expect(await getStoredProjectCanvasDocumentById(project.id)).toEqual(canvas)
  await expect(importStoredProjectPackage(outdated?.selectionId ?? '')).rejects.toThrow('Select the file again.')
})

test('an import that finds the storage full changes nothing', async () => {
  const { select } = await exportProject()
  const selection = await select()
  const before = readAll()
  const store = localStorage.setItem.bind(localStorage)
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation((key, value) => {
    if (key.includes('active-project')) throw new DOMException('Full', 'QuotaExceededError')
    store(key, value)
  })
  await expect(importStoredProjectPackage(selection?.selectionId ?? '', { worldMode: 'duplicate' })).rejects.toThrow('Full')
  full.mockRestore()
  expect(readAll()).toEqual(before)
})
