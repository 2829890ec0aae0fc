/*
 * Runs short scripted lines through the speaker resolvers and compares the entity ids that come
 * out with those expected. Most cases are rows of a table: a cast, a line of speech and perhaps a
 * speech mode go in, and the order of speakers counts in the result. The first tables resolve bare
 * text, the later ones whole shots and merged units, where the clip's own cast and the speakers
 * named beside its segments also decide. The last tests cover lines changed by a user's prompt and
 * the audit of a script's assets. The sample characters at the top are constants shared between
 * tests, so a new alias there can change the outcome of several.
 */
import { describe, expect, test } from 'vitest'
import type { ScriptSpeechMode } from '../../production/voices/speech-mode'
import {
  detectMissingSpeakerAssets,
  detectOrphanScriptAssets,
  resolveScriptDialogueSpeakers,
  resolveScriptShotSpeakers,
  resolveVideoSpeakers,
} from './dialogue-speakers'
import { createSampleAsset } from '../assets/sample-assets'
import { createRainNightScript, createSampleScript, createSampleShot } from '../sample-scripts'
import { mergeGeneratedScriptShots } from '../shots/shot-merging'

/**
 * The alias 旁白 is a trap: the label "旁白" is tested as narration before candidates are looked up,
 * so it does not reach her. "内心旁白" is nobody's name or alias here and reaches her through the
 * search for the script's narrator character.
 */
const lin = createSampleAsset({ id: 'lin', name: '林夏', aliases: ['小夏', '旁白', '我'], promotedEntityId: 'entity-lin' })
/**
 * Without a promotedEntityId his entity comes from worldMatch, the second choice of the resolver.
 * He shares 老人 with the guest, and as they are two persons that label stays unresolved.
 */
const chen = createSampleAsset({ id: 'chen', name: '陈伯', aliases: ['老人'], worldMatch: { entityId: 'entity-chen', confidence: 0.9 } })
/**
 * No entity is given, so he is found but cannot speak. "Guest" finds him because the note in
 * brackets is dropped from his name too, and the unresolved entry then shows his full name instead
 * of the label.
 */
const guest = createSampleAsset({ id: 'guest', name: 'Guest (masked)', aliases: ['老人'] })
const characters = [lin, chen, guest]

describe('a line is spoken by', () => {
  const cases: {
    name: string
    speech: string
    /**
     * Left out, the resolver infers the mode from the text. In narration mode a label without a
     * character, such as 说书人, lands in narrationLabels; in dialogue it would be unresolved.
     */
    mode?: ScriptSpeechMode
    speakers?: string[]
    unresolved?: string[]
    narration?: string[]
  }[] = [
    { name: 'the character whose name stands before it', speech: '陈伯：孩子，让我避避雨。', speakers: ['entity-chen'] },
    { name: 'one character under all their names', speech: '林夏：谁？\n小夏（低声）：谁在那里？', speakers: ['entity-lin'] },
    { name: 'a character who is said to speak', speech: '陈伯低声说：开门。', speakers: ['entity-chen'] },
    {
      name: 'the character whose name stands before a Japanese quotation',
      speech: '林夏（小声）「誰？」\n陈伯「私だ」',
      speakers: ['entity-lin', 'entity-chen'],
    },
    { name: 'nobody whom the script lacks, where no colon marks a speaker', speech: '低声说「走」' },
    { name: 'nobody when two characters share the label', speech: '老人：开门。', unresolved: ['老人'] },
    { name: 'nobody while no world knows the character', speech: 'Guest: Open up.', unresolved: ['Guest (masked)'] },
    { name: 'the voice that tells the story, whoever has its label as an alias', speech: '旁白：那一夜。', narration: ['旁白'] },
    { name: 'the narrator as a person', speech: '内心旁白：我不该来。', speakers: ['entity-lin'] },
    { name: 'the character who tells the story', speech: '陈伯（旁白）：那一夜。', mode: 'narration', speakers: ['entity-chen'] },
    { name: 'the character whose name stands behind the narration', speech: '旁白（陈伯，低声）：那一夜。', speakers: ['entity-chen'] },
    { name: 'the voice that tells the story in some manner', speech: '旁白（低声）：那一夜。', narration: ['旁白'] },
    { name: 'nobody of the story when somebody else tells it', speech: '说书人：那一夜。', mode: 'narration', narration: ['说书人'] },
    { name: 'nobody where there is no speech', speech: '陈伯：那一夜。', mode: 'none' },
  ]
  // A list that a row omits is expected to be empty, so each row also proves that its label did
  // not turn up in one of the other lists.
  for (const { name, speech, mode, speakers = [], unresolved = [], narration = [] } of cases) {
    test(name, () => {
      const { speakingCharacters, ...labels } = resolveScriptDialogueSpeakers({ characters }, speech, mode)
      expect(speakingCharacters.map(({ entityId }) => entityId)).toEqual(speakers)
      expect(labels).toEqual({ unresolvedSpeakerLabels: unresolved, narrationLabels: narration })
    })
  }
})

/**
 * Id, name and entity are one string, so expected speakers can be written as names. Without the
 * flag the spread adds no key, and a character merely called Narrator gets no narrator's voice.
 */
const named = (name: string, isVoicedNarrator?: boolean) =>
  createSampleAsset({ id: name, name, promotedEntityId: name, ...(isVoicedNarrator && { isVoicedNarrator }) })
/**
 * With both in the cast, a narration label has to equal one of their names: 旁白 finds the second,
 * ナレーション finds neither. With one narrator alone, ナレーション falls back to that one.
 */
const [narrator, reader] = [named('Narrator', true), named('旁白', true)]

// Text without a label counts as told by the narrator if the mode is narration and it has spoken
// words. So '"It rained."' finds the Narrator, while the empty text finds nobody.
test.each<{ cast: (typeof narrator)[]; speech: string; mode?: ScriptSpeechMode; speakers: string[] }>([
  { cast: [narrator], speech: 'Narrator (dry): "It rained."', speakers: ['Narrator'] },
  { cast: [narrator], speech: 'ナレーション：「雨だった。」', speakers: ['Narrator'] },
  { cast: [narrator], speech: '"It rained."', mode: 'narration', speakers: ['Narrator'] },
  { cast: [narrator], speech: 'Pip（narration）「I was six.」', mode: 'narration', speakers: [] },
  { cast: [narrator], speech: '', mode: 'narration', speakers: [] },
  { cast: [narrator, reader], speech: '旁白：那一夜。', speakers: ['旁白'] },
  { cast: [narrator, reader], speech: 'ナレーション：「雨だった。」', speakers: [] },
  { cast: [named('Narrator')], speech: 'Narrator: "It rained."', speakers: [] },
])('a narrator whose voice somebody has chosen speaks as the narrator: $speech', ({ cast, speech, mode, speakers }) => {
  const { speakingCharacters } = resolveScriptDialogueSpeakers({ characters: [chen, ...cast] }, speech, mode)
  expect(speakingCharacters.map(({ entityId }) => entityId)).toEqual(speakers)
})

test('the segments of a unit name their speakers beside the line', () => {
  const annotations = [1, 2, 3].map((sourceShotIndex) => ({ sourceShotIndex, speakerName: '陈伯', speechMode: 'dialogue' as const }))
  const unit = mergeGeneratedScriptShots(createRainNightScript().shots, annotations)?.shot
  // This also fails if merging gave no unit, as undefined matches no object.
  expect(unit?.timelineSegments?.[1]).toMatchObject({ speakerName: '陈伯' })
  const speakers = unit && resolveScriptShotSpeakers({ characters }, unit).speakingCharacters
  // Segments are resolved one by one and then merged by entity, so he has one entry however many
  // of them he speaks in.
  expect(speakers).toEqual([{ entityId: 'entity-chen', name: '陈伯', scriptAssetId: 'chen' }])
})

describe('a chapter that has only a new look of somebody calls them by their name', () => {
  // An empty persona leaves the key out altogether, which is how 美咲（喪服） comes without one.
  const look = (name: string, persona: string, aliases: string[] = []) =>
    createSampleAsset({ id: name, name, aliases, promotedEntityId: name, ...(persona && { persona }) })
  // The clip's required name decides along with the label. By default it is the speaker, while
  // passing "Aldric" for a line of The King makes the row list somebody else.
  const line = (dialogueOrNarration: string, speechMode: ScriptSpeechMode = 'dialogue', listed?: string) => {
    // Takes what stands before the first ASCII colon or opening bracket: 'Wick (thin): "Home."'
    // gives "Wick ", hence the trim below.
    const [speaker = ''] = /^[^:(（]+/u.exec(dialogueOrNarration) ?? []
    return createSampleShot({ index: 1, dialogueOrNarration, speechMode, requiredAssetNames: [listed ?? speaker.trim()] })
  }
  // The same name in front of a line gives no speaker here, as the teller is grown up and the cast
  // has the child alone. Wick·scar in narration mode does speak, since that look states no other
  // age.
  const telling = line('Pip: "I was six."', 'narration')
  const pip = look('Pip·child', 'Pip')
  // A row without a speaker expects nobody to be found.
  const cases: { name: string; cast: (typeof pip)[]; listed?: string[]; rows: (typeof telling)[]; speaker?: string }[] = [
    {
      name: 'in front of a line',
      cast: [look('Wick·new moustache', 'Wick')],
      rows: [line('Wick (thin): "Home."')],
      speaker: 'Wick·new moustache',
    },
    {
      name: 'also as a grown-up who tells the story',
      cast: [look('Wick·scar', 'Wick')],
      rows: [line('Wick: "I left."', 'narration')],
      speaker: 'Wick·scar',
    },
    {
      name: 'unless somebody else goes by it',
      cast: [look('The King·exile', 'The King'), look('Karl', 'Karl', ['The King'])],
      rows: [line('The King: "Rise."')],
      speaker: 'Karl',
    },
    {
      name: 'as does whoever has that name with a note',
      cast: [look('Jan (father)·shaved', 'Jan (father)'), look('Jan', 'Jan')],
      rows: [line('Jan: "Who are you?"')],
      speaker: 'Jan',
    },
    {
      name: 'where the clip shows two of their looks',
      cast: [look('美咲（喪服）', ''), look('美咲', '美咲')],
      rows: [line('美咲（小声）：「母さん」')],
      speaker: '美咲',
    },
    {
      name: 'and calls a look by its whole name',
      cast: [look('美咲', '美咲'), look('美咲（喪服）', '')],
      rows: [line('美咲（喪服）：「母さん」')],
      speaker: '美咲（喪服）',
    },
    {
      name: 'unless it may be either of two ages',
      cast: [look('春（少年）', '春'), look('春（老人）', '春')],
      rows: [line('春：「誰？」')],
    },
    {
      name: 'unless two people have it',
      cast: [look('Jan (father)', 'Jan (father)'), look('Jan (son)', 'Jan (son)')],
      rows: [line('Jan: "Who are you?"')],
    },
    {
      name: 'unless the clip lists somebody else',
      cast: [look('The King·deathbed', 'The King'), look('Aldric', 'Aldric')],
      listed: ['Aldric'],
      rows: [line('The King: "Rise."')],
    },
    {
      name: 'unless a row of the clip lists somebody else',
      cast: [look('The King·deathbed', 'The King'), look('Aldric', 'Aldric')],
      rows: [line('Aldric: "Father!"'), line('The King: "Rise."', 'dialogue', 'Aldric')],
      speaker: 'Aldric',
    },
    {
      name: 'unless they only belong to that person',
      cast: [look('Rex', 'Anna'), look('Anna Berg', 'Anna Berg')],
      rows: [line('Anna: "Sit!"')],
    },
    { name: 'unless a grown-up tells of the child', cast: [pip], rows: [telling] },
    { name: 'unless a grown-up does so without a colon', cast: [pip], rows: [line('Pip（ナレーション）「I was six.」', 'narration')] },
    { name: 'unless a grown-up does so in another row of the clip', cast: [pip], rows: [line('Pip: "Look!"'), telling] },
    {
      name: 'also where somebody else tells of the child',
      cast: [pip],
      rows: [line('Pip: "Look!"'), line('Narrator: "He was six."', 'narration')],
      speaker: 'Pip·child',
    },
  ]
  // The default of listed reads cast, so cast has to stand before it in this pattern.
  for (const { name, cast, listed = cast.map(({ id }) => id), rows, speaker } of cases) {
    test(name, () => {
      // One row stays a plain shot and is resolved from its own text; several become a unit and
      // are resolved segment by segment. The ids come last in order to replace any that the shot
      // already has.
      const clip = { ...(rows.length > 1 ? mergeGeneratedScriptShots(rows)!.shot : rows[0]!), referencedAssetIds: listed }
      const { speakingCharacters } = resolveScriptShotSpeakers({ characters: cast }, clip)
      expect(speakingCharacters.map(({ entityId }) => entityId)).toEqual(speaker ? [speaker] : [])
    })
  }
})

test('a unit that begins with the narrator has the voices of its other rows, also where only the plan knows who speaks', () => {
  const rows = [
    createSampleShot({ index: 1, dialogueOrNarration: '旁白：那一夜。', speechMode: 'narration' }),
    createSampleShot({ index: 2, dialogueOrNarration: '开门。', speechMode: 'dialogue' }),
  ]
  const unit = mergeGeneratedScriptShots(rows, [{ sourceShotIndex: 2, speechMode: 'dialogue', speakerName: '陈伯' }])!.shot
  // The fallback "none" would yield no speakers, so the first expectation below also proves that
  // the unit has a speech mode.
  const speakersOf = (speech: string | undefined) =>
    resolveVideoSpeakers({ characters }, unit, speech, unit.speechMode ?? 'none').speakingCharacters.map(({ entityId }) => entityId)
  // The text equals the unit's own, so its segments are used. The second line, 开门。, has no label,
  // and 陈伯 comes from the speakerName of its segment.
  expect(speakersOf(unit.dialogueOrNarration)).toEqual(['entity-chen'])
  // Edited text no longer matches the unit, so the segments are ignored and its labels alone
  // count. 旁白 is narration, and no character here is a voiced narrator.
  expect(speakersOf('旁白：改过的话。')).toEqual([])
})

// The prompt's speaker wins if the prompt is current and has the same words. In the first row both
// readings find one speaker, but 陈伯 is not 林夏, so his is taken. A stale prompt or other words give
// no reading, and the shot's own speaker stays.
test.each([
  ['“走吧。”', 'ready', ['entity-chen']],
  ['“走吧。”', 'stale', ['entity-lin']],
  ['“停！”', 'ready', ['entity-lin']],
] as const)(
  "the line of 林夏 that the user's prompt gives to 陈伯 as %s, and that is %s, is said by %j",
  (line, finalPromptStatus, speakers) => {
    // The mention sign before the name is removed before the lines are read, so 陈伯 can be
    // recognised as a label. The source must be "user", or the prompt is not consulted.
    const prompt = { finalPrompt: `黄昏。\n@陈伯：${line}`, finalPromptSource: 'user', finalPromptStatus } as const
    const shot = createSampleShot({ index: 1, dialogueOrNarration: '林夏：“走吧。”', speechMode: 'dialogue', ...prompt })
    const { speakingCharacters } = resolveVideoSpeakers({ characters }, shot, shot.dialogueOrNarration, 'dialogue')
    expect(speakingCharacters.map(({ entityId }) => entityId)).toEqual(speakers)
  },
)

test('an audit tells speakers without a character and assets that no shot uses', () => {
  // Each used asset is found another way: boat by id, lantern by a required name in other letter
  // case, 渡口 by a mention with a full-width sign, 陈伯 by his label. The prop named with a single
  // space must not count as mentioned just because a text contains one.
  const script = createSampleScript(
    [
      createSampleShot({
        index: 1,
        speechMode: 'dialogue',
        dialogueOrNarration: '船夫：上船吧。\n陈伯：等等。',
        requiredAssetNames: ['LANTERN'],
      }),
      createSampleShot({ index: 2, visualDescription: '＠渡口 空无一人', referencedAssetIds: ['boat'] }),
    ],
    {
      characters: [chen, lin],
      scenes: [createSampleAsset({ id: 'pier', kind: 'scene', name: '渡口' })],
      props: ['boat', 'lantern', 'oar', ' '].map((name) => createSampleAsset({ id: name, kind: 'prop', name })),
    },
  )
  // 陈伯 has an entity and is not reported. The mode matters: in narration 船夫 would count as a
  // narration label and be missing from this list.
  expect(detectMissingSpeakerAssets(script)).toEqual(['船夫'])
  // The sample shot shows 林夏 at the door.
  expect(detectOrphanScriptAssets(script).map(({ id }) => id)).toEqual(['oar', ' '])
})
