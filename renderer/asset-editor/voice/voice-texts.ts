/*
 * Holds the wording of the voice field and its picker in English, Chinese and Japanese. Components
 * reach an entry by its path, such as `worlds.voices.upload`, so renaming a key means changing its
 * callers.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * The entries `male`, `female` and `custom` are looked up by tab id, so a search for the full path
 * won't find that use. `satisfies` checks the shape and keeps the exact keys in the type.
 */
export const voiceTexts = {
  worlds: {
    voices: {
      fieldLabel: { en: 'Voice', zh: '声音', ja: '声' },
      selectionRequired: { en: 'Choose a voice', zh: '选择声音', ja: '声を選択' },
      genderLabel: { en: 'Gender of the voice', zh: '声音性别', ja: '声の性別' },
      genderOptional: {
        en: 'Optional; it helps the model match the voice.',
        zh: '可选，有助于模型匹配声音。',
        ja: '任意です。モデルが声を合わせやすくなります。',
      },
      referenceHint: {
        en: 'Videos in which this character speaks take this sample as their voice.',
        zh: '该角色说话的视频会以这段样本作为声音参考。',
        ja: 'このキャラクターが話す動画では、このサンプルを声の参照に使います。',
      },
      male: { en: 'Male', zh: '男声', ja: '男性' },
      female: { en: 'Female', zh: '女声', ja: '女性' },
      custom: { en: 'Uploaded', zh: '已上传', ja: 'アップロード' },
      customHint: {
        en: 'A few seconds of one person speaking clearly work best. Every character of this World can use it.',
        zh: '建议使用几秒钟的单人清晰语音，本世界的所有角色都可使用。',
        ja: '1 人がはっきり話す数秒の音声が最適です。このワールドの全キャラクターで使えます。',
      },
      upload: { en: 'Upload voice', zh: '上传声音', ja: '声をアップロード' },
      uploading: { en: 'Uploading…', zh: '正在上传…', ja: 'アップロード中…' },
      customFile: { en: 'Audio file', zh: '音频文件', ja: '音声ファイル' },
      customEmpty: { en: 'No uploaded voices yet', zh: '还没有上传的声音', ja: 'アップロードした声はまだありません' },
    },
  },
} satisfies TextTree
