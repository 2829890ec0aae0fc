import type { GenerationMode } from '#schema/generation/media-requests'
import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import { DEFAULT_IMAGE_ASPECT_RATIO_ID, DEFAULT_VIDEO_ASPECT_RATIO_ID } from '#schema/generation/media-aspect-ratios'
import {
  getDefaultMediaNodeSize,
  WORKBENCH_AUDIO_NODE_DEFAULT_SIZE,
  WORKBENCH_SCRIPT_NODE_DEFAULT_SIZE,
  WORKBENCH_SQUARE_NODE_DEFAULT_SIZE,
  WORKBENCH_TEXT_NODE_DEFAULT_SIZE,
  worldAssetNodeSize,
} from '#schema/canvas/node-sizes'
import { createInitialComposition } from '#schema/canvas/script-videos/film-nodes'
import { createInitialDirectorStageData } from '#schema/production/director-stage/director-stage'
import type { VideoAspectRatioId } from '#schema/production/shots/shot-generation-contract'
import type { ImageGenerationData, NodeDataByType, StoredNodeType } from '#schema/canvas/node-data'
import type { Translate } from '../foundation/texts/i18n'
import { WORKBENCH_NODE_TYPES, type WorkbenchNodeType } from '../workbench/node-types/node-definitions'
import { getWorkbenchNodeTitle } from '../workbench/node-types/node-title'
import type { ModuleDefinition, NodeCards } from '../workbench/node-types/module-definition'
import { AudioModule } from './modules/audio-module'
import { ImageGenerationModule } from './modules/image-generation-module'
import { createPlainModule } from './modules/plain-module'
import { VideoGenerationModule } from './modules/video-generation-module'
import { WorldAssetModule } from './modules/world-asset-module'
import { ScriptModule } from './script/script-module'
import { TextEditorModule } from './text/text-editor-module'
import { DEFAULT_KIE_VIDEO_DURATION_SECONDS, DEFAULT_KIE_VIDEO_GENERATE_AUDIO } from '#schema/generation/video-models'
import { CompositionModule } from './modules/composition-module'

export interface ModuleOptions {
  activeWorldId?: string | null
  defaultGenerationMode?: GenerationMode
  defaultVideoAspectRatioId?: VideoAspectRatioId
  /** Those of the features, in place of the plain ones. */
  cards?: NodeCards
}

/** Everything that users can put on a canvas, in the order of the menus. The options are read whenever a node is made. */
export function createModuleDefinitions(t: Translate, options: ModuleOptions = {}): ModuleDefinition[] {
  return WORKBENCH_NODE_TYPES.map((type) => {
    const { defaultSize, createData } = NODE_MODULES[type]
    const Component = options.cards?.[type] ?? NODE_MODULES[type].Component
    return { type, title: getWorkbenchNodeTitle(type, t), defaultSize, Component, createInitialData: () => createData(options) }
  })
}

interface NodeModule<Data> extends Pick<ModuleDefinition, 'Component'> {
  defaultSize: CanvasSize
  createData: (options: ModuleOptions) => Data
}

/** The card of each type, and what its nodes begin with. The data are a stored format. */
const NODE_MODULES: { [Type in WorkbenchNodeType]: NodeModule<Type extends StoredNodeType ? NodeDataByType[Type] : ImageGenerationData> } =
  {
    'text-editor': {
      Component: TextEditorModule,
      defaultSize: WORKBENCH_TEXT_NODE_DEFAULT_SIZE,
      createData: (options) => ({ text: '', ...worldOf(options) }),
    },
    script: {
      Component: ScriptModule,
      defaultSize: WORKBENCH_SCRIPT_NODE_DEFAULT_SIZE,
      createData: (options) => ({ ...generationOf(options), sourceRefs: [] }),
    },
    'image-generation': {
      Component: ImageGenerationModule,
      defaultSize: getDefaultMediaNodeSize(),
      createData: (options) => ({
        ...generationOf(options),
        aspectRatioId: DEFAULT_IMAGE_ASPECT_RATIO_ID,
        ...worldOf(options),
        targetAsset: { kind: 'shot_concept' },
      }),
    },
    'storyboard-guide-board': {
      Component: ImageGenerationModule,
      defaultSize: getDefaultMediaNodeSize(),
      createData: (options) => ({
        ...generationOf(options),
        aspectRatioId: '16:9',
        imageResolution: '2K',
        ...worldOf(options),
        targetAsset: { kind: 'motion_board', attachToWorld: false },
        storyboardGuideSelection: {},
      }),
    },
    'video-generation': {
      Component: VideoGenerationModule,
      defaultSize: getDefaultMediaNodeSize(),
      // Without a model and a resolution it follows the user's defaults until its first run.
      createData: (options) => ({
        ...generationOf(options),
        videoDurationSeconds: DEFAULT_KIE_VIDEO_DURATION_SECONDS,
        videoDurationSource: 'default',
        generateAudio: DEFAULT_KIE_VIDEO_GENERATE_AUDIO,
        voiceMode: 'voice_reference',
        voiceModeSelectionSource: 'default',
        aspectRatioId: options.defaultVideoAspectRatioId ?? DEFAULT_VIDEO_ASPECT_RATIO_ID,
        ...worldOf(options),
      }),
    },
    audio: {
      Component: AudioModule,
      defaultSize: WORKBENCH_AUDIO_NODE_DEFAULT_SIZE,
      createData: () => ({
        canvasRole: 'external_reference',
        audioBlobHash: '',
        audioMimeType: null,
        audioSizeBytes: 0,
        audioAssetFilePath: '',
        generationSource: {},
      }),
    },
    'world-asset': {
      Component: WorldAssetModule,
      defaultSize: worldAssetNodeSize,
      createData: (options) => ({ kind: 'world_asset', ...worldOf(options), displayMode: 'compact' }),
    },
    composition: {
      Component: CompositionModule,
      defaultSize: getDefaultMediaNodeSize(),
      createData: createInitialComposition,
    },
    'director-stage': {
      Component: createPlainModule('director-stage'),
      defaultSize: WORKBENCH_SQUARE_NODE_DEFAULT_SIZE,
      createData: ({ activeWorldId }) => ({ ...createInitialDirectorStageData(activeWorldId) }),
    },
  }

/** Without a world the field is left out. */
const worldOf = ({ activeWorldId }: ModuleOptions) => (activeWorldId ? { worldId: activeWorldId } : {})

const generationOf = ({ defaultGenerationMode = 'local_byok' }: ModuleOptions) =>
  ({
    prompt: '',
    generationMode: defaultGenerationMode,
    generationModeSelectionSource: 'default',
    status: 'idle',
  }) as const
