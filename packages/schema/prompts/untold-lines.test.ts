import { expect, test } from 'vitest'
import { findUntoldLines } from './untold-lines'

test.each([
  { prompt: 'Ann climbs the stairs. "Finally," she sighs.', dialogue: 'Ann: At last.', untold: [] },
  { prompt: '@Ben stops. "I told you," he says, "never again!"', dialogue: 'Ben: I told you, never again.', untold: [] },
  { prompt: 'Mara (quiet): We should not go there', dialogue: "Mara: I don't think we should go there.", untold: [] },
  { prompt: '@安 推开门，笑着说：“总算到家啦！”', dialogue: '安：终于到了。', untold: [] },
  { prompt: '老周摆手：“你先走，别管我。” @小林 摇头。', dialogue: '老周：你先走！别管我！\n小林：我不走。', untold: ['小林：我不走。'] },
  { prompt: 'ハルは空を見上げ、「雨、やんだね」とつぶやく。', dialogue: 'ハル「雨が止んだみたい」', untold: [] },
  { prompt: '店先に「営業中」と書かれた札。@すず が戸を開ける。', dialogue: 'すず：ごめんください。', untold: ['すず：ごめんください。'] },
  { prompt: 'A door with a sign that reads "OPEN". @Ann knocks.', dialogue: 'Ann: Anybody home?', untold: ['Ann: Anybody home?'] },
  { prompt: 'Ben says "Two hours ago." Ann laughs: "My compass!"', dialogue: 'Cy: Come in!', untold: ['Cy: Come in!'] },
  { prompt: 'Lin lowers her sword and says "It is over."', dialogue: '林：结束了。', untold: [] },
  { prompt: 'Rain. A voice-over: "No one ever came."', dialogue: 'Narrator: Nobody came.', untold: [] },
  { prompt: 'Ann tells him that she is leaving.', dialogue: 'Ann: I am leaving.', untold: ['Ann: I am leaving.'] },
  { prompt: '墙上贴着写有“禁止入内”的纸。阿福凑近看。', dialogue: '阿福：写的什么？', untold: ['阿福：写的什么？'] },
  { prompt: '大屏幕上显示“登机中”，陈默抬头。', dialogue: '陈默：该走了。', untold: ['陈默：该走了。'] },
  { prompt: '@Ann stirs the soup and hums "Silent Night".', dialogue: 'Ann: Dinner!', untold: ['Ann: Dinner!'] },
  { prompt: '@小林 翻开“红楼梦”，叹了口气。', dialogue: '小林：又看不完了。', untold: ['小林：又看不完了。'] },
  { prompt: '@ハル は「きよしこの夜」を口ずさむ。', dialogue: 'ハル：ごはんですよ', untold: ['ハル：ごはんですよ'] },
  { prompt: 'ハルは「もう行こう」とささやく。', dialogue: 'ハル：そろそろ出ようか', untold: [] },
  { prompt: '“快走”，@安 低声说。', dialogue: '安：我们离开这儿吧', untold: [] },
  { prompt: '@小林 大喊“着火了”冲出门。', dialogue: '小林：失火啦，快跑！', untold: [] },
  { prompt: 'Ann whispers "we should leave" and pulls him away.', dialogue: 'Ann: Come on, quick!', untold: [] },
  { prompt: '@Ann turns to @Ben. "Go," she says. He nods: "Now?"', dialogue: 'Ann: Go!\nBen: Right away?', untold: [] },
  { prompt: '@Ben nods and goes on in the snow.', dialogue: 'Ann: Go!\nBen: No.', untold: ['Ann: Go!', 'Ben: No.'] },
  { prompt: 'Ben: no. He stays.', dialogue: 'Ben: No!', untold: [] },
  { prompt: 'Snow falls on @Ben.', dialogue: 'Ben: no', untold: ['Ben: no'] },
  { prompt: '@安 好像睡着了。', dialogue: '安：好', untold: ['安：好'] },
  { prompt: '@安 小心翼翼地走过。阿福说道：走。', dialogue: '安：小心\n阿福：走', untold: ['安：小心'] },
  { prompt: '天气很好。@安 点头：“好！”', dialogue: '安：好。', untold: [] },
  { prompt: 'ハルは靴をはいて、「うん」と答える。', dialogue: 'ハル：うん\nハル：はい', untold: ['ハル：はい'] },
])('$prompt leaves untold: $untold', ({ prompt, dialogue, untold }) => {
  expect(findUntoldLines(prompt, dialogue)).toEqual(untold)
})
