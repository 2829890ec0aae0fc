import { joinSentences } from '#schema/production/performance-summary'
import { subjectLooksNonHuman } from '#schema/production/voices/voice-gender'
import type { CharacterRecord } from '#schema/records/world'

const CLOTHES = new RegExp(
  [
    String.raw`\b(?:\w*(?:coat|shirt|dress|suit|clothes|robe|gown)s?|dresses|jackets?|skirt|blouse|trousers|pants|jeans|shorts|uniform|cloak|cape)\b`,
    String.raw`\b(?:tunic|vest|sweater|jumper|jersey|cardigan|apron|overalls|kimono|clothing|outfit|cotton|wool|linen|leather|boots|shoes|sandals)\b`,
    '[衫袄裤裙袍褂鞋靴衣服]|[军猎西]装|外套|着物|[ぁ-ん]着|木綿|絹|コート|シャツ|ズボン|スカート|ドレス|ワンピース|セーター|ジャケット|エプロン',
  ].join('|'),
  'iu',
)

/** Whether the description of somebody's look says what they wear, too. */
export const tellsClothes = (look: string) => CLOTHES.test(look)

/** Of clothes that a picture would be drawn without, or with others beside them. The looks are what pictures are drawn from. */
export function warnOfClothes(before: CharacterRecord, changed: CharacterRecord, [former, present]: readonly [string, string]) {
  // A cat has a grey coat, too.
  if (subjectLooksNonHuman(changed)) return undefined
  if (tellsClothes(former) && !tellsClothes(present))
    return 'The next picture is drawn without clothes, which the former look told. Say them with dna.wardrobe.'
  const [formerClothes, clothes] = [before, changed].map(({ dna }) => joinSentences(dna.wardrobe))
  const isDressedAlone = clothes !== formerClothes && before.dna.visualDescription === changed.dna.visualDescription
  return clothes && isDressedAlone && tellsClothes(present.replace(clothes, ''))
    ? 'Its look tells clothes, too. If those are the former ones, send visualDescription without them.'
    : undefined
}
