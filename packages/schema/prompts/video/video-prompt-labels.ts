import type { ShotTextField, ShotTexts } from '../../production/generated-script'
import type { TextLanguage } from '../../text-language'
import { section } from '../prompt-text'

/** The sections that a video prompt can have. */
const EN_SECTION_LABELS = {
  primaryShot: 'Primary shot',
  storyContext: 'Story context',
  continuityIn: 'Continuity in',
  visualAction: 'Visual action',
  beatTiming: 'Beat timing',
  shotSize: 'Shot size and framing',
  camera: 'Camera movement',
  lighting: 'Lighting and mood',
  emotion: 'Emotion arc',
  dialogue: 'Dialogue or narration',
  sound: 'Sound design',
  style: 'World visual style',
  physicalInteraction: 'Physical interaction',
  continuityOut: 'Continuity out',
  output: 'Output constraints',
  avoid: 'Avoid',
}

export type VideoPromptSectionKey = keyof typeof EN_SECTION_LABELS

const ZH_SECTION_LABELS: Readonly<Record<VideoPromptSectionKey, string>> = {
  primaryShot: '主镜头',
  storyContext: '故事背景',
  continuityIn: '连续性进入',
  visualAction: '视觉动作',
  beatTiming: '节拍时间',
  shotSize: '景别与构图',
  camera: '运镜',
  lighting: '光影与氛围',
  emotion: '情绪变化',
  dialogue: '对白或旁白',
  sound: '声音设计',
  style: '世界视觉风格',
  physicalInteraction: '物理交互',
  continuityOut: '连续性输出',
  output: '输出约束',
  avoid: '避免',
}

/** What a cut takes over from the one before it, in timed prompts. */
export const HANDOFF_LABELS: Readonly<Record<TextLanguage, string>> = { zh: '段落交接', en: 'Handoff' }

/** A prompt tells these as they are; the others have a wording of their own. */
type PlainText = Exclude<ShotTextField, 'visualDescription' | 'shotSize' | 'cameraMotion' | 'dialogueOrNarration' | 'soundEffect'>
const PLAIN_TEXT_SECTIONS: Readonly<Record<PlainText, VideoPromptSectionKey>> = { lightingMood: 'lighting', emotionChange: 'emotion' }

const PLAIN_TEXTS = Object.keys(PLAIN_TEXT_SECTIONS) as PlainText[]

export function plainTextSections(texts: ShotTexts, language: TextLanguage): string[] {
  const labels = sectionLabels(language)
  return PLAIN_TEXTS.map((field) => section(labels[PLAIN_TEXT_SECTIONS[field]], texts[field]))
}

/** Timed prompts tell these with the action: all but the light, which has a line of its own. */
export function performanceTexts(texts: ShotTexts): (string | undefined)[] {
  return PLAIN_TEXTS.filter((field) => field !== 'lightingMood').map((field) => texts[field])
}

/** Every label that is read as a section, with those of older prompts. */
export const VIDEO_PROMPT_SECTION_ALIASES: Readonly<Record<TextLanguage, ReadonlyMap<string, VideoPromptSectionKey>>> = {
  zh: new Map([...listLabels(ZH_SECTION_LABELS), ['时长与节奏', 'beatTiming'], ['连续性约束', 'continuityIn']]),
  en: new Map([...listLabels(EN_SECTION_LABELS), ['Duration and pacing', 'beatTiming'], ['Continuity constraints', 'continuityIn']]),
}

export function sectionLabels(language: TextLanguage): Readonly<Record<VideoPromptSectionKey, string>> {
  return language === 'zh' ? ZH_SECTION_LABELS : EN_SECTION_LABELS
}

function listLabels(labels: Readonly<Record<VideoPromptSectionKey, string>>): [string, VideoPromptSectionKey][] {
  return Object.entries(labels).map(([key, label]) => [label, key as VideoPromptSectionKey])
}
