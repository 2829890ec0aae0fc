/*
 * Gives each tool of the assistant a text in three languages that says what it is doing, looked up
 * by the tool's name. Entries in PRODUCTION_TOOLS carry no words themselves: each names an
 * activity, and the activity has the text, so tools with the same activity read the same. Tools
 * outside that record get their text directly by name. Both sources are merged into one table when
 * the module loads, and the set of names is taken from that table, so the two agree. A new
 * ProductionToolActivity fails the type check here until it is worded in all three languages.
 */
import { PRODUCTION_TOOLS, type ProductionToolActivity } from '#schema/records/production-tools'
import type { Text } from './text-tree'

/** What the assistant is doing while it runs a production tool. */
const ACTIVITIES: Readonly<Record<ProductionToolActivity, Text>> = {
  readProject: { en: 'Looking at the project', zh: '查看项目', ja: 'プロジェクトを確認' },
  readGuide: { en: 'Reading the production guide', zh: '查阅制作指南', ja: '制作ガイドを確認' },
  checkModels: { en: 'Checking the models', zh: '查看可用模型', ja: '利用できるモデルを確認' },
  findAssets: { en: 'Finding characters, scenes and props', zh: '提取角色、场景和道具', ja: 'キャラクター、シーン、小道具を抽出' },
  organizeDescription: { en: 'Tidying a description', zh: '整理资产描述', ja: 'アセットの説明を整理' },
  readSpreadsheet: { en: 'Reading the spreadsheet', zh: '分析表格', ja: '表を分析' },
  writeScript: { en: 'Writing the storyboard', zh: '生成分镜', ja: '絵コンテを生成' },
  improvePrompt: { en: 'Improving a video prompt', zh: '优化视频提示词', ja: '動画プロンプトを最適化' },
  generatePictures: { en: 'Generating pictures', zh: '生成图片', ja: '画像を生成' },
  generateVideos: { en: 'Generating videos', zh: '生成视频', ja: '動画を生成' },
  editPicture: { en: 'Editing a picture', zh: '编辑图片', ja: '画像を編集' },
  checkCost: { en: 'Checking settings and cost', zh: '核对参数和费用', ja: '設定と費用を確認' },
  checkProgress: { en: 'Checking the progress', zh: '查看生成进度', ja: '生成状況を確認' },
  cancelGeneration: { en: 'Cancelling a generation', zh: '取消生成', ja: '生成をキャンセル' },
  listProjects: { en: 'Looking through the projects', zh: '查看项目列表', ja: 'プロジェクト一覧を確認' },
  createProject: { en: 'Creating a project', zh: '新建项目', ja: 'プロジェクトを作成' },
  switchProject: { en: 'Switching projects', zh: '切换项目', ja: 'プロジェクトを切り替え' },
  chooseWorld: { en: 'Choosing the project’s World', zh: '设置项目的世界', ja: 'プロジェクトのワールドを設定' },
  readWorld: { en: 'Looking at the World', zh: '查看世界', ja: 'ワールドを確認' },
  createWorld: { en: 'Creating a World', zh: '新建世界', ja: 'ワールドを作成' },
  updateWorld: { en: 'Updating the World', zh: '更新世界', ja: 'ワールドを更新' },
  archiveWorld: { en: 'Archiving a World', zh: '归档世界', ja: 'ワールドをアーカイブ' },
  createCharacter: { en: 'Creating a character', zh: '新建角色', ja: 'キャラクターを作成' },
  updateCharacter: { en: 'Updating a character', zh: '更新角色', ja: 'キャラクターを更新' },
  createScene: { en: 'Creating a scene', zh: '新建场景', ja: 'シーンを作成' },
  updateScene: { en: 'Updating a scene', zh: '更新场景', ja: 'シーンを更新' },
  createProp: { en: 'Creating a prop', zh: '新建道具', ja: '小道具を作成' },
  updateProp: { en: 'Updating a prop', zh: '更新道具', ja: '小道具を更新' },
  addWorldMedia: { en: 'Adding media to the World', zh: '为世界添加媒体', ja: 'ワールドにメディアを追加' },
  importFile: { en: 'Importing a file', zh: '导入文件', ja: 'ファイルを読み込み' },
  checkAssetUse: { en: 'Checking where assets are used', zh: '检查资产的使用位置', ja: 'アセットの使用箇所を確認' },
  deleteAssets: { en: 'Deleting World assets', zh: '删除世界资产', ja: 'ワールドのアセットを削除' },
  restoreAssets: { en: 'Restoring World assets', zh: '恢复世界资产', ja: 'ワールドのアセットを復元' },
  saveAssetPicture: { en: 'Saving a World picture', zh: '保存世界图片', ja: 'ワールドの画像を保存' },
  compareVersions: { en: 'Comparing versions', zh: '查看历史版本', ja: 'バージョンを確認' },
  switchVersion: { en: 'Switching to another version', zh: '切换版本', ja: 'バージョンを切り替え' },
  readEpisode: { en: 'Reading the episode', zh: '查看剧集', ja: 'エピソードを確認' },
  saveEpisode: { en: 'Saving the episode', zh: '保存剧集', ja: 'エピソードを保存' },
  readShots: { en: 'Reading the shots', zh: '查看镜头', ja: 'ショットを確認' },
  updateShots: { en: 'Updating the shots', zh: '更新镜头', ja: 'ショットを更新' },
  placeEpisode: { en: 'Placing the episode on the canvas', zh: '将剧集放到画布', ja: 'エピソードをキャンバスに配置' },
  gatherReferences: { en: 'Gathering references', zh: '整理镜头参考', ja: 'ショットの参照素材を準備' },
  planShots: { en: 'Planning the shots', zh: '规划镜头', ja: 'ショットを設計' },
  reviewTakes: { en: 'Reviewing takes', zh: '审片', ja: 'テイクをレビュー' },
  readSkills: { en: 'Looking at the skills', zh: '查看技能', ja: 'スキルを確認' },
  runSkill: { en: 'Working through a skill', zh: '执行技能', ja: 'スキルを実行' },
  compareApproaches: { en: 'Comparing two approaches', zh: '对比两种方案', ja: '2つの案を比較' },
  readCanvas: { en: 'Looking at the canvas', zh: '查看画布', ja: 'キャンバスを確認' },
  replaceMedia: { en: 'Replacing media on the canvas', zh: '替换画布中的媒体', ja: 'キャンバスのメディアを差し替え' },
  takeFrame: { en: 'Taking a frame from a video', zh: '截取视频画面', ja: '動画からフレームを取得' },
  cutFilm: { en: 'Cutting the film', zh: '剪辑影片', ja: '映像を編集' },
  exportFilm: { en: 'Exporting the film', zh: '导出影片', ja: '映像を書き出し' },
  exportMedia: { en: 'Exporting media', zh: '导出媒体', ja: 'メディアを書き出し' },
  arrangeStage: { en: 'Arranging the stage', zh: '布置舞台', ja: 'ステージを調整' },
  captureStage: { en: 'Taking a picture of the stage', zh: '截取舞台画面', ja: 'ステージを撮影' },
}

/** What a conversation has besides them. */
const CONVERSATION_TOOLS: Readonly<Record<string, Text>> = {
  get_project_context: ACTIVITIES.readProject,
  discover_studio_tools: { en: 'Looking for the right tool', zh: '查找合适的工具', ja: '使えるツールを確認' },
  read_assistant_input: { en: 'Reading your files', zh: '阅读附件', ja: '添付ファイルを読み取り' },
  read_studio_evidence: { en: 'Reviewing earlier results', zh: '核对已有结果', ja: 'これまでの結果を確認' },
  get_studio_execution: { en: 'Reviewing earlier results', zh: '核对已有结果', ja: 'これまでの結果を確認' },
}

/**
 * The tool's name stays the key while its activity is exchanged for that activity's Text: a
 * production tool with the activity readProject gets the very object that get_project_context has.
 * The order of the spreads counts only for a name in both sources, where the production tool's
 * text replaces the conversation tool's. The type takes any string as a key, yet a name from
 * neither source has no entry and reads as undefined, so a lookup needs a check against
 * assistantToolNames or a fallback. Renaming a production tool needs no change here, but the names
 * in CONVERSATION_TOOLS are written by hand.
 */
export const assistantToolTexts: Readonly<Record<string, Text>> = {
  ...CONVERSATION_TOOLS,
  ...Object.fromEntries(Object.entries(PRODUCTION_TOOLS).map(([name, { activity }]) => [name, ACTIVITIES[activity]])),
}

/** The tools with a text of their own. Others, such as a local agent's, are shown by their name. */
export const assistantToolNames: ReadonlySet<string> = new Set(Object.keys(assistantToolTexts))
