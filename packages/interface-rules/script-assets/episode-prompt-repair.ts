import type { GeneratedScript } from '#schema/production/generated-script'
import { cleanPromptText } from '#schema/prompts/prompt-text'
import { getAllScriptAssets } from '../script-state/script-assets'

const PRIMARY_SECTION = /^[ \t]*(?:主镜头|Primary shot)[ \t]*:/mu
const RUNTIME_SECTION =
  /^[ \t]*(?:连续性进入|Continuity in|节拍时间|Beat timing|物理交互|Physical interaction|输出约束|Output constraints|避免|Avoid)[ \t]*:/mu

/** Whether a production shot's prompt is an older machine-made form of the script's. One that the user rewrote is not. */
export function canRepairGeneratedEpisodePrompt(current: string, expected: string, script: GeneratedScript): boolean {
  if (!current.trim() || !expected.trim() || current === expected) return false
  if (isLegacyRuntimeExpandedPrompt(current)) return true
  const withProposedNames = getAllScriptAssets(script)
    .toSorted((first, second) => second.name.length - first.name.length)
    .reduce((prompt, { name, proposedName }) => prompt.replaceAll(`@${name}`, () => proposedName ?? name), expected)
  return [withProposedNames, expected.replaceAll('@', '')].map(cleanPromptText).includes(cleanPromptText(current))
}

function isLegacyRuntimeExpandedPrompt(prompt: string): boolean {
  const text = prompt.normalize('NFKC')
  return PRIMARY_SECTION.test(text) && RUNTIME_SECTION.test(text)
}
