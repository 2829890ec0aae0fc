import type { DirectorPlan } from '../../production/director-plan'
import { findQuotedPassages } from '../../prompts/quoted-passages'
import { toText, toTexts } from '../../record-reading'
import type { TextLanguage } from '../../text-language'
import { EN_TO_ZH_PHRASES, TECHNICAL_ENGLISH_TERMS } from './film-terms'
import { type GeneratedScriptShot, mapShotTexts } from '../../production/generated-script'

export interface StoryboardLanguageInput {
  locale?: string | null
  sourceText?: string | null
  prompt?: string | null
}

interface Phrase {
  pattern: RegExp
  chinese: string
}

const PHRASES = EN_TO_ZH_PHRASES.map(([english, chinese]): Phrase => ({ pattern: createTermPattern([english], 'gi'), chinese }))

/** Finds the first English term that a Chinese storyboard must not hold. */
const TECHNICAL_ENGLISH_TOKEN = createTermPattern(TECHNICAL_ENGLISH_TERMS, 'i')

const HAS_LETTER = /[a-z]/i

const PLAN_TEXTS = [
  'sceneLocation',
  'sceneBeat',
  'dramaticPurpose',
  'cameraAngle',
  'composition',
  'blocking',
  'openingFrame',
  'actionProgression',
  'closingFrame',
  'propContinuity',
  'referenceStrategy',
  'transitionIntent',
] as const
const OPTIONAL_PLAN_TEXTS = ['infoPayload', 'firstFrameState', 'lastFrameState'] as const

/** The locale decides; without one, the language that most of the request is written in. */
export function detectScriptStoryboardLanguage({ locale, sourceText, prompt }: StoryboardLanguageInput): TextLanguage {
  const language = toText(locale).toLowerCase().slice(0, 2)
  if (language === 'zh' || language === 'en') return language
  const sample = [sourceText, prompt].filter(Boolean).join('\n')
  const hanCount = sample.match(/\p{Script=Han}/gu)?.length ?? 0
  const letterCount = sample.match(/[a-z]/gi)?.length ?? 0
  if (hanCount >= 12 && hanCount >= 0.45 * letterCount) return 'zh'
  if (letterCount >= 40 && letterCount > 2 * hanCount) return 'en'
  return hanCount >= letterCount ? 'zh' : 'en'
}

/** Puts the film vocabulary that models leave in English into Chinese. What is spoken stays as it was written. */
export function localizeScriptShotLanguageFields<S extends GeneratedScriptShot>(shot: S, language: TextLanguage): S {
  if (language !== 'zh') return shot
  // Someone called Peter Pan is no camera movement.
  const names = toTexts(shot.requiredAssetNames).join('\n')
  const phrases = HAS_LETTER.test(names) ? PHRASES.filter(({ pattern }) => names.search(pattern) < 0) : PHRASES
  const localize = (text: unknown) => replacePhrases(toText(text), phrases)
  const localizeOptional = (text: string | undefined) => text && localize(text)
  const { directorPlan, generationContract } = shot
  const continuity = generationContract?.continuity
  return {
    ...shot,
    ...mapShotTexts((field) => localizeOptional(shot[field])),
    visualDescription: localize(shot.visualDescription),
    lightingMood: localize(shot.lightingMood),
    cameraMotion: localize(shot.cameraMotion),
    shotSize: shot.shotSize,
    dialogueOrNarration: shot.dialogueOrNarration,
    acceptanceCriteria: localizeOptional(shot.acceptanceCriteria),
    directorPlan: directorPlan && localizePlan(directorPlan, localize),
    generationContract: continuity
      ? {
          ...generationContract,
          continuity: { incomingState: localize(continuity.incomingState), outgoingState: localize(continuity.outgoingState) },
        }
      : generationContract,
  }
}

/** Quoted passages don't count: a line or a sign may well be English. */
export function findEnglishTechnicalTerm(text: string | null | undefined): string | undefined {
  const prose = toText(text)
  if (!TECHNICAL_ENGLISH_TOKEN.test(prose)) return undefined
  return mapOutsideQuotes(prose, (passage) => passage, '\n').match(TECHNICAL_ENGLISH_TOKEN)?.[0]
}

function localizePlan(plan: Partial<DirectorPlan>, localize: (text: unknown) => string): Partial<DirectorPlan> {
  const { propState } = plan
  return {
    ...plan,
    ...Object.fromEntries(PLAN_TEXTS.map((key) => [key, localize(plan[key])])),
    ...Object.fromEntries(OPTIONAL_PLAN_TEXTS.filter((key) => plan[key]).map((key) => [key, localize(plan[key])])),
    physicalConstraints: toTexts(plan.physicalConstraints).map(localize),
    propState: propState && {
      initial: localize(propState.initial),
      change: localize(propState.change),
      final: localize(propState.final),
      forbidden: localize(propState.forbidden),
    },
  }
}

function replacePhrases(text: string, phrases: readonly Phrase[]): string {
  const translate = (passage: string) => phrases.reduce((result, { pattern, chinese }) => result.replace(pattern, chinese), passage)
  return (HAS_LETTER.test(text) ? mapOutsideQuotes(text, translate) : text)
    .replace(/[ \t]{2,}/gu, ' ')
    .replace(/[^\S\n]*，(?:[^\S\n]*，)*[^\S\n]*/gu, '，')
    .replace(/[^\S\n]*,(?:[^\S\n]*,)*/gu, ',')
    .trim()
}

function mapOutsideQuotes(text: string, map: (passage: string) => string, quoteReplacement?: string): string {
  let end = 0
  let result = ''
  for (const quote of findQuotedPassages(text)) {
    result += map(text.slice(end, quote.start)) + (quoteReplacement ?? text.slice(quote.start, quote.end))
    end = quote.end
  }
  return result + map(text.slice(end))
}

/** Terms count as whole words; a Chinese character next to one separates like a blank. A name after "@" is no term. */
function createTermPattern(terms: readonly string[], flags: string): RegExp {
  const sources = terms.map((term) => term.replaceAll(' ', '\\s*').replaceAll('/', '\\s*/\\s*'))
  return new RegExp(`(?<![\\w@＠])(?:${sources.join('|')})(?!\\w)`, flags)
}
