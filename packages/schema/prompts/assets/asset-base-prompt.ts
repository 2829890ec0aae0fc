import { removeCharacterDemographicLocks } from './character-identity'

/** Finds an asset's own facts in a prompt that may have been composed before, by this or an older version. */

/** Callers record it with each image; older prompts hold it in their text. */
export const WORLD_ASSET_IMAGE_PROMPT_VERSION = 'world-asset-image-v20'

const RUNTIME_STYLE_LINE = /^[ \t]*(?:全局视觉风格|世界视觉风格|World visual style|Global visual style|World style)\s*[:：]/imu
const OLD_SHEET_OPENING = /^create (?:one|a) production character sheet\b/iu
const OLD_SHEET_WRAPPER = /^[^]*?\b(?:clean|neutral|white) background, no text(?:\/| or )logo\.\s*/iu

const FACTS_MARKER =
  /(?:资产主体与视觉事实|(?:Appearance|Environment|Object) facts and optional art direction|Visual facts|Source facts)\s*[:：]/iu
const COMPOSED_HEADINGS =
  /【(?:主体与画面要求|任务与主体|风格排除项)】|【World (?:视觉)?风格|\[(?:SUBJECT AND IMAGE REQUIREMENTS|STYLE EXCLUSIONS)\]|\[WORLD VISUAL STYLE/iu

/** Empty when the prompt is only the asset's name, or a composed one whose facts can't be told from the rest. */
export function normalizeWorldAssetBasePrompt(prompt: string, name: string): string {
  const text = stripDuplicatedRuntimeContext(removeCharacterDemographicLocks(prompt), name)
  const marker = FACTS_MARKER.exec(text)
  if (marker) return (text.slice(marker.index + marker[0].length).split(/\n(?=[【[])/u)[0] ?? '').trim()
  return text.includes(WORLD_ASSET_IMAGE_PROMPT_VERSION) || COMPOSED_HEADINGS.test(text) ? '' : text
}

/** The prompt without a world style that was appended to it, and without the wrapper of older English character sheets. */
function stripDuplicatedRuntimeContext(prompt: string, name: string): string {
  let text = prompt.split(RUNTIME_STYLE_LINE)[0]?.trim() ?? ''
  if (OLD_SHEET_OPENING.test(text)) {
    const facts = /Visual facts\s*[:：]([^]*)/iu.exec(text)?.[1]
    text = (facts ?? text.replace(OLD_SHEET_WRAPPER, '')).trim()
  }
  return text.toLowerCase() === name.trim().toLowerCase() ? '' : text
}
