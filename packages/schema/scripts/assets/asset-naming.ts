import { cutAtClause } from '../../clauses'
import { trimEntityName } from '../../entity-names'
import { cleanPromptText } from '../../prompts/prompt-text'
import { cutText, type JsonRecord } from '../../record-reading'
import type { WorldAssetKind } from '../../records/world'

/** Models often answer with a piece of a prompt or a general word where a name belongs. These rules find a short, usable name. */

export interface AssetNameSources {
  /** An entity kind such as "character", or a generation target such as "character_sheet". */
  kind: string
  name?: string | null
  aliases?: readonly string[]
  imagePrompt?: string | null
  evidence?: string | null
  summary?: string | null
  visualDescription?: string | null
  storyRole?: string | null
  sourceText?: string | null
  /** Taken as it is when nothing else gives a name. */
  fallback?: string | null
}

interface NameWording {
  chineseLabels: readonly string[]
  english: string
}

const MAX_NAME_LENGTH = 80
const PROMPT_LENGTH = 42
export const MAX_DESCRIPTION_LENGTH = 360

const fallbackNames = new Map([
  ['unclassified', 'World Draft'],
  ['character_sheet', 'Character'],
  ['scene_ref', 'Scene'],
  ['prop_ref', 'Prop'],
  ['style_ref', 'Style Reference'],
  ['motion_board', 'Motion Board'],
  ['shot_concept', 'Shot Concept'],
  ['character', 'Character'],
  ['scene', 'Scene'],
  ['prop', 'Prop'],
])

const ENTITY_KINDS = new Map<string, WorldAssetKind>([
  ['character', 'character'],
  ['character_sheet', 'character'],
  ['scene', 'scene'],
  ['scene_ref', 'scene'],
  ['prop', 'prop'],
  ['prop_ref', 'prop'],
])

const promptFragments = [
  'character sheet',
  'production character',
  'scene reference',
  'environment plate',
  'prop reference',
  'production prop',
  'image-generation prompt',
  'clean background',
  'no text/logo',
  'no text',
  'complete object',
  'scale cues',
  'material breakup',
]
const PROMPT_OPENING = /^(?:create (?:one|an?) |one production |角色设定图|场景参考图|道具参考图)/u

const GENERIC_NAMES = ['asset', 'reference', 'character', 'scene', 'prop', 'character_sheet', 'scene_ref', 'prop_ref']

const NAMED_PHRASE = /\bnamed\s+([A-Z][A-Za-z]*(?:\s+[A-Z][A-Za-z]*){0,3})/u
const WORDINGS: Record<WorldAssetKind | 'any', NameWording> = {
  character: { chineseLabels: ['角色设定图', '角色', '人物'], english: 'character sheet' },
  scene: { chineseLabels: ['场景参考图', '场景', '地点'], english: 'scene reference|environment plate' },
  prop: { chineseLabels: ['道具参考图', '道具', '物件'], english: 'prop reference' },
  any: {
    chineseLabels: ['角色设定图', '场景参考图', '道具参考图', '角色', '场景', '道具'],
    english: 'character sheet|scene reference|environment plate|prop reference',
  },
}

/** The asset's own name, else an alias, else a name that one of its texts gives. */
export function normalizeAssetCandidateName(sources: AssetNameSources): string | undefined {
  const { kind, name, aliases = [], imagePrompt, evidence, summary, visualDescription, storyRole, sourceText, fallback } = sources
  const given = [name, ...aliases].find((candidate) => isUsableAssetName(candidate, kind))
  if (given) return trimAssetName(given)
  for (const text of [name, imagePrompt, evidence, summary, visualDescription, storyRole, sourceText]) {
    const found = extractAssetNameFromText(text, ENTITY_KINDS.get(kind))
    if (found) return found
  }
  return trimAssetName(fallback) || undefined
}

/** The name under which a draft enters a world. */
export function resolveDraftAssetName(
  name: string | null | undefined,
  label: string | null | undefined,
  prompt: string | null | undefined,
  targetKind: string,
  generationSource: JsonRecord | null | undefined,
): string {
  const given = trimEntityName(name) || trimEntityName(label)
  if (given) return given
  const fallback = fallbackAssetName(targetKind)
  const found = normalizeAssetCandidateName({
    kind: targetKind,
    name: readJsonString(generationSource, 'assetName'),
    summary: readJsonString(generationSource, 'assetDescription'),
    visualDescription: readJsonString(generationSource, 'visualDescription'),
    imagePrompt: prompt,
    fallback,
  })
  return found ?? fallback
}

export function isPromptLikeAssetName(text: unknown): boolean {
  const name = cleanPromptText(text)
  return name.length > PROMPT_LENGTH || speaksOfPrompt(name)
}

/** "Mara's grandmother's kitchen in the old lighthouse" is a name all the same, and better than what its description names. */
export function isLongAssetName(text: unknown): boolean {
  const name = cleanPromptText(text)
  return name.length > PROMPT_LENGTH && name.length <= MAX_NAME_LENGTH && !speaksOfPrompt(name)
}

export function isUsableAssetName(text: unknown, kind: string): text is string {
  const name = trimAssetName(text).toLowerCase()
  return name !== '' && !isPromptLikeAssetName(text) && ![...GENERIC_NAMES, fallbackAssetName(kind).toLowerCase()].includes(name)
}

/** The name that a description or a prompt gives its subject. */
function extractAssetNameFromText(text: unknown, kind?: WorldAssetKind): string | undefined {
  const cleaned = cleanPromptText(text)
  const named = NAMED_PHRASE.exec(cleaned)?.[1]
  if (named) return checkExtractedName(named, kind)
  const labels = WORDINGS[kind ?? 'any'].chineseLabels.map((label) => new RegExp(`${label}[：:,，\\s]+([^，,。.;；]{1,32})`, 'u'))
  for (const pattern of [...labels, ...englishNamePatterns(kind)]) {
    const name = checkExtractedName(pattern.exec(cleaned)?.[1], kind)
    if (name) return name
  }
  return undefined
}

function englishNamePatterns(kind?: WorldAssetKind): RegExp[] {
  return WORDINGS[kind ?? 'any'].english
    .split('|')
    .map((phrase) => new RegExp(`\\b${phrase.replace(' ', '\\s+')}\\s+(?:of|for)\\s+([^:,.。\\n]{2,80})`, 'iu'))
}

export function fallbackAssetName(kind: string): string {
  return fallbackNames.get(kind) ?? 'Asset'
}

/** The short form that stored assets and their cards have. */
export function normalizeAssetDescription(text: unknown): string {
  return cutAtClause(cleanPromptText(text), MAX_DESCRIPTION_LENGTH)
}

export function readJsonString(record: JsonRecord | null | undefined, key: string): string {
  return cleanPromptText(record?.[key])
}

function speaksOfPrompt(text: string): boolean {
  const name = text.toLowerCase()
  return PROMPT_OPENING.test(name) || promptFragments.some((fragment) => name.includes(fragment))
}

function checkExtractedName(text: string | undefined, kind: WorldAssetKind | undefined): string | undefined {
  const name = cleanPromptText(text).replace(/^(?:an?|the)\s+/iu, '')
  return isUsableAssetName(name, kind ?? '') ? trimAssetName(name) : undefined
}

function trimAssetName(text: unknown): string {
  return cutText(cleanPromptText(text).replace(/^["'“”‘’]+|["'“”‘’]+$/gu, ''), MAX_NAME_LENGTH)
}
