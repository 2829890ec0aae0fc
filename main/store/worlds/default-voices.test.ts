import { rmSync, statSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { expect, test, vi } from 'vitest'
import { DEFAULT_VOICE_CATALOG } from '#schema/production/voices/voice-catalogue'
import { copyFolder } from '../../../scripts/copy-folder.mjs'
import { DefaultVoices } from './default-voices'
import { openTestStore } from '../test-store'

const [first, second, third] = DEFAULT_VOICE_CATALOG

test('every account and folder can read the built-in voices; a bad recording costs only its own', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const store = openTestStore()
  const repairAutomaticVoiceProfiles = vi.fn(() => 0)
  const voices = new DefaultVoices(store, store.blobs, { repairAutomaticVoiceProfiles })
  const folder = join(store.userDataFolder, 'default-voices')
  // Without a filter, Node.js on Windows ends the process when the path of the checkout has letters like ü.
  copyFolder(resolve('resources/default-voices'), folder)
  rmSync(join(folder, first!.relativePath))
  writeFileSync(join(folder, second!.relativePath), 'noise')
  await voices.initializeDefaultVoiceAssets(folder)
  const readable = () => store.blobs.listAccessibleAssetBlobHashes().length
  expect(readable()).toBe(DEFAULT_VOICE_CATALOG.length - 2)
  expect(log.mock.calls.map(([line]) => line)).toEqual([
    `[TovanStudio][default-voices] ${first!.id} is not available.`,
    `[TovanStudio][default-voices] ${second!.id} is not available.`,
  ])
  log.mockRestore()
  expect(repairAutomaticVoiceProfiles).toHaveBeenCalled()

  const stored = store.blobs.getAssetFile(third!.sampleBlobHash)!
  expect(stored).toMatchObject({ kind: 'audio', mimeType: 'audio/mpeg' })
  const { ino } = statSync(stored.filePath)
  await voices.initializeDefaultVoiceAssets(resolve('resources/default-voices'))
  expect(readable()).toBe(DEFAULT_VOICE_CATALOG.length)
  expect(statSync(stored.filePath).ino).toBe(ino)

  store.workspaces.bindLocalWorkspaceScope(join(store.userDataFolder, 'other'), 'workspace_local_other')
  expect(readable()).toBe(DEFAULT_VOICE_CATALOG.length)
  store.setAccessContext('mei')
  expect(readable()).toBe(DEFAULT_VOICE_CATALOG.length)
})
