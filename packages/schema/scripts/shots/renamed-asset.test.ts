/*
 * Renames assets in small scripts and compares what the shots then say, word for word, with what a
 * reader would expect. Scripts are built from samples with an asset under a fixed id, and a map
 * from that id to the new name drives the change, so references and speakers can still be looked
 * up by id afterwards. The early tables check a single renaming, with its word boundaries,
 * articles, aliases and spoken lines. Later ones chain renamings on the script that the one before
 * returned, because the record of doubtful sentences travels with it, and check that going back to
 * the first name restores the text.
 */
import { expect, test } from 'vitest'
import type { GeneratedScript } from '../../production/generated-script'
import { createSampleAsset } from '../assets/sample-assets'
import { identifyPersons } from '../assets/character-forms'
import { resolveScriptShotReferencedAssets } from '../mentions/referenced-assets'
import { resolveScriptShotSpeakers } from '../mentions/dialogue-speakers'
import { createSampleScript, createSampleShot } from '../sample-scripts'
import { callShotByPresentNames, renameScriptAssetsInShots } from './renamed-asset'
import { mergeGeneratedScriptShots } from './shot-merging'
import { editScript } from './storyboard-edits'

/**
 * A row whose two texts are equal checks that nothing is touched: 藍 is a single character, and
 * such a name counts only behind an at sign, where somebody speaks, or as the whole text.
 * Elsewhere the name has to be a word of its own. Mara-Lynn is passed over for the hyphen and
 * letter behind Mara, and the sign's "Mara" because it is quoted. Ann Lee’s hat must not end up as
 * Ann Lee Lee’s.
 */
const cases = [
  {
    from: 'Mara',
    to: 'Nora',
    text: 'Mara waits by Mara’s lamp; Maral and Mara-Lynn sleep.',
    told: 'Nora waits by Nora’s lamp; Maral and Mara-Lynn sleep.',
  },
  { from: 'Mara', to: 'Nora', text: 'A sign says "Mara" over @Mara.', told: 'A sign says "Mara" over @Nora.' },
  { from: 'Dawn', to: 'Eve', text: 'At dawn Dawn rows out.', told: 'At dawn Eve rows out.' },
  { from: '陈伯', to: '老周', text: '陈伯把灯笼递给陈伯母。', told: '老周把灯笼递给陈伯母。' },
  { from: '小满', to: '阿宁', text: '小满推开门，小满足地笑了。', told: '阿宁推开门，小满足地笑了。' },
  { from: '林夏', to: '林秋', text: '林夏走进森林，夏天到了。', told: '林秋走进森林，夏天到了。' },
  { from: 'はる', to: 'ゆき', text: 'はるは歩く。はるかな山。', told: 'ゆきは歩く。はるかな山。' },
  { from: 'さくら', to: 'もも', text: 'さくらんぼを食べるさくら。', told: 'さくらんぼを食べるもも。' },
  { from: 'ハル', to: 'レン', text: 'ハルがハルカと走る。', told: 'レンがハルカと走る。' },
  { from: '小明', to: '小刚', text: '小明和王小明说话，小明白了。', told: '小刚和王小明说话，小明白了。' },
  {
    from: 'Ann',
    to: 'Ann Lee',
    text: 'Ann greets Anna. Ann Lee’s hat lies there, and Ann’s, too.',
    told: 'Ann Lee greets Anna. Ann Lee’s hat lies there, and Ann Lee’s, too.',
  },
  { from: '灯塔', to: '旧灯塔', text: '旧灯塔亮着，灯塔外下雨。', told: '旧灯塔亮着，旧灯塔外下雨。' },
  { from: '小满', to: '阿宁', text: '他从小满手里接过灯。', told: '他从阿宁手里接过灯。' },
  { from: '小满', to: '小月', text: '小满手一抖，小满以为要挨骂，小满足地笑了。', told: '小月手一抖，小月以为要挨骂，小满足地笑了。' },
  { from: '小月', to: '阿宁', text: '小月光着脚，@小月光脚跑。', told: '阿宁光着脚，@阿宁光脚跑。' },
  { from: '沈万山', to: '沈长河', text: '帽子在沈万山头上，沈万山手一抖。', told: '帽子在沈长河头上，沈长河手一抖。' },
  { from: '陈伯', to: '老周', text: '陈伯母着急，陈伯母的手抖，陈伯望着她。', told: '陈伯母着急，陈伯母的手抖，老周望着她。' },
  { from: '手电', to: '马灯', text: '他打着手电下井，手电筒留在家里。', told: '他打着马灯下井，手电筒留在家里。' },
  { from: '石桌', to: '木桌', text: '灯在石桌上，石桌面很凉。', told: '灯在木桌上，石桌面很凉。' },
  { from: '店先', to: '縁側', text: '店先に立つ。', told: '縁側に立つ。' },
  { from: '藍', to: 'レン', text: '藍が藍染めの布を干す。', told: '藍が藍染めの布を干す。' },
  { from: '光', to: '光太', text: '@光が窓をあけ、光が差す。', told: '@光太が窓をあけ、光が差す。' },
  { from: '光', to: '光太', text: '光：夕日のやわらかい光', told: '光：夕日のやわらかい光' },
  { from: '莲', to: '阿宁', text: '@莲走进药铺，池里开着莲花。', told: '@阿宁走进药铺，池里开着莲花。' },
]
for (const { from, to, text, told } of cases) {
  test(`${from} becomes ${to} in "${text}"`, () => {
    // The script has to hold the former name still, since the map given to the renaming has only
    // the id and the new name.
    const script = createSampleScript([createSampleShot({ index: 1, visualDescription: text })], {
      characters: [createSampleAsset({ id: 'one', name: from })],
    })
    expect(renameScriptAssetsInShots(script, new Map([['one', to]])).shots[0]!.visualDescription).toBe(told)
  })
}

test.each([
  {
    from: 'small boy',
    to: 'Josie',
    text: 'A small boy leads the mule to @small boy’s aunt.',
    told: 'Josie leads the mule to @Josie’s aunt.',
  },
  { from: 'small boy', to: 'Josie', text: 'Frame: A @small boy sees the small boy.', told: 'Frame: @Josie sees Josie.' },
  { from: 'small boy', to: 'old man', text: 'The small boy waits.', told: 'The old man waits.' },
  { from: 'woman in a hat', to: 'Ann', text: 'The woman in the hat, a woman in a hat.', told: 'Ann, Ann.' },
  { from: 'Captain', to: 'Admiral', text: 'The Captain waits.', told: 'The Admiral waits.' },
  { from: 'mare', to: 'the old horse', text: 'The mare eats. He feeds the mare.', told: 'The old horse eats. He feeds the old horse.' },
  { from: 'mare', to: 'the old horse', text: 'He feeds the @mare.', told: 'He feeds @the old horse.' },
])('$text reads rightly with $to', ({ from, to, text, told }) => {
  // One alias brings its own article, the other differs from "woman in a hat" in articles alone:
  // without them both read "woman in hat". The texts about the boy, the Captain and the mare get
  // the second one too, where it matches nothing.
  const aliases = [`a ${from}`, 'the woman in the hat']
  const script = createSampleScript([createSampleShot({ index: 1, visualDescription: text })], {
    characters: [createSampleAsset({ id: 'one', name: from, aliases })],
  })
  expect(renameScriptAssetsInShots(script, new Map([['one', to]])).shots[0]!.visualDescription).toBe(told)
})

// The alias contains the name, and only that part changes: "rusty bell" becomes "rusty gong", and
// 火柴盒大的 stays before the new word. Where the alias itself becomes the name, "red boot" must not
// grow to "red red boot". "Sam Tuck" is left whole rather than turned into "Old Tom Tuck".
test.each([
  ['小木笼', '火柴盒大的小木笼', '小竹笼', '他掏出一只火柴盒大的小竹笼，放在桌上。'],
  ['bell', 'rusty bell', 'gong', 'He takes the rusty gong home.'],
  ['boot', 'red boot', 'red boot', 'He takes the red boot home.'],
  ['Sam', 'Sam Tuck', 'Old Tom', 'He takes the Sam Tuck home.'],
])('%s, which shots also call %s, becomes %s there', (from, alias, to, told) => {
  const text = /\p{Script=Han}/u.test(from) ? `他掏出一只${alias}，放在桌上。` : `He takes the ${alias} home.`
  const script = createSampleScript([createSampleShot({ index: 1, visualDescription: text })], {
    props: [createSampleAsset({ id: 'one', kind: 'prop', name: from, aliases: [alias] })],
  })
  const rename = (before: GeneratedScript, name: string) => renameScriptAssetsInShots(before, new Map([['one', name]]))
  const renamed = rename(script, to)
  expect(renamed.shots[0]!.visualDescription).toBe(told)
  // The way back is compared by whole shots, so a trace of the detour in another field would fail
  // here as well. toEqual takes a field that is undefined for one that isn't there.
  expect(rename(renamed, from).shots).toEqual(script.shots)
})

// A scene drops the article only for a name that begins with a capital and has a possessive before
// a word in small letters. "Ann’s kitchen" fits, so "the " goes; "Red Lion" doesn't, and keeps it.
test.each([
  ['kitchen', 'Ann’s kitchen', 'Ben sits in Ann’s kitchen.'],
  ['kitchen', 'Red Lion', 'Ben sits in the Red Lion.'],
])('a %s that is called %s', (from, to, told) => {
  const script = createSampleScript([createSampleShot({ index: 1, visualDescription: 'Ben sits in the kitchen.' })], {
    scenes: [createSampleAsset({ id: 'one', kind: 'scene', name: from })],
  })
  expect(renameScriptAssetsInShots(script, new Map([['one', to]])).shots[0]!.visualDescription).toBe(told)
})

/**
 * The first text is the line as written, the second the line after the renaming. Only the names in
 * front of the spoken words change. Without quotation marks the search ends behind the first
 * colon: in "Mara: Mara is my name." it covers the first five characters, and the second Mara is
 * left to the speaker. With quotation marks the whole line is searched, which finds both speakers
 * of the second row, and quoted places are passed over.
 */
const lines = [
  ['Mara (to Ben): "I am Mara."', 'Nora (to Ben): "I am Mara."'],
  ['Ben (to Mara): "Mara!" Mara: "What?"', 'Ben (to Nora): "Mara!" Nora: "What?"'],
  ['Mara: Mara is my name.', 'Nora: Mara is my name.'],
  ['Mara（低声）：“我是Mara。”', 'Nora（低声）：“我是Mara。”'],
  ['Mara「Maraです」', 'Nora「Maraです」'],
]
// A lone 蓮 is accepted behind the times in brackets because a colon and an opening quotation mark
// follow it. In the other row each line of the text is read by itself, so the 蓮 that 光 calls out
// behind the second colon stays.
test.each([
  ['[0-4s] 蓮：「蓮です」', '[0-4s] 健太：「蓮です」'],
  ['蓮（小声）：行こう、光。\n光：蓮！', '健太（小声）：行こう、光。\n光：蓮！'],
])('also with a name of one character, who speaks is called as now: %s', (line, told) => {
  const shot = createSampleShot({ index: 1, dialogueOrNarration: line, speechMode: 'dialogue', requiredAssetNames: ['蓮', '光'] })
  // The ids are the former names, and they stay when the name changes. That is why the speaker now
  // called 健太 is still expected under the id 蓮.
  const characters = ['蓮', '光'].map((name) => createSampleAsset({ id: name, name, promotedEntityId: name }))
  const renamed = renameScriptAssetsInShots(createSampleScript([shot], { characters }), new Map([['蓮', '健太']]))
  expect(renamed.shots).toMatchObject([{ dialogueOrNarration: told, requiredAssetNames: ['健太', '光'] }])
  expect(resolveScriptShotSpeakers(renamed, renamed.shots[0]!).speakingCharacters[0]).toMatchObject({ scriptAssetId: '蓮' })
})
test.each(lines)('nobody says another word: %s', (line, told) => {
  // The prompt repeats the spoken line behind "Speech:", so the same words must come out of both
  // fields alike. It is a ready prompt, and must still be ready afterwards: another name alone
  // doesn't make it stale.
  const shot = createSampleShot({
    ...{ index: 1, visualDescription: 'Mara nods.', dialogueOrNarration: line, requiredAssetNames: ['Mara'] },
    ...{ finalPrompt: `[0-4s] Opening\nFrame: @Mara nods.\nSpeech: ${line}`, finalPromptSource: 'optimized', finalPromptStatus: 'ready' },
  })
  // The second look isn't in the map, but it names Mara as its persona. Both must still count as
  // one person once she is called Nora, though the shot goes on showing the first look alone.
  const characters = [
    createSampleAsset({ id: 'mara', name: 'Mara' }),
    createSampleAsset({ id: 'curls', name: 'Mara·cropped curls', persona: 'Mara' }),
  ]
  const script = createSampleScript([shot], { characters })
  const renamed = renameScriptAssetsInShots(script, new Map([['mara', 'Nora']]))
  const [after] = renamed.shots
  expect(after).toMatchObject({ dialogueOrNarration: told, requiredAssetNames: ['Nora'], finalPromptStatus: 'ready' })
  expect(after!.finalPrompt).toBe(`[0-4s] Opening\nFrame: @Nora nods.\nSpeech: ${told}`)
  expect(resolveScriptShotReferencedAssets(renamed, after!).map(({ id }) => id)).toEqual(['mara'])
  expect(new Set(identifyPersons(renamed.characters).values()).size).toBe(1)
})

// Here the assets have their new names already, and the former ones are known from aliases. A
// mention or a speaker is brought up to date, but the Mara on the sign is neither and stays. Della
// stays too, because her alias belongs to the look "Della·curls" and not to somebody who was
// renamed.
test.each([
  ['@Mara waits. Mara: Ben!', 'Mara: Ben!', '@Nora waits. Nora: Ben!', 'Nora: Ben!'],
  ['It rains.\nMara: Ben!', 'Mara: Ben!', 'It rains.\nNora: Ben!', 'Nora: Ben!'],
  ['A sign: Mara. @Maral sleeps.', '', 'A sign: Mara. @Maral sleeps.', ''],
  ['@陈伯提着灯笼，陈伯母在等。', '陈伯：走吧。', '@老周提着灯笼，陈伯母在等。', '老周：走吧。'],
  ['@はるは歩く。はるかな山。', 'はる「さむい」', '@ゆきは歩く。はるかな山。', 'ゆき「さむい」'],
  ['@Della waits.', 'Della: Oh.', '@Della waits.', 'Della: Oh.'],
])('who was renamed since "%s" was written is called as now', (prompt, dialogue, told, said) => {
  const named = (id: string, name: string, alias: string) => createSampleAsset({ id, name, aliases: [alias] })
  const renamed = [named('mara', 'Nora', 'Mara'), named('chen', '老周', '陈伯'), named('haru', 'ゆき', 'はる')]
  const characters = [...renamed, createSampleAsset({ id: 'maral', name: 'Maral' }), named('curls', 'Della·curls', 'Della')]
  // The script has no shots: the prompt and the dialogue are handed over beside it, and only the
  // characters tell who is called what.
  expect(callShotByPresentNames(createSampleScript([], { characters }), { prompt, dialogue })).toEqual({ prompt: told, dialogue: said })
})

/**
 * The first of the names is the one the script starts with, and the last is the same again. The
 * texts often hold a name from in between for something else. "A paper bag beside the satchel"
 * becomes "A paper bag beside the bag", where the word from 23 to 26 is the satchel and the one
 * from 8 to 11 is not. Only the record of that sentence can tell them apart on the way back.
 */
const sameAgain = [
  {
    names: ['satchel', 'bag', 'satchel'],
    texts: ['A paper bag beside the satchel.', 'Satchel in hand. A bag, too.', 'A paper bag lies there.'],
  },
  { names: ['satchel', 'bag', 'case', 'satchel'], texts: ['A paper bag beside the satchel.', 'A SATCHEL, a bag, and a case.'] },
  { names: ['satchel', 'bag', 'satchel'], texts: ['The bag falls.', 'The satchel falls.', 'The satchel falls. The bag falls.'] },
  { names: ['vixen', 'Zoe', 'vixen'], texts: ['The vixen moves in.', 'Zoe sees the vixen.'] },
  { names: ['small boy', 'Josie', 'small boy'], texts: ['A small boy sees @Ann. The small boy waves.', 'The @small boy: "Ho." Josie?'] },
  {
    names: ['small boy', 'Josie', 'old man', 'Tom', 'small boy'],
    texts: ['Ann leads a small boy to the small boy’s hat.', 'A @small boy.'],
  },
  { names: ['Mara', 'Mr. Ambler', 'Mara'], texts: ['Mr. Ambler sees Mara.', 'Mara waits: "Mara!" MARA sleeps.'] },
  { names: ['Ann', 'Ann Lee', 'Ann'], texts: ['Ann greets Ann Lee.', 'Ann Lee’s hat is Ann’s.'] },
  { names: ['陈伯', '老人', '陈伯'], texts: ['老人们围着陈伯，老人笑了。', '陈伯：老人在哪？'] },
  { names: ['小满', '明', '小满'], texts: ['小满看见小明，明天见。', '他从小满手里接过灯。'] },
  { names: ['蓮', '健太', '蓮'], texts: ['@蓮が蓮の花を見る。', '蓮（小声）：「蓮だよ」', '健太が来る。'] },
  { names: ['はる', 'ゆき', 'はる'], texts: ['ゆきの中をはるは歩く。', 'はるかな山。はるとゆき。'] },
]
/**
 * Each step gets the script that the step before returned. Starting from the first script again
 * would lose the record of the sentences in doubt.
 */
const rename = (script: GeneratedScript, names: readonly string[]) =>
  names.reduce((told, name) => renameScriptAssetsInShots(told, new Map([['one', name]])), script)

test.each(sameAgain)('$texts is what it was when $names is called so again', ({ names: [name = '', ...names], texts }) => {
  // The same text stands in several fields, so each of them has to find its way back. The required
  // names also hold one in capitals and those from in between, which must keep their spelling and
  // must not be merged.
  const shots = texts.map((text, position) =>
    createSampleShot({
      ...{
        index: position + 1,
        visualDescription: text,
        dialogueOrNarration: text,
        requiredAssetNames: [name, ...names, name.toUpperCase()],
      },
      ...{ finalPrompt: `[0-4s] Opening\nFrame: ${text}`, finalPromptSource: 'user', directorPlan: { blocking: text } },
    }),
  )
  const script = createSampleScript(shots, { summary: texts.join(' '), characters: [createSampleAsset({ id: 'one', name })] })
  const again = rename(script, names)
  expect(again).toMatchObject({ summary: script.summary, shots })
  // Back at the first name no sentence is in doubt any more, so the script must not go on carrying
  // the record.
  expect(again).not.toHaveProperty('renamedSentences')
})

// The shots say 阿钉, which the looks have only as an alias. It follows them to 阿铜 as long as nobody
// else has it for a name. In the last row somebody does, and the line stays theirs.
test.each([
  { looks: ['阿钉·青年'], others: [], told: '阿铜（笑着）：“走。”' },
  { looks: ['阿钉·青年', '阿钉·老年'], others: [], told: '阿铜（笑着）：“走。”' },
  { looks: ['阿钉·青年'], others: ['阿钉'], told: '阿钉（笑着）：“走。”' },
])('who is known only as $looks beside $others has the new name also where shots call them by the bare one', (known) => {
  const line = '阿钉（笑着）：“走。”'
  const shot = createSampleShot({ index: 1, visualDescription: '阿钉推开门。', dialogueOrNarration: line })
  const looks = known.looks.map((name) => createSampleAsset({ id: name, name, aliases: ['阿钉'] }))
  const others = known.others.map((name) => createSampleAsset({ id: name, name }))
  const script = createSampleScript([shot], { characters: [...looks, ...others] })
  // All looks of the person go into one map. Renamed one after the other, they would for a while
  // disagree about what the bare name is.
  const call = (before: GeneratedScript, person: string) =>
    renameScriptAssetsInShots(before, new Map(known.looks.map((name) => [name, name.replace('阿钉', person)])))
  const renamed = call(script, '阿铜')
  expect(renamed.shots[0]!.dialogueOrNarration).toBe(known.told)
  const seen = (told: GeneratedScript) => resolveScriptShotReferencedAssets(told, told.shots[0]!).map(({ id }) => id)
  expect(seen(renamed)).toEqual(seen(script))
  expect(call(renamed, '阿钉').shots).toEqual(script.shots)
})

// The statue is of a Nora who is no asset. After the way from Mara to Nora and back, that name
// must not have stayed with Mara as one she is found by, so the second shot shows nobody.
test('a name that was taken back shows nobody where the shots have it for somebody else', () => {
  const shots = ['Mara kneels.', 'A statue of Nora stands there.'].map((visualDescription, position) =>
    createSampleShot({ index: position + 1, visualDescription }),
  )
  const script = createSampleScript(shots, { characters: [createSampleAsset({ id: 'one', name: 'Mara' })] })
  const again = rename(script, ['Nora', 'Mara'])
  expect(again.shots.map((shot) => resolveScriptShotReferencedAssets(again, shot).length)).toEqual([1, 0])
})

// Once the satchel is a bag, the first two texts are the same sentence, and only their places tell
// which is which. The last two also name Ben. The record is kept by the wording of the sentence,
// so it has to move along when "The bag is Ben’s" becomes "The bag is Tom’s", and back again.
test('which of two bags is meant stays known while somebody else has another name', () => {
  const texts = ['The bag falls.', 'The satchel falls.', 'The bag is Ben’s.', 'The satchel is Ben’s.']
  const shots = texts.map((visualDescription, position) => createSampleShot({ index: position + 1, visualDescription }))
  const assets = {
    characters: [createSampleAsset({ id: 'ben', name: 'Ben' })],
    props: [createSampleAsset({ id: 'one', kind: 'prop', name: 'satchel' })],
  }
  const told = ['Tom', 'Ben'].reduce(
    (script, name) => renameScriptAssetsInShots(script, new Map([['ben', name]])),
    rename(createSampleScript(shots, assets), ['bag']),
  )
  expect(rename(told, ['satchel'])).toMatchObject({ shots })
})

test('another name is given to the asset alone, also in a text that was edited since', () => {
  const shot = createSampleShot({ index: 1, visualDescription: 'A paper bag. Rain. The bag is beside the satchel.' })
  const script = createSampleScript([shot], { props: [createSampleAsset({ id: 'one', kind: 'prop', name: 'satchel' })] })
  const renamed = rename(script, ['bag'])
  // The last sentence is as it was, so its record still holds, although it now begins four
  // characters further on: words are counted from the start of their sentence. The first sentence
  // is worded anew and has no record, so its bag is taken for the asset and becomes a case.
  const edited = { ...renamed.shots[0]!, visualDescription: 'Now a paper bag. Snow. The bag is beside the bag.' }
  expect(rename({ ...renamed, shots: [edited] }, ['case']).shots[0]!.visualDescription).toBe(
    'Now a paper case. Snow. The bag is beside the case.',
  )
})

// The boy had or has another name when somebody new comes in under the given one. With Tobi, Sam,
// Tobi the newcomer is Sam, and a name that the boy has given up must not draw the shot to him.
test.each([
  { names: ['Tobi', 'Sam', 'Tobi'], name: 'Sam' },
  { names: ['Tobi', 'Sam'], name: 'Tobi' },
  { names: ['小满', '阿柚', '小满'], name: '阿柚' },
])('$name is who has got the name since another was called $names', ({ names, name }) => {
  const before = createSampleScript([], { characters: [createSampleAsset({ id: 'boy', name: names[0]! })] })
  const renamed = names.slice(1).reduce((script, next) => renameScriptAssetsInShots(script, new Map([['boy', next]])), before)
  const shot = createSampleShot({
    index: 1,
    visualDescription: `${name} waves.`,
    dialogueOrNarration: `${name}: "Ho."`,
    speechMode: 'dialogue',
  })
  // The shot and the newcomer arrive in the same edit, so the references have to be worked out
  // from the characters as they are after it.
  const script = editScript(renamed, (told) => ({
    ...{ ...told, shots: [shot] },
    characters: [...told.characters, createSampleAsset({ id: 'new', name, promotedEntityId: 'entity' })],
  }))
  expect(script.shots[0]!.referencedAssetIds).toEqual(['new'])
  expect(resolveScriptShotSpeakers(script, script.shots[0]!).speakingCharacters).toMatchObject([{ scriptAssetId: 'new' }])
})

test('each shot of a joined clip is filmed over the shoulder of whoever has another name', () => {
  const rows = [1, 2].map((index) =>
    createSampleShot({ index, visualDescription: 'Mara waits.', directorPlan: { cameraAngle: 'Over Mara’s shoulder' } }),
  )
  // The rows are joined before the renaming, so each segment of the clip carries its own camera
  // angle with the former name. Renaming only the fields of the clip itself would leave Mara in
  // the segments.
  const clip = mergeGeneratedScriptShots(rows)!.shot
  const script = createSampleScript([clip], { characters: [createSampleAsset({ id: 'one', name: 'Mara' })] })
  const [renamed] = renameScriptAssetsInShots(script, new Map([['one', 'Nora']])).shots
  expect(renamed!.timelineSegments!.map(({ cameraAngle }) => cameraAngle)).toEqual(['Over Nora’s shoulder', 'Over Nora’s shoulder'])
})
