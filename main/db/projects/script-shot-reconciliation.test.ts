import type { Database } from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import { createDefaultShotGenerationContract } from '#schema/production/shots/shot-generation-contract'
import type { ScriptShotInput, ShotPatch } from '#schema/production/shots/shot'
import { ShotRepository } from './shot-repository'
import { openTestProject } from '../test-project'

let db: Database
let shots: ShotRepository
let episodeId: string

beforeEach(() => {
  db = openTestProject()
  shots = new ShotRepository(db)
  episodeId = shots.upsertEpisode({ projectId: 'project_1', sourceScriptWindowId: 'script' }).id
})

function scriptShot(sourceScriptShotId: string, changes: Partial<ScriptShotInput> = {}): ScriptShotInput {
  return {
    sourceScriptShotId,
    index: 1,
    prompt: `Prompt of ${sourceScriptShotId}`,
    camera: { shotType: 'wide' },
    durationSeconds: 5,
    generationContract: createDefaultShotGenerationContract(),
    referencePolicy: { characterRefs: [], propRefs: [] },
    ...changes,
  }
}

function reconcile(...script: ScriptShotInput[]) {
  return shots.reconcileEpisodeShots({ episodeId, sourceScriptWindowId: 'script', shots: script })
}

/** What a shot holds after the script was reconciled, production edited the shot, and a changed script came. */
function merge(first: Partial<ScriptShotInput>, production: ShotPatch, second: Partial<ScriptShotInput>) {
  const shotId = reconcile(scriptShot('a', first)).createdShotIds[0] as string
  if (Object.keys(production).length > 0) shots.updateShot(shotId, production)
  return reconcile(scriptShot('a', second)).items[0]?.shot
}

test('makes a production shot of every new script shot, and writes nothing when the script comes again unchanged', () => {
  const script = [scriptShot('a'), scriptShot('b', { index: 2 }), scriptShot('c', { index: 3, referencePolicy: undefined })]
  const first = reconcile(...script)
  expect(first.items.map((item) => [item.sourceScriptShotId, item.shot.prompt])).toEqual([
    ['a', 'Prompt of a'],
    ['b', 'Prompt of b'],
    ['c', 'Prompt of c'],
  ])
  expect(first.createdShotIds).toEqual(first.items.map((item) => item.shot.id))

  const second = reconcile(...script)
  expect(second).toEqual({ ...first, createdShotIds: [] })
})

const contract = (speech: boolean) => createDefaultShotGenerationContract({ hasSpeech: speech })
const merges: { name: string; first: Partial<ScriptShotInput>; production: ShotPatch; second: Partial<ScriptShotInput>; merged: object }[] =
  [
    {
      name: 'a script change reaches a field that production left alone',
      first: { prompt: 'Rain', emotion: 'calm', sceneId: 'scene_1' },
      production: { dialogue: 'Go.' },
      second: { prompt: 'Storm', sceneId: null },
      merged: { prompt: 'Storm', emotion: null, sceneId: null, dialogue: 'Go.', revision: 3 },
    },
    {
      name: 'a production change outlives a script that repeats itself',
      first: { prompt: 'Rain' },
      production: { prompt: 'Rain at night', durationSeconds: null, camera: {}, generationContract: contract(false) },
      second: { prompt: 'Rain' },
      merged: { prompt: 'Rain at night', durationSeconds: null, camera: {}, generationContract: contract(false), revision: 2 },
    },
    {
      name: 'where both sides changed a field, production keeps its own',
      first: { prompt: 'Rain', durationSeconds: 5, generationContract: contract(true) },
      production: { prompt: 'Rain at night', durationSeconds: 8, generationContract: null },
      second: { prompt: 'Storm', durationSeconds: 6, generationContract: contract(false) },
      merged: { prompt: 'Rain at night', durationSeconds: 8, generationContract: null },
    },
    {
      name: 'the references that production added stay while the script keeps its selection',
      first: { referencePolicy: { characterRefs: [{ id: 'A' }, { id: 'B' }], propRefs: [{ id: 'P' }] } },
      production: { referencePolicy: { characterRefs: [{ id: 'C' }, { id: 'A', revision: 4 }, { id: 'B' }], propRefs: [] } },
      second: { referencePolicy: { characterRefs: [{ id: 'A' }, { id: 'B' }], propRefs: [{ id: 'P' }], sceneRef: { id: 'S' } } },
      merged: {
        referencePolicy: { characterRefs: [{ id: 'C' }, { id: 'A', revision: 4 }, { id: 'B' }], propRefs: [], sceneRef: { id: 'S' } },
      },
    },
    {
      name: 'a script that selects other references decides which there are',
      first: { referencePolicy: { characterRefs: [{ id: 'A' }, { id: 'B' }], propRefs: [], sceneLocation: 'Harbour' } },
      production: {
        referencePolicy: {
          characterRefs: [{ id: 'A', revision: 4 }, { id: 'B' }, { id: 'C' }],
          propRefs: [{ id: 'P' }],
          sceneLocation: 'Harbour',
        },
      },
      second: { referencePolicy: { characterRefs: [{ id: 'D' }, { id: 'A' }], propRefs: [], sceneLocation: 'Market' } },
      merged: {
        referencePolicy: { characterRefs: [{ id: 'D' }, { id: 'A', revision: 4 }], propRefs: [{ id: 'P' }], sceneLocation: 'Market' },
      },
    },
  ]
for (const { name, first, production, second, merged } of merges) {
  test(name, () => expect(merge(first, production, second)).toMatchObject(merged))
}

test('a shot that left the script is archived and comes back with its production edits', () => {
  const [kept, gone] = reconcile(scriptShot('a'), scriptShot('b')).createdShotIds as [string, string]
  shots.updateShot(gone, { dialogue: 'Wait.' })
  expect(reconcile(scriptShot('a'))).toMatchObject({ archivedShotIds: [gone], updatedShotIds: [] })
  expect(shots.listShots(episodeId).map((shot) => shot.id)).toEqual([kept])

  const returned = reconcile(scriptShot('a'), scriptShot('b', { prompt: 'New prompt' }))
  expect(returned).toMatchObject({ createdShotIds: [], updatedShotIds: [gone] })
  expect(shots.getShot(gone)).toMatchObject({ prompt: 'New prompt', dialogue: 'Wait.' })
})

test('a shot that the user deleted never comes back, not even after it had left the script', () => {
  const [, deleted] = reconcile(scriptShot('a'), scriptShot('b')).createdShotIds as [string, string]
  shots.deleteShot(deleted)
  for (const script of [[scriptShot('a'), scriptShot('b')], [scriptShot('a')], [scriptShot('b', { prompt: 'Rewritten' })]]) {
    const result = reconcile(...script)
    const named = script.some((shot) => shot.sourceScriptShotId === 'b')
    expect(result).toMatchObject({ createdShotIds: [], suppressedSourceScriptShotIds: named ? ['b'] : [] })
    expect(result.items.map((item) => item.shot.id)).not.toContain(deleted)
    expect(shots.getShot(deleted)).toBeNull()
  }
})

test('adopts the shot with the same prompt that no script is linked to, and leaves the others alone', () => {
  const rain = shots.createShot(episodeId, { index: 4, prompt: 'Rain', durationSeconds: 9 })
  const rainLater = shots.createShot(episodeId, { index: 7, prompt: 'Rain' })
  const other = shots.createShot(episodeId, { index: 1, prompt: 'Made by hand' })

  const result = reconcile(scriptShot('a', { index: 1, prompt: 'Storm' }), scriptShot('b', { index: 7, prompt: 'Rain' }))
  expect(result.createdShotIds).toHaveLength(1)
  expect(result.items[1]?.shot.id).toBe(rainLater.id)
  expect(shots.getShot(other.id)).toEqual(other)

  reconcile(scriptShot('c', { index: 2, prompt: 'Rain' }))
  expect(shots.getShot(rain.id)).toMatchObject({ index: 4, durationSeconds: 9 })
  expect(shots.getShot(other.id)).toEqual(other)
})

test("a shot of another script isn't adopted", () => {
  const shared = shots.upsertEpisode({ projectId: 'project_1' }).id
  const input = (sourceScriptWindowId: string) => ({ episodeId: shared, sourceScriptWindowId, shots: [scriptShot('a')] })
  const [first] = shots.reconcileEpisodeShots(input('script')).createdShotIds
  expect(shots.reconcileEpisodeShots(input('copy')).createdShotIds).toHaveLength(1)
  expect(shots.listShots(shared)).toHaveLength(2)
  expect(shots.reconcileEpisodeShots(input('script')).items[0]?.shot.id).toBe(first)
})

test('a script that names a shot twice still gets one production shot', () => {
  const result = reconcile(scriptShot('a'), scriptShot('a', { prompt: 'The later one' }))
  expect(result.createdShotIds).toHaveLength(1)
  expect(shots.listShots(episodeId).map((shot) => shot.prompt)).toEqual(['The later one'])
})

test('a failure leaves every shot and link as it was, and another script is refused', () => {
  reconcile(scriptShot('a'), scriptShot('b'))
  const state = () => [db.prepare('SELECT * FROM shots').all(), db.prepare('SELECT * FROM script_shot_links').all()]
  const before = state()
  const broken = scriptShot('c', { sourceScriptShotId: null as unknown as string })
  expect(() => reconcile(scriptShot('a', { prompt: 'Changed' }), broken)).toThrow()
  expect(() => shots.reconcileEpisodeShots({ episodeId, sourceScriptWindowId: 'other', shots: [] })).toThrow(
    `Episode ${episodeId} belongs to another script source.`,
  )
  expect(state()).toEqual(before)
})
