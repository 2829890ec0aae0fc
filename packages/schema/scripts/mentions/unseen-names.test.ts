import { describe, expect, test } from 'vitest'
import type { GeneratedScriptShot } from '../../production/generated-script'
import { createSampleAsset } from '../assets/sample-assets'
import { createSampleScript, createSampleShot } from '../sample-scripts'
import { mergeGeneratedScriptShots } from '../shots/shot-merging'
import { deriveScriptShotReferencedAssetIds, readScriptMentions } from './referenced-assets'
import { listUnseenIds } from './unseen-names'

const frames = {
  rip: 'Rip, an old man with a white beard, sits on the bench befor the door, and two strangers listen.',
  letter: "Tom folds Nora's letter and looks out at the rain.",
  portrait: 'Ann looks up at a portrait of Nora and smiles.',
  named: '迅哥儿坐在堂屋里听见闰土的名字，眼睛一亮，望着前方出神。',
  beside: '小满粉面朱唇，仰脸听着，眼睛一眨不眨地望着画外的闰土。',
  photo: '太一は縁側に座り、写真の中の小夜を見つめる。',
}

const cast = ['Old man', 'Nora', '闰土', '小夜'].map((name) => createSampleAsset({ id: name, name }))

function show(frame: string, edited: string): string[] {
  const row = createSampleShot({ index: 1, visualDescription: edited })
  const other = createSampleShot({ index: 2, visualDescription: 'It rains.' })
  const unseenNames = cast.map(({ name }) => name)
  const script = createSampleScript([row, other], {
    characters: cast,
    framesWithUnseen: [{ shotId: row.id, visualDescription: frame, unseenNames }],
  })
  const ids = deriveScriptShotReferencedAssetIds(script, row)
  expect(deriveScriptShotReferencedAssetIds(script, mergeGeneratedScriptShots([row, other])!.shot)).toEqual(ids)
  return ids
}

describe('whom a frame names without showing them stays unseen', () => {
  test.each([
    ['as it was written', frames.rip, frames.rip],
    ['once a word is spelled right', frames.rip, frames.rip.replace('befor', 'before')],
    ['once the word beside the name is', 'A lettre from Nora lies there.', 'A letter from Nora lies there.'],
    ['in a portrait that is old now', frames.portrait, frames.portrait.replace('a portrait', 'an old portrait')],
    ['when something else is done with what is theirs', frames.letter, frames.letter.replace('folds', 'slowly folds up')],
    ['the same in Chinese', '迅哥儿看着闰土的照片。', '迅哥儿看着墙上闰土的照片。'],
    ['when somebody does something else', frames.rip, frames.rip.replace('sits on the bench befor', 'waits at')],
    ['when more is told', frames.letter, `${frames.letter} The fire goes out.`],
    ['in Chinese', frames.named, frames.named.replace('坐', '站')],
    ['in Japanese', frames.photo, frames.photo.replace('縁側', '窓辺')],
  ])('%s', (_, frame, edited) => expect(show(frame, edited)).toEqual([]))
})

describe('who is newly written of is seen', () => {
  test.each([
    ['in a sentence of their own', frames.letter, `${frames.letter} Nora comes in.`, 'Nora'],
    ['where the name has another sense', frames.portrait, 'Ann looks up at Nora and smiles.', 'Nora'],
    ['where one more word brings them in', 'Ann writes to Nora.', 'Ann writes next to Nora.', 'Nora'],
    ['where they were somebody else’s description', frames.rip, 'Rip meets an old man with a white beard.', 'Old man'],
    ['where the whole frame is another', frames.rip, 'An old man leads the donkey home.', 'Old man'],
    ['in Chinese', frames.beside, frames.beside.replace('画外的', '身边的'), '闰土'],
    ['in Japanese', frames.photo, frames.photo.replace('写真の中', '庭'), '小夜'],
  ])('%s', (_, frame, edited, name) => expect(show(frame, edited)).toEqual([name]))
})

test('a frame without words tells of no other shot who is unseen there', () => {
  const [mute, other] = ['', 'She sings.'].map((visualDescription, at) => createSampleShot({ index: at + 1, visualDescription }))
  const framesWithUnseen = [{ shotId: mute!.id, visualDescription: '', unseenNames: ['Nora'] }]
  const mentions = readScriptMentions(createSampleScript([mute!, other!], { characters: cast, framesWithUnseen }))
  expect([mute!, other!].map((shot) => listUnseenIds(mentions, shot))).toEqual([['Nora'], []])
})

test('a title card is sent nothing that its letters name, also among other shots of a clip, which are', () => {
  const barn = createSampleAsset({ id: 'barn', kind: 'scene', name: 'New barn', aliases: ['the barn'] })
  const pond = createSampleAsset({ id: 'pond', kind: 'scene', name: 'Pond' })
  const [before, card, after] = ['Nora sits by the Pond.', '"THE NEW BARN" on black', 'Nora opens the barn.'].map((visualDescription, at) =>
    createSampleShot({ index: at + 1, visualDescription }),
  )
  const script = createSampleScript([before!, card!, after!], { characters: cast, scenes: [barn, pond] })
  const show = (...shots: GeneratedScriptShot[]) =>
    deriveScriptShotReferencedAssetIds(script, shots.length > 1 ? mergeGeneratedScriptShots(shots)!.shot : shots[0]!).toSorted()
  expect([show(card!), show(before!, card!), show(card!, after!)]).toEqual([[], ['Nora', 'pond'], ['Nora', 'barn']])
})
