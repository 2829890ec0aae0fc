/**
 * Reduces what users and models write about an asset to what it is and looks like. Views, background, light and exclusions
 * belong to the templates and the style, and what a prompt merely forbids still lures a generator into drawing it.
 */

type Replacements = readonly (readonly [found: RegExp, replacement: string])[]

const characterNegativeDirectivePattern = new RegExp(
  [
    '不(?:加入|添加|增加|使用|采用|佩戴|配备|出现|包含|表现|设置|保留|带|含|设|配|穿|戴|呈现)|不得|不要|禁止|避免',
    '(?:没有|无)(?:复杂|贵重|额外|未经|明显|任何)?(?:头饰|饰物|首饰|武器|装饰|配件|配饰)|无(?:人物|他人|道具|场景|文字|标签)',
    String.raw`\b(?:do not|don['’]t|never) (?:add|include|use|show|depict|wear|equip|carry)\b`,
    String.raw`\bavoid (?:adding|including|using|showing|depicting|wearing|equipping|carrying)\b`,
    String.raw`\bno (?:(?:complex|expensive|extra|unsupported) )?(?:headwear|jewelry|weapons?|ornaments?|accessories)\b`,
    String.raw`\bno (?:people|person|other people|props?|scenes?|text|labels?)\b`,
  ].join('|'),
  'iu',
)

const characterRenderingOnlyFragmentPattern =
  /^(?:(?:realistic|cinematic|photorealistic|studio|soft|balanced|natural)\s+)+light(?:ing)?[.!?]?$/iu

const VIEW = '(?:front|three-quarter|strict profile|profile|side|back)'
/** Whole fragments. Those about light hold nothing else: "soft light-brown hair" is a fact. */
const characterAssetLayoutFragmentPattern = new RegExp(
  `^(?:${[
    '横向(?:清晰)?分栏',
    '(?:多视图|三视图|四区|五视图)(?:参考)?(?:区块)?布局',
    '(?:包含|包括|展示).*(?:视图|近照|特写|分栏|面板)',
    '(?:正面|四分之三|三分之四|严格侧面|侧面|背面).*(?:视图|近照|特写|镜头)',
    '(?:白色|纯白|中性|浅色|纯净)的?(?:中性|浅色|纯净|无缝)?背景',
    '(?=.*(?:光|照明|阴影))(?:柔和|均匀|冷暖|前侧|侧向|侧光|背光|顶光)(?:柔和|均匀|冷暖|对比|平衡|自然|中性|明亮|漫射|环境|轮廓|影棚|[主辅补侧逆顶背的与和、]|光[线源照影]?|照明|布光|打光|高光|阴影)+',
    '无(?:文字|标签|他人|临时[^、]+)(?:、无(?:文字|标签|他人|临时[^、]+))*',
    `${VIEW}(?:[/,and\\s]+${VIEW})*(?:\\s+(?:(?:turnaround )?views?|close-?ups?))?`,
    '(?:multi-view|turnaround|four-zone|five-view) layout',
    '(?:show|include).*(?:views?|close-?ups?|panels?|layout)',
    '(?:white|neutral|light|clean)(?: (?:plain|clean|seamless|studio))* background',
    '(?=.*(?:light|shadow))(?=soft|balanced|side|front|back|top)(?:(?:soft(?:ly)?|balanced|side|front(?:al)?|back|top|even|diffused?|studio|natural|neutral|warm|cool|key|fill|rim|gentle|subtle|and|with|light(?:ing|s)?|highlights?|shadows?)[\\s-]*)+',
  ].join('|')})$`,
  'iu',
)

const SHEET_WRAPPERS: Replacements = [
  [/^(?:一[张幅个])?(?:专业)?(?:动物)?角色(?:设定图|身份参考图?)\s*[:：]?/u, ''],
  [/(?:专业)?(?:动物)?角色(?:设定图|身份参考图?)$/u, ''],
  // "For Lin" is dropped, "for a red-haired pirate" is kept unless a colon shows that it is a title.
  [
    /^(?:(?:create )?(?:one|a) )?(?:production )?(?:animal )?character (?:design )?sheet\b(?:\s+for\b(?:[^:：]*(?=[:：])|(?!\s+(?:an?|the|one)\s).*)?)?\s*[:：]?/iu,
    '',
  ],
]

const CHARACTER_WORDINGS: Replacements = [
  [/^同一[位个名]\s*/u, ''],
  [/(?:真实|写实|照片级)的?(?=金属|布料|皮肤|头发|毛发|材质|连接|结构|纹理|织纹)/gu, ''],
  [/，(?:保持|采用|呈现)[^\s，]*(?:姿态|站姿)[^，]*/gu, ''],
  [/^，+|，+(?=，|$)|[.!?\s]+$/gu, ''],
]

const SCENE_WORDINGS: Replacements = [
  [/^(?:极宽幅|大远景)(?:建立视野|建立镜头|建立画面|全景)[中里下]?的?/u, ''],
  [/^(?:professional )?(?:scene|environment) (?:reference|establishing) (?:view|image|plate)\s*[,;:]?/iu, ''],
  [/真实相机旋转/gu, '规定机位旋转'],
  [/真实\s*180\s*度反向机位/gu, '严格180度反向机位'],
  [/同一曝光/gu, '同一明暗基准'],
  [/较深景深/gu, '前中后景关系清楚'],
  [/\bphotographic exposure\b/giu, 'tonal baseline'],
  [/\bdeep depth of field\b/giu, 'clear foreground-midground-background topology'],
]

const PROP_WORDINGS: Replacements = [
  // What stands before it names the object.
  [/^(.+?)的专业器物参考展示(?=[,，])/u, '$1'],
  [/^(?:professional )?(?:prop|object) (?:reference|product) (?:display|view|image)\s*[,;:]?/iu, ''],
  [/(一[件枚个])完整可见[、,，]?\s*(?:居中放置)?的?/gu, '$1'],
  [/完整可见[、,，]?\s*(?:居中放置)?的?/gu, ''],
  [/居中放置的?/gu, ''],
  [/(?:略呈|呈|采用)?\s*正面三分之四(?:角度|视角)/gu, ''],
  [/(?:物件)?(?:完整)?(?:孤立)?(?:置于|位于|放置于|孤立于)\s*(?:纯白或)?(?:纯净)?中性(?:纯净)?背景[中上]?[,，]?/gu, ''],
  [/(?:木材|金属|铜材|铜件|布料|石材)(?:呈现?|具有)?([^,，;；。]{0,24})表面响应/gu, '$1表面特征'],
  [/旧金属反射/gu, '旧金属表面'],
  [/旧金属质感/gu, '旧金属表面特征'],
  [/分布自然(?=[且并]?便于连续识别|[,，;；。])/gu, '分布稳定'],
  [/\bnatural material response\b/giu, 'stable material identity'],
  [/\bproduct[ -]photography[ -]reflections?\b/giu, 'authored surface identity'],
]

/** Punctuated in Chinese, whatever its language. */
export function normalizeCharacterAssetIdentityFacts(text: string): string {
  return text
    .split(/[；;。\n]+|(?<=[.!?])\s+/u)
    .map((sentence) => replaceAll(listCharacterFacts(sentence).join('，'), CHARACTER_WORDINGS))
    .filter((sentence) => sentence !== '')
    .join('；')
}

export function normalizeSceneAssetIdentityFacts(text: string): string {
  return cleanNormalizedAssetFacts(replaceAll(text.trim(), SCENE_WORDINGS))
}

export function normalizePropAssetIdentityFacts(text: string): string {
  return cleanNormalizedAssetFacts(replaceAll(text.trim(), PROP_WORDINGS))
}

/** The fragment without the words that only ask for a character sheet. */
function stripCharacterAssetLayoutWrapper(fragment: string): string {
  return replaceAll(fragment.trim(), SHEET_WRAPPERS)
}

/** Mends the punctuation around removed words. */
export function cleanNormalizedAssetFacts(text: string): string {
  return text
    .replace(/^[,，;；\s]+/u, '')
    .replace(/([,，;；])(?:\s*[,，;；])+/gu, '$1')
    .replace(/\s+(?=[,，;；.。!?])/gu, '')
    .replace(/[ \t]{2,}/gu, ' ')
    .trim()
}

function listCharacterFacts(sentence: string): string[] {
  const fragments = sentence.split(/[,，]+/u).map((fragment) => stripPose(stripCharacterAssetLayoutWrapper(fragment)))
  const unwanted = [characterNegativeDirectivePattern, characterRenderingOnlyFragmentPattern, characterAssetLayoutFragmentPattern]
  return fragments.filter((fragment) => fragment !== '' && !unwanted.some((pattern) => pattern.test(fragment)))
}

function stripPose(fragment: string): string {
  const pose = /\b(?:maintaining|using|shown in)\b.*/iu.exec(fragment)
  return pose && /\b(?:pose|posture|stance)/iu.test(pose[0]) ? fragment.slice(0, pose.index).trim() : fragment
}

function replaceAll(text: string, replacements: Replacements): string {
  return replacements.reduce((result, [found, replacement]) => result.replace(found, replacement), text).trim()
}
