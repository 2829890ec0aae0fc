/** Finds statements that a place is empty: "画面中无任何人物、人影", "must show no people, crowd". */

const ZH_PERSON = '人物|人群|角色|学子|士子|学生|男子|女子|众人'
const ZH_ITEM = `(?:人物(?:剪影|倒影|影子)|人影|人脸|手脚|人类(?:倒影|反射)|角色剪影|${ZH_PERSON})`
const ZH_ANY = '(?:任何|其他|额外)?'
const ZH_QUALIFIER = '(?:可见|活动的?)?'
const EN_PERSON = 'people|persons?|students?|scholars?|crowd|characters?'
const EN_ITEM = `(?:character silhouettes?|human (?:shadow|reflection|figure|face)s?|${EN_PERSON})`
const EN_QUALIFIER = '(?:(?:visible|active|other|additional|any) )?'

const NEGATIVE_PERSON_PHRASES = [
  '(?:(?:画面|场景|环境|构图|空间|参考图|镜头)[中内里上]?)?(?:需|应|必须|须|保持)?(?:没有|不得出现|不出现|禁止出现|避免出现|不含|排除|无)' +
    `${ZH_ANY}${ZH_QUALIFIER}(?:${ZH_PERSON})(?:(?:[、，,]|或|和|以及|与)\\s*${ZH_ANY}${ZH_QUALIFIER}${ZH_ITEM})*` +
    '(?:及其)?(?:活动|行为|动作|剪影|倒影|影子|反射)?',
  '(?:\\b(?:image|scene|environment|composition|space|reference plate|shot) )?(?:\\b(?:must|should) )?\\b(?:show|contain|include|feature)s? no ' +
    `${EN_QUALIFIER}(?:${EN_PERSON})\\b(?:(?:\\s*[,;]|\\s+(?:or|and)\\b)\\s*${EN_QUALIFIER}${EN_ITEM}\\b)*`,
  `\\b(?:no|without) (?:(?:any|other|additional) )?(?:${EN_PERSON})\\b(?:\\s*[,;]\\s*${EN_ITEM}\\b)*`,
].map((phrase) => new RegExp(phrase, 'giu'))

export function removeNegativePersonConstraints(text: string): string {
  return NEGATIVE_PERSON_PHRASES.reduce((rest, phrase) => rest.replace(phrase, ''), text)
}
