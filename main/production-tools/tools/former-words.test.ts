import { expect, test } from 'vitest'
import { openTestStoryboard } from '../canvas/test-storyboard'
import { openFormerWords, warnOfFormerName } from './former-words'

test.each([
  ['小满', '穿红色连衣裙的少女，短发', '穿蓝色长裤的少女，长发', '小满的红裙飘起，她一头短发', ['红裙', '短发']],
  ['小满', '站在地上的少女，穿着红裙', '一个老妇人', '小满跪在地里，望着远处', []],
  ['灯笼', '一盏红色的纸灯笼', '一盏绿色的纸灯笼', '她举起红灯笼', ['红灯笼']],
  ['灯笼', '一盏红色的纸灯笼', '一盏绿色的纸灯笼', '灯笼亮了', []],
  ['老王', '头发花白，背有点驼，一身旧棉袄', '年轻人，穿着新西装', '老王一个人坐在画面中央，背后是头一排房子', []],
  ['鱼碗', '碗里只有一条鱼，裂纹沿着碗沿走', '一只蓝花碗', '周老板沿着石板走，面前只有鱼碗', []],
  ['木箱', '一只很宽的木箱', '一只蓝色的箱子', '他背着一只比他还宽的木箱', ['宽的木箱']],
  ['周老板', '一件红上衣，下巴有疤', '一件蓝布衫', '周老板穿着红上衣', ['红上衣']],
  ['蓮', '二十歳の青年、黒い着物', '三十歳の男、白い着物', '二十歳の蓮が黒い着物で歩く', ['二十歳', '黒い着物']],
  ['蓮', '二十歳の青年、黒い着物', '三十歳の男、白い着物', '蓮と二人が歩く', []],
  ['蓮', '赤いコートの女', '青いドレスの女', '赤いコートの蓮', ['赤いコート']],
  ['Ann', 'The woman in the red coat', 'An old man with a blue dress', 'Ann lifts the hem of her red coat in the wind', ['red coat']],
  ['Ann', 'A woman of thirty', 'An elderly person', "Ann's boat is at the end of a pier", []],
  ['Lantern', 'A red paper lantern', 'A brass lamp', 'She lifts the @Lantern', []],
  ['Lantern', 'A red paper lantern', 'A green paper lantern', 'She lifts the red @Lantern', ['red Lantern']],
  ['Nanny', 'A simple pink cotton dress, large rough hands', 'A grey coat', 'Nanny, in her pink dress, wipes her hands', ['pink dress']],
  ['太一', '若い男性、紺の木綿の浴衣', '若い男性、緑の木綿の浴衣', '紺の浴衣の太一が土手の道に立つ', ['紺の浴衣']],
  ['蓮', '小さな青年、狭い肩', '大きな男', '小さな部屋に蓮が立つ', []],
  ['熊谷', '胸もとに届く黒く長いあごひげ、広い肩', 'きれいにそったあご、広い肩', '熊谷の黒いあごひげが垂れている', ['黒いあごひげ']],
  ['妙', '長い髪を束ねながら、紺のもんぺ', '短い髪、紺の袴', '妙は歩きながら、もんぺのひざをはたいた', ['もんぺ']],
  ['周老板', '四十多岁，穿月白绸衫', '六十岁，穿灰布褂', '周老板穿着绸衫，四周昏暗', ['绸衫']],
])('what a text still says of a former look of %s: %s', (name, former, present, text, words) => {
  expect(openFormerWords(name, former, present)(text)).toEqual(words)
})

test.each([
  ['Ann (yellow coat)', 'A woman of thirty in a yellow coat', 'A woman of thirty in a blue coat', 'yellow coat'],
  ['Ann (yellow coat)', 'A woman of thirty in a yellow coat', 'A woman of forty in a yellow coat', undefined],
  ['小满·红裙', '少女，穿红色连衣裙', '少女，穿蓝色连衣裙', '红裙'],
  ['Ann·child', 'A girl of six', 'A girl of ten', undefined],
])('%s tells another look than %s once it is %s', (name, former, present, words) => {
  const warning = warnOfFormerName(name, [former, present])
  expect(warning?.match(/"(.*)"/u)?.[1]).toBe(words)
})

test('what somebody no longer wears is found in the rows also where it is a thing of its own', async () => {
  const rows = ['笹木がはずした丸い眼鏡を両手で拭く。', '笹木が手を振る。'].map((text) => ({ visualDescription: text, finalPrompt: text }))
  const { call, openWorld, shotIds } = await openTestStoryboard(rows)
  const { assets } = await openWorld([
    ['character', '笹木'],
    ['prop', '眼鏡'],
  ])
  const [characterId, propId] = assets.map(({ entityId }) => entityId)
  await call('update_prop', { propId, visualDescription: '細い金属縁の丸い眼鏡' })
  const describe = (visualDescription: string) => call('update_character', { characterId, visualDescription })
  await describe('中年男性、細い金属縁の丸い眼鏡、紺の制服')
  const { warning } = await describe('中年男性、紺の制服、眼鏡はかけていない')
  expect(warning).toContain(`These shots with 笹木 still say "丸い眼鏡": ${shotIds[0]}.`)
})
