/*
 * Supplies the wording of the panels in which a canvas node is generated, in English, Chinese and
 * Japanese. Components don't import single strings: they ask the translate function for a dotted
 * path, as the guide board's field does with canvas.guideBoardNode.instructionLabel, so the
 * nesting of the keys is part of the contract with the callers. Renaming or moving a key means
 * changing each path that names it. Words in braces are slots for values known only at run time,
 * and a sentence keeps the same slots in its three languages.
 */
import type { TextTree } from '../foundation/texts/text-tree'

/**
 * Some entries are built to go inside others. With {kind} taken from batchKinds.image and {max} as
 * 9, batchLimitExceeded reads "Too many images: the model takes at most 9.", which is why the
 * English kinds are lower-case plurals. The phrases of missingKinds likewise read as entries of a
 * list such as {items}. unresolvedMention has no slot and ends in a colon, so the names have to
 * follow it. The satisfies check holds the object to TextTree yet keeps its exact keys in the
 * inferred type, which an annotation would widen.
 */
export const generationPanelTexts = {
  canvas: {
    prompt: {
      label: { en: 'Prompt', zh: '提示词', ja: 'プロンプト' },
      panel: {
        label: { en: 'Generation panel', zh: '生成面板', ja: '生成パネル' },
      },
      generate: { en: 'Generate', zh: '生成', ja: '生成' },
      checkOriginalTaskNow: { en: 'Check the task now', zh: '立即查询原任务', ja: '今すぐタスクを確認' },
      earlierLooks: {
        en: 'This take shows another look than the present one: {names}.',
        zh: '此版本中的形象与当前不同：{names}。',
        ja: 'このテイクの見た目は現在と異なります：{names}。',
      },
      placeholders: {
        script: {
          en: 'Tell the story, or how to adapt the connected text. @ names an asset.',
          zh: '写下故事，或说明如何改编已连接的文本。输入 @ 引用资产。',
          ja: '物語や、つないだテキストの脚色方針を書きます。@ でアセットを指定できます。',
        },
        image: {
          en: 'Describe the picture. @ names a character, scene or image.',
          zh: '描述画面。输入 @ 引用角色、场景或图片。',
          ja: '画像の内容を書きます。@ でキャラクター、シーン、画像を指定できます。',
        },
        video: {
          en: 'Describe action, camera and sound. @ names a reference.',
          zh: '描述动作、镜头和声音。输入 @ 引用参考素材。',
          ja: '動き、カメラ、音を書きます。@ で参照素材を指定できます。',
        },
      },
      disabled: {
        notReady: {
          en: 'Needs a prompt or source, and a model that is set up.',
          zh: '需要提示词或来源，以及已配置的模型。',
          ja: 'プロンプトまたはソースと、設定済みのモデルが必要です。',
        },
      },
      context: {
        source: { en: 'Source', zh: '来源', ja: 'ソース' },
        sourceCapsule: { en: '{name}', zh: '{name}', ja: '{name}' },
      },
      directorStageConstraint: {
        short: { en: 'Follows the stage rehearsal', zh: '遵循导演台预演', ja: 'ステージのリハーサルに従う' },
        full: {
          en: 'Camera, positions and timing come from the connected rehearsal. The prompt decides how everything looks.',
          zh: '镜头、站位和节奏取自已连接的预演，画面外观由提示词决定。',
          ja: 'カメラ、位置、タイミングはつないだリハーサルに従います。見た目はプロンプトで決まります。',
        },
      },
    },
    references: {
      label: { en: 'References', zh: '参考素材', ja: '参照素材' },
      uploaded: { en: 'Uploaded', zh: '已上传', ja: 'アップロード済み' },
      uploadMedia: { en: 'Upload images, videos or audio', zh: '上传图片、视频或音频', ja: '画像・動画・音声をアップロード' },
      unresolvedMention: { en: 'No asset has this name:', zh: '找不到这些资产：', ja: 'この名前のアセットはありません：' },
      continuityTitle: { en: 'Last frame of the previous shot', zh: '上一镜头的尾帧', ja: '前のショットの最終フレーム' },
      continuityHint: { en: 'This shot carries on from it.', zh: '本镜头从这一帧接续。', ja: 'このショットはここから続きます。' },
      namedHint: {
        en: 'Sent because the prompt or its shot names it.',
        zh: '提示词或其镜头提到了它，因此会发送。',
        ja: 'プロンプトまたはショットで名前が出ているため送信されます。',
      },
      candidateHint: {
        en: 'Not sent. Mention it in the prompt, or pin it.',
        zh: '不会发送。请在提示词中引用，或将其固定。',
        ja: '送信されません。プロンプトで指定するか、固定してください。',
      },
      missing: {
        en: 'Missing, and not sent: {items}',
        zh: '以下内容缺失，不会发送：{items}',
        ja: '見つからないため送信されません：{items}',
      },
      leftOut: {
        en: '{model} takes no more references. Only described in words: {items}',
        zh: '{model} 的参考素材已满，以下内容仅用文字描述：{items}',
        ja: '{model}に渡せる参照素材の上限に達したため、文章だけで伝えます：{items}',
      },
      missingKinds: {
        picture: { en: 'picture of {name}', zh: '{name}的图片', ja: '{name}の画像' },
        voice: { en: 'voice of {name}', zh: '{name}的音色', ja: '{name}の声' },
        style: { en: 'the chosen style', zh: '所选风格', ja: '選んだスタイル' },
        asset: { en: 'an asset that was deleted', zh: '已删除的资产', ja: '削除されたアセット' },
      },
      silencedHint: {
        en: 'Not sent, because the voices are made by the model. Choose the characters’ own voices to send it.',
        zh: '不会发送，因为音色由模型自动生成。如需发送，请改为使用角色音色。',
        ja: '声をモデルに任せているため送信されません。送信するには「キャラクターの声」を選んでください。',
      },
      replacedHint: {
        en: 'Not sent, because another picture takes its place. Remove that one to send this.',
        zh: '不会发送，因为已由另一张图片代替。如需发送，请移除那张图片。',
        ja: '別の画像が代わりに送信されるため、送信されません。送信するには、その画像を外してください。',
      },
      mentionedHint: { en: 'Mentioned in the prompt', zh: '已在提示词中引用', ja: 'プロンプトで指定済み' },
      insertHint: { en: 'Click to mention it in the prompt', zh: '点击在提示词中引用', ja: 'クリックしてプロンプトに挿入' },
      emptyPreview: { en: 'No description', zh: '暂无描述', ja: '説明はありません' },
      pin: { en: 'Always send', zh: '固定发送', ja: '常に送信' },
      unpin: { en: 'Unpin', zh: '取消固定', ja: '固定を解除' },
      openWorld: { en: 'Choose from the World', zh: '从世界中选择', ja: 'ワールドから選ぶ' },
      openWorldDescription: {
        en: 'Add characters, scenes or props of the World',
        zh: '添加世界中的角色、场景或道具',
        ja: 'ワールドのキャラクター、シーン、小道具を追加',
      },
      batchRemaining: { en: '{action} · room for {count}', zh: '{action} · 还可添加 {count} 个', ja: '{action}・あと {count} 件' },
      batchNoRoom: {
        en: 'The model takes no more references.',
        zh: '该模型无法再添加参考素材。',
        ja: 'このモデルにはこれ以上参照素材を追加できません。',
      },
      batchUnsupportedKind: {
        en: 'The model doesn’t take this kind of file.',
        zh: '该模型不支持这类文件。',
        ja: 'このモデルはこの種類のファイルに対応していません。',
      },
      batchLimitExceeded: {
        en: 'Too many {kind}: the model takes at most {max}.',
        zh: '{kind}过多，该模型最多支持 {max} 个。',
        ja: '{kind}が多すぎます。このモデルの上限は {max} 件です。',
      },
      batchKinds: {
        total: { en: 'references', zh: '参考素材', ja: '参照素材' },
        image: { en: 'images', zh: '图片', ja: '画像' },
        video: { en: 'videos', zh: '视频', ja: '動画' },
        audio: { en: 'audio files', zh: '音频', ja: '音声' },
      },
      batchFailed: { en: 'Could not be added: {files}', zh: '以下文件未能添加：{files}', ja: '追加できませんでした：{files}' },
      batchRestartRequired: {
        en: 'Restart the studio to add several files at once.',
        zh: '请重启应用后再批量添加文件。',
        ja: '複数のファイルを追加するにはアプリを再起動してください。',
      },
    },
    scriptControls: {
      model: { en: 'Storyboard model', zh: '分镜模型', ja: '絵コンテモデル' },
      modelLoading: { en: 'Loading models…', zh: '正在加载模型…', ja: 'モデルを読み込み中…' },
    },
    scriptDialog: {
      footer: {
        regenerateScript: { en: 'Write again', zh: '重新生成分镜', ja: '絵コンテを再生成' },
      },
      mentions: {
        sources: {
          worldAsset: { en: 'World asset', zh: '世界资产', ja: 'ワールドのアセット' },
          worldStyle: { en: 'World style', zh: '世界风格', ja: 'ワールドのスタイル' },
          scriptAsset: { en: 'Storyboard asset', zh: '分镜资产', ja: '絵コンテのアセット' },
          styleLibrary: { en: 'Style library', zh: '风格库', ja: 'スタイルライブラリ' },
          imageNode: { en: 'Image', zh: '图片节点', ja: '画像ノード' },
          videoNode: { en: 'Video', zh: '视频节点', ja: '動画ノード' },
          audioNode: { en: 'Audio', zh: '音频节点', ja: '音声ノード' },
        },
      },
    },
    guideBoardNode: {
      instructionLabel: { en: 'Instruction', zh: '补充要求', ja: '追加の指示' },
      instructionOptional: { en: '(optional)', zh: '（可选）', ja: '（任意）' },
      instructionPlaceholder: {
        en: 'What the board should stress, such as the path of the camera',
        zh: '希望分镜板强调的内容，例如镜头的运动路线',
        ja: 'カメラの動きなど、ボードで強調したいこと',
      },
    },
    nodeCards: {
      videoStatus: {
        retrySuperResolution: { en: 'Enhance again', zh: '重试超分', ja: '高画質化を再試行' },
      },
    },
  },
  directorStage: {
    capture: {
      referenceLabel: { en: 'Stage layout', zh: '导演台站位参考', ja: 'ステージの配置' },
    },
  },
  mediaHistoryRestore: {
    unavailable: {
      en: 'The model of this version is no longer available. Choose another one.',
      zh: '此版本使用的模型已不可用，请另选模型。',
      ja: 'このバージョンのモデルは利用できなくなりました。別のモデルを選んでください。',
    },
    incomplete: {
      en: 'Not all settings of this version were kept. Check them before generating.',
      zh: '此版本的设置不完整，生成前请先检查。',
      ja: 'このバージョンの設定は一部しか残っていません。生成前に確認してください。',
    },
  },
} satisfies TextTree
