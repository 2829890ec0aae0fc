import type { TextLanguage } from '../../text-language'

export interface ShotSizeOption {
  value: string
  en: string
  aliases: readonly string[]
  semanticsZh: string
  semanticsEn: string
}

export const DEFAULT_SHOT_SIZE = '中景'

/** From the widest framing to the tightest. */
export const SHOT_SIZE_CANONICAL_VALUES: readonly ShotSizeOption[] = [
  {
    value: '大远景',
    en: 'Extreme wide shot',
    aliases: ['extreme wide', 'extreme-wide', 'extreme wide shot', 'establishing', '超远景', '极远景'],
    semanticsZh: '宏大环境为主体，人物极小，建立空间与氛围',
    semanticsEn: 'a vast environment dominates with tiny figures, establishing space and atmosphere',
  },
  {
    value: '远景',
    en: 'Wide shot',
    aliases: ['wide', 'wide shot', 'long shot'],
    semanticsZh: '人物与环境关系同框，用于开场、转场、孤立感与空间调度',
    semanticsEn: 'the character reads in relation to the environment, for openings, transitions, isolation, and spatial staging',
  },
  {
    value: '全景',
    en: 'Full shot',
    aliases: ['full', 'full shot', '大全景', '全身', '全身景'],
    semanticsZh: '人物全身动作与周边环境同框',
    semanticsEn: "the character's full-body action and immediate surroundings share the frame",
  },
  {
    value: '中全景',
    en: 'Medium full shot',
    aliases: ['medium full', 'medium-full', 'medium full shot', 'knee shot', '中远景', 'medium wide', 'medium-wide', 'medium wide shot'],
    semanticsZh: '膝盖以上取景，兼顾动作与表情',
    semanticsEn: 'framed from the knees up, balancing action and expression',
  },
  {
    value: '中景',
    en: 'Medium shot',
    aliases: ['medium', 'medium shot'],
    semanticsZh: '腰部以上取景，表现交流、日常动作与关系变化',
    semanticsEn: 'framed from the waist up for interaction, routine action, and relationship shifts',
  },
  {
    value: '中近景',
    en: 'Medium close-up',
    aliases: ['medium close-up', 'medium close up', 'medium closeup', 'medium close', '半身景', 'half body', 'half-body', 'half body shot'],
    semanticsZh: '胸部以上取景，表情与上身动作并重',
    semanticsEn: 'framed from the chest up, weighting expression together with upper-body action',
  },
  {
    value: '近景',
    en: 'Close shot',
    aliases: ['close shot', 'close', 'close-shot'],
    semanticsZh: '以面部与情绪为主，用于反应与情绪铺垫',
    semanticsEn: 'mainly reads the face and emotion, for reactions and emotional build',
  },
  {
    value: '特写',
    en: 'Close-up',
    aliases: ['close-up', 'close up', 'closeup'],
    semanticsZh: '孤立面部、手部或关键物件，强调线索与情绪爆发',
    semanticsEn: 'isolates the face, hands, or a key object for clues and emotional eruption',
  },
  {
    value: '大特写',
    en: 'Extreme close-up',
    aliases: ['extreme close-up', 'extreme close up', 'extreme-close-up', '超特写'],
    semanticsZh: '极度放大眼、唇、指尖、伤口或文字，用于强烈情绪或关键悬念',
    semanticsEn: 'extremely magnifies eyes, lips, fingertips, a wound, or text for intense emotion or key suspense',
  },
]

/** The canonical size, or the text as written when it names none. */
export function normalizeShotSizeValue(size: string): string {
  const text = size.trim()
  if (text === '') return DEFAULT_SHOT_SIZE
  const key = text
    .toLowerCase()
    .replace(/[_/\s]+/gu, ' ')
    .trim()
  const option = SHOT_SIZE_CANONICAL_VALUES.find(({ value }) => value === text)
  return (option ?? SHOT_SIZE_CANONICAL_VALUES.find(({ aliases }) => aliases.includes(key)))?.value ?? text
}

export function findShotSizeOption(size: string): ShotSizeOption | undefined {
  const value = normalizeShotSizeValue(size)
  return SHOT_SIZE_CANONICAL_VALUES.find((option) => option.value === value)
}

/** The size alone, in the language. A shot without one, as older storyboards have them, gets none. */
export function nameShotSize(size: string, language: TextLanguage): string {
  return (language === 'en' && size && findShotSizeOption(size)?.en) || size
}

/** The size and what it is for, as a prompt tells it. */
export function describeShotSize(size: string, language: string): string {
  const option = findShotSizeOption(size)
  if (!option) return size.trim()
  return language === 'zh' ? `${option.value}（${option.semanticsZh}）` : `${option.en} (${option.semanticsEn})`
}
