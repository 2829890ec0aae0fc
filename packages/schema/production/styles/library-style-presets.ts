/*
 * Describes further looks as changes to public presets, one row each: its own id, the id of the
 * preset it stands on, and the fields that differ. The type shuts out id, which comes from the
 * row, and cinematicPrompt, whose place motionPrompt takes. Both ids are plain strings, so the
 * compiler does not notice when a public preset is renamed. The rows replace both English prompts
 * and the Chinese negative prompt, and leave out pacing. Only some go further: lib_graphic_novel
 * stands on an animation preset but sets category and renderingMedium to art, and lib_impasto_oil
 * and lib_pixel_art set tier to extended.
 */
import type { WorldStylePreset } from './world-style-preset'

/** What a library preset changes of the public preset that it stands on. */
export interface BuiltinImageStyle extends Partial<Omit<WorldStylePreset, 'id' | 'cinematicPrompt'>> {
  /**
   * Declared again without a question mark because Partial makes the inherited field optional. A
   * row that left it out would otherwise compile and show the look of the preset beneath it, for
   * example ink painting for lib_impasto_oil, which stands on guofeng_ink. Both languages are
   * required together. Several rows state here what must not appear, such as writing, frames or an
   * interface, in addition to their negative prompts, so a change to such a ban concerns both
   * places.
   */
  visualPrompt: { zh: string; en: string }
  /** Camera and movement, in the language of the Chinese visual prompt that it follows. */
  motionPrompt: string
}

/** Id, the public preset it stands on, and its own look. */
export const libraryStylePresetRows: readonly (readonly [string, string, BuiltinImageStyle])[] = [
  [
    'lib_science_fiction',
    'vfx_blockbuster',
    {
      displayName: 'Science Fiction',
      stylePrompt:
        'Live-action science fiction film photography, soft integrated panel light with one hard distant source, precise clean geometry, matte composites, brushed titanium and scratched glass with believable use, cool white and slate with a single signal color, quiet negative space, large-format clarity, restrained grain',
      negativePrompt:
        'neon overload, decorative holograms everywhere, toy-like props, unreadable glowing text, chrome excess, fantasy ornament, dirty noise, game render',
      negativePromptZh: '霓虹过载、到处都是装饰性全息影像、玩具感道具、难以辨认的发光文字、过多镀铬、奇幻纹饰、脏噪点、游戏渲染感',
      visualPrompt: {
        zh: '真人实拍科幻电影质感，柔和面板光配一束遥远硬光，几何造型精确克制；哑光复合材料、拉丝钛金属与带划痕的玻璃，使用痕迹可信；冷白与岩灰为主，只留一种信号色，画面安静留白',
        en: 'Live-action science fiction still, soft panel light with one hard distant source, precise restrained geometry, matte composites, brushed titanium and scratched glass, cool white and slate with a single signal color, quiet negative space',
      },
      motionPrompt: '镜头缓慢平稳地推移，以人物衬出空间尺度；失重与惯性真实可信，静默之后再给出动作',
    },
  ],
  [
    'lib_retro_cel_anime',
    'vertical_webtoon',
    {
      displayName: 'Retro Cel Anime',
      stylePrompt:
        'Hand-inked cel animation of the late analogue era, firm ink outlines with small weight changes, flat cel paint with one hard-edged shadow, airbrushed glow on lights, poster-color painted surroundings, slightly offset layers, soft optical bloom, gentle film grain, deep blues, dusty reds and warm yellows',
      negativePrompt:
        'modern digital gradients, ultra-thin vector lines, 3D rendered surfaces, glossy oversized eyes, heavy VHS glitches, oversaturated neon, photographic texture',
      negativePromptZh: '现代数码渐变、极细矢量线、3D渲染表面、油亮大眼、重度录像带故障效果、霓虹过饱和、照片纹理',
      visualPrompt: {
        zh: '复古赛璐璐手绘动画风格，墨线有力、粗细微变，平涂颜色加一层硬边阴影，灯光处有喷枪光晕；广告颜料绘制的质感，轻微光学柔光与胶片颗粒；深蓝、灰红与暖黄',
        en: 'Hand-inked retro cel animation, firm outlines with small weight changes, flat cel paint with one hard-edged shadow, airbrushed glow, poster-color texture, soft optical bloom and gentle grain, deep blues, dusty reds and warm yellows',
      },
      motionPrompt: '一拍二的有限动画节奏，关键姿势停顿有力，背景平移带视差，高光一闪即收',
    },
  ],
  [
    'lib_graphic_novel',
    'vertical_webtoon',
    {
      category: 'art',
      renderingMedium: 'art',
      displayName: 'Graphic Novel',
      stylePrompt:
        'Inked graphic novel art, bold brush and dip-pen line, large shapes of solid black, expressive hatching that follows the form, angular simplified faces, a limited flat palette of two or three printed colors with slight halftone and paper tone, stark graphic contrast',
      negativePrompt:
        'speech bubbles, captions or lettering, panel borders, soft airbrush shading, glossy eyes, 3D render, photo filter, full rainbow palette, thin timid line',
      negativePromptZh: '对话框、字幕或文字、分格边框、柔和喷绘明暗、油亮眼睛、3D渲染、照片滤镜、满屏彩虹色、怯弱细线',
      visualPrompt: {
        zh: '图像小说墨线风格，毛笔与蘸水笔线条粗犷，大块纯黑，排线顺着形体走，五官棱角分明；只用两三种印刷平色，带轻微网点和纸色，明暗对比强烈，不出现文字与分格',
        en: 'Inked graphic novel art, bold brush and dip-pen line, large solid blacks, hatching that follows the form, angular faces, two or three flat printed colors with slight halftone and paper tone, stark contrast, no lettering or panels',
      },
      motionPrompt: '以定格般的强构图推进，黑影先动、人物后动，切换干脆，少用多余的镜头运动',
    },
  ],
  [
    'lib_gongbi_color',
    'guofeng_ink',
    {
      displayName: 'Gongbi Painting',
      stylePrompt:
        'Chinese gongbi painting on sized silk, even and extremely fine iron-wire outlines, layer upon layer of thin mineral and plant color, soft tonal transitions without cast shadows, patterns drawn in full detail, calm formal figures, azurite, malachite, rouge and shell white on aged silk gold',
      negativePrompt:
        'loose splashed ink, thick oil paint, strong cast shadows, linear lens perspective, anime eyes, seals, calligraphy or other text, metallic glitter, digital glow',
      negativePromptZh: '随意泼墨、厚油彩、强投影、线性透视、动漫大眼、印章、题字或其他文字、金属闪粉、数码辉光',
      visualPrompt: {
        zh: '工笔重彩风格，熟绢为底，铁线描匀细劲挺，矿物色与植物色层层罩染，过渡柔和，不画投影；衣纹图案勾勒完整，人物端静；石青、石绿、胭脂、蛤粉白衬旧绢金色，不出现题字与印章',
        en: 'Chinese gongbi painting on sized silk, even and extremely fine outlines, thin layers of mineral and plant color, soft transitions without cast shadows, fully drawn patterns, calm figures, azurite, malachite, rouge and shell white on aged silk gold, no writing or seals',
      },
      motionPrompt: '镜头如展卷般缓缓横移，人物动作含蓄而完整，衣带与花枝微微拂动',
    },
  ],
  [
    'lib_dunhuang_fresco',
    'guofeng_ink',
    {
      displayName: 'Dunhuang Fresco',
      stylePrompt:
        'Ancient cave mural painting on earthen plaster, flowing rhythmic line, flat mineral color with broad shaded contours darkened by age, floating ribbons and curving postures, surfaces with fine cracks, flaking and worn gold leaf, lapis, malachite and iron red over warm clay',
      negativePrompt:
        'fresh glossy paint, photographic light, 3D relief render, anime face, modern pattern, illegible inscriptions, heavy damage over faces, neon color',
      negativePromptZh: '崭新油亮颜料、摄影光线、3D浮雕渲染、动漫脸、现代图案、难以辨认的铭文、脸部严重破损、霓虹色',
      visualPrompt: {
        zh: '敦煌壁画风格，泥壁为底，线条流转有韵律，矿物色平涂配宽厚晕染，边缘因年代氧化变深；体态舒展成弧，表面有细裂、剥落与磨损金箔；青金石蓝、石绿、土红衬暖泥色，面部保持完整',
        en: 'Ancient cave mural on earthen plaster, flowing rhythmic line, flat mineral color with broad contours darkened by age, curving postures, fine cracks, flaking and worn gold leaf, lapis, malachite and iron red over warm clay, faces intact',
      },
      motionPrompt: '画面似从壁上苏醒，飘带先动，人物随后起势；镜头沿弧线缓行，斑驳肌理始终附着在形体上',
    },
  ],
  [
    'lib_paper_cut',
    'miniature_diorama',
    {
      displayName: 'Paper Cut',
      stylePrompt:
        'Layered paper-cut art, every shape cut from colored card with crisp knife edges, interiors opened by fine pierced patterns, several sheets stacked with real gaps and soft shadows between them, flat frontal figures with clear silhouettes, visible paper fibre, festive red with cream, ink blue and a little gold',
      negativePrompt:
        'painted shading, outlines drawn in ink, smooth plastic, realistic skin, clay volume, glitter, text or characters cut into the paper, torn messy edges',
      negativePromptZh: '绘制的明暗、墨线轮廓、光滑塑料、写实皮肤、黏土体积感、闪粉、纸上刻出的文字、杂乱撕边',
      visualPrompt: {
        zh: '层叠剪纸风格，所有形状由彩色卡纸刻成，刀口利落，内部以镂空花纹表现细节；多层纸之间留有空隙，投下柔和阴影；人物平面正向、剪影清楚，纸纤维可见；正红配米白、黛蓝与少量金色',
        en: 'Layered paper-cut art, every shape cut from colored card with crisp knife edges and fine pierced patterns, stacked sheets with soft shadows between them, flat figures with clear silhouettes, visible fibre, red with cream, ink blue and a little gold',
      },
      motionPrompt: '纸层前后错动形成视差，关节像纸偶般转动，光从纸后透出，节奏轻巧',
    },
  ],
  [
    'lib_impasto_oil',
    'guofeng_ink',
    {
      tier: 'extended',
      displayName: 'Impasto Oil',
      stylePrompt:
        'Impasto oil painting on coarse canvas, thick directional palette-knife and bristle strokes that build the form, broken color with warm and cool notes side by side, simplified features carried by light, ridges of paint that catch a raking gallery light, earthy tones lifted by pure color',
      negativePrompt:
        'smooth airbrushed surface, thin digital strokes, photographic detail under a filter, black outlines, frame or signature, muddy uniform brown, plastic shine',
      negativePromptZh: '光滑喷绘表面、细碎数码笔触、滤镜下的照片细节、黑色轮廓、画框或签名、浑浊均匀的棕色、塑料反光',
      visualPrompt: {
        zh: '厚涂油画风格，粗纹画布，刮刀与鬃毛笔触顺形堆叠，冷暖色并置，五官由光影概括；颜料棱脊在侧光下清晰可见，大地色中跳出纯色，不出现画框与签名',
        en: 'Impasto oil painting on coarse canvas, thick palette-knife and bristle strokes that build the form, warm and cool color side by side, features carried by light, raised ridges of paint, earthy tones lifted by pure color, no frame or signature',
      },
      motionPrompt: '笔触随动作缓慢流动，镜头移动沉稳，光线变化带动整幅色调转换',
    },
  ],
  [
    'lib_pixel_art',
    'clay_stop_motion',
    {
      tier: 'extended',
      displayName: 'Pixel Art',
      stylePrompt:
        'Hand-placed pixel art on one consistent coarse grid, crisp square pixels without smoothing, compact readable figures, forms shaded in few deliberate steps with selective dithering, a fixed palette of about thirty-two related colors, bright rim pixels that lift silhouettes',
      negativePrompt:
        'blurred or mixed pixel sizes, smooth gradients, anti-aliased lines, photo reduced to a mosaic, game interface, text or score display, 3D voxels',
      negativePromptZh: '模糊或大小不一的像素、平滑渐变、抗锯齿线条、照片马赛克、游戏界面、文字或计分显示、3D体素',
      visualPrompt: {
        zh: '像素画风格，统一的粗像素网格，方块边缘清晰不平滑；造型紧凑易读，明暗只分少数几阶，局部抖动过渡；约三十二色的固定色板，亮边像素托出剪影，不出现界面与文字',
        en: 'Hand-placed pixel art on one coarse grid, crisp square pixels without smoothing, compact readable figures, few deliberate shading steps with selective dithering, a fixed palette of about thirty-two colors, bright rim pixels, no interface or text',
      },
      motionPrompt: '逐帧像素动画，动作帧数少而姿势明确，背景分层横向卷动，镜头按整像素移动',
    },
  ],
]
