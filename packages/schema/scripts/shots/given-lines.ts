import type { GeneratedScript, GeneratedScriptShot, GeneratedScriptTimelineSegment } from '../../production/generated-script'
import { inferScriptSpeechMode, resolveSpeechDelivery } from '../../production/voices/speech-mode'
import { toText } from '../../record-reading'
import { resolveScriptShotSpeakers } from '../mentions/dialogue-speakers'
import { listCharactersOnlyHeardIn } from './shown-assets'

type Cut = GeneratedScriptShot | GeneratedScriptTimelineSegment

/**
 * Whoever is seen in a cut and gets a line that somebody has told over it says the line there, unless its own words tell how it is heard. Once
 * the line is given back, it is told as it was.
 */
export function speakGivenLines(before: GeneratedScript, after: GeneratedScript): GeneratedScript {
  const earlier = new Map(before.shots.map((shot) => [shot.id, shot]))
  const characters = after.characters.map((character) => ({ ...character, promotedEntityId: character.id }))
  const speaksIn = (shot: GeneratedScriptShot) =>
    resolveScriptShotSpeakers({ characters }, shot).speakingCharacters.map(({ scriptAssetId }) => scriptAssetId)

  function speak<C extends Cut>(known: C | undefined, cut: C, shots: [was: GeneratedScriptShot, is: GeneratedScriptShot]): C {
    const [line, formerLine] = [toText(cut.dialogueOrNarration), toText(known?.dialogueOrNarration)]
    if (!known || line === formerLine || known.speechMode !== cut.speechMode) return cut
    const { formerSpeech, ...told } = cut
    if (formerSpeech?.dialogueOrNarration === line) return { ...told, speechMode: formerSpeech.speechMode } as C
    const isToldOver = cut.speechMode !== undefined && cut.speechMode !== 'dialogue' && cut.speechMode !== 'none'
    if (!isToldOver || resolveSpeechDelivery(inferScriptSpeechMode(line), line) !== 'dialogue') return cut
    const [was, is] = shots.map(speaksIn) as [string[], string[]]
    const heardIds = listCharactersOnlyHeardIn(after, shots[1])
    if (!is.some((id) => !was.includes(id) && !heardIds.includes(id))) return cut
    return { ...cut, speechMode: 'dialogue', formerSpeech: { dialogueOrNarration: formerLine, speechMode: cut.speechMode } }
  }

  const shots = after.shots.map((shot) => {
    const previous = earlier.get(shot.id)
    if (!previous || previous === shot) return shot
    const segments = shot.timelineSegments?.map((segment) => {
      const known = previous.timelineSegments?.find(({ sourceShotId }) => sourceShotId === segment.sourceShotId)
      return known ? speak(known, segment, [alone(previous, known), alone(shot, segment)]) : segment
    })
    const isSame = segments?.every((segment, position) => segment === shot.timelineSegments?.[position]) ?? true
    const told = (segments?.length ?? 0) > 1 ? shot : speak(previous, shot, [previous, shot])
    return isSame ? told : { ...told, timelineSegments: segments! }
  })
  return shots.every((shot, position) => shot === after.shots[position]) ? after : { ...after, shots }
}

const alone = (shot: GeneratedScriptShot, segment: GeneratedScriptTimelineSegment) => ({ ...shot, timelineSegments: [segment] })
