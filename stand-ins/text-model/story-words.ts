/** The words by which the stand-in finds people, places and things in a story. It understands nothing. */

export const PLACES = {
  zh: /候船室|候车室|办公室|卫生院|图书馆|咖啡馆|病房|码头|渡口|渡船|河滩|灯塔|车站|站台|厨房|客厅|卧室|书房|教室|院子|屋顶|阁楼|仓库|客栈|茶馆|药铺|书店|集市|广场|街道|小巷|雨巷|树林|竹林|山洞|山顶|海边|城门|大殿|花园|船舱/gu,
  en: /\b(?:signal box|waiting room|platform|lighthouse|harbou?r|kitchen|bedroom|classroom|office|library|workshop|warehouse|attic|cellar|rooftop|garden|courtyard|market|street|alley|forest|cave|beach|bridge|tavern|inn|castle|cabin|shop)\b/giu,
}

export const PROPS = {
  zh: /铜哨子|手电筒|皮箱|马灯|竹篙|灯笼|油灯|钥匙|雨伞|怀表|手机|照片|信封|地图|长剑|匕首|玉佩|戒指|茶杯|木盒|背包|日记|铜铃/gu,
  en: /\b(?:biscuit tin|silver watch|satchel|letter|lantern|notebook|key|umbrella|phone|photograph|map|sword|knife|compass|suitcase|diary|logbook|rope)\b/giu,
}

/** Two characters at the start of a clause that begin like a name. */
export const CHINESE_NAME =
  /(?<=^|[\s，。！？”；])[阿老小林陈周李王张刘杨黄赵吴徐孙胡朱何郭罗郑梁谢宋唐韩冯邓曹彭萧蔡潘董袁苏叶吕魏蒋杜沈姜范傅钟卢汪崔陆姚顾孟秦][\p{Script=Han}]/gmu
export const NOT_CHINESE_NAMES = /^(?:周围|何况|小[心声时路巷船]|老[人师板哥]|黄[昏色]|张[开了]|叶子|钟声|.[家的])/u
/** What follows a name of two characters, and is no third one. */
export const AFTER_CHINESE_NAME = /[说问喊答道把在的和是也就又没不走看站坐抬推拿从]|\P{Script=Han}/u

export const NOT_ENGLISH_NAMES =
  /^(?:The|A|An|I|He|She|It|We|You|They|His|Her|Its|Their|There|Then|That|This|In|On|At|But|And|When|If|No|Yes|What|Where|Mr|Mrs|Miss|Old|May|June|\w+day)$/u

/** After this a person looks different. */
export const CHANGES = /[剪剃](?:短|掉|光|去)了?[^，。]{0,6}(?:头发|长发|辫子)|\b(?:cut off|cropped|sold) (?:her|his) (?:long )?hair\b/iu

export const SPEECH_VERBS = /说|问|喊|答|道|\b(?:said|asked|called|whispered|shouted|replied|says|asks)\b/u
export const PRONOUNS = { female: /她|\b(?:she|her)\b/iu, male: /他|\b(?:he|his)\b/iu }
export const AGES = {
  elderly: /^老|[伯爷婆奶]$|[六七八]十岁|\bold (?:wo)?man\b/iu,
  child: /孙[子女]|[男女]孩|\b(?:boy|girl|was (?:six|seven|eight|nine|ten))\b/iu,
}
