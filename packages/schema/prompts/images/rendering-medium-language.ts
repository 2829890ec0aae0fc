import { cleanNormalizedAssetFacts } from '../assets/asset-identity-facts'
import { isInsideQuotedText } from '../mentions/asset-name-search'

/**
 * Words for the medium or technique of a picture. The chosen style alone decides these. A medium's name counts only with a
 * word such as "style" beside it, because an oil painting on a wall is part of the scene.
 */
const renderingMediumPatterns: readonly RegExp[] = [
  mediumPattern(
    '(?:photo-?|hyper-?|ultra-?)realis(?:tic|m)(?: (?:style|rendering|look|quality))?',
    '(?:照片级|超)(?:真实|写实|逼真)(?:风格|质感)?|照片级(?:画质|质感)|写实(?:风格|画风|质感|渲染)',
  ),
  mediumPattern(
    'live[- ]action(?: (?:film|photography|still|style|look))?',
    '真人(?:实拍|影视|电影)(?:风格|质感)?|影视写实(?:风格)?|实拍(?:风格|质感)',
  ),
  mediumPattern(
    '(?:3d|cgi?|octane|ray-?traced)[- ](?:render(?:ing|ed)?|animation|style)',
    '(?:3D|三维|CG)(?:渲染|动画|卡通)(?:风格|质感|效果)?',
  ),
  mediumPattern(
    '(?:cel[- ]shad(?:ed|ing)|claymation|stop[- ]motion|low[- ]poly|pixel art)(?: (?:style|look|animation))?',
    '赛璐璐(?:上色|风格|画风)?|定格动画(?:风格)?|低多边形(?:风格)?|厚涂(?:风格|画法)?',
  ),
  mediumPattern(
    '(?:anime|manga|cartoon|comic(?:[- ]book)?|watercolou?r|gouache|oil[- ]painting|ink[- ]wash|pencil|charcoal|woodcut|paper[- ]cut|storybook)[- ](?:style|look|aesthetic|illustration|rendering)',
    '(?:二次元|日系|动漫|动画|卡通|漫画|水墨|水彩|水粉|油画|国画|工笔|素描|版画|剪纸|[粘黏]土|像素|手绘|绘本|插画|扁平)(?:风格|画风|画法|质感|渲染|插画|风(?=的|[,;。\\s]|$))',
  ),
  mediumPattern('(?:digital painting|concept art|painterly rendering)(?: style)?', '概念(?:艺术|插画)(?:风格)?|数字绘画'),
  mediumPattern(
    '(?:studio|portrait|product|fashion|documentary|cinematic|editorial) photography|cinematic (?:style|look|still|rendering)|photographic (?:style|quality|realism)|film grain',
    '电影(?:质感|感|风格|级?画质)|胶片(?:质感|颗粒)|摄影(?:风格|质感)',
  ),
  mediumPattern('[48]k (?:uhd|resolution|render(?:ing)?|quality)', '[48]K(?:超清|画质|分辨率)'),
]

/** With an article or a measure word before it, such a word names a thing in the scene: "hang a cartoon illustration". */
const PICTURE = /(?:illustration|painting|art|still|插画|绘画)的?$/iu
const COUNTED = /(?:\b(?:an?|the|his|her|their|its|some|framed|of) (?:[a-z]+ )?|[幅张本][^,;。\s]{0,4})$/iu
/** Unless the text begins with it: then it is the picture that is asked for. */
const OPENING_PICTURE = /^(?:an? |the )(?:\w+ (?:illustration|rendering)|digital painting|concept art) of /iu

const REMOVED = '\uFFFC'
/** With the comma that led to it. */
const REMOVED_AT_LINE_END = /(?:[,;\s]*\uFFFC)+[^\S\n]*(?=\n|$)/gu

export function stripReusableAssetRenderingMediumLanguage(text: string): string {
  const subject = text.normalize('NFKC').replace(OPENING_PICTURE, '')
  const marked = renderingMediumPatterns.reduce((rest, pattern) => rest.replace(pattern, markUnlessShown), subject)
  return cleanNormalizedAssetFacts(marked.replace(REMOVED_AT_LINE_END, '').replaceAll(REMOVED, ''))
}

function markUnlessShown(words: string, offset: number, text: string): string {
  const isThing = PICTURE.test(words) && !/^in /iu.test(words) && COUNTED.test(text.slice(Math.max(0, offset - 30), offset))
  return isThing || isInsideQuotedText(text, offset) ? words : REMOVED
}

/** With the words that would be left over: "in a … style", "…风格的". A "CG动画师" is a person. */
function mediumPattern(en: string, zh: string): RegExp {
  return new RegExp(String.raw`(?:\bin (?:an? |the )?)?\b(?:${en})\b|(?:${zh})(?![师家])的?`, 'giu')
}
