import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import { isEqual } from '../../is-equal'
import { setFields } from '../../production/set-fields'
import { changeRows, listRowIds, type PlayedCut } from '../../production/shots/editorial-shots'
import { toText, toTexts } from '../../record-reading'
import { resolveRequiredAssetIds } from '../mentions/mention-candidates'
import { readScriptMentions } from '../mentions/referenced-assets'
import { findNamedLooks } from '../mentions/written-looks'
import { renameInWords } from '../shots/renamed-asset'
import { nameInShots, splitFormName } from './character-forms'
import { listPlayedRows } from './looks-of-scene'

/**
 * The bare name stands for whichever look a row lists. But whoever puts it in the place of a look's name takes that look off, and means the one
 * that is called so.
 */
export function takeOffLooks(before: GeneratedScript, edited: GeneratedScript): GeneratedScript {
  const known = new Set(before.shots)
  if (edited.shots.every((unit) => known.has(unit))) return edited
  const earlier = new Map(listPlayedRows(before).map(({ id, cut }) => [id, cut.visualDescription]))
  const mentions = readScriptMentions(edited)
  const shots = edited.shots.map((unit) =>
    known.has(unit)
      ? unit
      : changeRows(unit, (row) => {
          const former = earlier.get('sourceShotId' in row ? row.sourceShotId : listRowIds(row)[0]!)
          return former === undefined || former === row.visualDescription ? row : listNamedLooks(mentions, row, former)
        }),
  )
  return shots.some((unit, at) => unit !== edited.shots[at]) ? { ...edited, shots } : edited
}

/** The row with the looks that its words mean now. `former` are those that they replace. */
function listNamedLooks<Row extends PlayedCut>(mentions: ReturnType<typeof readScriptMentions>, row: Row, former: string): Row {
  const { candidates, subjectOf } = mentions
  const listed = toTexts(row.requiredAssetNames)
  const formerLooks = new Set(toTexts(row.formerLooks))
  const text = toText(row.visualDescription).toLowerCase()
  const requiredAssetNames = listed.map((name) => {
    const [id = ''] = resolveRequiredAssetIds([name], candidates, undefined)
    const find = (cut: PlayedCut) => findNamedLooks(mentions, cut, subjectOf.get(id))
    const [formerly, named] = [find({ ...row, visualDescription: former }), find(row)]
    const returned = named.map(({ look }) => nameInShots(look)).find((look) => formerLooks.has(look) && !listed.includes(look))
    if (returned) {
      formerLooks.delete(returned)
      return returned
    }
    const form = splitFormName(name)?.form.toLowerCase()
    const [wasNamed, isNamed] = [formerly, named].map((looks) => looks.some(({ look }) => look.id === id))
    if (form && isNamed && !wasNamed) formerLooks.add(name)
    const isBare = named.length > 0 && named.every(({ explicit, isForm }) => !explicit && !isForm)
    // "Ada in her riding habit" still wears it.
    if (!form || !wasNamed || !isBare || text.includes(form)) return name
    // The bare name has stood for it before.
    if (formerLooks.delete(name)) return name
    formerLooks.add(name)
    return nameInShots(named[0]!.look)
  })
  const changed = setFields({
    ...row,
    ...(row.requiredAssetNames && { requiredAssetNames: [...new Set(requiredAssetNames)] }),
    formerLooks: formerLooks.size > 0 ? [...formerLooks] : undefined,
  })
  return isEqual(changed, row) ? row : changed
}

/** The shot for a new prompt: what else is told of it, such as its camera, calls nobody by a look that is off. */
export function callWithoutFormerLooks(script: GeneratedScript, shot: GeneratedScriptShot): GeneratedScriptShot {
  const { candidates, subjectOf } = readScriptMentions(script)
  const call = <Cut extends PlayedCut>(cut: Cut, formerLooks: readonly string[]): Cut => {
    const subjectsOf = (names: readonly string[]) => resolveRequiredAssetIds(names, candidates, undefined).map((id) => subjectOf.get(id))
    const names = formerLooks.flatMap((look): [string, string][] => {
      const name = toTexts(cut.requiredAssetNames).find((one) => subjectsOf([one])[0] === subjectsOf([look])[0])
      return name && !toTexts(cut.requiredAssetNames).includes(look) ? [[look, name]] : []
    })
    return names.length > 0 ? renameInWords(script, cut, new Map(names)) : cut
  }
  const told = changeRows(shot, (row) => call(row, toTexts(row.formerLooks)))
  // Another row of the clip may still show it.
  const isOff = (look: string) => !toTexts(told.requiredAssetNames).includes(look)
  return call(told, toTexts(shot.timelineSegments?.flatMap(({ formerLooks = [] }) => formerLooks)).filter(isOff))
}
