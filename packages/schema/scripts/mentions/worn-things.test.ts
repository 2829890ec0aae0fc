import { describe, expect, test } from 'vitest'
import { createSampleAsset } from '../assets/sample-assets'
import { createSampleScript, createSampleShot } from '../sample-scripts'
import { deriveScriptShotReferencedAssetIds } from './referenced-assets'

const prop = (name: string, ...aliases: string[]) => createSampleAsset({ id: name, kind: 'prop', name, aliases })
const person = (name: string, clothing: string) => createSampleAsset({ id: name, name, clothing, persona: name.split('·')[0] })
const cast = createSampleScript([], {
  characters: [
    person('Ines', 'Plain black uniform with a white collar'),
    person('Ines·green silk dress', 'Long emerald-green gown'),
    person('Toby', 'Blue jersey darned at both elbows, new brown lace-up boots, waistcoat with a silver watch chain'),
    person('阿钉', '深灰布长衫，鼻梁上一副细金属框圆眼镜，腰佩青铜长剑。'),
    person('ソラ', '深い赤の羊毛のマントを羽織り、丸い麦わら帽子をかぶる。'),
  ],
  props: [
    prop('green silk dress', 'that dress'),
    prop('blue dress', 'the dress'),
    prop('boots', 'new boots'),
    prop('blue jersey'),
    prop('silver watch'),
    prop('圆眼镜', '眼镜'),
    prop('长剑'),
    prop('赤いマント'),
    prop('麦わら帽子', '帽'),
  ],
})

describe('what somebody wears is in their picture, and needs no other', () => {
  test.each([
    { text: 'Ines in the green silk dress stops before him.', needs: ['Ines·green silk dress'], things: [] },
    { text: 'Ines looks at the green silk dress in the cupboard.', needs: ['Ines'], things: ['green silk dress'] },
    { text: 'Toby carries the green silk dress upstairs.', needs: ['Toby'], things: ['green silk dress'] },
    { text: 'Ines takes off the green silk dress.', needs: ['Ines·green silk dress', 'that dress'], things: ['green silk dress'] },
    { text: 'Ines looks back at the blue dress.', needs: ['Ines·green silk dress'], things: ['blue dress'] },
    { text: 'Toby in his blue jersey swings his boots.', needs: ['Toby'], ledger: 'Toby wears his new boots', things: [] },
    { text: 'Toby shows her his new boots.', needs: ['Toby'], ledger: 'The boots are in his left hand', things: ['boots'] },
    { text: 'Ines finds the boots.', needs: ['Ines'], things: ['boots'] },
    { text: 'Toby opens the silver watch.', needs: ['Toby'], things: ['silver watch'] },
    { text: '阿钉戴着圆眼镜，笑着回答。', needs: ['阿钉'], things: [] },
    { text: '阿钉拔出长剑。', needs: ['阿钉'], ledger: '长剑在阿钉右手', things: ['长剑'] },
    { text: '赤いマントのソラが麦わら帽子をかぶって立つ。', needs: ['ソラ'], things: [] },
    { text: 'ソラが麦わら帽子を差し出す。', needs: ['ソラ'], ledger: '帽はソラの右手', things: ['麦わら帽子'] },
  ])('$text', ({ text, needs, ledger, things }) => {
    const shot = createSampleShot({
      index: 1,
      visualDescription: text,
      requiredAssetNames: needs,
      directorPlan: { propContinuity: ledger ?? '' },
    })
    const ids = deriveScriptShotReferencedAssetIds(cast, shot)
    expect(ids.filter((id) => cast.props.some((thing) => thing.id === id))).toEqual(things)
  })
})
