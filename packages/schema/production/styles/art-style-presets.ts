/*
 * Holds the looks that imitate handmade art, as plain data in the same shape as the animation
 * presets. The stylePrompt and negativePrompt of an entry are more than wording: a stored profile
 * counts as using the preset only while its copies equal them exactly. Before either text changes,
 * the fingerprint of the old pair belongs under the same id in REPLACED_PRESETS, or untouched
 * profiles are treated like edited ones and cut off from the preset. The other texts and the
 * pacing take no part in that comparison.
 */
import type { StylePresetTexts } from './world-style-preset'

/**
 * Library presets build on all three entries: Gongbi Painting, Dunhuang Fresco and Impasto Oil on
 * guofeng_ink, Pixel Art on clay_stop_motion and Paper Cut on miniature_diorama. They refer to
 * these ids as plain strings, which the compiler does not check, so a rename has to be made in
 * those rows as well as in REPLACED_PRESETS. None of the five sets its own pacing. The guofeng_ink
 * visual prompts repeat the ban on writing and seals that its negative prompts state, so a change
 * to that rule touches the Chinese and English texts of both.
 */
export const artStylePresets: readonly StylePresetTexts[] = [
  {
    id: 'guofeng_ink',
    displayName: 'Guofeng Ink',
    stylePrompt:
      'Chinese ink painting on raw xuan paper, confident calligraphic brush strokes from dry flying white to wet bleeding wash, five tones of ink build the form, figures drawn with few decisive lines, edges that dissolve into empty paper, sparse mineral accents of cinnabar, indigo and gamboge, visible paper fibre',
    negativePrompt:
      'uniform digital outlines, full-color anime shading, solid filled background, western oil texture, random ink splatter, seals, calligraphy or other text, muddy overworked wash',
    negativePromptZh: '均匀数码轮廓、全彩动漫明暗、填满的背景、西方油画肌理、随意泼墨、印章、题字或其他文字、反复涂抹的脏墨',
    visualPrompt: {
      zh: '水墨画风格，生宣纸上的书法用笔，从干笔飞白到湿墨晕染，墨分五色塑造形体；人物以寥寥数笔勾出，边缘化入留白；朱砂、花青、藤黄少量点染，纸张纤维可见，不出现题字与印章',
      en: 'Chinese ink painting on raw xuan paper, calligraphic strokes from dry flying white to wet bleeding wash, form built in five tones of ink, few decisive lines, edges dissolving into empty paper, sparse cinnabar, indigo and gamboge, visible fibre, no writing or seals',
    },
    cinematicPrompt:
      'Shots unroll like a scroll with slow lateral drift; strokes grow, bleed and fade as things move; emptiness is held as long as action',
    pacing: { shotSeconds: [4, 6], sceneSeconds: [10, 15] },
  },
  {
    id: 'clay_stop_motion',
    displayName: 'Clay Stop Motion',
    stylePrompt:
      'Handmade clay stop-motion, chunky simplified figures modeled in matte plasticine with fingerprints, tool marks and tiny seams, bead or painted eyes and replaceable mouths, felt, wire and card details at true miniature scale, small practical lamps with soft shadows, warm slightly uneven colors',
    negativePrompt:
      'smooth computer render, glossy plastic, realistic human skin, hair strands, perfect symmetry, paint-over texture on real faces, motion blur, tiny realistic fabric weave',
    negativePromptZh: '光滑电脑渲染、油亮塑料、真实人类皮肤、发丝、完美对称、真人脸上覆盖纹理、动态模糊、过于写实的细密织物',
    visualPrompt: {
      zh: '手工黏土定格动画风格，哑光橡皮泥捏出敦实简化的造型，保留指纹、刀痕和细小接缝；珠子或手绘眼睛，可替换的嘴形，毛毡、铁丝、卡纸细节符合微缩比例；小型实景灯的柔和阴影，颜色温暖略不均匀',
      en: 'Handmade clay stop-motion, chunky simplified figures in matte plasticine with fingerprints, tool marks and tiny seams, bead or painted eyes, felt, wire and card details at miniature scale, small practical lamps, warm slightly uneven colors',
    },
    cinematicPrompt:
      'Animated on twos with tiny changes in the clay from frame to frame; the camera moves in small, careful steps; poses snap, then settle',
    pacing: { shotSeconds: [2, 4], sceneSeconds: [8, 12] },
  },
  {
    id: 'miniature_diorama',
    displayName: 'Miniature Diorama',
    stylePrompt:
      'Handcrafted miniature diorama, everything built from card, balsa, resin, felt and painted foam, little figurines with carved simplified faces, visible glue lines and brushed paint, macro lens with a thin plane of focus and soft blur before and behind, low warm lamps as if sunlight, tidy cheerful model-maker colors',
    negativePrompt:
      'full-size real location, real human skin, life-size materials, computer-clean edges, wide-angle deep focus, digital tilt-shift blur on a photograph, dirt and decay, floating parts',
    negativePromptZh: '真实尺寸的实景、真实人类皮肤、等大材料、电脑般整齐的边缘、广角大景深、照片上的数码移轴模糊、污垢与腐朽、悬浮零件',
    visualPrompt: {
      zh: '手工微缩模型风格，全部由卡纸、轻木、树脂、毛毡和上色泡沫制成，小人偶面部雕刻简洁，可见胶线与刷漆笔触；微距镜头质感，低矮暖灯如阳光，模型师般整洁明快的配色',
      en: 'Handcrafted miniature model, built from card, balsa, resin, felt and painted foam, figurines with carved simplified faces, visible glue lines and brushed paint, macro-lens feel, low warm lamps like sunlight, tidy cheerful colors',
    },
    cinematicPrompt:
      'Slow macro glides at table height and gentle tilts that reveal the model; figurines move in short, neat steps; focus travels from one detail to the next',
    pacing: { shotSeconds: [3, 5], sceneSeconds: [8, 15] },
  },
]
