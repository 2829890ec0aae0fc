import type { TextLanguage } from '../../text-language'
import {
  compactApplicationOwnedAssetSheetPrompt,
  readSubjectPromptLanguage,
  splitSubjectPrompt,
  type SplitSubjectPrompt,
} from '../assets/asset-sheet-prompt'
import { composeAssetStyleTranslation, inferAssetSheetKind, type AssetSheetKind } from '../assets/asset-sheet-templates'
import { IMAGE_PROMPT_WORDING } from './image-prompt-wording'
import { promptSection, serializePromptSections, type PromptSection, type SerializedPrompt } from '../prompt-sections'
import {
  composeImageReferenceBindings,
  composeIntegratedAssetReferenceBindings,
  type GenerationReferenceRole,
  type ImagePromptReference,
} from '../reference-bindings'
import { rewriteVideoPromptReferenceMentions } from '../video/video-reference-bindings'
import { stripReusableAssetRenderingMediumLanguage } from './rendering-medium-language'

/** Recorded with every generated image. */
export const IMAGE_PROMPT_COMPOSER_VERSION = 'image-prompt-v25'
export const IMAGE_PROMPT_MAX_LENGTH = 10000
/** The limit of the cloud's image models. */
export const CLOUD_KIE_IMAGE_PROMPT_MAX_LENGTH = 10000

export interface ImageReferenceInput extends ImagePromptReference {
  blobHash?: string | null
  url?: string | null
}

export interface ImagePromptInput {
  /** What the user asks for, or a composed reference sheet prompt. */
  prompt: string
  stylePrompt?: string | null
  styleNegativePrompt?: string | null
  /** The style was chosen and frozen for this request, and decides the rendering medium. */
  styleAuthority?: 'locked' | null
  /** The user wrote the whole prompt: nothing in it is taken for layout. */
  preserveSubjectPrompt?: boolean
  /** The prompt asks for no reference sheet, although it may speak of one. */
  isNoAssetSheet?: boolean
  /** In upload order. */
  references?: readonly ImageReferenceInput[]
  /** The prompt already says how references of these roles count. */
  precomposedReferenceRoles?: readonly GenerationReferenceRole[]
  maxLength?: number
}

/** What both kinds of prompts are made of. */
interface ImagePromptParts extends SplitSubjectPrompt {
  language: TextLanguage
  /** Empty when the facts already hold it. */
  stylePrompt: string
  styleNegativePrompt: string
  styleLocked: boolean
  references: ImageReferenceInput[]
  precomposedRoles: ReadonlySet<GenerationReferenceRole>
  maxLength: number
}

/**
 * The final prompt of an image. What the user asks for stands first and outranks everything else, the style governs only
 * the rendering medium, and every reference image is bound by its place among the uploads.
 */
export function composeImageGenerationPromptDetailed(input: ImagePromptInput): SerializedPrompt {
  const request = input.prompt.trim()
  if (request === '') return { prompt: '', droppedSectionIds: [], compactedSectionIds: [] }
  const stylePrompt = input.stylePrompt?.trim() ?? ''
  const sheetKind = input.isNoAssetSheet ? undefined : inferAssetSheetKind(request)
  const neutral = (stylePrompt && stripReusableAssetRenderingMediumLanguage(request)) || request
  const prompt = sheetKind && !input.preserveSubjectPrompt ? compactApplicationOwnedAssetSheetPrompt(neutral, sheetKind) : neutral
  const language = readSubjectPromptLanguage(prompt)
  const subject = input.preserveSubjectPrompt
    ? { subjectFacts: prompt, layoutRequirements: '', structuredAsset: false }
    : splitSubjectPrompt(prompt, language === 'zh')
  const references = canonicalizeImageReferenceInputs(input.references ?? [])
  const parts: ImagePromptParts = {
    ...subject,
    subjectFacts: bindMentions(subject.subjectFacts, references),
    language,
    stylePrompt: normalizeForContainment(subject.subjectFacts).includes(normalizeForContainment(stylePrompt)) ? '' : stylePrompt,
    styleNegativePrompt: input.styleNegativePrompt?.trim() ?? '',
    styleLocked: input.styleAuthority === 'locked' && stylePrompt !== '',
    references,
    precomposedRoles: new Set(input.precomposedReferenceRoles),
    maxLength: input.maxLength ?? IMAGE_PROMPT_MAX_LENGTH,
  }
  return sheetKind ? composeIntegratedAssetPrompt(parts, sheetKind) : composeGeneralPrompt(parts)
}

/** A generator knows nobody by name. The bindings of pictures write their markers small. */
const bindMentions = (prompt: string, references: readonly ImageReferenceInput[]) =>
  rewriteVideoPromptReferenceMentions(
    prompt,
    references.map(({ mentionText }) => ({ mentionText })),
  ).replaceAll(/@Image(?=\d)/g, '@image')

/** Each image once, in order of first appearance. Later entries of an image tell what its first one leaves open. */
export function canonicalizeImageReferenceInputs<T extends ImageReferenceInput>(references: readonly T[], maxCount = Infinity): T[] {
  const byMedia = new Map<string, T>()
  for (const { key, reference } of references.flatMap((item) => normalizeReferenceMediaIdentity(item) ?? [])) {
    const kept = byMedia.get(key)
    if (kept) {
      const additions = Object.entries(reference).filter(([field]) => isBlank(kept[field as keyof T]))
      byMedia.set(key, { ...kept, ...Object.fromEntries(additions) })
    } else if (byMedia.size < maxCount) {
      byMedia.set(key, reference)
    }
  }
  return [...byMedia.values()]
}

/** A stored image is known by its hash and needs no address. */
export function normalizeReferenceMediaIdentity<T extends ImageReferenceInput>(reference: T): { key: string; reference: T } | undefined {
  const blobHash = reference.blobHash?.trim()
  if (blobHash) return { key: `blob:${blobHash}`, reference: { ...reference, blobHash, url: undefined } }
  const url = reference.url?.trim()
  return url ? { key: `url:${url}`, reference: { ...reference, url } } : undefined
}

function composeGeneralPrompt(parts: ImagePromptParts): SerializedPrompt {
  const { layoutRequirements, stylePrompt, styleNegativePrompt, styleLocked, language } = parts
  const wording = IMAGE_PROMPT_WORDING[language]
  const authority = styleLocked ? 'locked' : 'free'
  const heading = wording.subject[parts.structuredAsset ? 'structured' : 'request'][authority]
  const { bindings, rules } = composeImageReferenceBindings(parts.references, language === 'zh', parts.precomposedRoles)
  return serialize(parts, '\n', [
    promptSection('subject-facts', 'content', true, `${heading}\n${parts.subjectFacts}`),
    promptSection('asset-layout', 'layout', true, layoutRequirements && `${wording.layout}\n${layoutRequirements}`),
    promptSection('world-style', 'style', true, stylePrompt && `${wording.style[authority]}\n${stylePrompt}`),
    promptSection('locked-style-authority', 'contract', true, styleLocked ? wording.lockedStyle : ''),
    promptSection('reference-bindings', 'reference', true, bindings),
    promptSection('reference-rules', 'reference', true, rules),
    promptSection('style-exclusions', 'negative', true, styleNegativePrompt && `${wording.exclusions}\n${styleNegativePrompt}`),
    promptSection('subject-facts-contract', 'contract', false, wording.factsContract),
    promptSection('rendering-medium-consistency', 'contract', false, wording.mediumContract),
  ])
}

/** A reference sheet reads as one brief: its layout, the subject, then the art direction for the whole image. */
function composeIntegratedAssetPrompt(parts: ImagePromptParts, sheetKind: AssetSheetKind): SerializedPrompt {
  const { subjectFacts, stylePrompt, styleNegativePrompt, language } = parts
  const wording = IMAGE_PROMPT_WORDING[language]
  const { sheet } = wording
  const chinese = language === 'zh'
  const facts = chinese ? subjectFacts.replace(/,\s*/gu, '，').replace(/;\s*/gu, '；') : subjectFacts
  const style = [
    stylePrompt && `${sheet.style}${stylePrompt}${/[。.!?；;]$/u.test(stylePrompt) ? '' : sheet.fullStop}`,
    parts.styleLocked ? wording.lockedStyle : '',
    composeAssetStyleTranslation(sheetKind, chinese),
  ]
  return serialize(parts, '\n\n', [
    promptSection('asset-layout', 'layout', true, parts.layoutRequirements),
    promptSection('subject-facts', 'content', true, `${sheet.facts[sheetKind]}${facts}`),
    promptSection('world-style', 'style', true, style.filter(Boolean).join(sheet.joint)),
    promptSection(
      'reference-bindings',
      'reference',
      true,
      composeIntegratedAssetReferenceBindings(parts.references, chinese, parts.precomposedRoles),
    ),
    promptSection('style-exclusions', 'negative', true, styleNegativePrompt && `${sheet.exclusions}${styleNegativePrompt}`),
  ])
}

function serialize({ maxLength }: ImagePromptParts, separator: string, sections: PromptSection[]): SerializedPrompt {
  const requiredOverflowMessage = `Image subject, style, reference, and layout requirements exceed the ${maxLength}-character model limit.`
  return serializePromptSections(sections, { maxLength, separator, requiredOverflowMessage })
}

function normalizeForContainment(text: string): string {
  return text.normalize('NFKC').replace(/\s+/gu, ' ').trim().toLowerCase()
}

function isBlank(value: unknown): boolean {
  return value === undefined || value === null || value === ''
}
