/*
 * Writes the instructions by which a text model gathers storyboard shots into generation units, in
 * Chinese or in English. The locale picks one of two line writers; both get the same shot count,
 * formatted running time and limits, and their lines are joined into one text. The two have to
 * stay in step, rule by rule and field by field. The field names they spell out are those that the
 * plan reader looks up, so renaming one here alone would lose its values without an error.
 */
import type { TextLanguage } from '../../text-language'
import { formatTime } from '../../prompts/writing/segment-summary'
import type { ScriptShotGroupingCapabilities } from './shot-grouping-capabilities'

/** Asks a text model to gather storyboard rows into generation units. */
export function createScriptShotGroupingPrompt(
  locale: TextLanguage,
  shotCount: number,
  editorialSeconds: number,
  capabilities: ScriptShotGroupingCapabilities,
): string {
  // Any locale other than 'zh' gets the English text.
  const lines = locale === 'zh' ? writeChineseLines : writeEnglishLines
  return lines(shotCount, formatTime(editorialSeconds), capabilities).join('\n')
}

/**
 * Without a model name its sentence falls away, and without a segment limit the rule says that the
 * number of shots is free. The limit is tested for truth, so 0 would read as no limit too;
 * `normalizeGroupingCapabilities` prevents that by raising it to 1 at least.
 */
function writeChineseLines(
  shotCount: number,
  seconds: string,
  { modelName, maxDurationSeconds, recommendedDurationSeconds, maxSegments }: ScriptShotGroupingCapabilities,
): string[] {
  // Rule 1 isn't mere advice: `normalizeScriptShotGroupingPlan` throws when a shot is missing,
  // repeated or out of order. The limits in rule 2 are only told to the model here, not enforced.
  return [
    `下面是一份已定稿的分镜表，共 ${shotCount} 镜，成片总长 ${seconds} 秒。请以导演兼剪辑的眼光，把相邻的镜头编成一组组视频生成单元：每组由视频模型一次生成，组内镜头按原顺序连续播放。`,
    '',
    '分组规则',
    '1. 每个 [SHOT_nnnn] 必须出现且只出现一次，顺序与原表完全一致；不得遗漏、重复、调换、合并或新增镜头。',
    `2. ${modelName ? `所用视频模型为 ${modelName}。` : ''}每组各镜 durationSeconds 之和不得超过 ${maxDurationSeconds} 秒，以 ${recommendedDurationSeconds} 秒左右为宜；${maxSegments ? `每组最多 ${maxSegments} 镜。` : '每组镜头数不限。'}`,
    '3. 同一场景、同一时间、动作或对话一气呵成的镜头编为一组；换场、跳时、情绪转折或光线突变处断开。不要为凑时长硬拼，单镜也可以自成一组。',
    '4. 不要把一句台词、一组问答或一个完整动作拆到两组里。',
    '',
    '逐镜标注',
    '- sourceShotIndex：[SHOT_nnnn] 中的编号。',
    '- viewpointType：objective（客观）、character_pov（角色主观）、over_shoulder（过肩）、omniscient（全知）或 insert（插入）；属于某个角色的视角时，用 viewpointCharacterName 写明角色名。',
    '- visualMode：main（主画面）、insert（插入镜头）、cutaway（切出画面）、picture_in_picture（画中画）、split_screen（分屏）、flashback（闪回）或 overlay（叠加画面）。',
    '- speechMode：dialogue（画内对白）、inner_narration（内心旁白）、narration（旁白）、offscreen_dialogue（画外音）或 none（无人说话）；speakerName 写说话者。',
    '- spokenContent 与 soundContent：分别是这一镜里说出来的话（连同原文中的说话者和语气）和听得见的声音，只能从该镜原文逐字摘取，不得改写、翻译或补写；没有就留空。',
    '- cameraAngle、shotSize、cameraMotion：沿用原表；原表没写的，按画面内容补上最朴素的拍法。',
    '- transitionIn：进入这一镜的转场，type 为 cut、match_cut、dissolve、whip_pan 或 fade，默认 cut；借某个画面元素衔接时，写在 motif 里。',
    '- continuityCarry：从上一镜带进来的可见状态，如人物位置、朝向、服装、手中道具和光线。',
    '',
    '每组用 reason 一句话说明为什么在这里起止。',
  ]
}

/**
 * For limits of 15 and 12 seconds and 4 segments without a model name, rule 2 begins with "The
 * durationSeconds of a unit add up to 15 seconds at most; aim for about 12" and ends with "A unit
 * holds at most 4 shots."
 */
function writeEnglishLines(
  shotCount: number,
  seconds: string,
  { modelName, maxDurationSeconds, recommendedDurationSeconds, maxSegments }: ScriptShotGroupingCapabilities,
): string[] {
  // The names in these lines refer to two texts: `[SHOT_nnnn]` and `durationSeconds` stand in the
  // storyboard blocks that the model reads, while `sourceShotIndex` and the fields after it belong
  // to its answer.
  return [
    `Below is a locked storyboard of ${shotCount} shots that runs ${seconds} seconds in the cut. Read it as its director and editor, and gather neighbouring shots into generation units: the video model makes each unit in one take, and its shots play back to back in their order.`,
    '',
    'Grouping',
    '1. Every [SHOT_nnnn] appears exactly once and in the given order. Never drop, repeat, swap, merge or invent a shot.',
    `2. ${modelName ? `The video model is ${modelName}. ` : ''}The durationSeconds of a unit add up to ${maxDurationSeconds} seconds at most; aim for about ${recommendedDurationSeconds}. ${maxSegments ? `A unit holds at most ${maxSegments} shots.` : 'A unit may hold any number of shots.'}`,
    '3. Keep shots together that share a place and a moment and carry one action or exchange through. Break where the scene changes, time jumps, the mood turns or the light changes abruptly. Never pad a unit to reach a length: a single shot may stand alone.',
    '4. Never split a line, a question from its answer, or one complete action between two units.',
    '',
    'For every shot',
    '- sourceShotIndex: the number in [SHOT_nnnn].',
    "- viewpointType: objective, character_pov, over_shoulder, omniscient or insert; when the view is a character's, name the character in viewpointCharacterName.",
    '- visualMode: main, insert, cutaway, picture_in_picture, split_screen, flashback or overlay.',
    '- speechMode: dialogue (spoken on screen), inner_narration, narration, offscreen_dialogue or none; speakerName is who speaks.',
    "- spokenContent and soundContent: the lines that are spoken, with their speakers and delivery, and the sounds that are heard in this shot, copied word for word from the shot's own text. Never rephrase, translate or add; leave them empty when there are none.",
    '- cameraAngle, shotSize and cameraMotion: as the storyboard has them; where it says nothing, the plainest way to cover the action.',
    '- transitionIn: how the shot is entered, with the type cut, match_cut, dissolve, whip_pan or fade (cut by default); name the picture element that carries it in motif.',
    '- continuityCarry: the visible state brought over from the shot before, such as position, facing, wardrobe, props in hand and light.',
    '',
    'Give each unit a reason: one sentence on why it begins and ends there.',
  ]
}
