/*
 * Builds a block of rules from a clip's settings and sets it in front of the video prompt, so that
 * the settings win over conflicting prose. An older block is cut off first; the sections are then
 * derived from the context and the generation contract, and the remaining prompt goes last.
 * Composing again therefore replaces the block instead of stacking it, provided the old header and
 * the primary shot label are found. Recognition rests on literal wording: header beginnings, label
 * and timed clauses must match what was written into the prompts. Nothing is remembered between
 * calls.
 */
import type { ShotGenerationContract, ShotMusicMode } from '../../production/shots/shot-generation-contract'
import { describeShotSize } from '../../production/shots/shot-size'
import { resolveSpeechDelivery } from '../../production/voices/speech-mode'
import type { TextLanguage } from '../../text-language'
import { promptSection, serializePromptSections } from '../prompt-sections'
import { cleanPromptText, includesNormalized, joinPresent, section } from '../prompt-text'
import { compositionBesidesShotSize } from './shot-framing'
import { formatTimelineTime, roundClipSeconds } from '../timeline/timed-video-prompt'
import { cleanPromptTexts, type VideoPromptContext } from './video-prompt-context'
import { sectionLabels } from './video-prompt-labels'
import { styleExclusionsSection, worldStyleSection } from './world-style-section'

/** Whether a character's voice comes from an uploaded sample or from the video model. */
export type VideoVoiceMode = 'voice_reference' | 'model_native'

export interface VideoRuntime {
  context: VideoPromptContext
  durationSeconds?: number
  /**
   * Only an explicit false silences the clip; when undefined, the audio flags of the generation
   * contract decide.
   */
  generateAudio?: boolean
  /**
   * Undefined gets the same wording as 'voice_reference'.
   */
  voiceMode?: VideoVoiceMode
  generationContract: ShotGenerationContract
  aspectRatio?: string
  /**
   * Chooses the wording of the rules and also the label at which an older block is cut off.
   */
  language: TextLanguage
  /** The prompt has time ranges of its own, which the generator must follow. */
  preservesTimeline: boolean
}

/**
 * The Record makes the compiler ask for a text in each language. The `chinese ? … : …` choices
 * further down have no such check: a third language would silently get the English text there.
 */
type Wording = Readonly<Record<TextLanguage, string>>

const HEADER: Wording = {
  zh: '=== 权威运行时约束（覆盖下方冲突内容） ===',
  en: '=== AUTHORITATIVE RUNTIME CONTRACT (OVERRIDES CONFLICTING TEXT BELOW) ===',
}
/**
 * Just the part before the bracket, in both languages, so a block is recognised whichever language
 * it was written in. If the start of HEADER changes, its old beginning has to stay in this list,
 * or prompts that carry it keep their old rules.
 */
const HEADER_BEGINNINGS = ['=== 权威运行时约束', '=== AUTHORITATIVE RUNTIME CONTRACT']

/**
 * The labels for the primary shot and for the exclusions are taken from sectionLabels instead,
 * because the first one also marks where the prompt proper begins.
 */
const LABELS = {
  zh: {
    runtime: '运行参数',
    boundary: '边界',
    framing: '取景执行',
    lighting: '光影执行',
    quality: '成片质量门禁',
    space: '空间构造',
    audio: '音频',
  },
  en: {
    runtime: 'Runtime',
    boundary: 'Boundary',
    framing: 'Framing execution',
    lighting: 'Lighting execution',
    quality: 'Take quality gate',
    space: 'Spatial construction',
    audio: 'Audio',
  },
}

/**
 * withoutContractTimes finds this clause and HOLD_ENDING by their exact text. After a rewording, a
 * prompt composed with the former text would keep its "0.5–1 seconds", which could then pass for a
 * time range of the prompt.
 */
const REPRODUCE_INCOMING: Wording = {
  zh: '开场前0.5–1秒严格复现 incoming 连续性参考中的人物位置、姿态、构图和道具状态，再开始新动作',
  en: 'for the first 0.5–1 seconds, exactly reproduce the character positions, pose, composition, and prop state in the incoming continuity reference before starting the new action',
}
const HOLD_ENDING: Wording = {
  zh: '本镜动作必须明确到达上述结尾状态，最后0.5–1秒保持该姿态和道具位置稳定可读，不再开始新动作',
  en: 'the shot action must visibly reach that ending state, then hold the pose and prop positions stable and readable for the final 0.5–1 seconds without starting a new action',
}
const LIGHTING: Wording = {
  zh: '下方光影氛围是导演摘要，须落实为符合当前地点、时段、天气与已有实景灯具的物理动机光源，方向与质感明确，反差连贯，主体与背景分离。不得虚构发光体、替换本镜既有色彩意图或破坏相邻镜头的基础光。',
  en: "Treat the lighting/mood below as a director summary: realize it through a physically motivated source grounded in the current location, time of day, weather, and established practical lights, with clear direction and quality, coherent contrast, and subject separation. Never invent emitters, replace the shot's color concept, or break the adjacent shots' base light.",
}
const SPACE: Wording = {
  zh: '须严格保留主镜头与参考素材明确写出的空间拓扑、承托面与视线关系，包括内外、上下、前后景、朝向与高低。主体必须留在文字指明的表面或结构上，不得移到地面、室内或一旁，也不得凭空添加会改变调度或遮挡所需视野的墙体、道路等结构。',
  en: 'Preserve every explicit spatial topology, support surface, and line of sight stated by the primary shot and the references: inside and outside, above and below, foreground and background, orientation, and elevation. Keep each subject on the surface or structure the text names; never move it to the ground, inside, or aside, and never invent walls, roads, or other structures that alter the staging or block the requested view.',
}
const AVOID: Wording = {
  zh: '跳切、字幕、叠字、水印、logo、身份漂移、肢体错误、穿透、漂浮、闪烁、抖动。',
  en: 'jump cuts, subtitles, text overlays, watermarks, logos, identity drift, limb errors, penetration, floating, flicker, or jitter.',
}

/** Puts the rules that outrank the prompt in front of it. A prompt that carries older rules loses them. */
export function prependAuthoritativeRuntimeContract(prompt: string, runtime: VideoRuntime): string {
  const { context, generationContract, language } = runtime
  // The boundary section compares its states with this stripped text. Compared with the raw
  // prompt, a state named in the old block would count as told and be left out, although that
  // block is being removed.
  const source = stripAuthoritativeRuntimeContract(prompt, sectionLabels(language).primaryShot)
  const labels = LABELS[language]
  const hasDialogue = cleanPromptText(context.dialogueOrNarration) !== ''
  // The header claims to override the text below it and several rules speak of what stands
  // "below", so the header must stay first and the source prompt last. The lighting rule is added
  // only with a lighting mood, since it explains how to realize that summary; the spatial rule and
  // the list of things to avoid don't depend on the context.
  const sections = [
    promptSection('contract-header', 'runtime', true, HEADER[language]),
    promptSection('runtime', 'runtime', true, section(labels.runtime, compactRuntimeInstruction(runtime))),
    promptSection('boundary', 'contract', true, section(labels.boundary, compactBoundaryInstruction(generationContract, source, language))),
    promptSection('world-style', 'style', true, worldStyleSection(context.stylePrompt, language)),
    promptSection('style-exclusions', 'negative', true, styleExclusionsSection(context.styleNegativePrompt, language)),
    promptSection('framing-execution', 'contract', true, section(labels.framing, compactFramingInstruction(context, language))),
    promptSection(
      'lighting-execution',
      'contract',
      true,
      cleanPromptText(context.lightingMood) && section(labels.lighting, LIGHTING[language]),
    ),
    promptSection('take-quality-gate', 'contract', true, section(labels.quality, compactProductionQualityInstruction(context, language))),
    promptSection('spatial-construction', 'contract', true, section(labels.space, SPACE[language])),
    promptSection('audio', 'contract', true, section(labels.audio, compactAudioPolicyInstruction(runtime, hasDialogue))),
    promptSection('avoid', 'negative', true, section(sectionLabels(language).avoid, AVOID[language])),
    promptSection('source-prompt', 'content', true, source),
  ]
  // No finite maximum is passed, so length is no reason to shorten the rules or the prompt at this
  // step.
  return serializePromptSections(sections, { maxLength: Number.POSITIVE_INFINITY }).prompt
}

/** The prompt from its primary shot on when it begins with rules that were composed earlier. */
export function stripAuthoritativeRuntimeContract(prompt: string, primaryShotLabel: string): string {
  // The header has to be the very first characters. A prompt that merely quotes it further on
  // comes back unchanged.
  if (!HEADER_BEGINNINGS.some((beginning) => prompt.startsWith(beginning))) return prompt
  // Accepts an ASCII or a full-width colon and takes the first match. The label is read as a
  // pattern, so it has to be plain words. With the label "Shot", a block followed by "Shot: Ann
  // runs" leaves "Shot: Ann runs".
  const start = prompt.search(new RegExp(`${primaryShotLabel}[:：]`, 'u'))
  // Without the label there is no telling where the rules end, so the whole text is kept rather
  // than losing content.
  return start < 0 ? prompt : prompt.slice(start)
}

/** The prompt without the time ranges of our own rules, which don't make it a timed one. */
export function withoutContractTimes(prompt: string): string {
  // Removes both clauses in both languages, whatever language the prompt is in. The separators
  // around them stay, so the result suits a search for time ranges better than a reader.
  return [REPRODUCE_INCOMING, HOLD_ENDING].flatMap(({ zh, en }) => [zh, en]).reduce((text, clause) => text.replaceAll(clause, ''), prompt)
}

function compactRuntimeInstruction({ durationSeconds, aspectRatio, preservesTimeline, language }: VideoRuntime): string {
  const chinese = language === 'zh'
  // An undefined result drops the duration from the line; the aspect ratio and the execution rule
  // don't depend on it.
  const seconds = roundClipSeconds(durationSeconds)
  const duration = seconds === undefined ? '' : `${formatTimelineTime(seconds)}${chinese ? '秒' : 's'}`
  // A prompt with time ranges may hold several actions and camera moves. Asking it for one main
  // action with one camera plan would contradict them, so the two rules exclude each other.
  const execution = preservesTimeline
    ? chinese
      ? '逐段执行原有时间范围，顺序和结尾不变'
      : 'execute every original time range in order and preserve the ending'
    : chinese
      ? '只完成本镜主要动作，使用一套连续运镜并稳定结束'
      : "complete only this shot's main action with one continuous camera plan and a stable ending"
  return `${joinPresent([joinPresent([duration, cleanPromptText(aspectRatio)], ' · '), execution], '；')}。`
}

/** How the clip joins its neighbours. A state that the prompt tells already isn't repeated. */
function compactBoundaryInstruction(contract: ShotGenerationContract, prompt: string, language: TextLanguage): string {
  const chinese = language === 'zh'
  const incoming = cleanPromptText(contract.continuity.incomingState)
  const outgoing = cleanPromptText(contract.continuity.outgoingState)
  // A state counts as told when the prompt contains it after normalization; an empty state is
  // never written out.
  const untold = (state: string) => state !== '' && !includesNormalized(prompt, state)
  // Reproducing the incoming reference is asked of sequential shots only. The hold clause needs
  // just an outgoing state, even one that the prompt tells already: a non-sequential shot whose
  // ending is in the prompt gets the hold clause alone, and one whose ending "door open" is
  // missing there gets "ending=door open; " before it.
  return joinPresent(
    [
      contract.dependency === 'sequential' ? REPRODUCE_INCOMING[language] : '',
      untold(incoming) ? `${chinese ? '开场=' : 'opening='}${incoming}` : '',
      untold(outgoing) ? `${chinese ? '结尾=' : 'ending='}${outgoing}` : '',
      outgoing && HOLD_ENDING[language],
    ],
    chinese ? '；' : '; ',
  )
}

function compactFramingInstruction(context: VideoPromptContext, language: TextLanguage): string {
  const chinese = language === 'zh'
  const shotSize = cleanPromptText(context.shotSize)
  const cameraAngle = cleanPromptText(context.cameraAngle)
  // Without this exit, the closing sentence would declare a framing authoritative where none was
  // given.
  if (joinPresent([shotSize, cameraAngle, cleanPromptText(context.composition)], '') === '') return ''
  // A composition equal to the normalized shot size adds nothing to the size and is dropped.
  const composition = compositionBesidesShotSize(context.composition, shotSize)
  return joinPresent(
    [
      shotSize && `${chinese ? '景别：' : 'Shot size: '}${describeShotSize(shotSize, language)}`,
      cameraAngle && `${chinese ? '机位角度：' : 'Camera position: '}${cameraAngle}`,
      composition && `${chinese ? '构图：' : 'Composition: '}${composition}`,
      chinese
        ? '取景以本条为准；除运镜文字明确要求外，不得改变景别层级、切换机位或重新构图。'
        : 'This framing is authoritative; do not change the shot-size tier, switch camera position, or recompose unless the camera-movement text explicitly requires it.',
    ],
    chinese ? '；' : '; ',
  )
}

/** What a take is judged by. Only a speech mode that was chosen asks for moving lips. */
function compactProductionQualityInstruction(context: VideoPromptContext, language: TextLanguage): string {
  const chinese = language === 'zh'
  const bareNames = cleanPromptTexts(context.expectedCharacterNames).map((name) => name.replace(/^[@＠]/u, ''))
  const names = cleanPromptTexts(bareNames).map((name) => `@${name}`)
  const blocking = cleanPromptText(context.spatialBlocking)
  const constraints = cleanPromptTexts(context.physicalConstraints).join(chinese ? '；' : '; ')
  const acceptance = cleanPromptText(context.acceptanceCriteria)
  // The chosen mode must be 'dialogue', there must be lines, and the lines must still resolve to
  // on-screen dialogue. An undefined mode therefore asks for no lip sync, even when lines exist.
  const speaksOnScreen =
    context.speechMode === 'dialogue' &&
    cleanPromptText(context.dialogueOrNarration) !== '' &&
    resolveSpeechDelivery(context.speechMode, context.dialogueOrNarration) === 'dialogue'
  // The sentence on anatomy is fixed and doesn't justify a section by itself, so a shot without
  // names, blocking, constraints, criteria or visible speech gets none.
  if (names.length === 0 && !blocking && !constraints && !acceptance && !speaksOnScreen) return ''
  const parts = chinese
    ? [
        names.length > 0 && `人物存在：${names.join('、')} 必须作为互不合并的独立人物持续可辨；不得漏人、换人、复制、融合或无因消失。`,
        blocking && `空间关系：严格保持 ${blocking}；人物与场景接触、尺度、距离、朝向和视线必须前后一致。`,
        speaksOnScreen && '口型：只有当前画面内的说话者张口，逐句自然同步；旁人闭口，不得错配说话人。',
        '肢体与物理：手指、四肢、面部和持物结构在运动中保持完整，接触有支撑、动作有因果，不穿透、不漂浮、不突然增减。',
        constraints && `本镜还必须满足：${constraints}。`,
        acceptance && `验收：${acceptance}`,
      ]
    : [
        names.length > 0 &&
          `Subject presence: ${names.join(', ')} must remain distinct, recognizable people; never omit, replace, duplicate, merge, or make one disappear without cause.`,
        blocking &&
          `Spatial relationship: preserve ${blocking}; keep contact, scale, distance, facing, and eyelines consistent with the scene.`,
        speaksOnScreen &&
          'Lip sync: only the visible current speaker moves their mouth, synchronized naturally line by line; all non-speakers keep their mouths closed.',
        'Anatomy and physics: keep fingers, limbs, faces, and held props structurally complete throughout motion; every contact is supported and every action causal, with no penetration, floating, or sudden additions/removals.',
        constraints && `Also satisfy: ${constraints}.`,
        acceptance && `Acceptance: ${acceptance}`,
      ]
  // Conditions that don't hold leave false or an empty string in the list; the filter keeps them
  // out of the text.
  return parts.filter(Boolean).join(' ')
}

function compactAudioPolicyInstruction(
  { generationContract: { audio }, generateAudio, voiceMode, language }: VideoRuntime,
  hasDialogue: boolean,
): string {
  const chinese = language === 'zh'
  if (generateAudio === false) return chinese ? '不生成音频。' : 'No generated audio.'
  // Permission in the contract isn't enough: without lines, the guard against invented dialogue
  // applies instead.
  const speaks = audio.speech && hasDialogue
  const sounds = [
    speaks && (chinese ? '同步提示词中的人声' : 'prompted synchronized speech'),
    audio.ambience && (chinese ? '环境声' : 'ambience'),
    audio.foley && (chinese ? '拟音' : 'foley'),
    audio.music === 'native' && (chinese ? '提示词指定的镜头内音乐' : 'explicitly prompted in-scene music'),
  ].filter(Boolean)
  const guards = [
    speaks ? describeVoiceSource(voiceMode, chinese) : chinese ? '不自行添加对白' : 'do not invent dialogue',
    describeMusicGuard(audio.music, chinese),
  ]
  // With ambience alone, no speech and no native music, the English text is "Generate ambience; do
  // not invent dialogue; no music." With no sound left it begins "Generate no native sound", and
  // the guards still follow.
  return chinese
    ? `${sounds.length > 0 ? `生成${sounds.join('、')}` : '不生成原生声音'}；${guards.join('；')}。`
    : `${sounds.length > 0 ? `Generate ${sounds.join(', ')}` : 'Generate no native sound'}; ${guards.join('; ')}.`
}

function describeVoiceSource(voiceMode: VideoVoiceMode | undefined, chinese: boolean): string {
  if (voiceMode === 'model_native') {
    return chinese
      ? '不使用外部音色样本，由模型根据角色身份、年龄、性别、情绪和对白直接生成自然声音'
      : 'use no external voice sample; generate a natural voice directly from character identity, age, gender, emotion, and dialogue'
  }
  // Worded as a condition, so it also holds for a clip that was given no sample.
  return chinese ? '有匹配角色音色参考时严格沿用' : 'strictly follow a matching character voice reference when supplied'
}

function describeMusicGuard(music: ShotMusicMode, chinese: boolean): string {
  if (music === 'native') return chinese ? '仅按提示词生成镜头内音乐' : 'music only when explicitly prompted'
  // Every mode other than 'native' ends up here, so a new music mode would forbid music until it
  // gets a case of its own.
  return chinese ? '无音乐' : 'no music'
}
