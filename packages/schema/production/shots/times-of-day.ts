import type { PlayedCut } from './editorial-shots'
import { toText } from '../../record-reading'

interface Time {
  words: RegExp
  /** What tells it without naming it, and what it is called then. */
  lights: RegExp
  names: { latin: string; han: string }
}

const MORNING: Time = {
  words: /\b(?:dawn|sunrise|daybreak|morning)\b|夜明け|明け方|黎明|拂晓|日出|清晨|早[晨上朝]|上午|午前|朝(?=[のもにはかや靄焼、。，,]|$)/iu,
  lights: /朝[阳陽日霞]|晨[光曦]/u,
  names: { latin: 'morning', han: '黎明' },
}
const DAY: Time = {
  words: /\b(?:noon|midday|afternoon|daytime)\b|正午|中午|午[后後]|下午|昼(?:下がり|すぎ|間)?|白[天昼]|日中/iu,
  lights: /\bdaylight\b/iu,
  names: { latin: 'daytime', han: '正午' },
}

export const TIMES: readonly Time[] = [
  MORNING,
  DAY,
  {
    words: /\b(?:evening|dusk|sunset|twilight|nightfall)\b|夕方|夕暮れ|日暮れ|黄昏|傍晚|日[落没]/iu,
    lights: /夕[阳陽日焼照]|晚霞/u,
    names: { latin: 'evening', han: '黄昏' },
  },
  {
    words: /\b(?:mid)?night\b|真?夜中|[深午半子]夜|夜[晚里]?(?!明け)/iu,
    lights: /\bmoon(?:light|lit|beams?)\b|月[光明]|星[光明]/iu,
    names: { latin: 'night', han: '夜' },
  },
]

const listTimes = (text: string) => TIMES.filter(({ words, lights }) => words.test(text) || lights.test(text))

/** "Soft daylight" is a morning's as well. */
export const isDaylitMorning = (light: string, location: string) =>
  DAY.lights.test(light) && !DAY.words.test(light) && MORNING.words.test(location)

/** Whether the light is one of another time of day than the place is planned for. */
export function isOfOtherTime(light: string, location: string): boolean {
  const [lit, planned] = [listTimes(light), listTimes(location)]
  return lit.length === 1 && planned.length === 1 && lit[0] !== planned[0] && !isDaylitMorning(light, location)
}

/** The time of day that a light tells, as it is called beside a place. Nothing for several, such as blue dusk behind a lamp at night. */
export function nameTimeOfDay(light: string, location: string): string | undefined {
  const [time, ...others] = listTimes(light)
  if (others.length > 0) return undefined
  return time && (time.words.exec(light)?.[0].toLowerCase() ?? time.names[/\p{Script=Han}[^，,、；;]*$/u.test(location) ? 'han' : 'latin'])
}

/**
 * Whether a row's light was chosen since its place and time, or these since the light, which tells then what it was written for. Nothing where
 * nobody knows, as in storyboards of earlier versions.
 */
export function tellAgeOfLight({ litFor, directorPlan }: PlayedCut): { isLitAnew?: true; litFor?: string } {
  if (litFor === undefined) return {}
  return litFor === toText(directorPlan?.sceneLocation) ? { isLitAnew: true } : { litFor }
}
