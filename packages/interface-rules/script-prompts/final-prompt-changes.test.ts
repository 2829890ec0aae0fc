import { expect, test } from 'vitest'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { mergeGeneratedScriptShots } from '#schema/scripts/shots/shot-merging'
import { applyOptimizedScriptShotPrompt } from './final-prompt-changes'

const createAssets = (kind: 'character' | 'scene', names: readonly string[]) =>
  names.map((name) => createSampleAsset({ id: name, kind, name }))

test.each([
  { bridge: '鉄橋', fallen: '鉄橋·崩落', station: '駅', hana: 'はな', dressed: 'はな·寝間着' },
  { bridge: 'railway bridge', fallen: 'railway bridge·fallen', station: 'station', hana: 'Hana', dressed: 'Hana·nightgown' },
  { bridge: '铁桥', fallen: '铁桥·坍塌', station: '车站', hana: '小花', dressed: '小花·睡衣' },
])('a clip that shows the $fallen alone means that by "$bridge", in each cut', ({ bridge, fallen, station, hana, dressed }) => {
  const rows = [
    [station, dressed],
    [fallen, dressed],
    [fallen, dressed],
  ].map((requiredAssetNames, position) => createSampleShot({ index: position + 1, durationSeconds: 4, requiredAssetNames }))
  const unit = mergeGeneratedScriptShots(rows)!.shot
  const script = createSampleScript([unit], {
    characters: createAssets('character', [hana, dressed]),
    scenes: createAssets('scene', [bridge, fallen, station]),
    editorialShots: rows,
  })
  const prompt = [
    `[0-4s] Opening\nScene: ${station}\nFrame: ${hana} sees the ${bridge} far away.`,
    `[4-8s] Cut\nScene: ${bridge}, night\nFrame: ${hana} waits.`,
    `[8-12s] Cut\nScene: ${bridge}, night\nFrame: ${hana} waits.`,
  ].join('\n')
  const { finalPrompt } = applyOptimizedScriptShotPrompt(unit, { prompt }, script)
  const places = Array.from(finalPrompt!.matchAll(/^(?:Scene|场景)[:：]\s*(.+)$/gmu), ([, place]) => place)
  expect(places).toEqual([`@${station}`, `@${fallen}, night`, `@${fallen}, night`])
  expect(finalPrompt).toContain(`@${dressed}`)
})
