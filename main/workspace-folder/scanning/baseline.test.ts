import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { FOLDER_SNAPSHOT_PREFIX, folderOwner } from '../../store/folders/folder-bindings'
import { openTestStore } from '../../store/test-store'
import { workspaceMarkerName } from '../formats'
import { Baseline } from './baseline'
import { followMove, type FolderRecord } from './capture'
import { readStoredBaseline } from './stored-baseline'

const film = (id: string, ...files: string[]): FolderRecord => ({
  kind: 'project',
  id,
  entries: new Map(files.map((name, index) => [name, { kind: 'file', sizeBytes: 10, modifiedAtMs: index }])),
})

test('a change of one film is stored without the files of all others, and read back with them', () => {
  const store = openTestStore()
  const rootPath = join(store.userDataFolder, 'work')
  const at = (name: string) => join(rootPath, 'Local', 'Projects', name)
  const root = { rootPath, workspaceId: 'w' }
  mkdirSync(rootPath)
  writeFileSync(join(rootPath, workspaceMarkerName), '{}')
  const stored = () => new Map(new Baseline(root, readStoredBaseline(store, rootPath)).list())
  const wholeSnapshot = () => store.repositories.settings.getJson(FOLDER_SNAPSHOT_PREFIX + folderOwner(null))

  const baseline = new Baseline(root)
  for (let number = 0; number < 20; number++) baseline.set(at(`Film ${number}`), film(`p${number}`, 'canvas.json', 'Rain.mp4'))
  baseline.save(store)
  const whole = wholeSnapshot()

  baseline.set(at('Film 1'), film('p1', 'canvas.json', 'Snow.mp4'))
  baseline.save(store)
  baseline.move(at('Film 2'), at('Film 2 again'))
  baseline.forget(at('Film 3'))
  // After a kill, too, the film gets the name that somebody has given to its folder.
  baseline.set(at('Dawn'), followMove(film('p4', 'canvas.json'), at('Film 4'), at('Dawn')))
  baseline.advanceTo('2026-05-01T08:00:00.000Z')
  baseline.save(store)
  expect(stored()).toEqual(new Map(baseline.list()))
  expect(stored().get(at('Dawn'))?.formerName).toBe('Film 4')
  expect(readStoredBaseline(store, rootPath)?.capturedAt).toBe('2026-05-01T08:00:00.000Z')
  expect(wholeSnapshot()).toEqual(whole)
  // A start asks for the long list several times.
  const { workspaces } = store
  expect(workspaces.getLocalWorkspaceFolderSnapshot()).toBe(workspaces.getLocalWorkspaceFolderSnapshot())

  // What another start or an earlier version of the program stores as a whole stands for itself.
  const other = new Baseline(root)
  other.set(at('Film 4'), film('p4', 'canvas.json'))
  other.save(store)
  expect(stored()).toEqual(new Map(other.list()))
  baseline.forget(at('Film 5'))
  baseline.save(store)
  expect(stored()).toEqual(new Map(baseline.list()))
})
