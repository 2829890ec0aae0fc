import type { Text } from './text-tree'

/** What the assistant is doing while it runs a tool. Tools that look the same to users share a text. */
const GROUPS: readonly (readonly [tools: string, text: Text])[] = [
  ['get_active_context|get_project_context', { en: 'Looking at the project', zh: '查看项目', ja: 'プロジェクトを確認' }],
  ['read_production_guide', { en: 'Reading the production guide', zh: '查阅制作指南', ja: '制作ガイドを確認' }],
  ['discover_studio_tools', { en: 'Looking for the right tool', zh: '查找合适的工具', ja: '使えるツールを確認' }],
  ['read_assistant_input', { en: 'Reading your files', zh: '阅读附件', ja: '添付ファイルを読み取り' }],
  ['read_studio_evidence|get_studio_execution', { en: 'Reviewing earlier results', zh: '核对已有结果', ja: 'これまでの結果を確認' }],
  ['get_generation_capabilities', { en: 'Checking the models', zh: '查看可用模型', ja: '利用できるモデルを確認' }],

  [
    'extract_novel_assets',
    { en: 'Finding characters, scenes and props', zh: '提取角色、场景和道具', ja: 'キャラクター、シーン、小道具を抽出' },
  ],
  ['organize_asset_description', { en: 'Tidying a description', zh: '整理资产描述', ja: 'アセットの説明を整理' }],
  ['analyze_script_spreadsheet_columns', { en: 'Reading the spreadsheet', zh: '分析表格', ja: '表を分析' }],
  ['generate_script', { en: 'Writing the script', zh: '生成剧本', ja: '脚本を生成' }],
  ['optimize_video_prompt', { en: 'Improving a video prompt', zh: '优化视频提示词', ja: '動画プロンプトを最適化' }],

  ['generate_image|submit_image_generation|submit_image_generation_batch', { en: 'Generating pictures', zh: '生成图片', ja: '画像を生成' }],
  [
    'generate_video|submit_video_generation|submit_video_generation_batch|resume_video_generation',
    { en: 'Generating videos', zh: '生成视频', ja: '動画を生成' },
  ],
  ['prepare_image_edit|submit_image_edit', { en: 'Editing a picture', zh: '编辑图片', ja: '画像を編集' }],
  [
    'preview_image_generation_batch|preview_video_generation_batch|preview_image_edit',
    { en: 'Checking settings and cost', zh: '核对参数和费用', ja: '設定と費用を確認' },
  ],
  [
    'get_generation_task|get_generation_tasks|list_generation_tasks',
    { en: 'Checking the progress', zh: '查看生成进度', ja: '生成状況を確認' },
  ],
  ['cancel_generation_task', { en: 'Cancelling a generation', zh: '取消生成', ja: '生成をキャンセル' }],

  ['list_projects', { en: 'Looking through the projects', zh: '查看项目列表', ja: 'プロジェクト一覧を確認' }],
  ['create_project', { en: 'Creating a project', zh: '新建项目', ja: 'プロジェクトを作成' }],
  ['set_active_project', { en: 'Switching projects', zh: '切换项目', ja: 'プロジェクトを切り替え' }],
  ['set_project_active_world', { en: 'Choosing the project’s World', zh: '设置项目的世界', ja: 'プロジェクトのワールドを設定' }],

  ['list_worlds|get_world', { en: 'Looking at the World', zh: '查看世界', ja: 'ワールドを確認' }],
  ['create_world', { en: 'Creating a World', zh: '新建世界', ja: 'ワールドを作成' }],
  ['update_world', { en: 'Updating the World', zh: '更新世界', ja: 'ワールドを更新' }],
  ['archive_world', { en: 'Archiving a World', zh: '归档世界', ja: 'ワールドをアーカイブ' }],
  ['create_character', { en: 'Creating a character', zh: '新建角色', ja: 'キャラクターを作成' }],
  ['update_character', { en: 'Updating a character', zh: '更新角色', ja: 'キャラクターを更新' }],
  ['create_scene', { en: 'Creating a scene', zh: '新建场景', ja: 'シーンを作成' }],
  ['update_scene', { en: 'Updating a scene', zh: '更新场景', ja: 'シーンを更新' }],
  ['create_prop', { en: 'Creating a prop', zh: '新建道具', ja: '小道具を作成' }],
  ['update_prop', { en: 'Updating a prop', zh: '更新道具', ja: '小道具を更新' }],
  [
    'attach_character_asset|attach_scene_asset|attach_prop_asset|attach_world_shared_asset',
    { en: 'Adding media to the World', zh: '为世界添加媒体', ja: 'ワールドにメディアを追加' },
  ],
  ['import_local_asset', { en: 'Importing a file', zh: '导入文件', ja: 'ファイルを読み込み' }],
  ['inspect_world_asset_references', { en: 'Checking where assets are used', zh: '检查资产的使用位置', ja: 'アセットの使用箇所を確認' }],
  ['delete_world_assets', { en: 'Deleting World assets', zh: '删除世界资产', ja: 'ワールドのアセットを削除' }],
  ['undo_world_asset_deletion', { en: 'Restoring World assets', zh: '恢复世界资产', ja: 'ワールドのアセットを復元' }],
  ['save_world_asset_image', { en: 'Saving a World picture', zh: '保存世界图片', ja: 'ワールドの画像を保存' }],
  ['list_world_asset_image_versions|list_canvas_media_versions', { en: 'Comparing versions', zh: '查看历史版本', ja: 'バージョンを確認' }],
  [
    'activate_world_asset_image_version|activate_canvas_media_version',
    { en: 'Switching to another version', zh: '切换版本', ja: 'バージョンを切り替え' },
  ],

  ['list_episodes|get_episode', { en: 'Reading the episode', zh: '查看剧集', ja: 'エピソードを確認' }],
  ['upsert_episode', { en: 'Saving the episode', zh: '保存剧集', ja: 'エピソードを保存' }],
  ['list_shots|get_shot', { en: 'Reading the shots', zh: '查看镜头', ja: 'ショットを確認' }],
  ['replace_episode_shots|update_shot', { en: 'Updating the shots', zh: '更新镜头', ja: 'ショットを更新' }],
  ['sync_episode_to_canvas', { en: 'Placing the episode on the canvas', zh: '将剧集放到画布', ja: 'エピソードをキャンバスに配置' }],
  ['assemble_shot_references', { en: 'Gathering references', zh: '整理镜头参考', ja: 'ショットの参照素材を準備' }],
  [
    'get_shot_module_catalog|create_shot_module_plan|list_shot_module_plans|compose_shot_contract',
    { en: 'Planning the shots', zh: '规划镜头', ja: 'ショットを設計' },
  ],
  ['record_shot_take_review|list_shot_take_reviews', { en: 'Reviewing takes', zh: '审片', ja: 'テイクをレビュー' }],

  ['register_skill_package|list_skill_packages', { en: 'Looking at the skills', zh: '查看技能', ja: 'スキルを確認' }],
  [
    'start_skill_run|update_skill_run|finish_skill_run|get_skill_run|list_skill_runs',
    { en: 'Working through a skill', zh: '执行技能', ja: 'スキルを実行' },
  ],
  [
    'create_skill_ab_test|score_skill_ab_variant|get_skill_ab_test|finish_skill_ab_test',
    { en: 'Comparing two approaches', zh: '对比两种方案', ja: '2つの案を比較' },
  ],

  ['get_canvas_document', { en: 'Looking at the canvas', zh: '查看画布', ja: 'キャンバスを確認' }],
  ['replace_canvas_media', { en: 'Replacing media on the canvas', zh: '替换画布中的媒体', ja: 'キャンバスのメディアを差し替え' }],
  ['get_video_frame_metadata|extract_video_frame', { en: 'Taking a frame from a video', zh: '截取视频画面', ja: '動画からフレームを取得' }],
  ['compose_video|update_composition', { en: 'Cutting the film', zh: '剪辑影片', ja: '映像を編集' }],
  ['export_composition', { en: 'Exporting the film', zh: '导出影片', ja: '映像を書き出し' }],
  ['export_media_file|export_media_package', { en: 'Exporting media', zh: '导出媒体', ja: 'メディアを書き出し' }],
  ['get_director_stage|update_director_stage', { en: 'Arranging the stage', zh: '布置舞台', ja: 'ステージを調整' }],
  ['capture_director_stage', { en: 'Taking a picture of the stage', zh: '截取舞台画面', ja: 'ステージを撮影' }],
]

export const assistantToolTexts: Readonly<Record<string, Text>> = Object.fromEntries(
  GROUPS.flatMap(([tools, text]) => tools.split('|').map((tool) => [tool, text])),
)

/** The tools with a text of their own. Others, such as a local agent's, are shown by their name. */
export const assistantToolNames: ReadonlySet<string> = new Set(Object.keys(assistantToolTexts))
