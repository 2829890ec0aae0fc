/** "read" changes nothing; "write" changes what is stored, at no cost; "generation" spends credits or a provider's quota. */
export type ProductionToolKind = 'read' | 'write' | 'generation'

interface ProductionTool {
  kind: ProductionToolKind
  /** What users read while it runs. Tools that look the same to them share one; the interface has its texts. */
  activity: string
  /** It costs nothing and only sets or renders state, so the same call can rightly be made again: export, edit, export. */
  isRepeatable?: boolean
}

/** Every tool that agents are offered. Access rights, the guide's list and the assistant's rules follow from this one table. */
export const PRODUCTION_TOOLS = {
  read_production_guide: { kind: 'read', activity: 'readGuide' },
  get_active_context: { kind: 'read', activity: 'readProject' },
  get_generation_capabilities: { kind: 'read', activity: 'checkModels' },
  extract_novel_assets: { kind: 'generation', activity: 'findAssets' },
  organize_asset_description: { kind: 'generation', activity: 'organizeDescription' },
  analyze_script_spreadsheet_columns: { kind: 'generation', activity: 'readSpreadsheet' },
  generate_script: { kind: 'generation', activity: 'writeScript' },
  optimize_video_prompt: { kind: 'generation', activity: 'improvePrompt' },
  generate_image: { kind: 'generation', activity: 'generatePictures' },
  generate_video: { kind: 'generation', activity: 'generateVideos' },
  preview_image_generation_batch: { kind: 'read', activity: 'checkCost' },
  preview_video_generation_batch: { kind: 'read', activity: 'checkCost' },
  submit_image_generation: { kind: 'generation', activity: 'generatePictures' },
  submit_image_generation_batch: { kind: 'generation', activity: 'generatePictures' },
  submit_video_generation: { kind: 'generation', activity: 'generateVideos' },
  submit_video_generation_batch: { kind: 'generation', activity: 'generateVideos' },
  resume_video_generation: { kind: 'generation', activity: 'generateVideos' },
  cancel_generation_task: { kind: 'write', activity: 'cancelGeneration' },
  get_generation_task: { kind: 'read', activity: 'checkProgress' },
  get_generation_tasks: { kind: 'read', activity: 'checkProgress' },
  list_generation_tasks: { kind: 'read', activity: 'checkProgress' },
  list_projects: { kind: 'read', activity: 'listProjects' },
  create_project: { kind: 'write', activity: 'createProject' },
  set_active_project: { kind: 'write', activity: 'switchProject', isRepeatable: true },
  set_project_active_world: { kind: 'write', activity: 'chooseWorld', isRepeatable: true },
  list_worlds: { kind: 'read', activity: 'readWorld' },
  get_world: { kind: 'read', activity: 'readWorld' },
  create_world: { kind: 'write', activity: 'createWorld' },
  update_world: { kind: 'write', activity: 'updateWorld', isRepeatable: true },
  create_character: { kind: 'write', activity: 'createCharacter' },
  update_character: { kind: 'write', activity: 'updateCharacter', isRepeatable: true },
  create_scene: { kind: 'write', activity: 'createScene' },
  create_prop: { kind: 'write', activity: 'createProp' },
  attach_character_asset: { kind: 'write', activity: 'addWorldMedia' },
  attach_scene_asset: { kind: 'write', activity: 'addWorldMedia' },
  attach_prop_asset: { kind: 'write', activity: 'addWorldMedia' },
  attach_world_shared_asset: { kind: 'write', activity: 'addWorldMedia' },
  import_local_asset: { kind: 'write', activity: 'importFile' },
  update_scene: { kind: 'write', activity: 'updateScene', isRepeatable: true },
  update_prop: { kind: 'write', activity: 'updateProp', isRepeatable: true },
  archive_world: { kind: 'write', activity: 'archiveWorld', isRepeatable: true },
  inspect_world_asset_references: { kind: 'read', activity: 'checkAssetUse' },
  delete_world_assets: { kind: 'write', activity: 'deleteAssets', isRepeatable: true },
  undo_world_asset_deletion: { kind: 'write', activity: 'restoreAssets' },
  save_world_asset_image: { kind: 'write', activity: 'saveAssetPicture' },
  list_world_asset_image_versions: { kind: 'read', activity: 'compareVersions' },
  activate_world_asset_image_version: { kind: 'write', activity: 'switchVersion', isRepeatable: true },
  list_episodes: { kind: 'read', activity: 'readEpisode' },
  get_episode: { kind: 'read', activity: 'readEpisode' },
  upsert_episode: { kind: 'write', activity: 'saveEpisode' },
  list_shots: { kind: 'read', activity: 'readShots' },
  get_shot: { kind: 'read', activity: 'readShots' },
  replace_episode_shots: { kind: 'write', activity: 'updateShots' },
  create_shot: { kind: 'write', activity: 'updateShots' },
  sync_episode_to_canvas: { kind: 'write', activity: 'placeEpisode', isRepeatable: true },
  update_shot: { kind: 'write', activity: 'updateShots', isRepeatable: true },
  assemble_shot_references: { kind: 'read', activity: 'gatherReferences' },
  get_shot_module_catalog: { kind: 'read', activity: 'planShots' },
  create_shot_module_plan: { kind: 'write', activity: 'planShots' },
  list_shot_module_plans: { kind: 'read', activity: 'planShots' },
  compose_shot_contract: { kind: 'write', activity: 'planShots', isRepeatable: true },
  record_shot_take_review: { kind: 'write', activity: 'reviewTakes' },
  list_shot_take_reviews: { kind: 'read', activity: 'reviewTakes' },
  register_skill_package: { kind: 'write', activity: 'readSkills' },
  list_skill_packages: { kind: 'read', activity: 'readSkills' },
  start_skill_run: { kind: 'write', activity: 'runSkill' },
  update_skill_run: { kind: 'write', activity: 'runSkill', isRepeatable: true },
  finish_skill_run: { kind: 'write', activity: 'runSkill' },
  get_skill_run: { kind: 'read', activity: 'runSkill' },
  list_skill_runs: { kind: 'read', activity: 'runSkill' },
  create_skill_ab_test: { kind: 'write', activity: 'compareApproaches' },
  score_skill_ab_variant: { kind: 'write', activity: 'compareApproaches', isRepeatable: true },
  get_skill_ab_test: { kind: 'read', activity: 'compareApproaches' },
  finish_skill_ab_test: { kind: 'write', activity: 'compareApproaches' },
  get_canvas_document: { kind: 'read', activity: 'readCanvas' },
  list_canvas_media_versions: { kind: 'read', activity: 'compareVersions' },
  activate_canvas_media_version: { kind: 'write', activity: 'switchVersion', isRepeatable: true },
  replace_canvas_media: { kind: 'write', activity: 'replaceMedia', isRepeatable: true },
  get_video_frame_metadata: { kind: 'read', activity: 'takeFrame' },
  extract_video_frame: { kind: 'write', activity: 'takeFrame' },
  compose_video: { kind: 'write', activity: 'cutFilm', isRepeatable: true },
  export_media_file: { kind: 'write', activity: 'exportMedia', isRepeatable: true },
  export_media_package: { kind: 'write', activity: 'exportMedia', isRepeatable: true },
  update_composition: { kind: 'write', activity: 'cutFilm', isRepeatable: true },
  export_composition: { kind: 'write', activity: 'exportFilm', isRepeatable: true },
  get_director_stage: { kind: 'read', activity: 'arrangeStage' },
  update_director_stage: { kind: 'write', activity: 'arrangeStage', isRepeatable: true },
  capture_director_stage: { kind: 'write', activity: 'captureStage' },
  prepare_image_edit: { kind: 'write', activity: 'editPicture' },
  preview_image_edit: { kind: 'read', activity: 'checkCost' },
  submit_image_edit: { kind: 'generation', activity: 'editPicture' },
} as const satisfies Record<string, ProductionTool>

export type ProductionToolName = keyof typeof PRODUCTION_TOOLS
export type ProductionToolActivity = (typeof PRODUCTION_TOOLS)[ProductionToolName]['activity']

const isProductionTool = (name: string): name is ProductionToolName => Object.hasOwn(PRODUCTION_TOOLS, name)

/** A name that is not in the table counts as one that writes. */
export function productionToolKind(name: string): ProductionToolKind {
  return isProductionTool(name) ? PRODUCTION_TOOLS[name].kind : 'write'
}

/** How long one call may take, an export or the wait for the user's permission included. */
export const TOOL_CALL_LIMIT_MS = 600_000
