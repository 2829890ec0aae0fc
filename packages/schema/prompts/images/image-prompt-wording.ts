/** The fixed texts of image prompts. Image generators read them as authority: earlier and higher headings win. */
export const IMAGE_PROMPT_WORDING = {
  zh: {
    subject: {
      structured: { locked: '【资产主体事实｜内容最高优先级，不控制渲染媒介】', free: '【资产主体事实｜唯一最高优先级】' },
      request: { locked: '【用户图像要求｜内容最高优先级，不控制渲染媒介】', free: '【用户图像要求｜唯一最高优先级】' },
    },
    layout:
      '【资产输出格式｜服从上方主体事实】\n以下布局只补充主体事实没有说明的内容；背景、构图、图像类型或其他要求与主体事实冲突时，以主体事实为准。',
    style: { locked: '【资产 / World 视觉风格｜渲染媒介最高优先级】', free: '【World 视觉风格｜服从主体事实】' },
    lockedStyle: '必须采用已经选定并冻结的渲染风格，忽略其他位置与之冲突的风格描述；主体的身份与外观仍然以资产事实为准。',
    exclusions: '【风格排除项】',
    factsContract: '【主体事实｜最高优先级内容契约】\n准确执行用户给出的主体与画面事实，不得改写、遗漏或替换为模型默认题材。',
    mediumContract:
      '【渲染媒介一致性要求】\n视觉风格控制造型语言、形体概括、线条、渲染媒介、材质处理、光线与色彩关系；用户事实决定身份、年龄、物种、服装固有色、动作、空间关系、构图与资产布局。明确写出的比例与结构具有优先权；风格不增加主体、物件或故事。',
    sheet: {
      facts: { character: '角色设定：', animal_character: '角色设定：', scene: '场景设定：', prop: '道具设定：' },
      style: '整张图的美术风格：',
      fullStop: '。',
      joint: '',
      exclusions: '排除项：',
    },
  },
  en: {
    subject: {
      structured: {
        locked: '[ASSET SUBJECT FACTS — HIGHEST CONTENT AUTHORITY, NOT RENDERING MEDIUM]',
        free: '[ASSET SUBJECT FACTS — SOLE HIGHEST PRIORITY]',
      },
      request: {
        locked: '[USER IMAGE REQUEST — HIGHEST CONTENT AUTHORITY, NOT RENDERING MEDIUM]',
        free: '[USER IMAGE REQUEST — SOLE HIGHEST PRIORITY]',
      },
    },
    layout:
      '[ASSET OUTPUT FORMAT — SUBORDINATE TO SUBJECT FACTS]\nThis layout only fills in what the subject facts leave open. Wherever background, composition, image type or any other requirement conflicts, the subject facts win.',
    style: {
      locked: '[ASSET / WORLD VISUAL STYLE — HIGHEST RENDERING-MEDIUM AUTHORITY]',
      free: '[WORLD VISUAL STYLE — SUBORDINATE TO SUBJECT FACTS]',
    },
    lockedStyle:
      'Use the selected, frozen rendering style and ignore conflicting style wording elsewhere; subject identity and appearance always follow asset facts.',
    exclusions: '[STYLE EXCLUSIONS]',
    factsContract:
      "[SUBJECT FACTS — HIGHEST-PRIORITY CONTENT CONTRACT]\nCarry out the user's subject and image facts exactly; never rewrite, omit, or replace them with the model's default subject matter.",
    mediumContract:
      "[RENDERING MEDIUM CONSISTENCY]\nThe visual style controls shape language, simplification, linework, rendering medium, materials, light and color relationships. The user's facts own identity, age, species, local wardrobe colors, action, spatial relations, composition and asset layout. Explicit proportions and construction take priority. The style adds no subjects, objects or story.",
    sheet: {
      facts: {
        character: 'Character design: ',
        animal_character: 'Character design: ',
        scene: 'Environment design: ',
        prop: 'Prop design: ',
      },
      style: 'Art direction for the complete image: ',
      fullStop: '.',
      joint: ' ',
      exclusions: 'Exclusions: ',
    },
  },
}
