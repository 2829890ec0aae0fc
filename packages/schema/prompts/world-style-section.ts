import type { TextLanguage } from '../text-language'
import { cleanPromptText, escapePattern, section } from './prompt-text'
import { sectionLabels } from './video-prompt-labels'

const STYLE_DEMANDS = {
  zh: '当前镜头要求与角色、场景、道具参考分别锁定身份、剧情动作、地点、年代、服装、配饰、道具、天气、构图及各主体的准确颜色；画风只改变视觉语言，不得带入风格预设封面图中的示例内容，也不得把镜头搬进预设的演示场景。参考素材自带的旧画风、白底设定图排版或默认配色不得覆盖本 World 风格；其他画风的参考须以相同身份和完整设计按本风格重新渲染。',
  en: "The current shot request and the character, scene, and prop references respectively lock identity, story action, location, period, wardrobe, accessories, props, weather, composition, and each subject's exact colors. The style alters only the visual language; never import the example content of a preset's cover image or move the shot into its demo scene. A reference's older rendering style, white-background sheet layout, or default palette must not override this World style; re-render a reference made in another style in this one, keeping its identity and complete design.",
}
const EXCLUSION_DEMANDS = {
  zh: '若任何参考素材的外观与此处冲突，以本排除项及上述 World 风格为准。',
  en: 'If any reference appearance conflicts, these exclusions and the World style above take precedence.',
}
const EXCLUSION_LABELS = { zh: '风格排除项', en: 'Style exclusions' }

const SENTENCE = '.*?(?:[。！？]|[.!?](?=\\s|$)|$)'
const worldStylePattern = createSectionPattern('世界视觉风格|World visual style|World style', STYLE_DEMANDS)
const exclusionsPattern = createSectionPattern('风格排除项|Style exclusions', EXCLUSION_DEMANDS)

/** The World's style as the only one that counts. */
export function worldStyleSection(stylePrompt: unknown, language: TextLanguage): string {
  const style = withoutFinalMark(stylePrompt)
  if (style === '') return ''
  const text =
    language === 'zh'
      ? `这是本镜头唯一权威的渲染媒介与画风：${style}。${STYLE_DEMANDS.zh}`
      : `This is the sole authoritative rendering medium and visual style for this shot: ${style}. ${STYLE_DEMANDS.en}`
  return section(sectionLabels(language).style, text)
}

export function styleExclusionsSection(negativePrompt: unknown, language: TextLanguage): string {
  const exclusions = withoutFinalMark(negativePrompt)
  if (exclusions === '') return ''
  return section(
    EXCLUSION_LABELS[language],
    language === 'zh' ? `禁止输出：${exclusions}。${EXCLUSION_DEMANDS.zh}` : `Do not output: ${exclusions}. ${EXCLUSION_DEMANDS.en}`,
  )
}

/** The line without the World style that it begins with; what follows the style belongs to the shot. */
export function removeWorldStyle(line: string): string {
  return line.trim().replace(worldStylePattern, '')
}

export function removeStyleExclusions(line: string): string {
  return line.trim().replace(exclusionsPattern, '')
}

function withoutFinalMark(text: unknown): string {
  return cleanPromptText(text).replace(/[。.，,；;\s]+$/u, '')
}

/** A section that was written here ends with its demands, any other with its first sentence. */
function createSectionPattern(labels: string, demands: Record<TextLanguage, string>): RegExp {
  const endings = Object.values(demands).map(escapePattern).join('|')
  return new RegExp(`^(?:(?:${labels})\\s*[:：](?:.*?(?:${endings})|${SENTENCE})\\s*)+`, 'iu')
}
