import { expect, test } from 'vitest'
import type { CanvasDocument, CanvasWindow } from './canvas-document'
import { mergeCanvasDocuments, omitUnchangedEntities } from './merge-canvas-documents'
import type { Entity } from './merge-json-value'
import {
  createSampleConnection,
  createSampleDocument,
  createSampleGroup,
  createSampleProduction,
  createSampleWindow,
} from './sample-canvas'
import { createSeededRandom, SampleEditor } from './sample-edits'

const node = (fields: Partial<CanvasWindow>) => createSampleWindow({ id: 'node', ...fields })
const DAMAGED_SCRIPT = { characters: [], scenes: [], props: [], shots: [null] }
const clips = (...ids: string[]) => node({ data: { clips: ids.map((id) => ({ id })) } })
const film = (...excludedSourceWindowIds: string[]) => node({ type: 'composition', data: { excludedSourceWindowIds } })

const nodeCases: { name: string; base?: CanvasWindow; local?: CanvasWindow; remote?: CanvasWindow; expected?: CanvasWindow }[] = [
  {
    name: 'keeps what each side changed of a node',
    base: node({}),
    local: node({ x: 5, updatedAt: '2024-05-01T12:00:00.000Z' }),
    remote: node({ title: 'Lamp', data: { text: 'Rain' }, updatedAt: '2024-05-01T11:00:00.000Z' }),
    expected: node({ x: 5, title: 'Lamp', data: { text: 'Rain' }, updatedAt: '2024-05-01T12:00:00.000Z' }),
  },
  {
    name: 'takes the remote value where both changed the same',
    base: node({ data: { prompt: 'a' } }),
    local: node({ x: 1, data: { prompt: 'b', mine: 1 } }),
    remote: node({ x: 2, data: { prompt: 'c' } }),
    expected: node({ x: 2, data: { prompt: 'c', mine: 1 } }),
  },
  {
    name: 'keeps what both sides wrote in a text',
    base: node({ data: { text: 'a' } }),
    local: node({ data: { text: 'a\nb' } }),
    remote: node({ data: { text: 'c\na' } }),
    expected: node({ data: { text: 'c\na\nb' } }),
  },
  {
    name: 'leaves out of a film what either side has taken out, and lets in what one has put back',
    base: film('a', 'b'),
    local: film('a', 'b', 'c'),
    remote: film('b', 'd'),
    expected: film('b', 'd', 'c'),
  },
  { name: 'lets a local deletion win over a change', base: node({}), remote: node({ x: 5 }) },
  { name: 'lets a remote deletion win over a change', base: node({}), local: node({ x: 5 }) },
  {
    name: 'keeps a deleted key deleted',
    base: node({ data: { a: 1, b: 1 } }),
    local: node({ data: { b: 2 } }),
    remote: node({ data: { a: 1, b: 1, c: 1 } }),
    expected: node({ data: { b: 2, c: 1 } }),
  },
  {
    name: 'takes no key without a value and no minus zero for a change of the other side',
    base: node({ x: -0, data: { refs: [{ label: 'a', url: undefined }] } }),
    local: node({ x: 7, data: { refs: [{ label: 'b' }] } }),
    remote: node({ x: 0, y: 1, data: { refs: [{ label: 'a' }] } }),
    expected: node({ x: 7, y: 1, data: { refs: [{ label: 'b' }] } }),
  },
  {
    name: 'keeps the local order of clips',
    base: clips('a', 'b', 'c'),
    local: clips('c', 'a', 'b'),
    remote: clips('a', 'b', 'c', 'd'),
    expected: clips('c', 'a', 'b', 'd'),
  },
  {
    name: 'takes the remote order when both moved clips',
    base: clips('a', 'b', 'c'),
    local: clips('c', 'a', 'b'),
    remote: clips('b', 'a', 'c'),
    expected: clips('b', 'a', 'c'),
  },
  {
    name: 'puts an added clip before the one that follows it',
    base: clips('a', 'b'),
    local: clips('a', 'x', 'y', 'b'),
    remote: clips('b', 'a', 'r'),
    expected: clips('x', 'y', 'b', 'a', 'r'),
  },
  {
    name: 'cuts a clip as one side did when both have cut it',
    base: node({ data: { clips: [{ id: 'a', trimStart: 0, trimEnd: 10 }] } }),
    local: node({ data: { clips: [{ id: 'a', trimStart: 7, trimEnd: 10, volume: 0.5 }] } }),
    remote: node({ data: { clips: [{ id: 'a', trimStart: 0, trimEnd: 3 }] } }),
    expected: node({ data: { clips: [{ id: 'a', trimStart: 0, trimEnd: 3, volume: 0.5 }] } }),
  },
  {
    name: 'unites the data of a node whose storyboard is damaged',
    base: node({ data: { script: DAMAGED_SCRIPT } }),
    local: node({ data: { script: DAMAGED_SCRIPT, prompt: 'Rain' } }),
    remote: node({ data: { script: DAMAGED_SCRIPT, status: 'idle' } }),
    expected: node({ data: { script: DAMAGED_SCRIPT, prompt: 'Rain', status: 'idle' } }),
  },
  { name: 'unites a list that both sides started', base: node({}), local: clips('l'), remote: clips('r'), expected: clips('r', 'l') },
]
for (const { name, base, local, remote, expected } of nodeCases) {
  test(name, () => {
    const document = (window?: CanvasWindow) => createSampleDocument(window ? [window] : [])
    expect(mergeCanvasDocuments(document(base), document(local), document(remote)).windows).toEqual(expected ? [expected] : [])
  })
}

test('unites the members of a group on one side with its title on the other', () => {
  const windows = ['a', 'b', 'c'].map((id) => createSampleWindow({ id }))
  const document = (fields: object, count = 2) =>
    createSampleDocument(windows, { groups: [createSampleGroup('group', windows.slice(0, count), fields)] })
  const merged = mergeCanvasDocuments(document({}), document({}, 3), document({ title: 'Act one' }))
  expect(merged.groups[0]).toMatchObject({ title: 'Act one', windowIds: ['a', 'b', 'c'] })
})

test('loses nothing when no common version is known', () => {
  const local = createSampleDocument([node({ x: 1, data: { mine: 1, both: 1 } }), createSampleWindow({ id: 'local' })], {
    connections: [createSampleConnection('local', 'node')],
  })
  const remote = createSampleDocument([createSampleWindow({ id: 'remote' }), node({ x: 2, data: { both: 2 } })], { title: 'Remote' })
  expect(mergeCanvasDocuments(null, local, remote)).toMatchObject({
    title: 'Remote',
    windows: [{ id: 'remote' }, { id: 'node', x: 2, data: { mine: 1, both: 2 } }, { id: 'local' }],
    connections: local.connections,
  })
})

test('returns a given document when only one side changed it', () => {
  const base = createSampleProduction(100)
  const changed = { ...base, title: 'Other' }
  expect(mergeCanvasDocuments(base, structuredClone(base), changed)).toBe(changed)
  expect(mergeCanvasDocuments(base, changed, structuredClone(base))).toBe(changed)
  expect(mergeCanvasDocuments(base, changed, null)).toBe(changed)
})

test('never loses what one writer made and none deleted, however their saves interleave', () => {
  for (let seed = 1; seed <= 150; seed += 1) {
    const random = createSeededRandom(seed)
    const start = createSampleDocument(Array.from({ length: 5 }, (_, index) => createSampleWindow({ id: `start-${index}` })))
    let stored = start
    const writers = ['anna', 'ben'].map((name, index) => ({
      editor: new SampleEditor(name, seed * 2 + index),
      base: start,
      current: start,
    }))
    const made = listEntities(start)
    const deleted = new Set<string>()
    const save = (writer: (typeof writers)[number]) => {
      const merged = mergeCanvasDocuments(writer.base, writer.current, stored)
      const mergedFromEdits = mergeCanvasDocuments(...omitUnchangedEntities(writer.base, writer.current), stored)
      stored = JSON.parse(JSON.stringify(merged)) as CanvasDocument
      expect(JSON.parse(JSON.stringify(mergedFromEdits))).toEqual(stored)
      writer.base = merged
      writer.current = merged
    }
    for (let step = 0; step < 40; step += 1) {
      const writer = writers[Math.floor(random() * 2)]!
      if (random() < 0.3) {
        save(writer)
        continue
      }
      const before = listEntities(writer.current)
      writer.current = writer.editor.edit(writer.current).document
      const after = listEntities(writer.current)
      for (const entity of before) if (!after.has(entity)) deleted.add(entity)
      for (const entity of after) made.add(entity)
    }
    for (const writer of [...writers, ...writers]) save(writer)

    const left = listEntities(stored)
    const expected = [...made].filter((entity) => !deleted.has(entity) && !isInDeletedWindow(entity, deleted))
    expect([...left].sort(), `seed ${seed}`).toEqual(expected.sort())
    expect(writers[0]!.current, `seed ${seed}`).toEqual(writers[1]!.current)
  }
})

/** Nodes, connections and groups, and inside the nodes their clips and the notes that every change of their data leaves. */
function listEntities(document: CanvasDocument): Set<string> {
  const inWindows = document.windows.flatMap(({ id, data }) => [
    id,
    ...((data.clips as Entity[] | undefined) ?? []).map((clip) => `${id}/${clip.id}`),
    ...Object.keys(data).flatMap((key) => (key.startsWith('note-') ? [`${id}/${key}`] : [])),
  ])
  return new Set([...inWindows, ...document.connections.map(({ id }) => id), ...document.groups.map(({ id }) => id)])
}

function isInDeletedWindow(entity: string, deleted: ReadonlySet<string>): boolean {
  return deleted.has(entity.split('/')[0]!)
}
