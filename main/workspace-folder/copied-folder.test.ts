/*
 * Switches running computers to a copy of a workspace folder under another account, and checks
 * which identities and texts they end up with. openOriginal makes the folder and its copy, openOn
 * puts a fresh store and service on a folder, and openCopy moves such a computer to the copy. The
 * tests then rescan both in turn and compare ids, since agreeing on names alone would not show
 * that both mean the same entities.
 */
import { cpSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { copyFolder } from '../../scripts/copy-folder.mjs'
import type { JsonRecord } from '#schema/record-reading'
import { openTestStore } from '../store/test-store'
import type { LocalStore } from '../store'
import { listNodes } from './projects/node-content'
import { generate, imageNode, newFolder, openTestFolder, startService, textNode } from './test-folder'

/** The computer whose folder was copied, with the World "Castle" and the project "Pilot" in both. */
async function openOriginal() {
  const original = await openTestFolder()
  original.store.worlds.createWorld({ name: 'Castle' })
  await original.save(textNode('Story', 'Rain'), imageNode('Hero', await generate(original.store, 'hero')))
  const copy = newFolder()
  copyFolder(original.root, copy)
  return { ...original, copy }
}

async function openOn(root: string) {
  const store = openTestStore()
  const service = await startService(store)
  await service.selectRoot(root)
  return { store, service }
}

type Computer = Awaited<ReturnType<typeof openOn>>

/** As an account whose folder is a copy of another account's. */
async function openCopy({ store, service }: Computer, copy: string) {
  // The service is stopped while the account and the path change, so that no scan runs with one of
  // them new and the other old.
  await service.stop()
  store.setAccessContext('mei')
  store.workspaces.setLocalWorkspaceFolderPath(copy)
  await service.start({ waitForScan: true })
}

/**
 * A node without a text gives undefined, as the image node Hero does in the expectations below.
 */
const texts = (store: LocalStore) =>
  store.projects.listProjects().map(({ id }) => listNodes(store.canvas.getCanvasDocument(id)).map(({ data }) => (data as JsonRecord).text))
const idsOf = ({ projects, worlds }: LocalStore) => [...projects.listProjects(), ...worlds.listWorlds()].map(({ id }) => id)

test('a copied folder that two computers open at once, each beside the original, is the same to both', async () => {
  const one = await openOriginal()
  const other = await openOn(one.root)
  // Taken before the switch, to show at the end that the copy shares no id with the original.
  const former = idsOf(one.store)
  await Promise.all([one, other].map((computer) => openCopy(computer, one.copy)))
  // Two turns each, so that the first computer also scans after the second has answered.
  for (const { service } of [one, other, one, other]) await service.rescan()
  for (const { service } of [one, other])
    expect(service.getState()).toMatchObject({ status: 'ready', writable: true, projectCount: 1, worldCount: 1 })
  expect(idsOf(one.store)).toEqual(idsOf(other.store))
  expect(idsOf(one.store).filter((id) => former.includes(id))).toEqual([])
})

test('who works in a folder that another computer opens as a copy stays in it, with all that was just written', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
  onTestFinished(() => void vi.useRealTimers())
  const one = await openOriginal()
  const other = await openOn(one.copy)
  const pilot = join(one.copy, 'local/Pilot.project')
  const late = newFolder()
  // Keeps the project as it was before the node End was written, for the late delivery at the end.
  cpSync(pilot, late, { recursive: true })
  const windows = listNodes(other.store.canvas.getCanvasDocument(one.projectId))
  other.service.saveCanvasDocument(one.projectId, { windows: [...windows, textNode('End', 'Sun')], connections: [] })
  await openCopy(one, one.copy)
  const settle = async () => {
    // In a shared folder, each waits for a while for what the other may still write.
    vi.setSystemTime(Date.now() + 20_000)
    for (const { service } of [other, one]) await service.rescan()
    return [one, other].map(({ store, service }) => [service.getState().status, texts(store), idsOf(store)])
  }
  // Each attempt runs settle again and moves the clock another 20 seconds. The expected ids are
  // read once, before the first attempt, so they must not change while the two come to rest.
  await expect.poll(settle).toEqual(Array(2).fill(['ready', [['Rain', undefined, 'Sun']], idsOf(one.store)]))

  // A cloud drive brings what was written before that computer knew of it.
  writeFileSync(join(pilot, '.tovan-project.json'), readFileSync(join(late, '.tovan-project.json')))
  await expect.poll(settle).toEqual(Array(2).fill(['ready', [['Rain', undefined, 'Sun']], idsOf(one.store)]))
})
