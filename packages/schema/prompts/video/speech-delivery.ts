/*
 * Turns a shot's lines and speech mode into one instruction on voice and mouths, with one function
 * for clips with sound and one for silent clips. When no lines are passed, both point to the
 * dialogue already written in the prompt. The language-specific helpers supply the ending for each
 * mode.
 */
import type { ScriptSpeechMode } from '../../production/voices/speech-mode'
import type { TextLanguage } from '../../text-language'

/** Stand in for a dialogue that the prompt has already written out. */
const WRITTEN_LINES = { zh: '主镜头中已写明的台词', en: 'the dialogue already written in the timeline segments' }

/** How the lines are voiced and whose mouth moves. */
export function speechDeliveryInstruction(dialogue: string, mode: ScriptSpeechMode, language: TextLanguage): string {
  if (language === 'zh') return `${dialogue ? `${dialogue} ` : WRITTEN_LINES.zh}${deliverInChinese(mode)}`
  // The English endings start with a semicolon or a space because they continue this sentence; a
  // new one has to do the same.
  return `${dialogue || WRITTEN_LINES.en} must keep its exact wording${deliverInEnglish(mode)}`
}

/** What the lines mean for the picture of a clip without sound. */
export function silentSpeechDeliveryInstruction(dialogue: string, mode: ScriptSpeechMode, language: TextLanguage): string {
  const lines = dialogue || WRITTEN_LINES[language]
  if (language === 'zh') {
    // Even without sound, on-screen dialogue keeps its lip motion. Every other mode, off-screen
    // dialogue included, closes the visible mouths.
    return mode === 'dialogue' ? `${lines}仅作为表演和口型动作依据，不生成音频。` : `${lines}不生成音频，所有可见嘴部保持闭合。`
  }
  return mode === 'dialogue'
    ? `Use ${lines} only as performance and lip-motion intent; do not generate audio.`
    : `Do not generate audio for ${lines}; keep every visible mouth closed.`
}

function deliverInChinese(mode: ScriptSpeechMode): string {
  switch (mode) {
    case 'inner_narration':
      return '保持原文；有匹配音色参考时沿用该音色，否则按对白与角色描述生成自然内心声；所有可见嘴部保持闭合，不生成可见口型。'
    case 'narration':
      return '保持原文，作为统一项目旁白；所有可见角色嘴部保持闭合。'
    case 'offscreen_dialogue':
      return '保持原文；有匹配音色参考时沿用该音色，否则按对白与角色描述生成自然画外声；不得为了口型强行让说话者入画。'
    // Catches 'dialogue' and any mode without a case, so a new mode would ask for visible lip
    // sync.
    default:
      return '保持原文；有匹配音色参考时沿用该音色，否则按对白与角色描述生成自然声音，并同步可见语气与口型。'
  }
}

function deliverInEnglish(mode: ScriptSpeechMode): string {
  switch (mode) {
    case 'inner_narration':
      return '; use a matched voice reference when supplied, otherwise generate a natural voice from the dialogue and character description; keep every visible mouth closed with no visible lip sync.'
    case 'narration':
      return " as the consistent project narrator; keep every visible character's mouth closed."
    case 'offscreen_dialogue':
      return '; use a matched voice reference when supplied, otherwise generate a natural off-screen voice from the dialogue and character description; do not force the speaker on screen for lip sync.'
    default:
      return '; use a matched voice reference when supplied, otherwise generate a natural voice from the dialogue and character description, and synchronize visible delivery and lip motion naturally.'
  }
}
