/*
 * Supplies the words around the assistant's inputs in English, Chinese and Japanese, as a tree
 * whose paths serve as message keys, such as assistantRuntime.inputs.sizeError. Some of these keys
 * are put together while the program runs: importFiles appends the name of an error, and the list
 * of mentions appends the source, canvas or world. A search for the full key therefore doesn't
 * find every use, and a renamed leaf must be followed up in those places too.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * The limits are written into the sentences rather than filled in from constants, so a changed
 * limit needs new words in all three languages. By the count in picturesError, one video and 20
 * pages make 4 + 20 = 24 and still fit, while one page more does not. sizeError names both the
 * number and the size of files because importFiles shows it for either: too many files and a file
 * that is too large share one code. The satisfies at the end checks the shape but keeps the exact
 * keys in the type.
 */
export const assistantInputTexts = {
  assistantRuntime: {
    inputs: {
      placeholder: {
        en: 'Say what to make. Type @ to name a node or a character.',
        zh: '说说你想做什么，输入 @ 可引用节点或角色。',
        ja: '作りたいものを入力。@でノードやキャラクターを指定できます。',
      },
      empty: { en: 'Nothing fits', zh: '没有匹配的内容', ja: '該当するものがありません' },
      canvas: { en: 'Canvas', zh: '画布', ja: 'キャンバス' },
      world: { en: 'World', zh: '世界', ja: 'ワールド' },
      add: { en: 'Attach files', zh: '添加附件', ja: 'ファイルを添付' },
      remove: { en: 'Remove', zh: '移除', ja: '削除' },
      attachments: { en: 'Attachments', zh: '附件', ja: '添付ファイル' },
      reading: { en: 'Reading the files…', zh: '正在读取文件…', ja: 'ファイルを読み込み中…' },
      image: { en: 'Image', zh: '图片', ja: '画像' },
      video: { en: 'Video', zh: '视频', ja: '動画' },
      audio: { en: 'Audio', zh: '音频', ja: '音声' },
      document: { en: 'Document', zh: '文档', ja: '文書' },
      pages: { en: 'Pages', zh: '页码', ja: 'ページ' },
      seconds: { en: 'Seconds', zh: '秒数', ja: '秒' },
      start: { en: 'from', zh: '从', ja: '開始' },
      end: { en: 'to', zh: '到', ja: '終了' },
      pdf_pages: {
        en: 'The chosen pages are sent as text and pictures.',
        zh: '所选页面将以文字和图片形式发送。',
        ja: '選んだページをテキストと画像で送ります。',
      },
      document_text: {
        en: 'Only the text is sent, without pictures or layout.',
        zh: '仅发送文字，不含图片和排版。',
        ja: 'テキストだけを送ります。画像やレイアウトは含みません。',
      },
      video_frames: {
        en: 'A few frames are sent, without sound.',
        zh: '仅发送若干画面，不含声音。',
        ja: '数枚のフレームを音声なしで送ります。',
      },
      audio_native: { en: 'Needs a model that can listen.', zh: '需要支持音频的模型。', ja: '音声を扱えるモデルが必要です。' },
      mentionMedia: {
        en: 'Of a mentioned video or sound, the assistant gets only a short part. Attach the file to choose which.',
        zh: '对于提及的视频或音频，助手只会收到一小段。如需指定范围，请以附件添加。',
        ja: 'メンションした動画や音声は一部だけが渡ります。範囲を選ぶにはファイルを添付してください。',
      },
      textSizeError: {
        en: 'A message can have 1,000,000 characters at most.',
        zh: '每条消息最多 1,000,000 个字符。',
        ja: 'メッセージは1,000,000文字までです。',
      },
      formatError: { en: 'This type of file can’t be attached.', zh: '不支持此文件类型。', ja: 'この形式のファイルは添付できません。' },
      sizeError: {
        en: 'Empty or too large. A request takes up to 8 files of 200 MB each.',
        zh: '文件为空或过大。每次请求最多 8 个文件，每个不超过 200 MB。',
        ja: '空か、大きすぎます。添付は8件まで、1件200MBまでです。',
      },
      picturesError: {
        en: 'The assistant can look at 24 pictures at once. Each page counts as one, and each video as four. Choose fewer pages or files.',
        zh: '助手一次最多查看 24 张画面：每页算 1 张，每个视频算 4 张。请减少页数或附件。',
        ja: 'アシスタントが一度に見られる画像は24枚までです。1ページは1枚、動画は4枚と数えます。ページかファイルを減らしてください。',
      },
      parseError: {
        en: 'The file could not be read. It may be damaged.',
        zh: '无法读取文件，文件可能已损坏。',
        ja: 'ファイルを読み込めません。壊れている可能性があります。',
      },
      unavailableError: {
        en: 'This input is not available. Remove it and add it again.',
        zh: '此内容不可用，请移除后重新添加。',
        ja: 'この入力は利用できません。削除して追加し直してください。',
      },
      importError: { en: 'The files could not be attached.', zh: '附件添加失败。', ja: 'ファイルを添付できませんでした。' },
      rangeError: {
        en: 'Choose up to 8 pages or 120 seconds that lie within the file.',
        zh: '请在文件范围内选择最多 8 页或 120 秒。',
        ja: 'ファイルの範囲内で、8ページまたは120秒までを選んでください。',
      },
      unsupportedError: {
        en: 'This model can’t take that kind of attachment. Choose another model.',
        zh: '此模型不支持该类附件，请选择其他模型。',
        ja: 'このモデルはその種類の添付を扱えません。別のモデルを選んでください。',
      },
    },
  },
} satisfies TextTree
