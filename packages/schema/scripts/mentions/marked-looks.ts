import { type GeneratedScriptMentionRef, type GeneratedScriptShot, getLinkedEntityId } from '../../production/generated-script'
import type { PlayedCut } from '../../production/shots/editorial-shots'
import { extractDialogueSpeakerLabels } from '../../production/voices/dialogue'
import { isHeardFromElsewhere } from '../../production/voices/speech-mode'
import { buildTextMentionSegments } from '../../prompts/mentions/asset-mentions'
import { normalizeMentionText } from '../../prompts/mentions/asset-name-search'
import { toText } from '../../record-reading'
import { splitFormName } from '../assets/character-forms'
import { resolveRequiredAssetIds } from './mention-candidates'
import { listNamedIds } from './named-assets'
import { listWrittenLooks } from './written-looks'

type Names = Parameters<typeof listWrittenLooks>[0]

/**
 * The looks that the clip doesn't show because its pictures mark another one of the same person, which only the World has. A chapter with the
 * grown-up Nora calls her Nora, too, but the "@Nora" that somebody has chosen there is the child of an earlier one.
 */
export function listReplacedLooks(names: Names, shot: GeneratedScriptShot): string[] {
  const { candidates } = names
  const isOfWorld = ({ source, kind, entityId }: GeneratedScriptMentionRef) =>
    source === 'world_asset' && kind === 'character' && !candidates.some(({ asset }) => getLinkedEntityId(asset) === entityId)
  const chosen = shot.mentionRefs?.filter(isOfWorld) ?? []
  if (chosen.length === 0) return []
  const cuts = shot.timelineSegments?.length ? shot.timelineSegments : [shot]
  const told = cuts.map((cut) => readLooks(names, cut, shot, chosen))
  return told.flatMap(({ replacedIds }) => replacedIds).filter((id) => !told.some(({ shownIds }) => shownIds.includes(id)))
}

/** Those of them without which the clip is ordered. One that was made with both looks stays as it is. */
export const listLooksLeftOut = (names: Names, shot: GeneratedScriptShot): string[] =>
  listReplacedLooks(names, shot).filter((id) => !shot.referencedAssetIds.includes(id))

function readLooks(names: Names, cut: PlayedCut, shot: GeneratedScriptShot, chosen: readonly GeneratedScriptMentionRef[]) {
  const { candidates, subjectOf } = names
  const persons: string[] = []
  // Of two with one name, the one that was chosen is meant.
  const options = [...chosen, ...candidates.map(({ name }) => ({ label: name, source: undefined }))]
  const otherWords = buildTextMentionSegments(toText(cut.visualDescription).replaceAll('＠', '@'), options).map((segment) => {
    if (segment.type !== 'mention' || !segment.option.source) return segment.text
    const { label } = segment.option
    persons.push(...[label, splitFormName(label)?.person ?? label].map((name) => `0:${normalizeMentionText(name)}`))
    return ' '
  })
  const namedIds = listNamedIds(otherWords.join(''), candidates)
  const listedIds = resolveRequiredAssetIds(listWrittenLooks(names, cut, shot), candidates, undefined)
  // A grown-up who tells of their childhood isn't heard as that child.
  const isHeard = isHeardFromElsewhere(cut.speechMode, cut.dialogueOrNarration)
  const heardIds = isHeard ? resolveRequiredAssetIds(extractDialogueSpeakerLabels(cut.dialogueOrNarration), candidates, undefined) : []
  const isReplaced = (id: string) => persons.includes(subjectOf.get(id) ?? '') && ![...namedIds, ...heardIds].includes(id)
  const replacedIds = listedIds.filter(isReplaced)
  return { replacedIds, shownIds: [...listedIds, ...namedIds].filter((id) => !replacedIds.includes(id)) }
}
