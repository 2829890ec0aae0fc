import { expect, test } from 'vitest'
import type { LocalWorkspaceService } from '../../workspace-folder'
import type { MediaTools } from './services'
import { openTestRequests } from './test-requests'

const missingBlob = `sha256:${'0'.repeat(64)}`
const shot = { index: 0, prompt: '' }
const image = { windowId: 'node', filePath: '/etc/passwd' }

/** What is wrong stands first where the order of the checks matters. */
const refused: [method: string, args: unknown[], message: string][] = [
  ['createProject', [' '], 'Project name must be a non-empty string.'],
  ['createProject', ['x'.repeat(1001)], 'Project name must have at most 1000 characters.'],
  ['saveCanvasDocument', ['p', { x: JSON.parse('['.repeat(300) + ']'.repeat(300)) }], 'Canvas document is nested too deeply.'],
  ['importLegacyProjects', [{}], 'Projects must be an array.'],
  ['saveCanvasDocument', [7, []], 'Canvas document must be an object.'],
  ['saveCanvasDocument', ['p', new Uint8Array(2)], 'Canvas document must be an object.'],
  ['saveCanvasDocument', ['p', {}, { updateProjectModifiedAt: 'false' }], 'updateProjectModifiedAt must be a boolean.'],
  ['saveCanvasDocumentIfRevision', [7, {}, '2'], 'Expected canvas revision must be a non-negative integer.'],
  ['saveCanvasDocumentIfRevision', [7, {}, -1], 'Expected canvas revision must be a non-negative integer.'],
  ['saveCanvasDocumentIfRevision', [7, {}, 1.5], 'Expected canvas revision must be a non-negative integer.'],
  ['saveCanvasChanges', ['p', { document: { windows: [] }, ids: { windows: [7] } }, 1], 'Ids of the windows must be an array of strings.'],
  ['mergeCanvasDocument', ['p', {}, null], 'Canvas document must have a list of windows.'],
  ['mergeCanvasDocument', ['p', { windows: [] }, 7], 'Base of the canvas document must be an object.'],
  ['upsertCanvasMediaVersion', [{ mediaKind: 'audio' }], 'Media kind must be image or video.'],
  ['upsertCanvasMediaVersion', [{ mediaKind: 'image', source: 'found' }], 'Media source is invalid.'],
  ['removeLocalRecycleBinItems', [{ itemIds: [] }], 'Recycle-bin removal input is invalid.'],
  ['restoreLocalRecycleBinItems', [[7]], 'Recycle-bin item ids must be strings.'],
  ['revealLocalWorkspacePath', [{ kind: 'root', entityId: 7 }], 'Workspace reveal entity id is invalid.'],
  ['revealLocalWorkspacePath', [{ kind: '../..' }], 'Workspace reveal kind is invalid.'],
  ['inspectWorldAssetReferences', [[]], 'World asset batch deletion requires at least one asset.'],
  ['createCharacter', ['w', { name: 'Lin', gender: 'other' }], 'Character gender must be'],
  ['createCharacter', ['w', { name: 'Lin', status: 'deleted' }], 'Status must not be deleted.'],
  ['createDraftAsset', [{ targetKind: 'poster' }], 'Draft target kind is invalid.'],
  [
    'materializeGeneratedWorldAsset',
    [{ worldId: 'w', kind: 'scene', name: 'Pier', subjectForm: 'tree' }],
    'Character subject form is invalid.',
  ],
  [
    'materializeGeneratedWorldAsset',
    [{ worldId: 'w', kind: 'scene', name: 'Pier', imageVersion: { source: 'found' } }],
    'World asset image version source must be generated or uploaded.',
  ],
  ['listEpisodes', [{}], 'Project id must be'],
  ['upsertEpisode', [{ projectId: 'p', sourceRefs: ['text'] }], 'Source refs entries must be objects.'],
  ['replaceEpisodeShots', [{}], 'Shots must be an array.'],
  ['createShot', ['e', { ...shot, index: '3' }], 'Shot index must be a finite number.'],
  ['reconcileEpisodeShots', [{ episodeId: 'e', sourceScriptWindowId: 'n', shots: [shot] }], 'Source script shot id must be'],
  ['importAssetFilePaths', [[]], 'Asset file batch must contain between 1 and 50 files.'],
  ['importAssetFilePaths', [Array(51).fill('/a')], 'Asset file batch must contain between 1 and 50 files.'],
  ['importCanvasExternalMedia', [{ files: [] }], 'Canvas external media import requires at least one file.'],
  ['importCanvasExternalMedia', [{ files: Array(51).fill(image) }], 'Canvas external media import supports at most 50 files.'],
  ['importCanvasExternalMedia', [{ projectId: 'p', files: [image, { windowId: 'n' }] }], 'Canvas external media 2 file path must be'],
  ['storeGeneratedAsset', [{ kind: 'image' }], 'Generated asset input must include dataUrl or base64Data.'],
  ['importWorldPackage', [{ mode: 'overwrite' }], 'World import mode must be replace, duplicate, or merge.'],
  ['importWorldFromLink', [7], '[WORLD_LINK_INVALID_URL] Share link is empty.'],
  ['importProjectPackage', ['s'], 'Project package import selection is no longer available.'],
  ['extractVideoFrame', [{ frameIndex: 2.5 }], 'Source video frame index must be a non-negative integer.'],
  ['extractVideoFrame', [{}], 'Source video frame index must be a non-negative integer.'],
  ['getVideoPreview', [{ frame: 'last' }], 'Video preview frame must be poster or first.'],
  ['exportMediaFile', [{ kind: 'text' }], 'Export media kind must be image, video, or audio.'],
  ['exportMediaPackage', [{ items: [{ kind: 'image', blobHash: missingBlob }] }], `Asset ${missingBlob} was not found.`],
  ['composeVideo', [{ clips: [] }], 'Compose video requires a non-empty clips array.'],
  // A page that was taken over can name every file of the machine.
  ['importAssetFilePaths', [['/etc/passwd']], 'passwd was neither dropped on this window nor chosen in it.'],
  ['importCanvasExternalMedia', [{ projectId: 'p', files: [image] }], 'passwd was neither dropped on this window nor chosen in it.'],
  ['importNovelDocumentFile', [{ filePath: '/etc/passwd' }], 'passwd was neither dropped on this window nor chosen in it.'],
  ['importNovelDocumentFile', ['/etc/passwd'], 'Novel document file path must be'],
]

test('wrong arguments are refused with the name of the field, and change nothing', async () => {
  const folder = { subscribe: () => {}, onWriteRequired: () => {} } as unknown as LocalWorkspaceService
  const parseNovelDocument = () => Promise.reject(new Error())
  const media = new Proxy({}, { has: () => true }) as MediaTools
  const { store, localStore } = openTestRequests({ workspaceFolder: folder, media, parseNovelDocument })
  const countChanges = store.db.prepare('SELECT total_changes()').pluck()
  const before = countChanges.get()
  const methods = localStore as unknown as Record<string, (...args: unknown[]) => Promise<unknown>>
  for (const [method, args, message] of refused) {
    await expect(methods[method]!(...args), `${method} ${JSON.stringify(args)}`).rejects.toThrow(message)
  }
  expect(countChanges.get()).toBe(before)
})

test('generation settings take only what they know', async () => {
  const { settings } = openTestRequests()
  await expect(settings.setCloudGenerationDefault('yes' as never)).rejects.toThrow('Cloud generation default must be a boolean.')
  await expect(settings.setCloudGenerationModelDefault('audio' as never, 'm')).rejects.toThrow('must be text, image, or video.')
  await settings.setCloudGenerationDefault(false)
  expect(await settings.setCloudGenerationModelDefault('image', 'm')).toEqual({
    cloudGenerationAllowed: true,
    cloudGenerationDefaultEnabled: false,
    cloudModelDefaults: { text: null, image: 'm', video: null },
  })
})
