/*
 * Holds the wording of the live-action styles as plain data, with no logic of its own. The default
 * style stands as a constant so that it can be imported alone, and the list then takes in that
 * same object as its first entry. An entry pairs English prompts with Chinese ones for the
 * negative and visual texts; these are separate strings, so a change of look has to be made in
 * each of them by hand. Nothing here names a rendering medium, although the lookups in
 * rendering-medium.ts need one on a WorldStylePreset.
 */
import type { StylePresetTexts } from './world-style-preset'

/** The style of a world that has chosen none. */
export const builtinDefaultStylePreset: StylePresetTexts = {
  id: 'cinematic_realism',
  displayName: 'Cinematic Realism',
  stylePrompt:
    'Live-action feature film photography, motivated natural light with soft fill, gentle highlight roll-off and open, readable shadows, skin with real pores, fine lines and stray hairs, fabric, wood and metal that show honest wear, restrained color with neutral whites, slightly warm skin and muted mid-tones, natural depth of field, fine 35mm grain',
  negativePrompt:
    'plastic skin, beauty filter, oversharpened detail, HDR halos, oversaturated color, crushed blacks, flat frontal flash, stock-photo posing',
  negativePromptZh: '塑料皮肤、美颜滤镜、过度锐化、HDR光晕、色彩过饱和、死黑暗部、正面平光、图库式摆拍',
  visualPrompt: {
    zh: '真人实拍电影质感，光源方向明确的自然光配柔和补光，高光过渡细腻，暗部层次清楚；皮肤保留毛孔、细纹和碎发，布料、木头与金属带真实使用痕迹；色彩克制，白色中性，肤色微暖，细腻的35mm胶片颗粒',
    en: 'Live-action film still, directional natural light with soft fill, gentle highlights and readable shadows, skin with real pores, fine lines and stray hairs, materials with honest wear, restrained color, neutral whites, slightly warm skin, fine 35mm grain',
  },
  cinematicPrompt:
    'The camera moves only for a reason: a slow dolly, an unhurried pan, steady handheld close to the actor; performances stay small and truthful; natural motion blur at 24 frames per second',
  pacing: { shotSeconds: [3, 5], sceneSeconds: [10, 15] },
}

/**
 * The ids are distinct and must stay so for an entry to be told apart by its id. Pacing pairs put
 * the lower bound first: the default's scenes of 10 to 15 seconds with shots of 3 to 5 seconds
 * leave room for 2 (10 / 5) to 5 (15 / 3) shots. Entries deliberately disagree, so texts can't be
 * shared between them: the default asks for fine 35mm grain, while mobile_ugc lists film grain
 * among its negatives. The readonly type stops additions at compile time only, and a change to the
 * first object would also show in builtinDefaultStylePreset.
 */
export const liveActionStylePresets: readonly StylePresetTexts[] = [
  builtinDefaultStylePreset,
  {
    id: 'costume_film',
    displayName: 'Costume Film',
    stylePrompt:
      'Live-action costume film photography, daylight filtered through paper and lattice, warm candle and oil-lamp accents, thin haze that separates the depths of the picture, silk with a soft sheen, raised embroidery, aged lacquer, bronze and stone, a palette of mineral pigments with cinnabar, malachite, ink black and old gold held back by quiet neutrals, long-lens compression, fine film grain',
    negativePrompt:
      'photo-studio costume portrait, cheap polyester shine, plastic hairpieces, heavy beauty make-up, modern objects, overexposed white haze, garish saturation, glowing magic filters',
    negativePromptZh: '影楼古装照、廉价涤纶反光、塑料发饰、浓妆、现代物品、过曝白雾、艳俗色彩、发光法术滤镜',
    visualPrompt: {
      zh: '真人实拍古装电影质感，窗纸与花格滤过的天光，烛火暖光点缀，空气中有薄薄的层次；丝绸光泽含蓄，刺绣有立体针脚，漆器、青铜与石材带岁月包浆；朱砂、石绿、墨黑、旧金等矿物色压在素雅底色上，细腻胶片颗粒',
      en: 'Live-action costume film still, daylight softened by paper windows, warm candle accents, silk with a quiet sheen, raised embroidery, aged lacquer, bronze and stone, mineral colors of cinnabar, malachite, ink and old gold over calm neutrals, fine film grain',
    },
    cinematicPrompt:
      'Composed frames with slow lateral tracking and measured push-ins; sleeves, hair and curtains move with real weight; fights read clearly in wide, unbroken movements',
    pacing: { shotSeconds: [3, 5], sceneSeconds: [10, 15] },
  },
  {
    id: 'urban_romance',
    displayName: 'Urban Romance',
    stylePrompt:
      'Live-action contemporary romance photography, large soft window light, airy high-key exposure with clean skin tones, faint bloom around bright edges, creamy background blur of a fast portrait lens, everyday fabrics with tactile knit and cotton, a fresh palette of cream, pale blue and soft peach with one warm accent, light grain',
    negativePrompt:
      'porcelain beauty skin, wedding-album soft focus, harsh noon shadows, heavy orange grade, neon saturation, gloomy underexposure, catalogue posing',
    negativePromptZh: '瓷娃娃美颜皮肤、婚纱照柔焦、正午硬阴影、浓重橙色调、霓虹过饱和、阴沉欠曝、目录式摆拍',
    visualPrompt: {
      zh: '真人实拍现代爱情剧质感，大面积柔和窗光，明亮通透，亮部边缘有轻微柔光晕；肤色干净但保留真实纹理，针织与棉布触感清晰；奶油白、浅蓝、淡桃色为主，点一处暖色',
      en: 'Live-action contemporary romance still, large soft window light, airy bright exposure, faint bloom on bright edges, clean skin with real texture, tactile knits and cotton, cream, pale blue and soft peach with one warm accent',
    },
    cinematicPrompt:
      'Gentle floating handheld and slow push-ins that rest on glances, hands and pauses; shallow focus shifts from one face to the other; relaxed, natural timing',
    pacing: { shotSeconds: [2, 4], sceneSeconds: [8, 15] },
  },
  {
    id: 'period_short_drama',
    displayName: 'Period Short Drama',
    stylePrompt:
      'Live-action period drama shot on vintage color negative, warm tungsten light against cool green-tinged shadows, slightly faded dyes with dense reds and tobacco browns, soft older lenses with mild halation around lamps, worn enamel, painted wood, wool and printed cotton, visible but even film grain',
    negativePrompt:
      'crisp digital sharpness, modern LED light, brand-new props and clothes, sepia filter, fake scratches and dust overlays, glossy retouched skin, contemporary objects',
    negativePromptZh: '数码锐利感、现代LED灯光、崭新的道具与服装、棕褐色滤镜、假划痕与灰尘、油亮修图皮肤、当代物品',
    visualPrompt: {
      zh: '真人实拍年代剧质感，老式彩色负片，钨丝灯暖光对着微微偏绿的冷暗部；染料略褪色，红色厚重，棕色如烟草；镜头偏软，灯光周围有淡淡光晕；搪瓷、旧漆木、毛呢和印花棉布带磨损，胶片颗粒均匀可见',
      en: 'Live-action period drama still on vintage color negative, warm tungsten light against cool green-tinged shadows, slightly faded dyes, dense reds and tobacco browns, soft older lenses, worn enamel, painted wood, wool and printed cotton, even film grain',
    },
    cinematicPrompt:
      'Plain, observant framing with short zooms and simple pans of the time; faces are held long enough to read a decision; scenes turn quickly on one gesture or object',
    pacing: { shotSeconds: [2, 3], sceneSeconds: [8, 12] },
  },
  {
    id: 'vfx_blockbuster',
    displayName: 'VFX Blockbuster',
    stylePrompt:
      'Large-format live-action blockbuster photography, strong directional key light with hard rim light, volumetric haze and fine airborne particles, wide tonal range with controlled highlights, effects that cast light, shadow and dust on the photographed set, scuffed metal, concrete and heavy fabric, steel blue and graphite against one burning accent color, crisp anamorphic detail',
    negativePrompt:
      'weightless effects, pasted-on glow, video-game look, plastic armor, uniform fog, excessive lens flare, teal-and-orange on everything, unreadable clutter',
    negativePromptZh: '没有重量的特效、贴上去的光效、游戏画面感、塑料盔甲、均匀雾气、过多镜头光晕、满屏青橙色调、杂乱难辨的画面',
    visualPrompt: {
      zh: '真人实拍特效大片质感，大画幅摄影，强方向主光加硬朗轮廓光，空气中有体积光与细小尘粒；特效与实景互相投光、落影、扬尘；金属、混凝土、厚重布料有刮痕；钢蓝与石墨灰为底，一处灼亮的强调色',
      en: 'Live-action blockbuster still in large format, strong directional key and hard rim light, volumetric haze and fine particles, effects that light and dust the real set, scuffed metal, concrete and heavy fabric, steel blue and graphite with one burning accent',
    },
    cinematicPrompt:
      'Sweeping crane and tracking moves that reveal scale, then tight reactions; every impact has weight, recoil and debris that settles; brief speed changes only at the decisive moment',
    pacing: { shotSeconds: [2, 3], sceneSeconds: [8, 15] },
  },
  {
    id: 'neon_futurism',
    displayName: 'Neon Futurism',
    stylePrompt:
      'Live-action near-future photography at night exposure, colored practical light as the only source, cyan and magenta edges that meet on the skin with a small amber accent, deep blacks that still hold detail, light sliding over glass, polymer and brushed metal, fine mist that softens distant light into discs, anamorphic lens character, subtle grain',
    negativePrompt:
      'flat gray daylight, rainbow lighting without a source, blown-out neon, illegible glowing text, plastic toy surfaces, smeared night noise, clean white studio look on faces',
    negativePromptZh: '灰平日光、无来源的彩虹光、过曝霓虹、难以辨认的发光文字、塑料玩具质感、糊成一片的夜景噪点、脸部像白棚拍摄',
    visualPrompt: {
      zh: '真人实拍近未来质感，夜景曝光，只由彩色实景光源照明，青与品红在皮肤边缘交汇，带一点琥珀色；黑位深沉仍有细节，光在玻璃、聚合物和拉丝金属表面滑动，带变形宽银幕镜头的质感，颗粒细微',
      en: 'Live-action near-future still at night exposure, lit only by colored practical sources, cyan and magenta edges meeting on skin with a little amber, deep blacks with detail, light sliding over glass, polymer and brushed metal, anamorphic character',
    },
    cinematicPrompt:
      'Smooth gliding camera through layers of light and reflection; colored light changes across the face as people move; sudden stillness before a burst of speed',
    pacing: { shotSeconds: [2, 4], sceneSeconds: [8, 15] },
  },
  {
    id: 'noir_suspense',
    displayName: 'Noir Suspense',
    stylePrompt:
      'Low-key live-action thriller photography, one hard source from the side or above, faces half in shadow with a clear catchlight, long cut shadows, smoke-thin air, desaturated gray-green and cold blue with sodium yellow at the edges, matte skin with sweat and pores, worn leather, wet stone and scratched paint, pronounced but fine grain',
    negativePrompt:
      'even bright lighting, cheerful color, crushed black without detail, glossy skin, horror make-up, heavy vignette, blue filter over everything, decorative fog',
    negativePromptZh: '均匀明亮布光、欢快色彩、无细节的死黑、油亮皮肤、恐怖妆、重暗角、整体蓝滤镜、装饰性雾气',
    visualPrompt: {
      zh: '真人实拍悬疑片质感，低调布光，单一硬光从侧面或上方切入，脸部半明半暗，眼神光清楚；阴影边缘利落，低饱和灰绿与冷蓝，边缘带一点钠灯黄；哑光皮肤、旧皮革、斑驳油漆，颗粒细而明显',
      en: 'Low-key live-action thriller still, one hard source from the side or above, face half in shadow with a clear catchlight, clean-cut shadows, desaturated gray-green and cold blue with a trace of sodium yellow, matte skin, worn leather, scratched paint, fine grain',
    },
    cinematicPrompt:
      'Patient, creeping push-ins and locked frames that leave something unseen; nervous handheld only when control is lost; sounds and reactions arrive before their cause is shown',
    pacing: { shotSeconds: [3, 5], sceneSeconds: [10, 15] },
  },
  {
    id: 'premium_commercial',
    displayName: 'Premium Commercial',
    stylePrompt:
      'High-end live-action commercial photography, large diffused sources with precise flags, long smooth gradients and crisp edge highlights that draw the form, exact material rendering of glass, metal, liquid, leather and skin, spotless surfaces with real micro-texture, a reduced palette of two related tones and one accent, generous clean space, very high clarity without harsh sharpening',
    negativePrompt:
      'cluttered frame, cheap stock look, blown highlights, dirty reflections, warped product shape, invented logos or text, airbrushed skin, rainbow gradients',
    negativePromptZh: '杂乱画面、廉价图库感、高光溢出、脏反光、产品变形、编造的标志或文字、磨皮、彩虹渐变',
    visualPrompt: {
      zh: '真人实拍高端广告质感，大面积柔光配精准遮光，渐变顺滑，边缘高光勾勒形体；玻璃、金属、液体、皮革与皮肤的材质准确，表面洁净但有微观纹理；两种相近色调加一处点缀，画面干净通透',
      en: 'High-end live-action commercial still, large diffused light with precise flags, smooth gradients and crisp edge highlights, exact glass, metal, liquid, leather and skin, clean surfaces with real micro-texture, two related tones and one accent',
    },
    cinematicPrompt:
      'Motion-controlled arcs, macro slides and slow reveals with light sweeping across the surface; elegant slow motion for liquid, fabric and hair; every shot ends on a clean hero frame',
    pacing: { shotSeconds: [1, 2], sceneSeconds: [6, 12] },
  },
  {
    id: 'creator_product_review',
    displayName: 'Creator Product Review',
    stylePrompt:
      'Live-action creator video shot on a mirrorless camera, big soft key light near the lens, honest white balance so that product colors stay true, sharp focus on hands and object, lived-in surroundings slightly out of focus with one warm lamp, natural skin, clear daylight palette, clean and friendly without advertising gloss',
    negativePrompt:
      'cinema letterboxing, moody underexposure, heavy color grade, luxury advertising gloss, wrong product colors, warped packaging, invented text on labels, beauty-filter face',
    negativePromptZh: '电影黑边、阴暗欠曝、浓重调色、奢侈品广告光泽、产品偏色、包装变形、标签上编造的文字、美颜脸',
    visualPrompt: {
      zh: '真人实拍博主测评质感，微单拍摄，镜头旁大面积柔光，白平衡准确，产品颜色不跑偏；手与物体对焦清晰，皮肤自然，日光感配色，干净亲切，没有广告式的过度修饰',
      en: 'Live-action creator video still on a mirrorless camera, big soft key light near the lens, honest white balance and true product colors, sharp hands and object, natural skin, clear daylight palette, clean and friendly without advertising gloss',
    },
    cinematicPrompt:
      'Eye-level talking shots cut with close, top-down views of the object in use; small quick reframings; hands show each feature plainly while the voice explains it',
    pacing: { shotSeconds: [2, 3], sceneSeconds: [8, 15] },
  },
  {
    id: 'mobile_ugc',
    displayName: 'Mobile UGC',
    stylePrompt:
      'Authentic phone-camera footage, small sensor with nearly everything in focus, mild wide-angle perspective, automatic exposure and white balance in mixed household light, real uneven skin and ordinary clothes, slight noise in the shadows, unplanned everyday framing, colors straight from the phone',
    negativePrompt:
      'cinematic color grade, studio lighting, shallow portrait blur, film grain, professional model look, beauty filter, perfect symmetry, stickers, subtitles or interface elements',
    negativePromptZh: '电影调色、棚拍灯光、浅景深人像虚化、胶片颗粒、职业模特感、美颜滤镜、完美对称、贴纸、字幕或界面元素',
    visualPrompt: {
      zh: '手机随手实拍质感，小底片大景深，轻微广角透视，自动曝光与白平衡，家用混合光源；皮肤不均匀、衣着日常，暗部有少许噪点，手机直出的颜色，不做修饰',
      en: 'Authentic phone-camera still, nearly everything in focus, mild wide-angle perspective, automatic exposure in mixed household light, real uneven skin, ordinary clothes, slight shadow noise, colors straight from the phone',
    },
    cinematicPrompt:
      'Held at arm’s length or propped up, with small hand shake and late reframing; people speak straight into the phone; one continuous take feels better than a planned cut',
    pacing: { shotSeconds: [2, 4], sceneSeconds: [8, 15] },
  },
]
