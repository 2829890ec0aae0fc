import type { TextTree } from '../../foundation/texts/text-tree'

export const assetWorkspaceTexts = {
  canvas: {
    scriptDialog: {
      assets: {
        label: { en: "The storyboard's assets", zh: '分镜资产', ja: '絵コンテのアセット' },
        characters: { en: 'Characters', zh: '角色', ja: 'キャラクター' },
        scenes: { en: 'Scenes', zh: '场景', ja: 'シーン' },
        props: { en: 'Props', zh: '道具', ja: '小道具' },
        generateCharacter: {
          en: 'Generate or upload a character sheet',
          zh: '生成或上传角色图',
          ja: 'キャラクター画像を生成またはアップロード',
        },
        generateScene: { en: 'Generate or upload a scene image', zh: '生成或上传场景图', ja: 'シーン画像を生成またはアップロード' },
        notShown: { en: 'No shot shows this', zh: '没有镜头出现', ja: 'どのショットにも映りません' },
        stillSpoken: {
          en: 'Somebody still says “{name}” in these clips: {clips}',
          zh: '以下片段的台词里仍有“{name}”：{clips}',
          ja: '次のクリップのセリフには「{name}」が残っています：{clips}',
        },
        stillWritten: {
          en: 'These clips still say “{name}”, which may be an ordinary word there: {clips}',
          zh: '以下片段仍写有“{name}”，也可能只是普通词语：{clips}',
          ja: '次のクリップには「{name}」が残っています（ふつうの言葉のこともあります）：{clips}',
        },
        generateProp: { en: 'Generate or upload a prop image', zh: '生成或上传道具图', ja: '小道具の画像を生成またはアップロード' },
      },
    },
  },
  worlds: {
    selection: {
      batchRemoveDescription: {
        en: "The storyboard's shots stop referring to the selected assets. The World keeps them.",
        zh: '分镜中的镜头将不再引用所选资产，世界中的资产不受影响。',
        ja: '選択したアセットは絵コンテのショットから参照されなくなります。ワールドには残ります。',
      },
    },
  },
} satisfies TextTree
