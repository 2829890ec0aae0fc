/*
 * Runs the import and storing of media through both ways they can go. Without a bridge the browser
 * store answers, and its hashes and previews are compared with known values. With
 * `provideLocalStore` the test plays the desktop program and looks at what it was asked.
 * `chooseFiles` stands for the user's choice in the file dialog.
 */
import { expect, test } from 'vitest'
import { chooseFiles } from '../browser-store/test-files'
import { provideLocalStore } from '../test-bridge'
import { AssetFileBatchUnavailableError, importStoredAssetFiles, storeGeneratedAsset } from './stored-asset-files'

const png = new File(['one'], 'one.PNG', { type: 'image/png' })
const jpeg = new File(['two'], 'two.jpeg', { type: 'image/jpeg' })
/**
 * The hash of the three bytes "one", which the PNG file and both generated inputs below share.
 */
const ONE = 'sha256:7692c3ad3540bb803c020b3aee66cd8887123234ea0c6e7143c0add73ff431ed'
/**
 * Oddly cased on purpose: both ".Png" and the ending of "one.PNG" become ".png" before they are
 * compared, while ".jpeg" matches nothing.
 */
const input = { extensions: ['.Png'] }

test('a plain browser imports each file that it can', async () => {
  const imported = await chooseFiles([jpeg, png], () => importStoredAssetFiles(input, () => null))
  // The unsupported file comes first in the choice, so this also shows that one failure doesn't
  // stop the files after it.
  expect(imported).toMatchObject({
    assets: [{ blobHash: ONE, kind: 'image', sizeBytes: 3, previewUrl: 'data:image/png;base64,b25l' }],
    failed: [{ fileName: 'two.jpeg', message: 'Unsupported asset file extension.' }],
  })
  // `findFault` sees the files before any is stored, and its text becomes the error's message.
  const refused = chooseFiles([png], () => importStoredAssetFiles(input, ([file]) => `${file?.name} is too large`))
  await expect(refused).rejects.toThrow('one.PNG is too large')
  // With nothing chosen the answer is null before `findFault` is reached.
  expect(await chooseFiles([], () => importStoredAssetFiles(input, () => 'never asked'))).toBeNull()
})

test('the store imports the files whose paths are known in one request', async () => {
  const requests: unknown[] = []
  // An empty path means that the file isn't on the disk, as for the JPEG here.
  const getPathForFile = async (file: File) => (file === png ? '/home/one.PNG' : '')
  const importAssetFilePaths = async (...request: unknown[]) => {
    requests.push(request)
    return { assets: [], failed: [{ fileName: 'one.PNG', message: 'Unreadable' }] }
  }
  provideLocalStore({ importAssetFilePaths }, { getPathForFile })
  const imported = await chooseFiles([png, jpeg], () => importStoredAssetFiles(input, () => null))
  // Files without a path are listed ahead of those that the store itself refused.
  expect(imported?.failed.map(({ message }) => message)).toEqual(['File path unavailable', 'Unreadable'])
  // One request with two arguments. The JPEG's empty path has been left out of the list.
  expect(requests).toEqual([[['/home/one.PNG'], input]])
})

test('an older program that knows no import of several files is told apart from a failure', async () => {
  const importAssetFilePaths = async () => {
    // The import recognizes this case by the message alone, so the wording has to match what
    // `isUnknownRequest` looks for.
    throw new Error("No handler registered for 'localStore.importAssetFilePaths'")
  }
  provideLocalStore({ importAssetFilePaths }, { getPathForFile: async () => '/home/one.PNG' })
  const imported = chooseFiles([png], () => importStoredAssetFiles(input, () => null))
  await expect(imported).rejects.toBeInstanceOf(AssetFileBatchUnavailableError)
})

test('generated media is told apart by its bytes', async () => {
  const dataUrl = 'data:image/png;base64,b25l'
  expect(await storeGeneratedAsset({ dataUrl })).toMatchObject({ blobHash: ONE, fileName: 'generated.png', previewUrl: dataUrl })
  // The parameter after the semicolon is dropped from the type. "audio/ogg" has no entry in the
  // browser store's table of extensions, hence "generated.bin".
  const voice = await storeGeneratedAsset({ base64Data: 'b25l', mimeType: 'audio/ogg; codecs=opus' })
  expect(voice).toMatchObject({ blobHash: ONE, kind: 'audio', mimeType: 'audio/ogg', fileName: 'generated.bin', previewUrl: null })
  await expect(storeGeneratedAsset({ dataUrl: 'https://example.com/one.png' })).rejects.toThrow('must use the data: scheme')
  await expect(storeGeneratedAsset({})).rejects.toThrow('must include dataUrl or base64Data')
})
