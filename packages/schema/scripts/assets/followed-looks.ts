import { isEqual } from '../../is-equal'
import type { GeneratedScript, GeneratedScriptAsset, GeneratedScriptShot } from '../../production/generated-script'
import { expandGeneratedScriptGenerationUnit, listRowIds, UNPROMPTED_SHOT } from '../../production/shots/editorial-shots'
import { toText, toTexts } from '../../record-reading'
import { listAssetsShownIn } from '../shots/shown-assets'
import { listPlayedRows, type PlayedRow, readLooksOfScenes } from './looks-of-scene'

type Lists = Pick<GeneratedScriptShot, 'requiredAssetNames' | 'looksOfScene'>

/**
 * Whoever an edit brings into a row without a look that is stated looks as the scene shows them. All others keep the look that they have
 * there, or finished clips would go out of date. The row notes which looks it lists only for that: they go with the words that call for
 * them, and change when the row is moved into another clip.
 */
export function followLooksOfScenes(before: GeneratedScript, edited: GeneratedScript): GeneratedScript {
  const known = new Set(before.shots)
  const changed = new Set(edited.shots.filter((unit) => !known.has(unit)))
  const looks = changed.size > 0 ? readLooksOfScenes(edited) : undefined
  if (!looks) return edited
  const { rows, personOf, resolve } = looks
  const earlier = new Map(listPlayedRows(before).map((row) => [row.id, row]))
  const listPersons = (ids: readonly string[]) => ids.map((id) => personOf.get(id))

  const lists = new Map<string, Lists>()
  for (const row of rows.filter(({ unit }) => changed.has(unit))) {
    const previous = earlier.get(row.id)
    const followedIds = toTexts(row.cut.looksOfScene)
    const isMoved = previous && followedIds.length > 0 && !isEqual(listRowIds(previous.unit), listRowIds(row.unit))
    if (previous && !isMoved && tellWords(previous) === tellWords(row)) continue

    const names = toTexts(row.cut.requiredAssetNames).filter((name) => !resolve([name]).some((id) => followedIds.includes(id)))
    const open = { ...row, cut: { ...row.cut, requiredAssetNames: names } }
    const presentIds = previous ? listShownIn(before, previous).map(({ id }) => id) : toTexts(row.cut.referencedAssetIds)
    const settled = listPersons(presentIds).filter((person) => !listPersons(followedIds).includes(person))
    const newcomers = looks.listOpen(open, listShownIn(edited, open)).filter(({ id }) => !settled.includes(personOf.get(id)))
    const former = isMoved ? [] : edited.characters.filter(({ id }) => followedIds.includes(id))
    const followed = newcomers.map(
      (asset) => former.find(({ id }) => personOf.get(id) === personOf.get(asset.id)) ?? looks.findInScene(row, asset) ?? asset,
    )
    if (followed.length === 0 && followedIds.length === 0) continue
    const looksOfScene = followed.length > 0 ? followed.map(({ id }) => id) : undefined
    lists.set(row.id, { requiredAssetNames: [...names, ...followed.map(({ name }) => name)], looksOfScene })
  }
  return lists.size > 0 ? { ...edited, shots: edited.shots.map((unit) => (changed.has(unit) ? withLists(unit, lists) : unit)) } : edited
}

const tellWords = ({ cut }: PlayedRow) => JSON.stringify([cut.visualDescription, cut.dialogueOrNarration, cut.speechMode].map(toText))

/** Whatever the clip's prompt says of it: that is written from the row. */
function listShownIn(script: GeneratedScript, { id, unit, cut }: PlayedRow): GeneratedScriptAsset[] {
  const [first, ...others] = expandGeneratedScriptGenerationUnit(unit)
  const told = others.find((row) => row.id === id) ?? first!
  const row: GeneratedScriptShot = { ...told, ...UNPROMPTED_SHOT, requiredAssetNames: cut.requiredAssetNames, referencedAssetIds: [] }
  return listAssetsShownIn({ ...script, shots: [row] }, row)
}

/** A clip of several rows lists what they do. */
function withLists(unit: GeneratedScriptShot, lists: ReadonlyMap<string, Lists>): GeneratedScriptShot {
  const [row] = listPlayedRows({ shots: [unit] })
  if (row?.cut === unit) return { ...unit, ...lists.get(row.id) }
  const segments = unit.timelineSegments ?? []
  const timelineSegments = segments.map((segment) => ({ ...segment, ...lists.get(segment.sourceShotId) }))
  const ofRows = new Set(segments.flatMap((segment) => toTexts(segment.requiredAssetNames)))
  const own = toTexts(unit.requiredAssetNames).filter((name) => !ofRows.has(name))
  const requiredAssetNames = [...new Set([...own, ...timelineSegments.flatMap((segment) => toTexts(segment.requiredAssetNames))])]
  return { ...unit, timelineSegments, requiredAssetNames, looksOfScene: undefined }
}
