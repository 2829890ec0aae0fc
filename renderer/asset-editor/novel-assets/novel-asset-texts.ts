/*
 * Holds the wording of the story assets dialog and its rows in English, Chinese and Japanese. The
 * rows look some entries up by a key built at run time, from the candidate's kind under
 * imageTargets and from its step under novelAssets. A search for the full key therefore doesn't
 * find those uses, and renaming such an entry means renaming the kind or step as well.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * The {count} placeholder has to stay in all three versions of prepareAll, as the number is filled
 * in there. The 24 in the empty text repeats MAX_CANDIDATES from the actions and doesn't follow it
 * by itself. Using satisfies checks the shape of the tree but keeps the exact keys in its type.
 */
export const novelAssetTexts = {
  canvas: {
    nodeCards: {
      imageTargets: {
        character_sheet: { en: 'Character', zh: '角色', ja: 'キャラクター' },
        scene_ref: { en: 'Scene', zh: '场景', ja: 'シーン' },
        prop_ref: { en: 'Prop', zh: '道具', ja: '小道具' },
      },
      novelAssets: {
        title: { en: 'Story assets', zh: '故事资产', ja: '物語のアセット' },
        subtitle: {
          en: 'Find the characters, scenes and props of this story and add them to the World.',
          zh: '找出故事中的角色、场景和道具，并加入世界。',
          ja: '物語のキャラクター・シーン・小道具を見つけて、ワールドに追加します。',
        },
        empty: {
          en: 'Your text model reads the story and lists up to 24 assets. No image is generated yet.',
          zh: '文本模型会通读故事，列出最多 24 个资产。这一步不会生成图片。',
          ja: 'テキストモデルが物語を読み、最大 24 件のアセットを挙げます。画像はまだ生成しません。',
        },
        noAssetsFound: {
          en: 'No characters, scenes or props were found in this text.',
          zh: '这段文字中没有找到角色、场景或道具。',
          ja: 'この文章にはキャラクター・シーン・小道具が見つかりませんでした。',
        },
        extract: { en: 'Extract assets', zh: '提取资产', ja: 'アセットを抽出' },
        extracting: { en: 'Extracting…', zh: '正在提取…', ja: '抽出中…' },
        prepareAll: { en: 'Add and generate all ({count})', zh: '全部加入并生成（{count}）', ja: 'すべて追加して生成（{count}）' },
        costHint: {
          en: 'Each asset without an image starts one paid generation.',
          zh: '每个还没有图片的资产都会发起一次付费生成。',
          ja: '画像のないアセットごとに有料の生成を 1 回行います。',
        },
        prepareAsset: { en: 'Add and generate', zh: '加入并生成', ja: '追加して生成' },
        retry: { en: 'Generate again', zh: '重新生成', ja: 'もう一度生成' },
        queued: { en: 'Generating', zh: '生成中', ja: '生成中' },
        prepared: { en: 'In the World', zh: '已加入世界', ja: '追加済み' },
        styleTitle: {
          en: 'Images are generated in the World’s style.',
          zh: '图片将按世界的风格生成。',
          ja: '画像はワールドのスタイルで生成されます。',
        },
        styleRequired: {
          en: 'The World has no style yet. Choose one before images are generated.',
          zh: '世界还没有风格，请先选择风格再生成图片。',
          ja: 'ワールドにスタイルがありません。画像を生成する前に選んでください。',
        },
        worldRequired: {
          en: 'Assets live in a World. Choose one for this project first.',
          zh: '资产保存在世界中，请先为项目选择一个世界。',
          ja: 'アセットはワールドに保存されます。先にワールドを選んでください。',
        },
        bindWorld: { en: 'Choose a World', zh: '选择世界', ja: 'ワールドを選ぶ' },
      },
    },
  },
} satisfies TextTree
