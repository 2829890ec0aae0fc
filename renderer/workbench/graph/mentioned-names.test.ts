import { expect, test } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { asNode, type VideoGenerationData } from '#schema/canvas/node-data'
import { isOutdatedVideo } from '#schema/canvas/video-order/outdated-video'
import { planVideoOrder } from '#schema/canvas/video-order/planned-order'
import { createSnapshotFromPlainText } from '#schema/prompts/mentions/asset-mentions'
import type { WorldBundle } from '#schema/records/world'
import { buildCanvasReferenceMentionOptions, buildWorldAssetMentionOptions } from '../../asset-controls'
import { createTestEditor } from '../editor/test-editor'
import { syncPromptMentionReferenceConnections } from './prompt-mention-connections'

const picture = (title: string) =>
  createSampleWindow({ id: title, title, type: 'image-generation', data: { status: 'complete', imageBlobHash: `sha256:${title}` } })

/** A clip whose prompt was typed beside those pictures and characters. */
function openClip(prompt: string, pictures: string[], characters: string[] = []) {
  const world = {
    ...{ world: { id: 'world' }, characters: characters.map((name) => ({ id: name, name, revision: 1 })), scenes: [], props: [] },
    ...{ characterAssets: [], sceneAssets: [], propAssets: [] },
  } as unknown as WorldBundle
  const clip = createSampleWindow({ id: 'clip', type: 'video-generation', data: { prompt, promptSource: 'user' } })
  const windows = [clip, ...pictures.map(picture)]
  const editor = createTestEditor({ windows }, { activeWorld: world })
  const { t } = editor.get()
  const worldOptions = buildWorldAssetMentionOptions(world, t)
  const options = buildCanvasReferenceMentionOptions({ windows, targetWindowId: 'clip', targetWindowType: clip.type, worldOptions, t })
  syncPromptMentionReferenceConnections(editor, 'clip', createSnapshotFromPlainText(prompt, options).references)
  return { editor, read: () => editor.documentRef.current.windows[0]!.data as VideoGenerationData }
}

const cases: { name: string; pictures: string[]; characters?: string[]; to: string; prompt: string; expected: string }[] = [
  {
    name: 'of pictures with like names only its own',
    ...{ pictures: ['sunset', 'sunset beach'], to: 'Old pier' },
    ...{ prompt: '@sunset beach at sunset, under @sunset’s sky', expected: '@sunset beach at sunset, under @Old pier’s sky' },
  },
  {
    name: 'without blanks around it',
    ...{ pictures: ['日落', '日落海滩'], to: '黄昏', prompt: '把@日落海滩的沙子放进@日落里', expected: '把@日落海滩的沙子放进@黄昏里' },
  },
  {
    name: 'not inside another word',
    ...{ pictures: ['Mara'], to: 'Lena', prompt: '@Maranello, where @Mara waits', expected: '@Maranello, where @Lena waits' },
  },
  {
    name: 'not where a character of that name is meant',
    ...{ pictures: ['Mara'], characters: ['Mara'], to: 'dusk', prompt: '@Mara waves', expected: '@Mara waves' },
  },
  {
    name: 'not where a character would be meant by the new name',
    ...{ pictures: ['sunset'], characters: ['Mara'], to: 'Mara', prompt: 'Like @sunset', expected: 'Like @sunset' },
  },
  {
    name: 'not where the new name would run into a longer one',
    ...{ pictures: ['夕阳', '日落'], to: '日', prompt: '@夕阳落下', expected: '@夕阳落下' },
  },
]
test.each(cases)('a prompt says the new name of a picture, $name', ({ pictures, characters, to, prompt, expected }) => {
  const { editor, read } = openClip(prompt, pictures, characters)
  editor.renameWindow(pictures[0]!, to)
  expect(read().prompt).toBe(expected)
  editor.undo()
  expect(read().prompt).toBe(prompt)
  expect(editor.documentRef.current.windows[1]?.title).toBe(pictures[0])
  editor.redo()
  editor.renameWindow(pictures[0]!, pictures[0]!)
  expect(read().prompt).toBe(prompt)
})

// Clips that were made after an earlier version had renamed a picture remember another name than their prompt says.
test.each(['sunset', 'another name'])('no clip is out of date for the new name of a picture that it was sent as %s', (sentAs) => {
  const { editor, read } = openClip('A boat at @sunset', ['sunset'])
  const readClip = () => asNode(editor.documentRef.current.windows[0], 'video-generation')!
  const surroundings = () => ({ document: editor.documentRef.current, world: null })
  const readState = () => [read().prompt, isOutdatedVideo(readClip(), surroundings())]
  const order = planVideoOrder(readClip(), surroundings())!
  const generatedOrder = { ...order, references: order.references.map((reference) => ({ ...reference, name: sentAs })) }
  const finish = () => editor.updateWindowDataWithoutHistory('clip', { status: 'complete', videoBlobHash: 'made', generatedOrder })
  finish()
  editor.renameWindow('sunset', 'dusk')
  expect(readState()).toEqual(['A boat at @dusk', false])
  // The clip was under way.
  if (sentAs === 'sunset') finish()
  expect(readState()).toEqual(['A boat at @dusk', false])
  editor.undo()
  expect(readState()).toEqual(['A boat at @sunset', false])
  editor.updateWindowData('clip', { prompt: 'A ship at @sunset' })
  expect(readState()).toEqual(['A ship at @sunset', true])
})

test('a clip is out of date once its pictures have changed places, whatever they are called', () => {
  const { editor, read } = openClip('@left beside @right', ['left', 'right'])
  const readClip = () => asNode(editor.documentRef.current.windows[0], 'video-generation')!
  const surroundings = () => ({ document: editor.documentRef.current, world: null })
  const isOutdated = () => isOutdatedVideo(readClip(), surroundings())
  const generatedOrder = planVideoOrder(readClip(), surroundings())
  editor.updateWindowDataWithoutHistory('clip', { status: 'complete', videoBlobHash: 'made', generatedOrder })
  editor.renameWindow('left', 'pier')
  editor.renameWindow('right', 'left')
  editor.renameWindow('left', 'right')
  expect([read().prompt, isOutdated()]).toEqual(['@right beside @left', false])
  editor.updateWindowData('clip', { prompt: '@left beside @right' })
  expect(isOutdated()).toBe(true)
})
