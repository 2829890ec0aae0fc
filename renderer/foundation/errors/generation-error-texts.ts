import type { TextTree } from '../texts/text-tree'

/** Texts of single error codes, under the code itself. One that stands here wins over the code's place in `ERROR_KEYS`. */
export const generationErrorTexts = {
  CLOUD_ASSET_DOWNLOAD_NOT_FOUND: {
    en: 'The original result is gone. Generating again starts a new, charged task.',
    zh: '原结果已不存在。重新生成会新建任务并正常计费。',
    ja: '元の結果は残っていません。再生成すると新しいタスクとして課金されます。',
  },
  CLOUD_ASSET_RECOVERY_EXHAUSTED: {
    en: 'The result could not be fetched in time. Generating again starts a new, charged task.',
    zh: '未能及时取回结果。重新生成会新建任务并正常计费。',
    ja: '期限内に結果を取得できませんでした。再生成すると新しいタスクとして課金されます。',
  },
  CLOUD_PROVIDER_CAPACITY_EXHAUSTED: {
    en: 'The cloud is at full capacity. Your credits are fine; try again later.',
    zh: '云端生成资源暂时不足，与你的积分无关，请稍后再试。',
    ja: 'クラウドが混み合っています。クレジット不足ではありません。しばらくしてからお試しください。',
  },
  CLOUD_TASK_RECOVERY_REQUIRED: {
    en: 'The app lost track of this task. Fetch its result; that costs nothing more.',
    zh: '任务跟踪已中断。可直接取回原结果，不会再次计费。',
    ja: 'タスクの追跡が途切れました。結果はそのまま取得でき、追加の料金はかかりません。',
  },
  DESKTOP_GENERATION_INTERRUPTED: {
    en: 'The app was closed during generation. The task may have finished or been charged, so check it before you generate again.',
    zh: '生成期间应用已关闭。任务可能已完成或已计费，重新生成前请先核对。',
    ja: '生成中にアプリが終了しました。完了または課金されている可能性があるため、再生成の前に確認してください。',
  },
  GENERATION_ASPECT_RATIO_INVALID: {
    en: 'This aspect ratio is not valid. Choose another one.',
    zh: '宽高比无效，请重新选择。',
    ja: '縦横比が正しくありません。選び直してください。',
  },
  GENERATION_AUDIO_REFERENCE_DURATION_EXCEEDED: {
    en: 'The reference sounds are too long in total. Shorten or remove some.',
    zh: '参考音频总时长过长，请剪短或移除一些。',
    ja: '参照音声の合計が長すぎます。短くするか、いくつか外してください。',
  },
  GENERATION_CANCELED_BEFORE_SUBMISSION: {
    en: 'Cancelled before it was sent. No credits were charged.',
    zh: '已在提交前取消，未扣积分。',
    ja: '送信前にキャンセルしました。クレジットは消費していません。',
  },
  GENERATION_CONTINUITY_SOURCE_MISSING: {
    en: 'This refers to a picture or clip that isn’t finished, or goes on from it. Generate that one first.',
    zh: '这里引用或接续的图片或片段尚未完成。请先生成它。',
    ja: '参照している画像やクリップ、または続きのもとになるクリップが、まだできていません。先にそちらを生成してください。',
  },
  GENERATION_DRIVE_FULL: {
    en: 'There is no room on your drives for the result, so nothing was ordered or charged. Free some space, then generate again.',
    zh: '磁盘空间不足，无法保存结果，因此未提交生成，也未计费。请释放空间后重新生成。',
    ja: 'ドライブに結果を保存する空きがないため、生成は送信されず、料金もかかっていません。空きを作ってからもう一度生成してください。',
  },
  GENERATION_DURATION_TOO_LONG: {
    en: 'The video is too long for this model. Choose a shorter length.',
    zh: '视频时长超出该模型的上限，请缩短。',
    ja: 'このモデルには動画が長すぎます。短くしてください。',
  },
  GENERATION_DURATION_TOO_SHORT: {
    en: 'The video is too short for this model. Choose a longer length.',
    zh: '视频时长低于该模型的下限，请加长。',
    ja: 'このモデルには動画が短すぎます。長くしてください。',
  },
  GENERATION_MEDIA_ASPECT_RATIO_INVALID: {
    en: 'A reference is too narrow or too wide. Width divided by height must be 0.4 to 2.5.',
    zh: '参考内容过窄或过宽，宽高比须在 0.4 至 2.5 之间。',
    ja: '参照素材が細長すぎます。幅÷高さが0.4〜2.5のものを使ってください。',
  },
  GENERATION_MEDIA_DIMENSIONS_INVALID: {
    en: 'A reference is too small or too large. Each side must be 300 to 6000 px.',
    zh: '参考内容尺寸不符，宽和高都须在 300 至 6000 像素之间。',
    ja: '参照素材のサイズが合いません。縦横とも300〜6000 pxのものを使ってください。',
  },
  GENERATION_MODEL_UNSUPPORTED: {
    en: 'This model is not available to you. Choose another one, or activate it with the provider.',
    zh: '你目前无法使用该模型，请更换，或到供应商处开通。',
    ja: 'このモデルは現在利用できません。別のモデルを選ぶか、プロバイダー側で有効にしてください。',
  },
  GENERATION_ON_OTHER_DEVICE: {
    en: 'Another device is making this, and the result will appear here. Generate it again only if that device is lost: you would pay twice.',
    zh: '另一台设备正在生成此内容，结果会显示在这里。仅当那台设备已无法使用时才重新生成，否则会重复付费。',
    ja: 'ほかのデバイスで生成中です。結果はここに表示されます。再生成すると二重に課金されるため、そのデバイスが使えなくなった場合だけにしてください。',
  },
  GENERATION_PROMPT_POLICY_BLOCKED: {
    en: 'The prompt contains words that are not allowed. Change them before you generate.',
    zh: '提示词含有受限词语，请修改后再生成。',
    ja: 'プロンプトに使用できない語句が含まれています。書き換えてから生成してください。',
  },
  GENERATION_PROMPT_REQUIRED: {
    en: 'Write a prompt first.',
    zh: '请先填写提示词。',
    ja: '先にプロンプトを入力してください。',
  },
  GENERATION_REFERENCE_NOT_FOUND: {
    en: 'The service can’t find a reference. Add it again.',
    zh: '服务端找不到某项参考内容，请重新添加。',
    ja: 'サービス側で参照素材が見つかりません。もう一度追加してください。',
  },
  GENERATION_REFERENCE_NOT_READY: {
    en: 'A reference is still being uploaded. Try again in a moment.',
    zh: '参考内容仍在上传，请稍候再试。',
    ja: '参照素材をアップロード中です。少し待ってからお試しください。',
  },
  GENERATION_REFERENCE_PROCESSING_FAILED: {
    en: 'The provider could not process a reference. Use another one.',
    zh: '供应商无法处理某项参考内容，请更换。',
    ja: 'プロバイダーが参照素材を処理できませんでした。別の素材を使ってください。',
  },
  GENERATION_REFERENCES_UNSUPPORTED: {
    en: 'This model can’t use references. Change the model, or remove them all.',
    zh: '该模型不支持参考内容，请更换模型，或移除全部参考内容。',
    ja: 'このモデルは参照素材に対応していません。モデルを変えるか、参照素材をすべて外してください。',
  },
  GENERATION_RESOLUTION_UNSUPPORTED: {
    en: 'This model does not offer the chosen resolution. Choose another one.',
    zh: '该模型不支持所选分辨率，请更换。',
    ja: 'このモデルは選択した解像度に対応していません。別の解像度を選んでください。',
  },
  // Saying only that it took too long would invite a second, charged task.
  GENERATION_SUBMISSION_BUSY: {
    en: 'The first request is still being confirmed. Check that task before you generate again.',
    zh: '首次提交仍在确认中，重新生成前请先核对原任务。',
    ja: '最初のリクエストを確認中です。再生成の前に元のタスクを確認してください。',
  },
  GENERATION_VIDEO_REFERENCE_DURATION_EXCEEDED: {
    en: 'The reference videos are too long in total. Shorten or remove some.',
    zh: '参考视频总时长过长，请剪短或移除一些。',
    ja: '参照動画の合計が長すぎます。短くするか、いくつか外してください。',
  },
  PROVIDER_ASSET_REGISTRATION_PENDING: {
    en: 'The asset library is still processing this file. Try again in a few minutes.',
    zh: '资产库仍在处理该文件，请几分钟后再试。',
    ja: 'アセットライブラリがファイルを処理中です。数分後にお試しください。',
  },
  PROVIDER_ASSET_VIDEO_DURATION_EXCEEDED: {
    en: 'The asset library accepts videos of up to 30 seconds.',
    zh: '资产库仅支持 30 秒以内的视频。',
    ja: 'アセットライブラリに登録できる動画は30秒までです。',
  },
  PROVIDER_ASSET_VIDEO_DURATION_UNAVAILABLE: {
    en: 'The length of this video can’t be read. Use another file.',
    zh: '无法读取该视频的时长，请更换文件。',
    ja: '動画の長さを読み取れません。別のファイルを使ってください。',
  },
  VIDEO_OPERATION_DURATION_INVALID: {
    en: 'The original video is too short or too long for this. Trim it or choose another one.',
    zh: '原视频时长不符合要求，请剪辑或更换视频。',
    ja: '元の動画の長さが条件に合いません。トリミングするか、別の動画を選んでください。',
  },
  VIDEO_OPERATION_FRAME_CONFLICT: {
    en: 'A video can’t be edited while first and last frames are set. Use references instead.',
    zh: '首尾帧模式下无法编辑视频，请改用参考模式。',
    ja: '最初と最後のフレームを指定していると動画を編集できません。参照モードに切り替えてください。',
  },
  VIDEO_OPERATION_INVALID: {
    en: 'These editing settings don’t fit together. Open the video edit again.',
    zh: '视频编辑设置无效，请重新打开编辑。',
    ja: '編集の設定が正しくありません。動画編集を開き直してください。',
  },
  VIDEO_OPERATION_QUOTE_CHANGED: {
    en: 'The price no longer fits the length of the original video. Choose the video again.',
    zh: '报价与原视频时长不符，请重新选择原视频。',
    ja: '見積もりが元の動画の長さと合っていません。元の動画を選び直してください。',
  },
  VIDEO_OPERATION_REFERENCE_BUDGET_EXCEEDED: {
    en: 'The videos are too long in total for this model. Shorten or remove some.',
    zh: '视频总时长超出该模型的上限，请剪短或移除一些。',
    ja: '動画の合計がこのモデルの上限を超えています。短くするか、いくつか外してください。',
  },
  VIDEO_OPERATION_SOURCE_REQUIRED: {
    en: 'Choose the original video first.',
    zh: '请先选择原视频。',
    ja: '先に元の動画を選んでください。',
  },
  VIDEO_OPERATION_SOURCE_UNREADABLE: {
    en: 'The original video can’t be read. Import it again or choose another one.',
    zh: '无法读取原视频，请重新导入或更换。',
    ja: '元の動画を読み取れません。もう一度読み込むか、別の動画を選んでください。',
  },
  VIDEO_OPERATION_UNSUPPORTED: {
    en: 'This model can’t edit or extend videos. Choose another one.',
    zh: '该模型不支持编辑或延长视频，请更换模型。',
    ja: 'このモデルは動画の編集や延長に対応していません。別のモデルを選んでください。',
  },
  VIDEO_OPERATION_VERIFICATION_UNAVAILABLE: {
    en: 'The video can’t be checked right now. Nothing was charged; try again later.',
    zh: '暂时无法校验视频，未扣积分，请稍后再试。',
    ja: '現在動画を確認できません。クレジットは消費していません。しばらくしてからお試しください。',
  },
  VIDEO_SPEAKER_UNRESOLVED: {
    en: 'No character of this World matches these speakers: {names}.',
    zh: '以下说话人未对应到世界中的角色：{names}。',
    ja: '次の話し手に当てはまるキャラクターがワールドにいません：{names}。',
  },
} satisfies TextTree
