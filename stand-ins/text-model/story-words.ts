/** The words by which the stand-in finds people, places and things in a story. It understands nothing. */

export const PLACES = {
  zh: /候船室|候车室|办公室|卫生院|图书馆|咖啡馆|病房|码头|渡口|渡船|河滩|灯塔|车站|站台|厨房|客厅|卧室|书房|教室|院子|屋顶|阁楼|仓库|客栈|茶馆|药铺|书店|集市|广场|街道|小巷|雨巷|树林|竹林|山洞|山顶|海边|城门|大殿|花园|船舱/gu,
  ja: /映写室|映画館|待合室|商店街|喫茶店|図書館|体育館|船着き場|事務所|診療所|ロビー|客席|病室|病院|教室|校庭|台所|居間|寝室|書斎|屋上|倉庫|旅館|食堂|酒場|市場|路地|公園|浜辺|海辺|神社|灯台|小屋|駅前|ホーム|庭|森|橋|駅|港/gu,
  en: /\b(?:signal box|waiting room|platform|lighthouse|harbou?r|kitchen|bedroom|classroom|office|library|workshop|warehouse|attic|cellar|rooftop|garden|courtyard|market|street|alley|forest|cave|beach|bridge|tavern|inn|castle|cabin|shop)\b/giu,
}

const HAN_GROUNDS =
  '(?:[房室厅堂店铺馆院寺庙楼塔桥橋路道街巷林森山谷河川湖海岸滩浜岛島场場站駅港船车車洞园園庭田畑校宫城村镇町狱獄蔵屋]|码头|仓库|倉庫|墓地|坟地|广场|広場|神社|教会|沙漠|砂漠)'

/** Where anybody may be, also in pictures that no story has. */
export const WHEREABOUTS = {
  zh: new RegExp(String.raw`(?<=在)\p{Script=Han}{0,8}?${HAN_GROUNDS}`, 'gu'),
  ja: new RegExp(String.raw`[\p{Script=Han}\p{Script=Katakana}ー]{0,6}${HAN_GROUNDS}(?=の\p{Script=Han}|[でにを])`, 'gu'),
  en: /\b(?:airport|alley|attic|bank|barn|basement|bathroom|beach|bedroom|bridge|cabin|cafe|castle|cave|cell|cellar|cemetery|chapel|church|churchyard|classroom|corridor|desert|factory|field|forest|garage|garden|graveyard|harbou?r|hill|hospital|hotel|hut|inn|island|kitchen|lake|lane|library|lighthouse|market|meadow|mill|mine|mountain|museum|office|orchard|palace|park|pier|prison|pub|restaurant|river|road|roof|rooftop|saloon|school|schoolhouse|shop|square|stable|station|store|street|swamp|tavern|temple|tent|theat(?:re|er)|tower|train|tunnel|valley|warehouse|windmill|woods?|workshop|yard)\b/giu,
}

export const PROPS = {
  zh: /铜哨子|手电筒|皮箱|马灯|竹篙|灯笼|油灯|钥匙|雨伞|怀表|手机|照片|信封|地图|长剑|匕首|玉佩|戒指|茶杯|木盒|背包|日记|铜铃/gu,
  ja: /懐中電灯|懐中時計|フィルム缶|ランタン|手紙|写真|地図|日記|提灯|木箱|指輪|切符|旅行鞄|鞄|傘|鍵|笛/gu,
  en: /\b(?:biscuit tin|silver watch|satchel|letter|lantern|notebook|key|umbrella|phone|photograph|map|sword|knife|compass|suitcase|diary|logbook|rope)\b/giu,
}

/** Two characters at the start of a clause that begin like a name. */
export const CHINESE_NAME =
  /(?<=^|[\s，。！？”；])[阿老小林陈周李王张刘杨黄赵吴徐孙胡朱何郭罗郑梁谢宋唐韩冯邓曹彭萧蔡潘董袁苏叶吕魏蒋杜沈姜范傅钟卢汪崔陆姚顾孟秦][\p{Script=Han}]/gmu
export const NOT_CHINESE_NAMES = /^(?:周围|何况|小[心声时路巷船]|老[人师板哥]|黄[昏色]|张[开了]|叶子|钟声|.[家的])/u
/** What follows a name of two characters, and is no third one. */
export const AFTER_CHINESE_NAME = /[说问喊答道把在的和是也就又没不走看站坐抬推拿从]|\P{Script=Han}/u

/** What something is said of, and who is called politely or speaks. */
export const JAPANESE_SUBJECT =
  /(?<![\p{Script=Han}\p{Script=Katakana}ー])([\p{Script=Han}々]{2,3}|[\p{Script=Katakana}ー]{2,6})(さん|くん|ちゃん)?[はがも]/gu
export const JAPANESE_SPEAKER =
  /(?<![\p{Script=Han}\p{Script=Katakana}ー])([\p{Script=Han}々]{2,3}|[\p{Script=Katakana}ー]{2,6})(?:さん|くん|ちゃん)?[はが][^「」。]{0,16}(?:言|聞|尋|答|叫|呼|つぶや|ささや)/gu
export const NOT_JAPANESE_NAMES =
  /^(?:彼女|自分|二人|三人|誰か|全員|みんな|.[声音]|少[年女]|老人|.子供|大人|様子|椅子|帽子|障子|調子|息子|工夫|紹介|構造|援助)$/u

export const NOT_ENGLISH_NAMES =
  /^(?:The|A|An|I|He|She|It|We|You|They|His|Her|Its|Their|There|Then|That|This|In|On|At|But|And|When|If|No|Yes|What|Where|Mr|Mrs|Miss|Old|May|June|\w+day)$/u

/** After this a person looks different. */
export const CHANGES =
  /[剪剃](?:短|掉|光|去)了?[^，。]{0,6}(?:头发|长发|辫子)|髪を(?:短く|ばっさり)?[切剃]|\b(?:cut off|cropped|sold) (?:her|his) (?:long )?hair\b/iu

export const SPEECH_VERBS = {
  zh: /说|问|喊|答|道/u,
  ja: /言っ|言う|聞い|尋ね|答え|叫[びん]|つぶや|ささや/u,
  en: /\b(?:said|asked|called|whispered|shouted|replied|says|asks)\b/u,
}
export const PRONOUNS = { female: /她|彼女|\b(?:she|her)\b/iu, male: /他(?![のに人])|彼(?!女)|\b(?:he|his)\b/iu }
/** As most names end, and forms of address. */
export const NAMES_TELL = {
  female: /[夏敏芳兰花梅秀娟丽霞娥莲雅萍燕琴珍婷娜媛子美香恵江奈咲菜衣里穂帆乃姐娘婆奶姨婶妈]$/u,
  male: /[义強强刚伟军勇国志武虎福根贵郎太介一造蔵吉平治司夫男雄彦也樹斗翔助伯叔爷公哥爸]$/u,
}
export const AGES = {
  elderly: /^老|[伯爷婆奶]$|[六七八]十[一二三四五六七八九]?[岁歳]|老[人婦]|お(?:じい|ばあ)さん|\bold (?:wo)?man\b/iu,
  child: /孙[子女]|[男女]孩|[男女]の子|小学生|(?<!十)[五六七八九]歳|\b(?:boy|girl|was (?:six|seven|eight|nine|ten))\b/iu,
}
