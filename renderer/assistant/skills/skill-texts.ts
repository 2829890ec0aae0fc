/*
 * Holds the name and a one-line hint for each skill it lists, in English, Chinese and Japanese. A
 * skill takes two neighbouring keys: its id for the name, and the id followed by Hint for the
 * description. skillName reads the first, also for texts that mention a skill by name, and the
 * detail view shows both. The search joins them with the id and the category, so rewording a name
 * or a hint also changes what users can find in that language.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * For 'take-review' the name is 'Take review', and 'take-reviewHint' says what is judged. The two
 * keys must be kept in step: an id without its Hint would leave both the detail and the search
 * without a description. The keys share their level with other texts of the library, such as the
 * search label, the intensities and their own hints, so a skill id must not equal one of those
 * words. Ids with a hyphen need quotes, which is why 'cinematography' and 'localization' go
 * without. The satisfies clause checks the shape and keeps the exact keys in the type.
 */
export const skillTexts = {
  assistantRuntime: {
    skills: {
      'tovan-studio': { en: 'Studio basics', zh: '工作室基础', ja: 'スタジオの基本' },
      'tovan-studioHint': {
        en: 'From a story to a finished film with the studio’s tools.',
        zh: '用工作室的工具，把故事一步步做成影片。',
        ja: 'スタジオのツールで、物語を一本の映像にします。',
      },
      'world-development': { en: 'World building', zh: '世界设定', ja: '世界づくり' },
      'world-developmentHint': {
        en: 'Characters, places and props that stay the same throughout.',
        zh: '设定前后一致的角色、场景和道具。',
        ja: '全編でぶれない人物、場所、小道具を作ります。',
      },
      'whole-film': { en: 'Whole-film planning', zh: '整片策划', ja: '全体の構成' },
      'whole-filmHint': {
        en: 'Plan the episode, its beats and the order of its shots.',
        zh: '规划整集的情节节拍与镜头顺序。',
        ja: 'エピソードの展開とショットの順序を設計します。',
      },
      'shot-intent': { en: 'Shot intent', zh: '镜头意图', ja: 'ショットの意図' },
      'shot-intentHint': {
        en: 'Give every shot a purpose and a feeling.',
        zh: '让每个镜头都有叙事目的和情绪。',
        ja: 'どのショットにも目的と感情を持たせます。',
      },
      cinematography: { en: 'Cinematography', zh: '摄影设计', ja: '撮影設計' },
      cinematographyHint: {
        en: 'Framing, camera movement and light.',
        zh: '设计构图、运镜与光线。',
        ja: '構図、カメラワーク、光を設計します。',
      },
      'performance-motion': { en: 'Performance and motion', zh: '表演与动作', ja: '演技と動き' },
      'performance-motionHint': {
        en: 'Acting and action that a model can show.',
        zh: '把表演和动作写成模型能呈现的样子。',
        ja: 'モデルが表現できる演技と動きにします。',
      },
      'continuity-design': { en: 'Continuity', zh: '连续性设计', ja: 'つながりの設計' },
      'continuity-designHint': { en: 'Make each shot join the next.', zh: '让镜头之间自然衔接。', ja: 'ショット同士を自然につなぎます。' },
      'reference-direction': { en: 'References', zh: '参考图调度', ja: '参照の割り当て' },
      'reference-directionHint': {
        en: 'Give each reference picture one job.',
        zh: '让每张参考图各司其职。',
        ja: '参照画像ごとに役割を1つ決めます。',
      },
      'sound-dialogue': { en: 'Sound and dialogue', zh: '声音与对白', ja: '音とセリフ' },
      'sound-dialogueHint': {
        en: 'Lines, voices, effects and music.',
        zh: '规划对白、音色、音效与音乐。',
        ja: 'セリフ、声、効果音、音楽を設計します。',
      },
      'visual-workflows': { en: 'Design sheets', zh: '视觉设定图', ja: 'ビジュアル設定' },
      'visual-workflowsHint': {
        en: 'Portraits, expressions and views from all sides.',
        zh: '制作肖像、表情图与多视图。',
        ja: 'ポートレート、表情集、多面図を作ります。',
      },
      'prompt-compiler': { en: 'Video prompts', zh: '视频提示词', ja: '動画プロンプト' },
      'prompt-compilerHint': {
        en: 'Turn a planned shot into a clear prompt.',
        zh: '把镜头设计整理成清晰的提示词。',
        ja: '設計したショットを明確なプロンプトにします。',
      },
      'generation-routing': { en: 'Choosing models', zh: '模型选择', ja: 'モデルの選択' },
      'generation-routingHint': {
        en: 'Match each shot to a model that can make it.',
        zh: '为每个镜头选择能胜任的模型。',
        ja: 'ショットに合うモデルを選びます。',
      },
      'prompt-quality': { en: 'Prompt check', zh: '提示词检查', ja: 'プロンプトの点検' },
      'prompt-qualityHint': {
        en: 'Find what is vague or contradicts itself.',
        zh: '找出含糊、矛盾和空泛的表述。',
        ja: 'あいまいな表現や矛盾を見つけます。',
      },
      'take-review': { en: 'Take review', zh: '成片审看', ja: 'テイクのレビュー' },
      'take-reviewHint': {
        en: 'Judge faces, action and timing of a take.',
        zh: '检查人物一致性、动作与节奏。',
        ja: '人物、動き、タイミングを確認します。',
      },
      'repair-shot': { en: 'Shot repair', zh: '镜头修复', ja: 'ショットの修正' },
      'repair-shotHint': {
        en: 'Find out why a shot is weak and change only that.',
        zh: '诊断问题镜头，只改该改的地方。',
        ja: '弱いショットの原因を探り、そこだけ直します。',
      },
      'delivery-qc': { en: 'Final check', zh: '交付检查', ja: '納品チェック' },
      'delivery-qcHint': {
        en: 'Check the whole film before it goes out.',
        zh: '在交付前检查整片的画面与声音。',
        ja: '書き出す前に全体を確認します。',
      },
      localization: { en: 'Localisation', zh: '本地化', ja: 'ローカライズ' },
      localizationHint: {
        en: 'Another language, with the same intent and timing.',
        zh: '换一种语言，保留原意与节奏。',
        ja: '意図と間を保って別の言語にします。',
      },
      'safety-rights': { en: 'Safety and rights', zh: '安全与版权', ja: '安全と権利' },
      'safety-rightsHint': {
        en: 'Likeness, voices, rights and sensitive content.',
        zh: '检查肖像、声音、版权与敏感内容。',
        ja: '肖像、声、権利、配慮が必要な内容を確認します。',
      },
      'monumental-suspense': { en: 'Monumental suspense', zh: '宏大悬念', ja: '壮大なサスペンス' },
      'monumental-suspenseHint': {
        en: 'Small figures in vast spaces, and time running out.',
        zh: '巨大空间中的渺小人物，时间步步紧逼。',
        ja: '広大な空間の小さな人影と、迫る時間。',
      },
      'urban-subjective-memory': { en: 'City memories', zh: '都市记忆', ja: '都市の記憶' },
      'urban-subjective-memoryHint': {
        en: 'Night light, reflections and moments remembered.',
        zh: '夜色、倒影与回忆的片段。',
        ja: '夜の光、映り込み、よみがえる瞬間。',
      },
      'deadpan-absurdist-comedy': { en: 'Deadpan comedy', zh: '冷面荒诞喜剧', ja: '真顔の不条理喜劇' },
      'deadpan-absurdist-comedyHint': {
        en: 'Absurd events, met with a straight face.',
        zh: '一本正经地面对荒诞。',
        ja: 'おかしな出来事を真顔で受け止めます。',
      },
      'restrained-crime-realism': { en: 'Quiet crime realism', zh: '克制犯罪写实', ja: '抑えた犯罪リアリズム' },
      'restrained-crime-realismHint': {
        en: 'Plain places, exact details, held-back violence.',
        zh: '寻常场所、精确细节、克制的暴力。',
        ja: 'ありふれた場所、正確な細部、抑えた暴力。',
      },
      'intimate-humanist-observation': { en: 'Everyday observation', zh: '人文日常观察', ja: '日常へのまなざし' },
      'intimate-humanist-observationHint': {
        en: 'People at home, seen with patience.',
        zh: '耐心凝视日常中的人。',
        ja: '暮らしの中の人を静かに見つめます。',
      },
    },
  },
} satisfies TextTree
