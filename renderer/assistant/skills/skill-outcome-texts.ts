/*
 * Says in three languages what the user gets from a skill. The detail view builds its key from the
 * skill's id, so the ids are the link between this tree and the entries. The texts have a level of
 * their own, outcomes, because the bare id one level higher already leads to the name of the
 * skill. The tree opens with the same two keys as skillTexts, so the two have to be joined level
 * by level; spreading one over the other would lose either the names or the outcomes.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * For the id 'whole-film' the view asks for 'assistantRuntime.skills.outcomes.whole-film' and
 * shows 'A beat sheet and a shot list that fit the running time.' in English. A new skill
 * therefore needs an entry under exactly its id, and renaming an id means renaming it here too.
 * The line breaks in 'tovan-studio' show up because the paragraph is styled with
 * whitespace-pre-line; elsewhere they would collapse into a space. The satisfies clause checks the
 * shape against TextTree yet keeps the exact keys in the type, which a plain type annotation would
 * widen.
 */
export const skillOutcomeTexts = {
  assistantRuntime: {
    skills: {
      outcomes: {
        'tovan-studio': {
          en: 'World, storyboard, shots and takes in the right order.\nWhat exists is reused before anything is paid for.',
          zh: '按世界、分镜、镜头、成片的顺序推进。\n付费生成前先复用已有内容。',
          ja: 'ワールド、絵コンテ、ショット、テイクを順に進めます。\n有料の生成より先に、既存のものを生かします。',
        },
        'world-development': {
          en: 'One clear description of each character, scene and prop, which all shots share.',
          zh: '为每个角色、场景和道具建立统一描述，供所有镜头共用。',
          ja: 'すべてのショットで共有する、人物・シーン・小道具の明確な設定。',
        },
        'whole-film': {
          en: 'A beat sheet and a shot list that fit the running time.',
          zh: '符合时长的节拍表和镜头清单。',
          ja: '尺に収まるビートシートとショットリスト。',
        },
        'shot-intent': {
          en: 'For each shot, what the audience learns and what they should feel.',
          zh: '明确每个镜头让观众知道什么、感受到什么。',
          ja: 'ショットごとに、観客が知ることと感じることを明確にします。',
        },
        cinematography: {
          en: 'A shot size, an angle, one camera move and a source of light for each shot.',
          zh: '为每个镜头确定景别、角度、运镜和光源。',
          ja: 'ショットごとのサイズ、アングル、カメラの動き、光源。',
        },
        'performance-motion': {
          en: 'Feelings turned into visible actions, each with a start and an end.',
          zh: '把情绪转化为有起止的可见动作。',
          ja: '感情を、始まりと終わりのある動作に置き換えます。',
        },
        'continuity-design': {
          en: 'Positions, eyelines, props and light that carry across each cut.',
          zh: '站位、视线、道具与光线在剪辑点前后保持一致。',
          ja: '立ち位置、視線、小道具、光がカットをまたいで一致します。',
        },
        'reference-direction': {
          en: 'A short list of references for each shot, with what each one decides.',
          zh: '为每个镜头精选参考图，并说明各自的作用。',
          ja: 'ショットごとの参照と、それぞれが決める要素の一覧。',
        },
        'sound-dialogue': {
          en: 'Lines that fit their shots, steady voices and a plan for the sound.',
          zh: '长度合适的对白、稳定的音色和完整的声音方案。',
          ja: '尺に合うセリフ、一貫した声、音の設計。',
        },
        'visual-workflows': {
          en: 'The pictures that a character or a place needs before it is filmed.',
          zh: '在拍摄前备齐角色或场景所需的设定图。',
          ja: '撮影の前に、人物や場所に必要な設定画をそろえます。',
        },
        'prompt-compiler': {
          en: 'One prompt that holds a shot’s action, camera, sound and references.',
          zh: '一条整合动作、运镜、声音与参考的提示词。',
          ja: '動き、カメラ、音、参照を1つにまとめたプロンプト。',
        },
        'generation-routing': {
          en: 'A model, a length and references that are checked before you pay.',
          zh: '在付费前核对模型、时长与参考要求。',
          ja: '支払いの前に確認済みのモデル、長さ、参照。',
        },
        'prompt-quality': {
          en: 'Prompts with one meaning, in concrete words.',
          zh: '表述具体、没有歧义的提示词。',
          ja: '具体的で、解釈のぶれないプロンプト。',
        },
        'take-review': {
          en: 'For each take: keep, trim or make again, and why.',
          zh: '逐条给出保留、修剪或重做的建议及理由。',
          ja: 'テイクごとに、採用・トリム・作り直しの判断と理由。',
        },
        'repair-shot': {
          en: 'The likely cause, and the smallest change that mends it.',
          zh: '找出可能的原因，给出最小的修改方案。',
          ja: '考えられる原因と、最小限の修正案。',
        },
        'delivery-qc': {
          en: 'A list of gaps, jumps and sound faults to mend before the export.',
          zh: '列出导出前需处理的缺漏、跳接和声音问题。',
          ja: '書き出し前に直す抜け、飛び、音の問題の一覧。',
        },
        localization: {
          en: 'Lines that sound natural and still fit their shots.',
          zh: '自然地道且符合镜头时长的对白。',
          ja: '自然で、ショットの尺にも合うセリフ。',
        },
        'safety-rights': {
          en: 'What needs consent or a change, with an original alternative.',
          zh: '指出需授权或修改之处，并提供原创替代方案。',
          ja: '許諾や変更が必要な点と、独自の代案。',
        },
        'monumental-suspense': {
          en: 'Wide, weighty frames, slow approaches and tension that builds from cut to cut.',
          zh: '厚重的大全景、缓慢的推进，张力逐镜累积。',
          ja: '重厚なワイド、ゆっくりした寄り、カットごとに高まる緊張。',
        },
        'urban-subjective-memory': {
          en: 'Close, partly hidden frames, rich colour and time that stretches.',
          zh: '带遮挡的近景、浓郁的色彩和被拉长的时间。',
          ja: '遮られた寄りの画、濃い色彩、引き延ばされる時間。',
        },
        'deadpan-absurdist-comedy': {
          en: 'Still, orderly frames and pauses that last a little too long.',
          zh: '静止规整的画面，以及略长一拍的停顿。',
          ja: '整った静止構図と、少し長すぎる間。',
        },
        'restrained-crime-realism': {
          en: 'Found light, a watchful camera and consequences in place of spectacle.',
          zh: '现场光、冷静的镜头，重后果而不重奇观。',
          ja: 'その場の光と冷静なカメラで、見せ場より結果を描きます。',
        },
        'intimate-humanist-observation': {
          en: 'Eye-level frames, daylight and small gestures that carry the story.',
          zh: '平视构图、自然光，以细小动作推动故事。',
          ja: '目線の高さの画、自然光、物語を運ぶ小さなしぐさ。',
        },
      },
    },
  },
} satisfies TextTree
