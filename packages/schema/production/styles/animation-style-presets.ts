/*
 * Holds the animation looks as plain data, with no logic of its own. An entry describes one look
 * in several forms: stylePrompt and negativePrompt in English, the exclusions again in Chinese, a
 * visual prompt in both languages, and camera and movement apart in cinematicPrompt. Profiles
 * store copies of stylePrompt and negativePrompt, and legacy-style-presets.ts compares those
 * copies with the preset's texts character by character. Editing either text therefore makes
 * stored profiles look outdated, and they lose the preset unless the fingerprint of the replaced
 * texts is added to REPLACED_PRESETS first.
 */
import type { StylePresetTexts } from './world-style-preset'

/**
 * Each id here is also a successor in REPLACED_PRESETS, so renaming one means changing it there
 * too; otherwise a profile due to move finds no successor and loses its preset. Two library rows
 * stand on vertical_webtoon, and neither sets a pacing. In pacing, the smaller number comes first
 * and the longest shot stays shorter than the shortest scene: vertical_webtoon has shots of 1 to 3
 * seconds in scenes of 6 to 12, so even its shortest scene has room for two of its longest shots.
 * Keep the Chinese and English versions of a look in step when changing one.
 */
export const animationStylePresets: readonly StylePresetTexts[] = [
  {
    id: 'chinese_anime',
    displayName: 'Chinese Anime',
    stylePrompt:
      'Painterly 2.5D Chinese animation, elegant tapering line that thickens and thins like a brush, refined slender proportions, soft cel shading built up with translucent painted layers, luminous rim light, flowing shapes for hair and cloth, painted surfaces with faint brush texture, moon white, ink blue and jade with vermilion accents',
    negativePrompt:
      'thick uniform outlines, chibi proportions, stiff doll faces, muddy shading, plastic 3D surfaces, western superhero anatomy, excessive sparkles, neon overload',
    negativePromptZh: '粗细一致的厚轮廓、Q版比例、僵硬娃娃脸、脏暗部、塑料感3D表面、美式超级英雄体型、过多闪光、霓虹过载',
    visualPrompt: {
      zh: '国漫2.5D厚涂动画风格，线条如笔锋有粗细提按，五官精致、身形修长；柔和赛璐璐明暗叠加半透明绘画层次，轮廓光明亮，发丝与衣料走势流畅；月白、黛蓝、青玉为主，朱红点睛',
      en: 'Painterly 2.5D Chinese animation, tapering brush-like line, refined slender proportions, soft cel shading with translucent painted layers, luminous rim light, flowing hair and cloth shapes, moon white, ink blue and jade with vermilion accents',
    },
    cinematicPrompt:
      'Layered parallax between painted planes, sweeping moves that follow cloth and hair; clear key poses with a held beat, then fast smear-free action; light travels along the edges',
    pacing: { shotSeconds: [2, 4], sceneSeconds: [8, 15] },
  },
  {
    id: 'vertical_webtoon',
    displayName: 'Vertical Webtoon',
    stylePrompt:
      'Modern webtoon animation, clean thin digital line art, flat local colors with two crisp steps of cel shading, large clear eyes with layered highlights, stylish slim figures, simplified shapes away from the face, smooth gradients, bright high-contrast palette with tinted shadows instead of gray',
    negativePrompt:
      'sketchy unfinished lines, heavy painterly texture, muddy gray shadows, extra speech bubbles or text, panel borders, melted hands, photographic texture, inconsistent eye shape',
    negativePromptZh: '潦草未完成的线条、厚重油画肌理、脏灰阴影、多余对话框或文字、分格边框、融化的手、照片纹理、眼形不一',
    visualPrompt: {
      zh: '现代条漫动画风格，干净纤细的数码线稿，平涂固有色加两级利落赛璐璐阴影，眼睛大而清澈、高光分层，身形修长时髦；远离面部的形状简化，渐变顺滑，配色明快，阴影带色相不发灰',
      en: 'Modern webtoon animation, clean thin line art, flat colors with two crisp steps of cel shading, large clear eyes with layered highlights, slim stylish figures, simplified secondary shapes, smooth gradients, bright palette with tinted shadows',
    },
    cinematicPrompt:
      'Tall compositions with vertical tilts and quick push-ins to the eyes; strong held poses and small looping motion of hair and light; impact frames stay brief',
    pacing: { shotSeconds: [1, 3], sceneSeconds: [6, 12] },
  },
  {
    id: 'hand_drawn_fantasy',
    displayName: 'Hand-Drawn Fantasy',
    stylePrompt:
      'Hand-drawn 2D feature animation, warm pencil-like outlines with slight wobble, simple expressive faces, flat character colors with one soft shadow tone, richly painted gouache surroundings with visible brushwork, sunlit greens, sky blue and earthy warm tones, clear air and tender natural light',
    negativePrompt:
      'glossy digital airbrush, sharp vector lines, oversized sparkling eyes, 3D rendered surfaces, dark gritty grade, lens effects, cluttered ornament, photographic backgrounds',
    negativePromptZh: '油亮数码喷绘、锐利矢量线、过大的闪亮眼睛、3D渲染表面、阴暗粗粝色调、镜头特效、繁杂装饰、照片背景',
    visualPrompt: {
      zh: '手绘二维动画电影风格，温暖的铅笔感轮廓线略带抖动，五官简洁传神，人物平涂加一层柔和阴影；水粉笔触清晰可见，阳光下的绿、天空蓝与泥土暖色，空气清透，光线温柔',
      en: 'Hand-drawn 2D feature animation, warm pencil-like outlines with a slight wobble, simple expressive faces, flat colors with one soft shadow tone, visible gouache brushwork, sunlit greens, sky blue and earthy warm tones, tender light',
    },
    cinematicPrompt:
      'Quiet observing shots with wind in hair, grass and cloth; characters move with weight and small hesitations, drawn on twos; slow pans across painted surroundings',
    pacing: { shotSeconds: [3, 5], sceneSeconds: [10, 15] },
  },
  {
    id: 'realistic_cg',
    displayName: 'Realistic CG',
    stylePrompt:
      'High-end 3D CG animation with sculpted, slightly idealized faces, physically based materials, soft subsurface light in the skin, groomed strand hair, layered cloth with believable folds, carved jade, metal and leather in fine relief, volumetric light with a clear key and a cool rim, rich yet controlled color, clean film-quality render',
    negativePrompt:
      'low-polygon game model, waxy skin, dead eyes, clipping clothes, noisy render, flat ambient light, toy-like proportions, photographed actors',
    negativePromptZh: '低多边形游戏模型、蜡质皮肤、无神双眼、衣物穿插、渲染噪点、平板环境光、玩具比例、实拍演员',
    visualPrompt: {
      zh: '高品质三维CG动画风格，五官雕塑感强并略带理想化，基于物理的材质，皮肤有柔和透光，发丝成束分明，衣料层叠褶皱可信；玉石、金属、皮革雕工精细，主光清晰、冷色轮廓光，色彩浓而不艳',
      en: 'High-end 3D CG animation, sculpted slightly idealized faces, physically based materials, soft subsurface skin, groomed strand hair, layered cloth with believable folds, finely carved jade, metal and leather, clear key and cool rim light, rich controlled color',
    },
    cinematicPrompt:
      'Fluid virtual camera with arcs around the figure and long glides; hair and robes follow every move with soft delay; energy and particles trace the action without hiding it',
    pacing: { shotSeconds: [2, 4], sceneSeconds: [8, 15] },
  },
  {
    id: 'fairy_tale_3d',
    displayName: 'Fairy-Tale 3D',
    stylePrompt:
      'Stylized 3D family animation, round appealing shapes with clear silhouettes, large expressive eyes and soft features, simplified proportions, velvety materials with enlarged knit, fur and wood grain, warm bounce light and glowing translucent edges, saturated storybook colors balanced by creamy neutrals, smooth clean render',
    negativePrompt:
      'realistic human proportions, uncanny skin pores, hard metallic shine, grim dark light, thin noisy detail, flat 2D lines, plastic toy seams, frightening expressions',
    negativePromptZh: '写实人体比例、恐怖谷毛孔、坚硬金属反光、阴森光线、细碎噪点、平面2D线条、塑料玩具接缝、吓人的表情',
    visualPrompt: {
      zh: '童话三维动画风格，造型圆润、轮廓清楚，眼睛大而有神，比例简化；材质柔软如绒，针织、毛发、木纹略微放大；暖色反射光，边缘透亮，故事书般饱满的颜色配奶油色中性底，渲染干净顺滑',
      en: 'Stylized 3D family animation, round appealing shapes, clear silhouettes, large expressive eyes, simplified proportions, velvety materials with enlarged knit, fur and wood grain, warm bounce light, glowing edges, storybook colors with creamy neutrals',
    },
    cinematicPrompt:
      'Playful camera that follows the eyes; clear anticipation, squash and settle in every action; comic pauses are held, and tender moments come close and slow',
    pacing: { shotSeconds: [2, 4], sceneSeconds: [8, 15] },
  },
  {
    id: 'atmospheric_healing',
    displayName: 'Atmospheric Healing',
    stylePrompt:
      'Gentle watercolor animation, thin soft pencil contours that open where the light falls, transparent washes with blooms and soft edges, visible paper grain, small rounded features and calm expressions, diffused morning light, pale sage, mist blue and apricot, plenty of untouched light paper',
    negativePrompt:
      'hard black outlines, heavy contrast, neon colors, glossy 3D shading, crowded detail, dramatic action poses, dirty brown mixing, digital airbrush gradients',
    negativePromptZh: '生硬黑轮廓、强反差、霓虹色、油亮3D明暗、拥挤细节、夸张动作姿势、脏棕混色、数码喷绘渐变',
    visualPrompt: {
      zh: '治愈系水彩动画风格，纤细柔和的铅笔线在受光处断开，透明水色有晕染与柔边，纸纹可见；五官小巧圆润，神情安静，晨光般的漫射光；浅鼠尾草绿、雾蓝与杏色，多留白',
      en: 'Gentle watercolor animation, thin pencil contours that open where light falls, transparent washes with blooms and soft edges, visible paper grain, small rounded features, diffused morning light, pale sage, mist blue and apricot, much light paper',
    },
    cinematicPrompt:
      'Very slow drifts and long still frames with one small living detail; movements are soft and finish completely; changes of light mark the passing of time',
    pacing: { shotSeconds: [4, 6], sceneSeconds: [10, 15] },
  },
]
