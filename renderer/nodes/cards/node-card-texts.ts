/*
 * Holds the wording of the node cards in English, Chinese and Japanese as constant trees. Groups
 * nest by topic until a leaf gives one string each for `en`, `zh` and `ja`. `satisfies TextTree`
 * has the compiler check that shape and still keeps the exact keys in the inferred type.
 * Components reach such texts by dotted path: a summary card asks `t` for
 * `canvas.nodeCards.videoControls.play`, whose last two parts are keys below, so a renamed key
 * must be renamed in those paths too. The layout warnings for DOC and DOCX have separate keys but
 * the same words, so a new wording belongs in both.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/** What the cards of the nodes say. */
export const nodeCardTexts = {
  emptyStates: {
    audio: { en: 'No sound yet', zh: '还没有音频', ja: '音声はまだありません' },
    guideBoard: { en: 'No guide yet', zh: '还没有导板', ja: 'ガイドはまだありません' },
    image: { en: 'No picture yet', zh: '还没有图片', ja: '画像はまだありません' },
    video: { en: 'No video yet', zh: '还没有视频', ja: '動画はまだありません' },
  },
  textImport: {
    /** Follows the number of characters. */
    characters: { en: 'characters', zh: '字', ja: '文字' },
    createScript: { en: 'Start a production', zh: '创建制片', ja: 'プロダクションを始める' },
    goToScript: { en: 'Go to its production', zh: '前往已连接的制片', ja: 'つないだプロダクションへ' },
    docLayoutWarning: {
      en: 'Only the text was taken over, not the layout of the Word document.',
      zh: '仅导入了文字，未保留 Word 文档的版式。',
      ja: '取り込んだのは文章だけです。Word文書のレイアウトは含まれません。',
    },
    docxLayoutWarning: {
      en: 'Only the text was taken over, not the layout of the Word document.',
      zh: '仅导入了文字，未保留 Word 文档的版式。',
      ja: '取り込んだのは文章だけです。Word文書のレイアウトは含まれません。',
    },
    errors: {
      doc_parse_failed: {
        en: 'This Word document could not be read. Save it as DOCX and try again.',
        zh: '无法读取此 Word 文档，请另存为 DOCX 后重试。',
        ja: 'このWord文書を読み取れませんでした。DOCX形式で保存し直してお試しください。',
      },
      docx_parse_failed: {
        en: 'This Word document could not be read. It may be damaged.',
        zh: '无法读取此 Word 文档，文件可能已损坏。',
        ja: 'このWord文書を読み取れませんでした。ファイルが壊れている可能性があります。',
      },
      empty_text: {
        en: 'There is no text in this document.',
        zh: '此文档中没有文字。',
        ja: 'この文書には文章がありません。',
      },
      encrypted_pdf: {
        en: 'This PDF is locked with a password. Remove it and try again.',
        zh: '此 PDF 已加密，请移除密码后重试。',
        ja: 'このPDFはパスワードで保護されています。解除してからお試しください。',
      },
      file_too_large: {
        en: 'This document is too large. Split it and import the parts.',
        zh: '文档过大，请拆分后导入。',
        ja: '文書が大きすぎます。分割して取り込んでください。',
      },
      pdf_parse_failed: {
        en: 'This PDF could not be read. It may be damaged.',
        zh: '无法读取此 PDF，文件可能已损坏。',
        ja: 'このPDFを読み取れませんでした。ファイルが壊れている可能性があります。',
      },
      read_failed: {
        en: 'The document could not be imported. Try again.',
        zh: '导入文档失败，请重试。',
        ja: '文書を取り込めませんでした。もう一度お試しください。',
      },
      unsupported_format: {
        en: 'Only TXT, Markdown, Word and PDF documents can be imported.',
        zh: '仅支持导入 TXT、Markdown、Word 和 PDF 文档。',
        ja: '取り込めるのはTXT、Markdown、Word、PDFの文書です。',
      },
    },
    pdfLayoutWarning: {
      en: 'Only the text was taken over, not the layout of the PDF.',
      zh: '仅导入了文字，未保留 PDF 的版式。',
      ja: '取り込んだのは文章だけです。PDFのレイアウトは含まれません。',
    },
    placeholder: { en: 'Write your story or a note', zh: '写下故事或笔记', ja: '物語やメモを書く' },
    success: { en: 'Document imported', zh: '文档已导入', ja: '文書を取り込みました' },
    uploadFile: { en: 'Import a document', zh: '导入文档', ja: '文書を取り込む' },
    writeContent: { en: 'Write here', zh: '直接写作', ja: 'ここに書く' },
  },
  videoControls: { play: { en: 'Play', zh: '播放', ja: '再生' } },
  videoStatus: {
    previousResultFallback: {
      en: 'The card shows the previous result.',
      zh: '当前显示的是上一次的结果。',
      ja: '表示しているのは前回の結果です。',
    },
    retrySuperResolutionHint: {
      en: 'You can enhance the video again from its toolbar.',
      zh: '可在节点工具栏中重新增强。',
      ja: 'ノードのツールバーからもう一度高画質化できます。',
    },
    superResolutionFailed: { en: 'Not enhanced', zh: '画质增强失败', ja: '高画質化に失敗' },
    superResolutionFallback: {
      en: 'The video is complete, in its original resolution.',
      zh: '视频已生成，当前为原始分辨率。',
      ja: '動画はできています。元の解像度で表示しています。',
    },
    superResolutionStopped: { en: 'Enhancing stopped', zh: '已停止画质增强', ja: '高画質化を停止' },
    superResolutionStoppedDetail: {
      en: 'You stopped waiting. The video is shown in its original resolution.',
      zh: '已停止等待，当前显示原始分辨率的视频。',
      ja: '待機を中止しました。元の解像度の動画を表示しています。',
    },
  },
  worldAsset: {
    emptyTitle: { en: 'No World asset yet', zh: '还没有世界资产', ja: 'ワールドアセットはまだありません' },
    unavailable: { en: 'No longer in its World', zh: '世界中已不存在', ja: 'ワールドに残っていません' },
  },
} satisfies TextTree

/**
 * A tree of its own, so its one text is reached at `action` and not through a group of
 * `nodeCardTexts`. It is also distinct from `textImport.uploadFile` above, which speaks of
 * importing a document, while this one speaks of a file of no particular kind. The three wordings
 * are not literal translations: the Japanese speaks of adding a file where the English and the
 * Chinese speak of uploading one.
 */
export const mediaUploadTexts = { action: { en: 'Upload file', zh: '上传文件', ja: 'ファイルを追加' } } satisfies TextTree

/** How a paid task stands whose result this program has yet to get. */
export const cloudRecoveryTexts = {
  recovery: {
    available: {
      en: 'This task is paid for. Fetch its result; that costs nothing more.',
      zh: '此任务已付费，可直接取回结果，不会再次计费。',
      ja: 'このタスクは支払い済みです。追加料金なしで結果を取得できます。',
    },
    confirming: {
      en: 'Asking the cloud how the task stands.',
      zh: '正在向云端确认任务状态。',
      ja: 'クラウドにタスクの状態を確認しています。',
    },
    delivering: {
      en: 'The result is ready and on its way.',
      zh: '结果已生成，正在取回。',
      ja: '結果ができました。取得しています。',
    },
  },
  status: { recoverable: { en: 'Result can be fetched', zh: '可取回结果', ja: '結果を取得できます' } },
} satisfies TextTree
