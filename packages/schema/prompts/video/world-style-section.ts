import { wordVideoStyle, wordVideoStyleExclusions } from '../../production/styles/video-style-wording'
import type { TextLanguage } from '../../text-language'
import { cleanPromptText, escapePattern, section } from '../prompt-text'
import { sectionLabels } from './video-prompt-labels'

const STYLE_DEMANDS = {
  zh: '画风只管质感：人物、服装、道具、地点、光源及其颜色以镜头与参考素材为准；别的画风的参考素材按本风格重新渲染。',
  en: 'The style decides only how the picture is made: people, wardrobe, props, places, light sources, and their colors follow the shot and the references. Re-render references of another style in this one.',
}
const EXCLUSION_DEMANDS = {
  zh: '参考素材也不例外。',
  en: 'References are no exception.',
}
/** What such sections end with, also those that earlier versions wrote. */
const STYLE_ENDINGS = [...Object.values(STYLE_DEMANDS), '按本风格重新渲染。', 'keeping its identity and complete design.']
const EXCLUSION_ENDINGS = [
  ...Object.values(EXCLUSION_DEMANDS),
  '以本排除项及上述 World 风格为准。',
  'these exclusions and the World style above take precedence.',
]
const EXCLUSION_LABELS = { zh: '风格排除项', en: 'Style exclusions' }

const SENTENCE = '.*?(?:[。！？]|[.!?](?=\\s|$)|$)'
const worldStylePattern = createSectionPattern('世界视觉风格|World visual style|World style', STYLE_ENDINGS)
const exclusionsPattern = createSectionPattern('风格排除项|Style exclusions', EXCLUSION_ENDINGS)

/** The World's style, in the prompt's language. */
export function worldStyleSection(stylePrompt: unknown, language: TextLanguage): string {
  const style = withoutFinalMark(wordVideoStyle(cleanPromptText(stylePrompt), language))
  if (style === '') return ''
  return section(sectionLabels(language).style, `${style}${language === 'zh' ? '。' : '. '}${STYLE_DEMANDS[language]}`)
}

export function styleExclusionsSection(negativePrompt: unknown, language: TextLanguage): string {
  const exclusions = withoutFinalMark(wordVideoStyleExclusions(cleanPromptText(negativePrompt), language))
  if (exclusions === '') return ''
  return section(
    EXCLUSION_LABELS[language],
    language === 'zh' ? `不要出现${exclusions}。${EXCLUSION_DEMANDS.zh}` : `No ${exclusions}. ${EXCLUSION_DEMANDS.en}`,
  )
}

/** The line without the World style that it begins with; what follows the style belongs to the shot. */
export function removeWorldStyle(line: string): string {
  return line.trim().replace(worldStylePattern, '')
}

export function removeStyleExclusions(line: string): string {
  return line.trim().replace(exclusionsPattern, '')
}

function withoutFinalMark(text: string): string {
  return text.replace(/[。.，,；;\s]+$/u, '')
}

/** A section that was written here ends with its demands, any other with its first sentence. */
function createSectionPattern(labels: string, ends: readonly string[]): RegExp {
  const endings = ends.map(escapePattern).join('|')
  return new RegExp(`^(?:(?:${labels})\\s*[:：](?:.*?(?:${endings})|${SENTENCE})\\s*)+`, 'iu')
}
