import type { TextTree } from '../../foundation/texts/text-tree'

export const guideBoardTexts = {
  canvas: {
    guideBoardNode: {
      alreadyExists: {
        en: 'This shot has a storyboard guide already.',
        zh: '该镜头已有分镜导板。',
        ja: 'このショットには既にガイドがあります。',
      },
      invalidNode: { en: 'This node is not a storyboard guide.', zh: '该节点不是分镜导板。', ja: 'このノードはガイドではありません。' },
    },
    scriptDialog: {
      guideBoard: {
        create: { en: 'Generate guide', zh: '生成分镜导板', ja: 'ガイドを生成' },
        createHint: {
          en: 'Generate a sheet of sketches for this video to follow',
          zh: '生成一张分格草图，供此视频参照动作与运镜',
          ja: 'この動画が従う絵コンテのシートを生成します',
        },
        finishedClip: {
          title: { en: 'Generate a guide for this clip?', zh: '为此片段生成分镜导板？', ja: 'このクリップのガイドを生成しますか？' },
          description: {
            en: 'The clip is finished. It follows a guide only when it is generated again.',
            zh: '此片段已生成完成，重新生成时才会参照导板。',
            ja: 'このクリップは完成しています。ガイドに従うのは、次に生成し直すときからです。',
          },
        },
        nodeTitle: { en: 'Clip {shot} guide', zh: '片段 {shot} 分镜导板', ja: 'クリップ {shot} ガイド' },
        assetDescription: {
          en: 'The action, camera and staging of one shot, panel by panel.',
          zh: '逐格呈现单个镜头的动作、运镜与调度。',
          ja: '1つのショットの動き、カメラ、配置をコマごとに示します。',
        },
        started: { en: 'The storyboard guide is being generated.', zh: '已开始生成分镜导板。', ja: 'ガイドの生成を開始しました。' },
        alreadyGenerating: {
          en: 'This storyboard guide is still being generated.',
          zh: '该分镜导板正在生成中。',
          ja: 'このガイドはまだ生成中です。',
        },
      },
    },
  },
} satisfies TextTree
