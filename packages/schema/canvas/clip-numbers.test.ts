import { expect, test } from 'vitest'
import { editStoryboard } from '#interface-rules/script-prompts/index'
import type { GeneratedScript } from '../production/generated-script'
import { createSampleScript, createSampleShot } from '../scripts/sample-scripts'
import { deleteShot, orderShots, planShotMerge } from '../scripts/shots/shot-arrangement'
import { attachSingleShotTimeline } from '../scripts/shots/timeline-segment'
import type { CanvasDocument } from './canvas-document'
import { asNode } from './node-data'
import { createSampleConnection, createSampleDocument, createSampleWindow } from './sample-canvas'
import { settleCanvasDocument } from './settle-canvas-document'

const shots = [1, 2, 3, 4].map((index) =>
  attachSingleShotTimeline(createSampleShot({ id: `${index}`, index, durationSeconds: 4, finalPrompt: `Frame ${index}` })),
)

/** The exported film of four clips. The fourth refers to the second, and the third has a guide. */
function openFilm(titles: readonly string[]): CanvasDocument {
  const clips = shots.map(({ id, index }) => {
    const link = { sourceScriptWindowId: 'script', sourceScriptShotId: id, sourceScriptShotIndex: index, promptSource: 'script' }
    return createSampleWindow({
      ...{ id, type: 'video-generation', title: titles[index - 1]! },
      data: { ...link, prompt: `Frame ${index}`, status: 'complete', videoBlobHash: id, videoResultDurationSeconds: 4 },
    })
  })
  const mention = { id: 'video-node:2', windowId: '2', label: titles[1], source: 'video_node', kind: 'video' }
  Object.assign(clips[3]!.data, { prompt: `As in @${titles[1]}`, promptSource: 'user', promptMentionReferences: [mention] })
  const guide = {
    targetAsset: { kind: 'motion_board', name: titles[4] },
    storyboardGuideBinding: { scriptWindowId: 'script', sourceShotId: '3' },
  }
  const document = createSampleDocument(
    [
      createSampleWindow({ id: 'script', type: 'script', data: { script: createSampleScript(shots) } }),
      ...clips,
      createSampleWindow({ id: 'guide', type: 'image-generation', title: titles[4]!, data: guide }),
      createSampleWindow({ id: 'film', type: 'composition', data: { clips: [] } }),
    ],
    { connections: clips.map(({ id }) => createSampleConnection(id, 'film')) },
  )
  const settled = settleCanvasDocument(settleCanvasDocument(document))
  const exported = { status: 'complete', resultBlobHash: 'film' }
  const windows = settled.windows.map((node) => (node.id === 'film' ? { ...node, data: { ...node.data, ...exported } } : node))
  return { ...settled, windows }
}

const edit = (document: CanvasDocument, change: (script: GeneratedScript) => GeneratedScript | undefined) =>
  settleCanvasDocument(editStoryboard(document, 'script', change)!, document)

const titlesOf = ({ windows }: CanvasDocument) =>
  windows.flatMap(({ type, title }) => (type === 'video-generation' || type === 'image-generation' ? title : []))

const NAMES = ['Clip 1', 'Clip 2', 'Clip 3', 'Clip 4', 'Clip 3 guide']
const merge = (script: GeneratedScript) => planShotMerge(script, { targetId: '1', sourceId: '2' }, () => 'new')?.script

test.each([
  {
    name: 'when the first one moves to the end',
    change: (script: GeneratedScript) => orderShots(script, ['2', '3', '4', '1']),
    titles: ['Clip 4', 'Clip 1', 'Clip 2', 'Clip 3', 'Clip 2 guide'],
    mention: 'As in @Clip 1',
  },
  {
    name: 'beside the clip of one that was deleted',
    change: (script: GeneratedScript) => deleteShot(script, '2'),
    titles: ['Clip 1', 'Clip 2 (2)', 'Clip 2', 'Clip 3', 'Clip 2 guide'],
    mention: 'As in @Clip 2 (2)',
  },
  {
    name: 'beside the clip of one that another plays, too',
    change: merge,
    titles: ['Clip 1', 'Clip 1 (2)', 'Clip 2', 'Clip 3', 'Clip 2 guide'],
    mention: 'As in @Clip 1 (2)',
  },
  {
    name: 'in Chinese',
    names: ['片段 1', '片段 2', '片段 3', '片段 4', '片段 3 分镜导板'],
    change: merge,
    titles: ['片段 1', '片段 1 (2)', '片段 2', '片段 3', '片段 2 分镜导板'],
    mention: 'As in @片段 1 (2)',
  },
  {
    name: 'except those that their user has named',
    names: ['Arrival', 'クリップ 2', 'Clip 3 at night', 'クリップ 4', 'クリップ 3 ガイド'],
    change: merge,
    titles: ['Arrival', 'クリップ 1', 'Clip 3 at night', 'クリップ 3', 'クリップ 2 ガイド'],
    mention: 'As in @クリップ 1',
  },
])('clips are called by the numbers of their shots, $name', ({ names = NAMES, change, titles, mention }) => {
  const film = openFilm(names)
  const edited = edit(film, change)
  expect(titlesOf(edited)).toEqual(titles)
  expect(asNode(edited.windows[4], 'video-generation')?.data.prompt).toBe(mention)
  const before = edit(edited, () => asNode(film.windows[0], 'script')?.data.script)
  expect(titlesOf(before)).toEqual(names)
  expect(asNode(before.windows[4], 'video-generation')?.data.prompt).toBe(`As in @${names[1]}`)
})

test('a film in which an earlier version has left the former numbers gets the right ones, and its export still counts', () => {
  const film = JSON.parse(JSON.stringify(openFilm(NAMES)).replaceAll('"Clip 3"', '"Shot 7 视频"'))
  const { clips, resultBlobHash } = asNode(settleCanvasDocument(film).windows.at(-1), 'composition')!.data
  expect(clips?.map(({ label }) => label)).toEqual(['Clip 1', 'Clip 2', 'Shot 3 视频', 'Clip 4'])
  expect(resultBlobHash).toBe('film')
})
