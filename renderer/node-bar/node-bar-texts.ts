/*
 * Holds the wording for the node bar and for what opens from it: the actions, the registration of
 * images, the reasons why an action is disabled, the version history and the dialog that saves an
 * image to a World. Components don't import these objects but pass a dotted path to `t`, such as
 * `canvas.mediaHistory.restartRequired`, so the nesting is part of each text's name. The bar also
 * looks up paths such as `canvas.nodeMenu.delete`, which have their wording outside this tree.
 */
import type { TextTree } from '../foundation/texts/text-tree'

/**
 * Moving or renaming a key changes its path, so each `t` call has to follow. Some paths are
 * assembled at run time: `providerUpload`, `providerUploading` and `providerUploaded` are appended
 * to `canvas.nodeTopBar.`, and a search for the full path won't find them. Placeholder names must
 * match across the languages, while their place is free: index 3 gives "Image 3" and "第 3 张", and
 * page 2 of 5 gives "2 / 5". `restartRequired` belongs to the history but is also the reason shown
 * when images can't be edited without the local store.
 */
export const nodeBarTexts = {
  canvas: {
    nodeTopBar: {
      label: { en: 'Node actions', zh: '节点操作', ja: 'ノードの操作' },
      open: { en: 'Open', zh: '打开', ja: '開く' },
      focus: { en: 'Go to this node', zh: '定位到此节点', ja: 'このノードへ移動' },
      downloadUnavailable: { en: 'Nothing to download yet', zh: '暂无可下载的内容', ja: 'ダウンロードできるものがありません' },
      frameInspectorDescription: {
        en: 'Step through the video and take a frame as an image',
        zh: '逐帧查看视频并截取画面',
        ja: 'コマ送りで確認し、画像として切り出します',
      },
      frameInspectorUnavailable: {
        en: 'Only a stored video can be looked at frame by frame.',
        zh: '只有已存储的视频才能逐帧查看。',
        ja: 'コマ送りできるのは保存済みの動画だけです。',
      },
      providerUpload: { en: 'Register', zh: '登记素材', ja: '登録' },
      providerUploading: { en: 'Registering…', zh: '正在登记…', ja: '登録中…' },
      providerUploaded: { en: 'Registered', zh: '已登记', ja: '登録済み' },
      providerUploadDescription: {
        en: "Registers this image with the cloud's video provider, as a reference for later videos",
        zh: '将图片登记到云端视频服务，供之后生成视频时参考',
        ja: '今後の動画の参照用に、この画像をクラウドの動画サービスへ登録します',
      },
      providerUploadSuccess: { en: 'The image is registered', zh: '图片已登记', ja: '画像を登録しました' },
      providerUploadFailed: { en: "The image couldn't be registered", zh: '图片登记失败', ja: '画像を登録できませんでした' },
      disabled: {
        scriptNotReady: {
          en: 'Write an idea, or connect a text with the story.',
          zh: '请输入创意，或连接一个故事文本。',
          ja: 'アイデアを入力するか、物語のテキストをつないでください。',
        },
        allAssetsGenerated: {
          en: 'Everything that the film shows has its image.',
          zh: '影片中出现的资产都已有图片。',
          ja: '映像に登場するアセットには、すべて画像があります。',
        },
        shotGroupingActive: { en: 'The shots are being grouped.', zh: '正在编组镜头。', ja: 'ショットをグループ化しています。' },
        shotGroupingFailed: {
          en: 'Grouping the shots failed. Try it again in the storyboard.',
          zh: '镜头编组失败，请在分镜中重试。',
          ja: 'ショットのグループ化に失敗しました。絵コンテで再試行してください。',
        },
        allPromptsReady: {
          en: 'All shots have their prompt or their clip.',
          zh: '所有镜头都已有提示词或片段。',
          ja: 'すべてのショットにプロンプトまたはクリップがあります。',
        },
        scriptPromptsNotReady: {
          en: 'There is no shot to compose a prompt for yet.',
          zh: '暂无可编写提示词的镜头。',
          ja: 'プロンプトを作成できるショットがありません。',
        },
        worldAssetUnavailable: {
          en: 'This asset is no longer in its World.',
          zh: '此资产已不在其世界中。',
          ja: 'このアセットはワールドにありません。',
        },
      },
    },
    nodeCards: {
      script: { generate: { en: 'Write script', zh: '生成分镜', ja: '絵コンテを生成' } },
      textImport: {
        uploadFileDescription: {
          en: 'Take the text from a TXT, Markdown, Word or PDF file',
          zh: '从 TXT、Markdown、Word 或 PDF 文件导入文本',
          ja: 'TXT、Markdown、Word、PDF からテキストを読み込みます',
        },
      },
      imageTargets: {
        shot_concept: { en: 'Shot image', zh: '镜头画面', ja: 'ショット画像' },
      },
    },
    mediaHistory: {
      title: { en: 'History', zh: '历史版本', ja: '履歴' },
      empty: { en: 'No versions yet.', zh: '暂无历史版本。', ja: 'バージョンはまだありません。' },
      loadFailed: { en: "The history couldn't be loaded.", zh: '历史版本加载失败。', ja: '履歴を読み込めませんでした。' },
      restartRequired: {
        en: 'Restart the desktop program to use this.',
        zh: '请重启桌面程序后再使用。',
        ja: '利用するにはデスクトップアプリを再起動してください。',
      },
      activateSuccess: { en: 'Version restored', zh: '已恢复此版本', ja: 'バージョンを復元しました' },
      activateFailed: { en: "The version couldn't be restored", zh: '版本恢复失败', ja: 'バージョンを復元できませんでした' },
      fileMissing: { en: 'File missing', zh: '文件缺失', ja: 'ファイルがありません' },
      originalImage: { en: 'Original', zh: '原图', ja: 'オリジナル' },
      optimizedImage: { en: 'Optimized', zh: '优化图', ja: '最適化済み' },
      imageThumbnailAlt: { en: 'Image version', zh: '图片版本', ja: '画像のバージョン' },
      videoThumbnailAlt: { en: 'Video version', zh: '视频版本', ja: '動画のバージョン' },
      candidateAlt: { en: 'Image {index}', zh: '第 {index} 张', ja: '画像 {index}' },
      latestBatch: { en: 'Latest batch · {count} images', zh: '最新一批 · {count} 张', ja: '最新の生成 · {count} 枚' },
      previousBatch: { en: 'Earlier batch · {count} images', zh: '较早一批 · {count} 张', ja: '以前の生成 · {count} 枚' },
      newerBatch: { en: 'Newer batch', zh: '较新一批', ja: '新しい生成' },
      olderBatch: { en: 'Older batch', zh: '较早一批', ja: '古い生成' },
      newerPage: { en: 'Newer', zh: '较新', ja: '新しい' },
      olderPage: { en: 'Older', zh: '较早', ja: '古い' },
      pagePosition: { en: '{current} / {total}', zh: '{current} / {total}', ja: '{current} / {total}' },
    },
    imageManagement: {
      title: { en: 'Save to World', zh: '存入世界', ja: 'ワールドに保存' },
      description: {
        en: 'Keep this image as a draft, or give it to a character, scene or prop.',
        zh: '将图片存为草稿，或用作角色、场景、道具的图片。',
        ja: 'この画像を下書きにするか、キャラクター・シーン・小道具の画像にします。',
      },
      purpose: { en: 'Purpose', zh: '用途', ja: '用途' },
      purposeLocked: {
        en: 'The storyboard has decided what this image is for.',
        zh: '此图片的用途由分镜决定。',
        ja: 'この画像の用途は絵コンテで決まっています。',
      },
      worldTarget: { en: 'Belongs to', zh: '归属', ja: '対象' },
      selectTarget: { en: 'Choose…', zh: '请选择…', ja: '選択…' },
      noTargets: { en: 'None in this World', zh: '此世界中暂无', ja: 'このワールドにはありません' },
      saveDraft: { en: 'Save as a draft', zh: '存为草稿', ja: '下書きとして保存' },
      viewDraft: { en: 'Show drafts', zh: '查看草稿', ja: '下書きを表示' },
      saveWorld: { en: 'Save to World', zh: '存入世界', ja: 'ワールドに保存' },
      savedToWorld: { en: 'Saved to the World', zh: '已存入世界', ja: 'ワールドに保存済み' },
      saveFailed: { en: "The image couldn't be saved", zh: '图片保存失败', ja: '画像を保存できませんでした' },
      saveDisabled: {
        notGenerated: {
          en: 'Only a stored image can be saved.',
          zh: '只有已存储的图片才能保存。',
          ja: '保存できるのは保存済みの画像だけです。',
        },
        noWorld: {
          en: 'Choose a World for this project first.',
          zh: '请先为此项目选择世界。',
          ja: '先にこのプロジェクトのワールドを選んでください。',
        },
        noTarget: { en: 'Choose what the image belongs to.', zh: '请选择图片的归属。', ja: '画像の対象を選んでください。' },
      },
      remap: {
        title: { en: 'Give the image to something else?', zh: '更改图片的归属？', ja: '画像の対象を変更しますか？' },
        description: {
          en: 'It was saved to something else before, which keeps its copy.',
          zh: '此图片之前已存给其他资产，该资产会保留这张图片。',
          ja: '以前に保存した対象にも、この画像は残ります。',
        },
        confirm: { en: 'Save anyway', zh: '仍然保存', ja: '保存する' },
      },
    },
  },
  mediaHistoryRestore: {
    hint: {
      en: 'Choosing a version also brings back its settings.',
      zh: '选择版本时会一并恢复其生成设置。',
      ja: 'バージョンを選ぶと、その設定も復元されます。',
    },
  },
} satisfies TextTree
