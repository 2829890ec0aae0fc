// Makes the storyboard spreadsheets that users fill in and import: one for each language of the studio.
//
//   node scripts/make-storyboard-templates.mjs
//
// The import goes by the wording of the headers. It reads Chinese and English ones, so Japanese names stand above those.
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import writeWorkbook from 'write-excel-file/node'

const folder = join(dirname(fileURLToPath(import.meta.url)), '../resources/storyboard-templates')

const WIDTHS = [10, 12, 48, 20, 20, 20, 14, 22, 36, 20, 20, 24, 24]
const ENGLISH = [
  'Shot number',
  'Duration (seconds)',
  'Visual description',
  'Characters',
  'Scene',
  'Props',
  'Shot size',
  'Lighting mood',
  'Dialogue/narration',
  'Sound',
  'Camera movement',
  'Emotion',
  'Continuity',
]

const TEMPLATES = {
  en: {
    sheet: 'Storyboard',
    hint: 'Write one shot in each row. Only “Visual description” is needed. You can move or delete columns, but keep their names.',
    headers: ENGLISH,
  },
  zh: {
    sheet: '分镜',
    hint: '每行填写一个镜头，只有“画面描述”为必填。可以移动或删除列，但请保留列名。',
    headers: [
      '镜号',
      '时长（秒）',
      '画面描述',
      '角色',
      '场景',
      '道具',
      '景别',
      '光影氛围',
      '对白/旁白',
      '音效',
      '运镜',
      '人物情绪/表演重点',
      '连贯性设计',
    ],
  },
  ja: {
    sheet: '絵コンテ',
    hint: '1 行に 1 ショットを書きます。必須なのは「画面の内容」だけです。列は移動も削除もできますが、英語の列名は変えないでください。',
    captions: [
      '番号',
      '尺（秒）',
      '画面の内容',
      '登場人物',
      'シーン',
      '小道具',
      'ショットサイズ',
      'ライティング',
      'セリフ・ナレーション',
      '効果音',
      'カメラワーク',
      '感情・演技',
      'つながり',
    ],
    headers: ENGLISH,
  },
}

mkdirSync(folder, { recursive: true })
for (const [language, { sheet, hint, captions, headers }] of Object.entries(TEMPLATES)) {
  const rows = [
    [{ value: hint, textColor: '#5f655c', columnSpan: headers.length, height: 30, alignVertical: 'center' }],
    ...(captions ? [captions.map((value) => ({ value, textColor: '#5f655c', alignVertical: 'center', height: 22 }))] : []),
    headers.map((value) => ({
      value,
      fontWeight: 'bold',
      backgroundColor: '#dff2d4',
      alignVertical: 'center',
      height: 26,
      bottomBorderStyle: 'thin',
      bottomBorderColor: '#72a857',
    })),
  ]
  const columns = WIDTHS.map((width) => ({ width }))
  await writeWorkbook(rows, { sheet, columns, stickyRowsCount: rows.length }).toFile(join(folder, `${language}.xlsx`))
}
