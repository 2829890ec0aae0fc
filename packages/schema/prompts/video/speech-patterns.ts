/** Texts are searched with one letter in the place of each name and of each quotation. */
export const FIRST_NAME = 0xe000
export const LINE_LETTER = '\uF8FE'
export const JAPANESE_LINE_LETTER = '\uF8FF'

export const NAME = '[\\uE000-\\uF8FD]'
const JAPANESE_LINE = '\\uF8FF'
/** The editor sets one behind each mention, also where the script has none. */
export const BLANK_BEHIND_NAME = new RegExp(
  `(?<=${NAME}) (?=[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{P}${JAPANESE_LINE}])`,
  'gu',
)
const LINE = `[\\uF8FE${JAPANESE_LINE}]`
const IN_CLAUSE = `[^,.!?;:，。！？；：\\n\\uF8FE${JAPANESE_LINE}]`
const IN_SENTENCE = `(?:[,，]|${IN_CLAUSE})`
const NOTE = '\\s*(?:[(（][^()（）]{1,80}[)）]\\s*)?'

/** Behind other words, as in "the man beside Ann says", a name is no subject. */
const BEGINS = `(?<=^\\s*|[\\p{P}\\uF8FE${JAPANESE_LINE}]\\s*|(?![对向朝跟和])\\p{Script=Han}\\s+|这时|突然|\\b(?:[Aa]s|[Ww]h(?:ile|en)|[Tt]hen|but|(?<!${NAME} )and)\\s+)`

const SAYS = `\\s*(?:\\p{Ll}+ly\\s+)?(?:${[
  'says|said|saying|tells|told|telling|speaks|speaking|sings|sang|singing|begs|begged|begging|(?:repl|cr)(?:ies|ied|ying)|read(?:s|ing) [\\w\\s]{0,40}(?:aloud|out loud)',
  `(?:${[
    'ask|answer|whisper|shout|yell|scream|mutter|murmur|mumble|stammer|stutter|sigh|laugh|chuckl|add|call|explain|insist|warn|demand|order|urg|plead|protest|confess|promis',
    'gasp|sob|growl|snarl|roar|coo|jok|teas|exclaim|announc|declar|agre|respond|remark|narrat|continu|repeat',
  ].join('|')})(?:e?s|e?d|ing)`,
].join('|')})\\b`
/** Not: "…" the driver shouts. */
const NOT_SAID = `(?!(?:(?!\\band\\b)${IN_CLAUSE}){0,40}?\\b${SAYS})`
/** Behind a comma or "and", only a verb goes on with the same subject. */
const NEXT = '(?:,|\\b(?:and|but|then)\\b)'
const SAME_SUBJECT = `(?:(?!['’]s\\b|\\b(?:as|while|when|until|wh(?:ere|o|ose|ich)|that)\\b|${NEXT}(?!\\s*${NEXT}?\\s*(?!(?:his|its|this)\\b)\\p{Ll}+(?:s|ed|ing|ly)\\b))${IN_SENTENCE})*`

/** Whoever turns to somebody speaks to them. Other acts before a colon may as well lead to what is read or heard: "Ann turns to the door: …" */
const PLACE = '(?:\\s+(?:at|in|on|by|across)\\s+(?:the|an?|his|her)(?:\\s+(?!photo|pict|portrait|poster|screen|page|phone)\\p{Ll}+){1,2})?'
const TURNS_TO = `(?:\\s+(?:turn|lean|bend|step|walk|run|spin|swivel)s(?:\\s+(?:back|over|down|around|\\p{Ll}+ly))?${PLACE}\\s+(?:to|towards?)\\s+${NAME}${PLACE}|(?:转(?:身|头|过[身头])?)?[向对朝]\\s*${NAME})`

/** "在门口", "坐在车里", but not "在信里" or "在听". */
const PLACE_ZH = `[站坐躺蹲跪靠]?在(?![听看心信])${IN_CLAUSE}{0,5}?(?:[屋房车店院]子?里|[台楼床]上|[下外后口旁边前头])`
/** Chinese marks no subject. These words tell how or where somebody speaks, and can't be another speaker: "挠了挠头", "轻轻地", "结结巴巴地", "笑眯眯地". */
const MANNER_ZH = `[^听]着(?!的)|(?<d>[^看听等问])了\\k<d>${IN_CLAUSE}{0,3}?|${PLACE_ZH}|[低轻大小高]声|(?:..|(?<a>.)\\k<a>(?<b>.)\\k<b>|[^妈爸父母爷奶哥姐弟妹老妻丈朋同叔姨婶舅姑嫂]{1,2}(?<c>.)\\k<c>)地|[抬低回转点摇][头身]|[大又也便就回询]`
/** Behind "被老师叫住，" the teacher may ask, but nobody else scratches one's head. */
const OWN_BODY_ZH = '[^拍摸指敲]了.(?:眼(?!镜)|[头鼻手汗嗓嘴肩牙舌脸])'
const SAYS_ZH = `\\s*(?:(?:[看追]着|转?[对向朝冲跟](?![面方手讲门导阳班]))${IN_CLAUSE}{1,8}?|${MANNER_ZH}){0,3}(?:[说說问問喊答笑叹]|低语|(?:叫|解释|吩咐|命令|宣布|提醒|安慰|喃喃|惊呼|反驳|追问|回应|怒吼|唱|嚷|央求|补充|抱怨|[念读])道|自述)`

const QUOTED_JA = '(?:と|って)、?'
const SPEAKS_JA =
  '(?:(?![わかさばまら]れ)[^がはを。\\n]){0,8}?(?:言|打ち明け|教え|申し出|宣言|告白|怒鳴|呼びか|謝|頼|誘|叫|答|尋|聞(?!こ)|告げ|囁|呟|ささや|つぶや|声をかけ|説明|話(?=[しす])|歌)'
/** Not "言われる", which somebody else says, nor "と言う男". */
const SAYS_JA = `${SPEAKS_JA}(?:(?!れ|わせ)\\p{Script=Hiragana}|始)*(?:(?<=て)(?!い)|(?!\\p{L}))`
/** "言われ、", "聞かれて振り向く", but not "言われたことがない". */
const IS_TOLD_JA = `${SPEAKS_JA}\\p{Script=Hiragana}{0,2}れ(?:て(?![いもかほ])|[るた]?(?=[、。]|$))`
/** Behind a sentence about somebody, Japanese needs no word for them: "ハルが振り返る。「帰ろう」と言う。" */
export const SAYS_JA_WITHOUT_SUBJECT = `(?<=${NAME}[がはも][^。！？\\n]*[。！？]\\s*)(?=${JAPANESE_LINE}${QUOTED_JA}${SAYS_JA}(?!(?<=て|んで|ながら)、?[^がは、。\\n]{1,12}[がは]))`

/** Nobody is described in such words: "Ann: tall, in a green coat", "安娜：二十岁，短发". */
const UTTERANCE = [
  `(?=\\p{Lu})${IN_SENTENCE}*(?:[!?]|\\b(?:I|[Ww]e|[Yy]ou|[Yy]our|[Ll]et['’]s|[Dd]on['’]t)\\b)`,
  `(?![\\s\\p{Script=Latin}])${IN_SENTENCE}*(?:[！？!?]|[我你您咱](?!${IN_CLAUSE}*的)|[吧吗呢啊呀啦嘛](?:[。，…]|$)|(?:ましょう|ください|だ[よね]|です[よね]|[いるた]よ|こう)(?:[。…]|$))`,
].join('|')

/** A name speaks a line that it labels, and one whose verb it is the subject of. Where anybody else could be, nobody does. */
export const SPEAKERS = [
  // "Ann (softly): …", "Ann to Ben: …", "Ann: Let's go.", "ハル「…」"
  `${BEGINS}(${NAME})(?:,?\\s+(?:to ${NAME}|off[- ]?screen))?${NOTE}[:：]\\s*(?:${LINE}|(?=${UTTERANCE}))`,
  `(?<!\\p{Script=Han})(${NAME})${NOTE}${JAPANESE_LINE}`,
  // "Ann, out of breath, turns and asks Ben, …", "安娜放下灯，轻声说：…", "ハルが窓辺で「…」とつぶやく", "ハルが言う：「…」"
  `${BEGINS}(${NAME})(?:,${IN_CLAUSE}*,)?(?:${SAME_SUBJECT}${NEXT})?${SAYS}(?:\\s+\\p{Ll}+ly|${SAME_SUBJECT}[,:])?\\s*${LINE}`,
  `${BEGINS}(${NAME})(?:(?![的身旁背面前后家妈爸父母哥姐弟妹]|被(?!${IN_CLAUSE}+[，,]\\s*${OWN_BODY_ZH}))${IN_CLAUSE}+[，,])?${SAYS_ZH}${IN_CLAUSE}{0,5}[，,:：]?\\s*${LINE}`,
  `(${NAME})[がはも](?:が[らりるれっ]|(?![うくぐすつぬぶむる]と|たら)[^がは。\\n])*(?<!も)${JAPANESE_LINE}${QUOTED_JA}${SAYS_JA}`,
  `(${NAME})[がはも]${SAYS_JA}[:：]\\s*${LINE}`,
  // "Ann turns to Ben: …"
  `${BEGINS}(${NAME})${TURNS_TO}[:：]\\s*${LINE}${NOT_SAID}`,
  // "Ann's voice comes over the radio, …", "…，听见安娜在门外说：…", "ハルはレンに「…」と言われ、…"
  `${BEGINS}(${NAME})['’]s voice(?:${SAYS}|\\s+(?:\\p{Ll}+s\\s+(?:(?:out|heard)\\s+)?)?(?:over|through|from|across|on)\\b${IN_CLAUSE}*)[,:]?\\s*${LINE}${NOT_SAID}`,
  `听[见到](${NAME})${SAYS_ZH}${IN_CLAUSE}{0,5}[，,:：]?\\s*${LINE}`,
  `(${NAME})(?:に|から)${JAPANESE_LINE}${QUOTED_JA}${IS_TOLD_JA}`,
  // "…" says Ann, "…" Ann says, “…”安娜说, 「…」とハルが言う
  `${LINE}${SAYS}\\s+(${NAME})(?!['’])`,
  `(?<![\\p{L},:，：]\\s*)${LINE}\\s*(${NAME})(?:${SAYS}|${SAYS_ZH})`,
  `${JAPANESE_LINE}${QUOTED_JA}(${NAME})[がは]${SAYS_JA}`,
  `(?<=^\\s*|[。！？]\\s*)${JAPANESE_LINE}${QUOTED_JA}${SAYS_JA}(?<=て|んで|ながら)、?(${NAME})[がは](?![^。、\\n]*(?:の[をが]|まで))`,
].map((pattern) => new RegExp(pattern, 'gmu'))
