import { expect, test } from 'vitest'
import { formatReusableAssetPromptQualityIssues, validateReusableAssetImagePrompts } from './asset-prompt-validators'

const pier =
  '民国江南小镇的旧码头，中等规模，供渔船停靠。入口是北侧青石台阶，沿中轴通向江面，左侧为砖砌仓库外墙，右侧是木栈道与系船柱。前景是磨损的石板地面，中景停放两条乌篷船，远处江雾中可见石桥。'

test.each([
  { name: 'a toad by another name', kind: 'character_sheet', species: '蟾蜍', imagePrompt: '癞蛤蟆，成年，满背疙瘩' },
  { name: 'an insect by its own', kind: 'character_sheet', species: '昆虫', imagePrompt: '蟋蟀，成年雄性，黑褐色' },
  { name: 'a queen among king penguins', kind: 'character', gender: 'female', imagePrompt: 'King penguin, adult, orange patches' },
  { name: "the outside of somebody's shop", kind: 'scene', imagePrompt: `帽子屋の外側。${pier}` },
  { name: 'a pen for ducks', kind: 'scene_ref', imagePrompt: `A duck pen, a bench for passengers, a statue of Nelson kneeling. ${pier}` },
  { name: 'a road with a bend', kind: 'scene', imagePrompt: `盘山公路的回头弯，路边木屋有推门。${pier}` },
  { name: 'a bowl with a white ground', kind: 'prop_ref', imagePrompt: '青花瓷碗，白底蓝花，碗口有缺' },
  { name: 'a portrait', kind: 'prop', imagePrompt: 'A full-body portrait of an admiral in a gilt frame' },
  { name: 'a place told in few words', kind: 'scene', imagePrompt: pier.slice(0, 60) },
])('$name is drawn as described', ({ name, ...candidate }) => {
  expect(validateReusableAssetImagePrompts([{ name, ...candidate }], ['帽子屋', 'duck', 'Nelson'])).toEqual([])
})

test('tells the model which place says too little, counting visible characters', () => {
  const scene = (length: number) => ({ kind: 'scene', name: '码头', imagePrompt: ` ${pier.slice(0, length - 1)} \n石` })
  const issues = validateReusableAssetImagePrompts([scene(60), scene(59)])
  expect(formatReusableAssetPromptQualityIssues(issues)).toBe(
    '- [scene_asset_prompt_too_shallow] 码头: Scene asset "码头" imagePrompt is too shallow (59/120 non-space characters); include era/culture, function/scale, fixed topology, architecture/materials, dressing, lighting, palette, and mood.',
  )
})

test('finds characters that differ in nothing but names', () => {
  const guard = (name: string, friend: string, more = '') => ({
    kind: 'character_sheet',
    name,
    summary: `${name}，城门守卫，与${friend}同守一门`,
    imagePrompt: `成年男性，方脸，浓眉，短须，身材魁梧，肩披灰色旧斗篷，内穿棕色皮甲，腰系黑色宽皮带，脚踏高筒皮靴，右手虎口有旧茧${more}`,
  })
  const duplicates = validateReusableAssetImagePrompts(
    [guard('赵大', '钱二'), guard('钱二', '赵大'), guard('孙三', '李四', '，左颊刀疤'), guard('李四', '老周')],
    ['老周'],
  )
  expect(duplicates.map(({ message }) => message.split(' use ')[0])).toEqual([
    'Character assets "赵大" and "钱二"',
    'Character assets "赵大" and "李四"',
  ])
  const sketches = ['赵大', '钱二'].map((name) => ({ kind: 'character', name, imagePrompt: '成年男性，方脸，灰色斗篷' }))
  expect(validateReusableAssetImagePrompts(sketches)).toEqual([])
})
