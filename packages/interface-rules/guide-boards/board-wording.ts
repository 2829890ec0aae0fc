/*
 * Holds the sentences of a storyboard guide board's prompt, once in Chinese and once in English,
 * behind one shared shape. The caller picks a record by language, turns numbers and names into
 * phrases with the small builders (`panels`, `cues`), and passes those phrases on to the sentence
 * builders (`timing`, `binding`). Nothing here keeps state, trims, checks or escapes: values go
 * into the sentences as they come. Whether the clip has cuts and whether it is upright change the
 * wording, so the same subject has to reach each builder that takes one, or the prompt would
 * contradict itself.
 */
import type { TextLanguage } from '#schema/text-language'

/**
 * `binding` is a record over these kinds, so a kind added here fails type checking until both
 * languages have a sentence for it.
 */
export type ReferenceBindingKind = 'character' | 'scene' | 'prop' | 'spatial' | 'image'

type Texts<Name extends string> = Record<Name, string>

/** What a board shows, beside the texts of its shot. */
export interface BoardSubject {
  /** The shot's clip plays several cuts. */
  hasCuts: boolean
  /**
   * Read by `heading` and `grid` alone. When false, the sheet is called horizontal, and the panels
   * get no word for their shape.
   */
  isUpright: boolean
}

/** What a guide board's prompt says, line by line. */
export interface BoardWording {
  /** Stands for a value that the script doesn't give. */
  unspecified: string
  /** The same where the shot's own text tells it, if anything does. */
  asTold: string
  /** Takes the place of the camera's settings for a video whose prompt the user wrote. */
  followVideo: string
  /**
   * Both ends are counted from 1 and included. The result is a phrase for use inside `timing`, not
   * a sentence of its own.
   */
  panels: (first: number, last: number) => string
  heading: (shot: number, subject: BoardSubject) => string
  grid: (panels: number, columns: number, rows: number, subject: BoardSubject) => string
  lockWithoutBindings: string
  lockOpening: string
  /**
   * Wraps a description for the second argument of `binding`. The wrapper brings its own
   * separator, so a subject without a description needs an empty string there, not a wrapped
   * blank.
   */
  cues: (description: string) => string
  /**
   * The name is put between quotation marks as given, and the cues are joined on without a space
   * or a stop. Each language's `cues` has to fit the place that its own bindings leave for it.
   */
  binding: Record<ReferenceBindingKind, (name: string, cues: string) => string>
  lockClosing: string
  medium: string
  panelContent: (subject: BoardSubject) => string
  duration: (seconds: number, visual: string) => string
  /**
   * The four values stand in the middle of a sentence, so they shouldn't end in a stop.
   * `followVideo` can stand for one of them, as it has no closing punctuation either.
   */
  camera: (plan: Texts<'size' | 'angle' | 'composition' | 'motion'>, subject: BoardSubject) => string
  staging: (blocking: string, props: string) => string
  /**
   * The first argument holds phrases already made by `panels`, such as "panels 2–5", and the
   * second holds what happens in those panels.
   */
  timing: (panels: Texts<'t0' | 't1' | 't2'>, plan: Texts<'opening' | 'action' | 'closing'>) => string
  arc: (arc: string) => string
  continuity: (incoming: string, outgoing: string) => string
  pacing: (pacing: string) => string
  note: (note: string) => string
  numbering: (subject: BoardSubject) => string
  exclusions: (subject: BoardSubject) => string
}

/**
 * Written with full-width punctuation. A stop at the end of a passed value would be doubled,
 * because the sentences add their own "。" or "；".
 */
const CHINESE: BoardWording = {
  unspecified: '未指定',
  asTold: '见主镜头',
  followVideo: '严格以当前视频卡提示词为准',
  // A range of one panel gets the singular form: 1 and 1 give "第1格", while 2 and 5 give "第2–5格".
  // The dash is an en dash, which the tests match literally.
  panels: (first, last) => (first === last ? `第${first}格` : `第${first}–${last}格`),
  heading: (shot, { hasCuts, isUpright }) =>
    `生成“镜${shot}”的一张完整${isUpright ? '纵向' : '横向'}分镜导板。所有格子表现同一${hasCuts ? '段视频' : '个连续 Shot '}的时间推进，必须在同一次生成中完成，最终只输出一张不可拆分的复合图片。`,
  // The ban on taking a panel for another shot holds only for a shot without cuts; in a clip with
  // cuts, panels may well show different shots. The optional part brings its own comma, so the
  // sentence closes properly either way.
  grid: (panels, columns, rows, { hasCuts, isUpright }) =>
    `严格生成 ${panels} 格${isUpright ? '竖幅画面' : ''}，按 ${columns} 列 × ${rows} 行从左到右、从上到下排列；不得增加、删除、合并、重复格子${hasCuts ? '' : '，不得把任何一格当成另一个 Shot'}。`,
  lockWithoutBindings:
    '参考资产身份锁定（最高优先级）：线稿可以简化表面细节，但不能把角色画成泛化人物；每格都必须保留参考角色可辨认的年龄、性别呈现、脸型、发型、体型、服装轮廓和固定配饰。',
  lockOpening:
    '参考资产身份锁定（最高优先级）：逐一执行以下一对一绑定。线稿可以简化表面细节，但不能简化身份；先保证角色像对应资产，再表现动作。',
  // Opens with "；" and has no stop, since the bindings put it before their own "，" or "。". With
  // "红发" the scene sentence runs "…空间拓扑；识别特征：红发，不得…".
  cues: (description) => `；识别特征：${description}`,
  binding: {
    character: (name, cues) =>
      `角色「${name}」只绑定到自己的角色参考${cues}。该角色在所有格中必须一眼可辨，不得成年化、幼化、改变性别呈现、换脸、换发型、换体型、换装，或与其他角色融合。`,
    scene: (name, cues) => `场景「${name}」只约束建筑、地理与空间拓扑${cues}，不得替换角色身份。`,
    prop: (name, cues) => `道具「${name}」只约束轮廓、尺度、结构与持有关系${cues}，不得替换角色身份。`,
    spatial: (name, cues) => `空间参考「${name}」只约束机位、构图和调度${cues}，不得覆盖角色、场景或道具身份。`,
    image: (name, cues) => `图像参考「${name}」仅按其指定主体使用${cues}，不得与其他主体合并。`,
  },
  lockClosing:
    '不同角色必须保持可区分的脸、年龄、体型和服装；不得交换、融合或把儿童画成成人。任何文字动作描述都不能覆盖角色参考图的身份事实。',
  medium:
    '视觉媒介：白色或浅灰纸面上的清晰铅笔线稿，克制的灰阶塑形，少量结构阴影。身份、发型、服装轮廓、环境拓扑和道具结构遵循参考，但不复制参考的最终渲染风格、色彩、材质质感和电影光效。',
  // A single take follows the same character from panel to panel. With cuts the people in view can
  // change, so the sentence speaks of the characters in the picture.
  panelContent: ({ hasCuts }) =>
    `每格必须画出${hasCuts ? '画面中角色' : '同一角色'}在该时刻的具体姿态、视线、手部动作、行动方向、空间位置和摄影机状态。使用短而准确的中文标注：角色姓名、动作、景别/机位、焦段或运镜、情绪重点。红色箭头表示人物/道具运动，蓝色表示摄影机运动，绿色表示构图/视线，橙色表示光线，紫色表示情绪/声音；底部保留简洁图例。`,
  duration: (seconds, visual) => `镜头时长：${seconds} 秒；主镜头：${visual}。`,
  // Cuts change both ends of this sentence: the word for "fixed" goes, and the ban on switching
  // cameras becomes leave to switch only where the primary shot says so. Changing one without the
  // other would give opposite orders.
  camera: ({ size, angle, composition, motion }, { hasCuts }) =>
    `${hasCuts ? '' : '固定'}镜头方案：景别 ${size}；机位 ${angle}；构图 ${composition}；运镜 ${motion}。${
      hasCuts ? '只在主镜头描述切换的时刻切换镜头。' : '除非运镜文字明确要求，不得在格子之间擅自切换机位或镜头。'
    }`,
  staging: (blocking, props) => `人物调度：${blocking}；道具连续性：${props}。`,
  // Only the middle stretch is told to advance from panel to panel; the first and last ones hold a
  // starting and a closing state.
  timing: ({ t0, t1, t2 }, { opening, action, closing }) =>
    `时间分配：${t0}表现 T0 起始状态“${opening}”；${t1}连续拆解 T1 主动作“${action}”，动作必须逐格递进而非重复姿势；${t2}表现 T2 收束状态“${closing}”。`,
  arc: (arc) => `表演弧：${arc}。镜头内呼吸、眉眼、嘴角、下颌、重心和手指变化必须随时间清楚推进。`,
  continuity: (incoming, outgoing) => `连续性入口：${incoming}；连续性出口：${outgoing}。`,
  pacing: (pacing) => `全局节奏：${pacing}。`,
  note: (note) => `用户补充导演要求：${note}。在不改变来源事件、角色身份、地点、关键道具和结局的前提下优先落实这条要求。`,
  numbering: ({ hasCuts }) =>
    `面板编号只是同一${hasCuts ? '段视频' : ' Shot '}的时间顺序标注，不建立独立资产。保持跨格角色面容、体型、服装、屏幕方向、场景入口、关键道具和接触关系一致。`,
  // "Several different shots, jump cuts" leaves the list for a clip with cuts, as the board has to
  // draw those cuts. The part carries its trailing "、" so that the list reads on without a gap.
  exclusions: ({ hasCuts }) =>
    `禁止：成片渲染画面、精修彩色漫画、${hasCuts ? '' : '多个不同镜头、跳切、'}对白气泡、长段文字、字幕、界面元素、标志、水印、换脸或换装、无关主体、重复姿势、动作倒序，以及遮挡面部或身体的箭头和标注。`,
}

/**
 * Says the same as the Chinese record, key by key, so a changed rule needs changing in both.
 * `asTold` points to the "Primary shot" label that `duration` writes, and loses its target if that
 * label is renamed.
 */
const ENGLISH: BoardWording = {
  unspecified: 'unspecified',
  asTold: 'see primary shot',
  followVideo: 'Follow the current video-card prompt exactly',
  panels: (first, last) => (first === last ? `panel ${first}` : `panels ${first}–${last}`),
  heading: (shot, { hasCuts, isUpright }) =>
    `Create one complete ${isUpright ? 'vertical' : 'horizontal'} professional director storyboard guide sheet for Shot ${shot}. Every panel is a temporal beat of the same ${hasCuts ? 'clip' : 'continuous shot'}, generated together in one request and returned as one indivisible composite image.`,
  // "upright " keeps its trailing space inside the choice, so that 6 wide panels give "exactly 6
  // panels" with a single space.
  grid: (panels, columns, rows, { hasCuts, isUpright }) =>
    `Draw exactly ${panels} ${isUpright ? 'upright ' : ''}panels in a ${columns}-column × ${rows}-row grid, ordered left-to-right and top-to-bottom. Never add, remove, merge, or repeat panels${hasCuts ? '' : ', and never reinterpret a panel as a separate shot'}.`,
  lockWithoutBindings:
    'Reference identity lock (highest priority): pencil simplification may reduce surface detail but must never turn a referenced character into a generic person. Preserve recognizable age, gender presentation, facial structure, hair, build, wardrobe silhouette, and fixed accessories in every panel.',
  lockOpening:
    'Reference identity lock (highest priority): obey each one-to-one binding below. Pencil linework may simplify surface detail, never identity; make each character match the assigned asset before staging the action.',
  // Unlike the Chinese one, this is a whole sentence with a leading space and a stop. The bindings
  // place it straight after a finished sentence, so an empty string leaves no stray space.
  cues: (description) => ` Identity cues: ${description}.`,
  binding: {
    character: (name, cues) =>
      `Character "${name}" is bound only to that character reference.${cues} Keep the character immediately recognizable in every panel; never age-shift, change gender presentation, face, hair, build, or wardrobe, or merge the character with another person.`,
    scene: (name, cues) =>
      `Scene "${name}" controls only architecture, geography, and spatial topology.${cues} It must not replace character identity.`,
    prop: (name, cues) =>
      `Prop "${name}" controls only silhouette, scale, construction, and ownership.${cues} It must not replace character identity.`,
    spatial: (name, cues) =>
      `Spatial reference "${name}" controls only camera, framing, and blocking.${cues} It must not override character, scene, or prop identity.`,
    image: (name, cues) => `Image reference "${name}" applies only to its assigned subject.${cues} Never merge it with another subject.`,
  },
  lockClosing:
    'Keep different characters distinct in face, age, build, and wardrobe. Never swap or merge them, and never depict a child as an adult. Textual action instructions cannot override identity facts from character references.',
  medium:
    "Medium: clear pencil linework with restrained grayscale modelling on white or light-grey paper, with sparse structural shading. Identity, hair, wardrobe silhouettes, environment topology, and prop construction follow the references; do not copy the references' final rendering style, colour, material finish, or cinematic lighting.",
  panelContent: ({ hasCuts }) =>
    `Every panel must show ${hasCuts ? "its characters'" : "the same character's"} exact pose, eyeline, hand action, motion direction, spatial position, and camera state at that moment. Use short readable labels for character name, action, shot size/angle, lens or camera move, and emotional emphasis. Red arrows mean body/prop motion, blue camera motion, green framing/eyeline, orange lighting, and purple emotion/sound. Include a compact legend along the bottom.`,
  duration: (seconds, visual) => `Duration: ${seconds}s. Primary shot: ${visual}.`,
  // The size comes first and has no label. That lets `followVideo` stand there and read as an
  // order: "plan: Follow the current video-card prompt exactly; angle …".
  camera: ({ size, angle, composition, motion }, { hasCuts }) =>
    `${hasCuts ? 'Camera' : 'Fixed camera'} plan: ${size}; angle ${angle}; composition ${composition}; movement ${motion}. ${
      hasCuts
        ? 'Cut where the primary shot cuts, and nowhere else.'
        : 'Do not invent cuts or camera setups unless the camera-movement instruction explicitly requires them.'
    }`,
  staging: (blocking, props) => `Blocking: ${blocking}. Prop continuity: ${props}.`,
  timing: ({ t0, t1, t2 }, { opening, action, closing }) =>
    `Timing: ${t0} show T0 "${opening}"; ${t1} progressively break down T1 "${action}" without repeated poses; ${t2} show T2 "${closing}".`,
  arc: (arc) => `Performance arc: ${arc}. Breath, brows, eyes, mouth, jaw, weight, and fingers must visibly progress through time.`,
  continuity: (incoming, outgoing) => `Incoming continuity: ${incoming}. Outgoing continuity: ${outgoing}.`,
  pacing: (pacing) => `Global pacing: ${pacing}.`,
  note: (note) =>
    `Additional user directing note: ${note}. Prioritize this note only while preserving the source event, identities, location, critical props, and ending.`,
  numbering: ({ hasCuts }) =>
    `Panel numbers are time-order labels within one ${hasCuts ? 'clip' : 'shot'}, not separate assets. Keep face, build, wardrobe, screen direction, entrances, critical props, and contacts consistent across the entire sheet.`,
  exclusions: ({ hasCuts }) =>
    `Avoid final-render frames, polished colour comic art, ${hasCuts ? '' : 'several different shots, jump cuts, '}speech balloons, long prose, subtitles, interface elements, logos, watermarks, face or costume swaps, unrelated subjects, repeated poses, reversed action, and arrows or labels drawn over faces or bodies.`,
}

/**
 * Keyed by the language type, so a language added to the schema fails type checking here until it
 * has a full wording.
 */
export const BOARD_WORDING: Record<TextLanguage, BoardWording> = { zh: CHINESE, en: ENGLISH }
