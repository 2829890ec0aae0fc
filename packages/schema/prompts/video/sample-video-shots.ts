/*
 * Supplies fixed sample data in Chinese or English: a script with its shot link, and a list of
 * references. The language picks one set of texts, which is handed to the builders; each shot then
 * passes through createShot, which adds defaults and synchronizes the director plan. The parts are
 * tied together by repeated values rather than by checks: shot ids follow from the index, the link
 * names two of those ids, and the same text serves as the end of one shot and the start of the
 * next. Changing one of these values means changing its counterparts.
 */
import { synchronizeGeneratedScriptShotDirectorPlan } from '../../production/director-plan'
import { createDefaultShotGenerationContract } from '../../production/shots/shot-generation-contract'
import type { GeneratedScriptShotLink } from '../../production/shots/shot-link-record'
import type { GeneratedScript, GeneratedScriptShot, GeneratedScriptTimelineSegment } from '../../production/generated-script'
import type { TextLanguage } from '../../text-language'
import type { VideoPromptReference } from './video-reference-bindings'

/**
 * For tests and measures: a script of three shots as writers leave it. The first is a dialogue of two cuts, the second a
 * silent landscape, the third continues the second.
 */
export function createSampleVideoScript(language: TextLanguage): GeneratedScript {
  const texts = TEXTS[language]
  const shots = [createDialogue(texts), createLandscape(texts), createContinuedShot(texts)]
  // The lists of characters, scenes and props are empty, so people and places occur only in the
  // texts of the shots. The single link joins shots 2 and 3; nothing links shot 1 to shot 2.
  return { title: texts.title, summary: texts.summary, characters: [], scenes: [], props: [], shots, shotLinks: [createLink(texts)] }
}

/** For tests: one reference of every kind. */
export function createSampleReferences(language: TextLanguage): VideoPromptReference[] {
  const texts = TEXTS[language]
  // The character sheet and the audio entry share the worldEntityId 'woman', which ties the voice
  // to the person. The letter comes twice, as a prop reference with a mention and as an asset with
  // only a label. Some entries have no name at all and can be told apart only by kind, role or
  // medium. The voice profile name is the same Chinese text in both languages.
  return [
    {
      sourceKind: 'world-reference:character_sheet',
      referenceName: texts.woman,
      mentionText: `@${texts.woman}`,
      worldEntityId: 'woman',
      performanceSummary: texts.womanTraits,
    },
    { sourceKind: 'world-reference:scene_ref', referenceName: texts.place, mentionText: `@${texts.place}` },
    { sourceKind: 'world-reference:prop_ref', referenceName: texts.letter, mentionText: `@${texts.letter}` },
    { referenceRole: 'style', label: texts.style },
    { sourceKind: 'storyboard_board', mediaKind: 'image' },
    { referenceRole: 'motion', sourceKind: 'director_stage_preview', mediaKind: 'video' },
    { sourceKind: 'director_stage_capture' },
    { sourceKind: 'continuity_anchor', continuityBoundary: 'incoming' },
    { referenceRole: 'asset', label: texts.letter },
    {
      mediaKind: 'audio',
      speakerName: texts.woman,
      worldEntityId: 'woman',
      voiceProfileName: '沈砚秋',
      voiceGender: 'female',
    },
  ]
}

/**
 * Taken from the Chinese set and required by the builders, so an English set that lacks one of its
 * keys fails to compile where it is passed on.
 */
type SampleTexts = (typeof TEXTS)['zh']

/**
 * Several texts serve more than one place: `open` closes shot 2, opens shot 3 and anchors the
 * link, while `carry` is both the prop continuity of shot 3 and the state bridge. The names are
 * also written out inside the sentences and lines, so renaming a person means editing those too.
 */
const TEXTS = {
  zh: {
    title: '潮汐来信',
    summary: '苏晚在海边老宅等到了一封迟来十年的信。',
    woman: '苏晚',
    man: '老陈',
    place: '海边老宅',
    letter: '旧信',
    style: '胶片质感',
    womanTraits: '三十岁，短发，灰色风衣',
    openingCut: '老陈把旧信推过木桌，苏晚没有伸手。',
    answerCut: '苏晚抬头看向老陈，手指按住信封一角。',
    manLine: '老陈（低声）：“他走之前，托我交给你。”',
    womanLine: '苏晚（克制）：“十年了，你才说？”',
    blocking: '老陈坐在桌左，苏晚坐在桌右',
    composition: '两人分据画面两侧，旧信居中',
    push: '起点：桌面平视；路径与速度：缓慢推近30厘米；终点：中近景；焦点：苏晚',
    locked: '固定机位，50mm镜头，焦点始终锁定苏晚',
    angle: '平视',
    lamp: '煤油灯暖光从桌左照来，窗外冷蓝',
    waves: '远处海浪，信封擦过木桌',
    landscape: '退潮后的海滩空无一人，海边老宅的灯在雾里亮着。',
    landscapeLight: '黎明前的冷蓝雾光',
    drift: '缓慢横移',
    lit: '老宅的灯亮着，门关着',
    open: '老宅的门开了一半，苏晚站在门内',
    walk: '苏晚推开门，拿着旧信走向海边。',
    follow: '跟随苏晚平稳后退',
    shore: '苏晚停在水边，旧信握在右手',
    carry: '旧信始终在右手',
    relief: '由迟疑到坚定',
    decision: '苏晚决定带着信离开',
    doorOpens: '门继续打开，苏晚迈出右脚',
  },
  en: {
    title: 'Letters from the Tide',
    summary: 'In an old house by the sea, Mara receives a letter that is ten years late.',
    woman: 'Mara',
    man: 'Old Tom',
    place: 'Tide House',
    letter: 'the letter',
    style: 'film texture',
    womanTraits: 'thirty, short hair, gray trench coat',
    openingCut: 'Old Tom slides the letter across the wooden table; Mara does not reach for it.',
    answerCut: 'Mara looks up at Old Tom and pins one corner of the envelope with a finger.',
    manLine: 'Old Tom (low): "He asked me to give you this before he left."',
    womanLine: 'Mara (holding back): "Ten years, and you don\'t tell me until now?"',
    blocking: 'Old Tom sits left of the table, Mara right',
    composition: 'one on each side of the frame, the letter between them',
    push: 'Start: level with the table; Path and speed: slow push-in of 30 cm; End: medium close-up; Focus: Mara',
    locked: 'locked camera, 50 mm lens, focus remains locked on Mara',
    angle: 'eye level',
    lamp: 'warm oil lamp from the left, cold blue window',
    waves: 'distant surf, paper sliding over wood',
    landscape: 'The beach lies empty after the tide; the lights of Tide House glow in the fog.',
    landscapeLight: 'cold blue fog before dawn',
    drift: 'slow lateral drift',
    lit: 'the house is lit, its door closed',
    open: 'the door stands half open with Mara inside',
    walk: 'Mara pushes the door open and carries the letter toward the sea.',
    follow: 'steady backward track ahead of Mara',
    shore: 'Mara stands at the water, the letter in her right hand',
    carry: 'the letter stays in her right hand',
    relief: 'from hesitation to resolve',
    decision: 'Mara decides to leave with the letter',
    doorOpens: 'the door keeps opening as Mara steps out, right foot first',
  },
}

function createLink(texts: SampleTexts): GeneratedScriptShotLink {
  // Both ids are literals and must match the `shot-${index}` that createShot builds.
  // 'previous_last_frame' goes with shot 3, which is sequential and generated from a first frame.
  // The visual bridge is left empty while the other bridges have text.
  return {
    id: 'link',
    fromShotId: 'shot-2',
    toShotId: 'shot-3',
    narrativeBridge: texts.decision,
    actionBridge: texts.doorOpens,
    stateBridge: texts.carry,
    visualBridge: '',
    audioBridge: texts.waves,
    transition: { type: 'match_cut', motif: texts.place },
    referenceMode: 'previous_last_frame',
    continuityAnchor: texts.open,
    status: 'ready',
  }
}

function createShot(fields: Partial<GeneratedScriptShot> & { index: number; visualDescription: string }): GeneratedScriptShot {
  // The fields are spread last so that a caller's value beats the default: the landscape's '大远景'
  // replaces '中景'. A key passed as undefined would erase its default as well. Synchronizing comes
  // after the merge because it has to see the caller's plan and segments.
  return synchronizeGeneratedScriptShotDirectorPlan({
    id: `shot-${fields.index}`,
    durationSeconds: 6,
    shotSize: '中景',
    lightingMood: '',
    cameraMotion: '',
    referencedAssetIds: [],
    finalPromptSource: 'generated',
    ...fields,
  })
}

function createDialogue(texts: SampleTexts): GeneratedScriptShot {
  // Defaults describe the first cut, from 0 to 3.5 seconds. Both cuts keep the same source shot,
  // location, blocking, light and sound unless a field is overridden.
  const segment = (fields: Partial<GeneratedScriptTimelineSegment>): GeneratedScriptTimelineSegment => ({
    sourceShotId: 'row',
    sourceShotIndex: 1,
    startSeconds: 0,
    endSeconds: 3.5,
    durationSeconds: 3.5,
    viewpointType: 'objective',
    visualMode: 'main',
    visualDescription: texts.openingCut,
    shotSize: '中景',
    cameraAngle: texts.angle,
    cameraMotion: texts.push,
    directorPlan: { sceneLocation: texts.place, blocking: texts.blocking, composition: texts.composition },
    lightingMood: texts.lamp,
    speechMode: 'dialogue',
    soundEffect: texts.waves,
    ...fields,
  })
  // The times are written by hand, not computed: the second cut starts where the first ends, and
  // 3.5 + 2.5 gives the 6 seconds that createShot sets for the shot. Start, end and duration have
  // to be changed together.
  const timelineSegments = [
    segment({ dialogueOrNarration: texts.manLine, speakerName: texts.man }),
    segment({
      startSeconds: 3.5,
      endSeconds: 6,
      durationSeconds: 2.5,
      viewpointType: 'over_shoulder',
      viewpointCharacterName: texts.man,
      visualDescription: texts.answerCut,
      shotSize: '近景',
      cameraMotion: texts.locked,
      dialogueOrNarration: texts.womanLine,
      speakerName: texts.woman,
      transitionIn: { type: 'match_cut', motif: texts.letter },
    }),
  ]
  // Lines, speakers, light and camera movement are passed in the segments only. The shot itself
  // gets an empty light and camera movement from the defaults, and the description of its first
  // cut.
  return createShot({ index: 1, visualDescription: texts.openingCut, speechMode: 'dialogue', timelineSegments })
}

function createLandscape(texts: SampleTexts): GeneratedScriptShot {
  // The frames differ on purpose of the action: the door is closed at the start and half open at
  // the end, which is the state shot 3 begins with.
  return createShot({
    index: 2,
    visualDescription: texts.landscape,
    shotSize: '大远景',
    lightingMood: texts.landscapeLight,
    cameraMotion: texts.drift,
    soundEffect: texts.waves,
    speechMode: 'none',
    directorPlan: { sceneLocation: texts.place, openingFrame: texts.lit, closingFrame: texts.open },
  })
}

function createContinuedShot(texts: SampleTexts): GeneratedScriptShot {
  // Opens with the very text that closes shot 2. The dependency is set after the default contract
  // is spread, or the default could overwrite 'sequential'. Unlike shot 2, this one passes no
  // scene location and no sound effect.
  return createShot({
    index: 3,
    visualDescription: texts.walk,
    shotSize: '全景',
    lightingMood: texts.landscapeLight,
    cameraMotion: texts.follow,
    emotionChange: texts.relief,
    speechMode: 'none',
    directorPlan: { openingFrame: texts.open, closingFrame: texts.shore, propContinuity: texts.carry, generationMode: 'first_frame_i2v' },
    generationContract: { ...createDefaultShotGenerationContract({ hasSpeech: false }), dependency: 'sequential' },
  })
}
