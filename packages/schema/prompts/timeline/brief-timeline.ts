import { blockMarkerPattern, VIDEO_TIMELINE_FIELDS, VIDEO_TIMELINE_MOTION_PARTS, type VideoTimelineFieldKey } from './timed-video-prompt'

const FIELD_KEYS = new Map(VIDEO_TIMELINE_FIELDS.flatMap(({ key, zh, en }) => [zh, en].map((label) => [label.toLowerCase(), key] as const)))
const fieldPattern = new RegExp(`^(${[...FIELD_KEYS.keys()].join('|')})\\s*[:：]\\s*(.*)$`, 'iu')
const rangePattern = new RegExp(blockMarkerPattern.source, 'iu')

/** These hold until a cut says otherwise. A sound or a deed that is written again happens again. */
const LASTING: readonly VideoTimelineFieldKey[] = ['scene', 'lighting']
const PLAIN_VIEW = /(?:客观视角|主画面|objective viewpoint|main image)(?:[,，、]\s*|$)/giu
const HANDOFF = /^(?:段落交接|Handoff)\s*[:：]\s*(.+)$/iu
const NO_SOUND = /^(?:无(?:额外|附加)?(?:音效|声音)?|none|no (?:added )?(?:sounds?|sound effects|sfx))[。.]?$/iu

const [START, PATH, END] = ['start', 'path', 'end'].map((wanted) => {
  const { zh, en } = VIDEO_TIMELINE_MOTION_PARTS.find(({ key }) => key === wanted) ?? { zh: '', en: '' }
  return new RegExp(`^(?:${zh}|${en})\\s*[:：]\\s*`, 'iu')
}) as [RegExp, RegExp, RegExp]
const STILL = /^(?:(?:机位|镜头|摄影机)?(?:固定|锁定|静止|不动)|locked|static|fixed)/iu
const MOVES = /[推拉摇跟升降绕]|(?<!不)移|变焦|\b(?:push|pull|pan|tilt|track|dolly|crane|orbit|zoom|drift|then)/iu

/**
 * The timed format has every field written for every cut, which is how a storyboard stays checkable. Video models follow a
 * short text better, so they are spared what a cut takes over from the one before, what a still camera implies, and what
 * isn't there.
 */
export function shortenTimedPrompt(prompt: string): string {
  const standing = new Map<VideoTimelineFieldKey, string>()
  let opening = ''
  let framing = ''
  let cuts = 0
  const lines = prompt.split('\n').flatMap((line) => {
    if (rangePattern.test(line)) {
      opening = line
      framing = ''
      cuts += 1
    }
    const handoff = HANDOFF.exec(line)?.[1]
    // What comes before the first cut is another video, with people who may not be in this one.
    if (handoff && (cuts === 1 || opening.includes(handoff))) return []
    const [, label = '', value = ''] = fieldPattern.exec(line) ?? []
    const key = FIELD_KEYS.get(label.toLowerCase())
    if (!key) return line
    if (LASTING.includes(key)) {
      if (standing.get(key) === value) return []
      standing.set(key, value)
    }
    if (key === 'framing' || key === 'camera') framing += `${value}\n`
    const brief = shortenField(key, value, framing)
    return brief === '' ? [] : line.slice(0, line.length - value.length) + brief
  })
  return lines.join('\n')
}

function shortenField(key: VideoTimelineFieldKey, value: string, framing: string): string {
  if (key === 'camera') return value.replace(PLAIN_VIEW, '').replace(/[,，、]\s*$/u, '')
  if (key === 'sound') return NO_SOUND.test(value) ? '' : value
  return key === 'motion' ? shortenStillCamera(value, framing) : value
}

/** A camera that stays where it is begins and ends in the framing that the cut has. */
function shortenStillCamera(motion: string, framing: string): string {
  const parts = motion.split(/\s*[;；]\s*/u)
  const path = parts.find((part) => PATH.test(part))?.replace(PATH, '')
  if (path === undefined || !STILL.test(path) || MOVES.test(path)) return motion
  const told = framing.toLowerCase()
  const untold = parts.filter((part) => {
    const place = [START, END].find((pattern) => pattern.test(part))
    return !PATH.test(part) && !(place && told.includes(part.replace(place, '').toLowerCase()))
  })
  return [path, ...untold].join(motion.includes('；') ? '；' : '; ')
}
