import { expect, test } from 'vitest'
import { inferLifeStage } from './life-stages'

const stages: Record<string, string[]> = {
  child: [
    '幼い弟',
    '小学生の息子',
    'Her little sister, in pigtails',
    'A schoolboy in a cap',
    '人間、男の子ども、十三歳',
    '話をきいた幼いころの語り手。',
    'A ten-year-old in boots',
  ],
  young: [
    '若い医師',
    'A young boat builder',
    '年轻的造船匠',
    '老舗旅館の若女将',
    'おばあちゃん子の青年',
    '老木匠的徒弟，十六岁',
    '老成的少年',
    '十五、六歳の少女',
    '男性、17、8歳、黒い短髪',
    '二十六、七岁的男人',
  ],
  mature: [
    'Nurse, 34, short hair',
    '若々しい五十代の女性',
    '老板娘，三十出头',
    'The baker, in his fifties',
    '中年の漁師',
    '五十五、六歳の男',
  ],
  elderly: [
    '年老いた灯台守',
    'An old lighthouse keeper',
    'A lighthouse keeper, old and bent',
    'The old porter of the theatre',
    '初老の医師',
    '年配の男性',
    '若い頃は船乗りだった老人',
    '年老的客栈老板娘',
    '年轻时当过兵的老木匠',
    '上了年纪的渔夫',
    '老いた漁師',
  ],
  none: [
    'An old friend of the family',
    'Keeper of the old lighthouse',
    'Old blue coat, grey beard',
    'An old man’s daughter',
    'A woman in her old coat',
    'An old hand at poker',
    'Young at heart, a baker',
    '老师，戴眼镜',
    '老板，穿西装',
    '老船长的女儿',
    '老练的侦探',
    '老いた犬の飼い主',
    '年老いた母と二人暮らしの娘',
    '小学生の息子がいる母親',
    '幼い頃に父を亡くした漁師',
    '老人ホームの介護士',
    '子どもたちに慕われる先生',
    '幼なじみ',
  ],
}

for (const [stage, texts] of Object.entries(stages)) {
  test.each(texts)(`"%s" tells of the age: ${stage}`, (text) => expect(inferLifeStage(text) ?? 'none').toBe(stage))
}
