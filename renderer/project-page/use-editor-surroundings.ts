import { useMemo } from 'react'
import { defaultGenerationMode } from '#schema/generation/generation-mode'
import type { LocalProject } from '#schema/records/project'
import { resolveWorldAssetCanonicalData } from '#schema/canvas/world-assets/canonical-data'
import { useI18n } from '../foundation/texts/i18n'
import { useGenerationSettingsQuery } from '../generation-controls'
import { useProjectShowAspectRatio } from '../library/projects/show-aspect-ratio'
import { useUpsertWorldAssetGenerationStateMutation } from '../library/worlds/world-asset-mutations'
import { resolveWorldAssetWindows } from '../library/worlds/world-asset-windows'
import { useOverwrittenTextsNotice } from '../library/worlds/use-overwritten-texts-notice'
import { useDraftAssetsQuery, useWorldAssetGenerationStatesQuery, useWorldQuery } from '../library/worlds/world-queries'
import { createModuleDefinitions } from '../nodes/module-definitions'
import { getWorldAssetIdentity } from '#interface-rules/canvas/world-asset-names'
import type { EditorSurroundings } from '../workbench/editor/editor-state'
import { cardsOf } from '../workbench/features/canvas-feature'
import { FEATURES } from './features'

/** What the editor of a project takes from the program around it, and what its canvas is brought up to date with. */
export function useEditorSurroundings(project: LocalProject) {
  const { t, locale } = useI18n()
  const { activeWorldId } = project
  const { data: activeWorld = null, isLoading: activeWorldLoading } = useWorldQuery(activeWorldId)
  useOverwrittenTextsNotice(activeWorld)
  const { data: generationStates = NOTHING } = useWorldAssetGenerationStatesQuery(activeWorldId)
  const { data: projectDraftAssets = NOTHING } = useDraftAssetsQuery({ projectId: project.id })
  const { mutateAsync: upsertWorldAssetGenerationState } = useUpsertWorldAssetGenerationStateMutation(activeWorldId)
  const generationModeDefault = defaultGenerationMode(useGenerationSettingsQuery().data)
  const showAspectRatioId = useProjectShowAspectRatio(project.id, activeWorldId)

  const modules = useMemo(() => {
    const moduleDefinitions = createModuleDefinitions(t, {
      activeWorldId,
      defaultGenerationMode: generationModeDefault,
      ...(showAspectRatioId && { defaultVideoAspectRatioId: showAspectRatioId }),
      cards: cardsOf(FEATURES),
    })
    return { moduleDefinitions, moduleDefinitionMap: new Map(moduleDefinitions.map((definition) => [definition.type, definition])) }
  }, [t, activeWorldId, generationModeDefault, showAspectRatioId])
  const surroundings = useMemo<EditorSurroundings>(
    () => ({
      project,
      mode: 'solo',
      activeWorld,
      activeWorldLoading,
      worldAssetGenerationStates: generationStates,
      locale,
      t,
      ...modules,
      generationModeDefault,
      showAspectRatioId,
    }),
    [project, activeWorld, activeWorldLoading, generationStates, locale, t, modules, generationModeDefault, showAspectRatioId],
  )
  const worldAssetGenerationStateByKey = useMemo(
    () => new Map(generationStates.map((state) => [getWorldAssetIdentity({ ...state }) ?? '', state])),
    [generationStates],
  )
  return { surroundings, stored: { worldAssetGenerationStateByKey, projectDraftAssets, upsertWorldAssetGenerationState, worldAssetRules } }
}

const worldAssetRules = { resolveWorldAssetWindows, resolveWorldAssetCanonicalData }
const NOTHING: never[] = []
