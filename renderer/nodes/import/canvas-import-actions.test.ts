/*
 * Runs the canvas imports against a test editor and a substitute for the local store, and checks
 * the nodes, the recorded versions and the notices that come of it. Fixture file names such as
 * `invalid_media.mp4` select the failure that a case needs. The cases cover batches, refusals,
 * replacement, documents mixed with media, and pasted pictures. The last table checks the naming
 * of nodes on its own.
 */
import { expect, test } from 'vitest'
import { rectsIntersect } from '#schema/canvas/canvas-bounds'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { createWindowFromModule } from '#schema/canvas/create-window-from-module'
import { createUserCanvasConnection } from '#interface-rules/canvas/connection-rules'
import type { JsonRecord } from '#schema/record-reading'
import { createTestEditor } from '../../workbench/editor/test-editor'
import { createExternalMediaTitle } from './external-media-title'
import { fileNamed, IMPORTED_AT, provideImports } from './test-imports'
import { canvasImports } from './canvas-import-actions'

const ORIGIN = { x: 0, y: 0 }

/**
 * The id that the window was created with is replaced by the given one, which is also the title.
 * Tests can thus find the node by a known id and provoke a clash of names.
 */
function node(id: string, type: string, data: JsonRecord = {}): CanvasWindow {
  const module = { type, title: id, defaultSize: { width: 569, height: 320 }, createInitialData: () => data }
  return { ...createWindowFromModule(module, ORIGIN, 1), id }
}

test('files that are dropped together become nodes beside each other, in one step', async () => {
  const { versions, readNotices } = provideImports()
  const editor = createTestEditor({ windows: [node('a.png', 'image-generation')] })
  // The first name clashes with the node that is already there, and the second `shot.mp4` with one
  // from the same drop. `invalid_media.mp4` and `pasted.png` yield no node.
  const names = ['a.png', 'invalid_media.mp4', 'shot.mp4', 'pasted.png', 'shot.mp4', 'rain.mp3']
  await canvasImports(editor).importExternalMedia(
    names.map((name) => fileNamed(name)),
    { x: 10, y: 20 },
  )

  // The first window was there before, so it is left out.
  const added = editor.documentRef.current.windows.slice(1)
  expect(added.map(({ title, type }) => [title, type])).toEqual([
    ['a-1.png', 'image-generation'],
    ['shot.mp4', 'video-generation'],
    ['shot-1.mp4', 'video-generation'],
    ['rain.mp3', 'audio'],
  ])
  // The first file lands exactly where the drop was, since this position doesn't ask to step
  // aside.
  expect(added[0]).toMatchObject({ x: 10, y: 20, data: { status: 'complete', imageHeight: 2000, renderedAspectRatioId: '1:2' } })
  for (const one of added) {
    // Each node overlaps itself, so a layout without collisions finds just the node that is being
    // compared.
    const overlapping = added.filter(
      (other) =>
        other.x < one.x + one.width && one.x < other.x + other.width && other.y < one.y + one.height && one.y < other.y + other.height,
    )
    expect(overlapping).toEqual([one])
  }
  // Several new nodes are selected as a group, which leaves the single selection empty.
  expect(editor.get()).toMatchObject({ selectedWindowId: null, selectedWindowIds: added.map(({ id }) => id) })
  // The sound comes last and has no version, so only the first three nodes are expected.
  expect(versions.map(({ windowId }) => windowId)).toEqual(added.slice(0, 3).map(({ id }) => id))
  expect(readNotices()).toEqual(['2 of 6 files could not be imported.'])
  // One undo takes away all four nodes, which shows that they were saved as a single step.
  editor.undo()
  expect(editor.documentRef.current.windows).toHaveLength(1)
})

test('more files than the store takes at once are sent one batch after the other', async () => {
  const { requests } = provideImports()
  const editor = createTestEditor()
  await canvasImports(editor).importExternalMedia(
    Array.from({ length: 60 }, (_, i) => fileNamed(`${i}.png`)),
    ORIGIN,
  )
  // The files are cut at 50, so 60 of them make one request for numbers 0 to 49 and another for 50
  // to 59.
  expect(requests.map(({ files }) => files.length)).toEqual([50, 10])
  expect(editor.documentRef.current.windows).toHaveLength(60)
})

// When several files fail for different reasons, one reason is told, by rank and not by file
// order. In the first case the file that is too large comes first, yet the notice is about the
// unsupported type.
test.each([
  { names: ['file_too_large.mp4', 'unsupported_format.mp4'], notice: /can’t use this type/ },
  { names: ['file_too_large.mp4', 'invalid_media.mp4'], notice: /too large/ },
  { names: ['invalid_media.mp4'], notice: /could not be read/ },
  { names: ['drive_full.mp3'], notice: /Free some space on the drive/ },
  { names: ['pasted.mp4'], notice: /files could not be imported/ },
])('$names bring nothing', async ({ names, notice }) => {
  const { readNotices } = provideImports()
  const editor = createTestEditor()
  await canvasImports(editor).importExternalMedia(
    names.map((name) => fileNamed(name)),
    ORIGIN,
  )
  expect(readNotices()).toEqual([expect.stringMatching(notice)])
  // Nothing was committed, so there is no empty step to undo either.
  expect(editor.commits).toEqual([])
})

test('a project that the user has left, or that takes no changes, stays as it is', async () => {
  const { versions, readNotices } = provideImports()
  const left = createTestEditor()
  // Not awaited yet, so that the project can be closed while the import is under way.
  const leaving = canvasImports(left).importExternalMedia([fileNamed('a.png')], ORIGIN)
  left.isClosed = true
  await leaving
  // Checked before the second import starts, as that one records its version before it tries to
  // save the document.
  expect(versions).toEqual([])
  const locked = createTestEditor({ windows: [node('old', 'audio')] }, { selectedWindowId: 'old' })
  locked.refusesChanges = true
  await canvasImports(locked).importExternalMedia([fileNamed('a.png')], ORIGIN)
  // The selection changes only after a successful save, so a refused one leaves the old node
  // selected.
  expect(locked.get().selectedWindowId).toBe('old')
  expect([left.commits, locked.commits, readNotices()]).toEqual([[], [], []])
})

test('a file takes the place of what a node shows', async () => {
  const { versions, readNotices } = provideImports()
  // Starts as a failed node with an old picture, to show what a replacement clears and what it
  // keeps.
  const failed = {
    status: 'failed',
    generationError: 'No credits',
    failedAt: IMPORTED_AT,
    prompt: 'Rain',
    imageUrl: 'https://example.com/a.png',
  }
  const editor = createTestEditor({
    windows: [node('picture', 'image-generation', failed), node('next', 'video-generation', { status: 'queued' })],
    connections: [createUserCanvasConnection('picture', 'next')],
  })
  // A video can't replace a picture: the answer is false, and one notice tells the user.
  expect(await canvasImports(editor).replaceExternalMedia('picture', 'image', fileNamed('rain.mp4'))).toBe(false)
  expect(readNotices()).toHaveLength(1)
  expect(await canvasImports(editor).replaceExternalMedia('picture', 'image', fileNamed('rain.png'))).toBe(true)

  const [picture, next] = editor.documentRef.current.windows
  // Title and prompt belong to the node and not to its media, so they survive.
  expect(picture).toMatchObject({ title: 'picture', data: { status: 'complete', prompt: 'Rain', imageBlobHash: 'sha256:rain.png' } })
  expect(picture!.data).not.toHaveProperty('generationError')
  expect(picture!.data).not.toHaveProperty('imageUrl')
  // The connected node is neither restarted nor marked because its input changed.
  expect(next!.data).toEqual({ status: 'queued' })
  expect(versions).toMatchObject([{ windowId: 'picture', source: 'uploaded', generationSnapshot: { assetFilePath: '/store/rain.png' } }])
})

test('a story becomes a text, a picture lies beside it, and what is neither is told once', async () => {
  const document = {
    text: ' Once ',
    fileName: 'story.pdf',
    format: 'pdf' as const,
    mimeType: 'application/pdf',
    sizeBytes: 4,
    warnings: [],
  }
  const { readNotices } = provideImports({
    importNovelDocumentFile: async ({ filePath }) =>
      filePath.endsWith('.pdf')
        ? { status: 'imported', document: { ...document, sourceBlobHash: 'sha256:1', importedAt: IMPORTED_AT } }
        : { status: 'failed', errorCode: 'empty_text' },
  })
  const editor = createTestEditor()
  await canvasImports(editor).importFiles(
    ['a.zip', 'story.pdf', 'b', 'blank.txt', 'c.png'].map((name) => fileNamed(name)),
    ORIGIN,
  )
  const [text, picture] = editor.documentRef.current.windows
  expect(text).toMatchObject({ type: 'text-editor', title: 'story.pdf', x: 0 })
  // The spaces around the text are kept. The document's details are stored beside it without a
  // second copy of the text.
  expect(text!.data).toMatchObject({ text: ' Once ', sourceDocument: { sourceBlobHash: 'sha256:1' } })
  expect(text!.data.sourceDocument).not.toHaveProperty('text')
  // Both the story and the blank text use up a place, though the blank one fails. The picture
  // therefore starts at the third place, more than two widths to the right.
  expect(picture!.x).toBeGreaterThan(2 * text!.width)
  // `a.zip` and `b` lead to the first message, `blank.txt` to the second. Sets are compared, so
  // the order doesn't matter.
  expect(new Set(readNotices())).toEqual(new Set(['The canvas can’t use this type of content.', 'This content could not be read.']))
})

test('files that step aside do so together', async () => {
  const document = { text: 'Rain', fileName: 'a.txt', format: 'txt' as const, mimeType: 'text/plain', sizeBytes: 4, warnings: [] }
  provideImports({
    importNovelDocumentFile: async () => ({
      status: 'imported',
      document: { ...document, sourceBlobHash: 'sha256:1', importedAt: IMPORTED_AT },
    }),
  })
  const editor = createTestEditor()
  // Texts and pictures alternate because they are placed by different code, which has to agree on
  // one free area.
  const files = ['one.txt', 'a.png', 'two.txt', 'b.png'].map((name) => fileNamed(name))
  for (let count = 0; count < 2; count++) await canvasImports(editor).importFiles(files, { ...ORIGIN, stepsAside: true })
  const { windows } = editor.documentRef.current
  const [first, second] = [windows.slice(0, 4), windows.slice(4)]
  // The offset between the first nodes of both rounds. Taken off all nodes of the second round, it
  // must give the layout of the first.
  const [dx, dy] = [second[0]!.x - first[0]!.x, second[0]!.y - first[0]!.y]
  expect(second.map(({ x, y }) => [x - dx, y - dy])).toEqual(first.map(({ x, y }) => [x, y]))
  expect(windows.flatMap((window) => windows.filter((other) => other !== window && rectsIntersect(window, other)))).toEqual([])
})

test('a pasted picture that the store made smaller keeps the large one in its history', async () => {
  const asset = {
    kind: 'image',
    mimeType: 'image/webp',
    sizeBytes: 1,
    fileName: 'a',
    filePath: '/a',
    previewUrl: null,
    createdAt: IMPORTED_AT,
  }
  const { versions } = provideImports({
    // The store answers with the smaller picture and encloses the large one as `originalImage`.
    storeGeneratedAsset: async () => ({ ...asset, blobHash: 'small', originalImage: { ...asset, blobHash: 'large' } }),
  })
  const canvas = new OffscreenCanvas(30, 20)
  // Called for its effect alone: the canvas gets a rendering context before it is turned into a
  // blob.
  canvas.getContext('2d')
  const editor = createTestEditor()
  expect(await canvasImports(editor).importClipboardImage(await canvas.convertToBlob(), ORIGIN)).toBe(true)
  // The store's answer holds no size, so the 30 comes from the pasted picture itself.
  expect(editor.documentRef.current.windows).toMatchObject([{ data: { imageBlobHash: 'small', imageWidth: 30 } }])
  expect(versions.map(({ blobHash }) => blobHash)).toEqual(['large', 'small'])
  // The type claims a picture but the bytes are text, so reading the size fails and the answer is
  // false.
  expect(await canvasImports(editor).importClipboardImage(new Blob(['text'], { type: 'image/png' }), ORIGIN)).toBe(false)
})

// Runs of spaces shrink to one and those at the ends go. Names are compared without regard to
// case, so `shot.MP4` passes over both taken names and becomes number 2 with its own ending. A dot
// at the very start or end begins no extension, so the number goes last.
test.each([
  { fileName: ' a  b.png ', taken: [], title: 'a b.png' },
  { fileName: 'shot.MP4', taken: ['shot.mp4', 'SHOT-1.mp4'], title: 'shot-2.MP4' },
  { fileName: '.env', taken: ['.env'], title: '.env-1' },
  { fileName: 'v1.', taken: ['v1.'], title: 'v1.-1' },
])('$fileName beside $taken is $title', ({ fileName, taken, title }) => {
  const windows = taken.map((name) => ({ id: name, title: name }))
  expect(createExternalMediaTitle(windows, fileName)).toBe(title)
})
