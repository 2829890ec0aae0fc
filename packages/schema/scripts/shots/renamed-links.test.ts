import { expect, test } from 'vitest'
import { createFallbackGeneratedScriptShotLink } from '../../production/shots/shot-link-fallback'
import { createSampleAsset } from '../assets/sample-assets'
import { createSampleScript, createSampleShot } from '../sample-scripts'
import { renameScriptAssetsInShots } from './renamed-asset'

test.each([
  { texts: ['Mr. Crake takes the ring', 'Hester looks at Mr. Crake'], names: ['Mr. Crake', 'Mr. Grice'] },
  { texts: ['老周接过戒指', '小雨看着老周'], names: ['老周', '老吴'] },
  { texts: ['健太が指輪を取る', '母が健太を見る'], names: ['健太', '翔太'] },
])('what is told of a cut calls $names.0 by the new name, as the plans that it quotes do', ({ texts, names: [former = '', name = ''] }) => {
  const shots = texts.map((text, at) =>
    createSampleShot({
      ...{ id: `shot-${at}`, index: at + 1, visualDescription: text },
      directorPlan: { sceneBeat: text, openingFrame: text, closingFrame: text },
    }),
  )
  const [from, to] = shots
  const shotLinks = [createFallbackGeneratedScriptShotLink(from!, to!)]
  const script = { ...createSampleScript(shots, { characters: [createSampleAsset({ id: 'him', name: former })] }), shotLinks }
  const renamed = renameScriptAssetsInShots(script, new Map([['him', name]]))
  expect(renamed.shotLinks).toEqual([createFallbackGeneratedScriptShotLink(renamed.shots[0]!, renamed.shots[1]!)])
  expect(JSON.stringify(renamed.shotLinks)).toContain(name)
  expect(JSON.stringify(renamed.shotLinks)).not.toContain(former)
  expect(renameScriptAssetsInShots(renamed, new Map([['him', former]])).shotLinks).toEqual(shotLinks)
})
