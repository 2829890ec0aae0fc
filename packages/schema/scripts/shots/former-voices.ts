import { isEqual } from '../../is-equal'
import type { GeneratedScript, GeneratedScriptShot, GeneratedScriptTimelineSegment } from '../../production/generated-script'
import { resolveScriptShotSpeakers } from '../mentions/dialogue-speakers'
import { resolveRequiredAssetIds } from '../mentions/mention-candidates'
import { readScriptMentions } from '../mentions/referenced-assets'
import { listCharactersOnlyHeardIn } from './shown-assets'

type Cut = GeneratedScriptShot | GeneratedScriptTimelineSegment

/** A shot lists also who is only heard in it. Once an edit gives their line to somebody else, the list would bring them into the picture. */
export function withoutFormerVoices(before: GeneratedScript, after: GeneratedScript): GeneratedScript {
  const earlier = new Map(before.shots.map((shot) => [shot.id, shot]))
  const { candidates, narratorId } = readScriptMentions(after)
  const characters = after.characters.map((character) => ({ ...character, promotedEntityId: character.id }))
  const speaksIn = (shot: GeneratedScriptShot) =>
    resolveScriptShotSpeakers({ characters }, shot).speakingCharacters.map(({ scriptAssetId }) => scriptAssetId)

  function leaveOut<C extends Cut>(cut: C, ids: readonly string[]): C {
    const isLeftOut = (name: string) => resolveRequiredAssetIds([name], candidates, narratorId).some((id) => ids.includes(id))
    const requiredAssetNames = cut.requiredAssetNames?.filter((name) => !isLeftOut(name))
    if (requiredAssetNames?.length === cut.requiredAssetNames?.length) return cut
    return { ...cut, requiredAssetNames, referencedAssetIds: cut.referencedAssetIds?.filter((id) => !ids.includes(id)) }
  }

  const shots = after.shots.map((shot) => {
    const previous = earlier.get(shot.id)
    // Whoever lists them anew wants them there.
    if (!previous || previous === shot || !isEqual(previous.requiredAssetNames, shot.requiredAssetNames)) return shot
    const heardIds = listCharactersOnlyHeardIn(before, previous)
    if (heardIds.length === 0) return shot
    const silenced = (was: GeneratedScriptShot, is: GeneratedScriptShot) => {
      const speakerIds = speaksIn(is)
      return speaksIn(was).filter((id) => heardIds.includes(id) && !speakerIds.includes(id))
    }
    const segments = shot.timelineSegments?.map((segment) => {
      const known = previous.timelineSegments?.find(({ sourceShotId }) => sourceShotId === segment.sourceShotId)
      if (!known || known === segment) return segment
      return leaveOut(segment, silenced({ ...previous, timelineSegments: [known] }, { ...shot, timelineSegments: [segment] }))
    })
    const isSame = segments?.every((segment, position) => segment === shot.timelineSegments?.[position]) ?? true
    return leaveOut(isSame ? shot : { ...shot, timelineSegments: segments! }, silenced(previous, shot))
  })
  return shots.every((shot, position) => shot === after.shots[position]) ? after : { ...after, shots }
}
