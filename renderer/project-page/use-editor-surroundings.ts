import { useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import { defaultGenerationMode } from '#schema/generation/generation-mode'
import type { GenerationMode } from '#schema/generation/media-requests'
import type { LocalProject } from '#schema/records/project'
import { useI18n } from '../foundation/texts/i18n'
import { useUpsertWorldAssetGenerationStateMutation } from '../library/worlds/world-asset-mutations'
import { useDraftAssetsQuery, useWorldAssetGenerationStatesQuery, useWorldQuery } from '../library/worlds/world-queries'
import { createModuleDefinitions } from '../nodes/module-definitions'
import { getWorldAssetIdentity } from '../workbench/node-types/world-asset-names'
import type { EditorSurroundings } from '../workbench/editor/editor-state'
import { cardsOf } from '../workbench/features/canvas-feature'
import { FEATURES } from './features'

/** What the editor of a project takes from the program around it, and what its canvas is brought up to date with. */
export function useEditorSurroundings(project: LocalProject) {
  const { t, locale } = useI18n()
  const { activeWorldId } = project
  const { data: activeWorld = null, isLoading: activeWorldLoading } = useWorldQuery(activeWorldId)
  const { data: generationStates } = useWorldAssetGenerationStatesQuery(activeWorldId)
  const { data: projectDraftAssets = NOTHING } = useDraftAssetsQuery({ projectId: project.id })
  const { mutate: upsertWorldAssetGenerationState } = useUpsertWorldAssetGenerationStateMutation(activeWorldId)
  const generationModeDefault = useDefaultGenerationMode()

  const modules = useMemo(() => {
    const moduleDefinitions = createModuleDefinitions(t, {
      activeWorldId,
      defaultGenerationMode: generationModeDefault,
      cards: cardsOf(FEATURES),
    })
    return { moduleDefinitions, moduleDefinitionMap: new Map(moduleDefinitions.map((definition) => [definition.type, definition])) }
  }, [t, activeWorldId, generationModeDefault])
  const surroundings = useMemo<EditorSurroundings>(
    () => ({ project, mode: 'solo', activeWorld, activeWorldLoading, locale, t, ...modules, generationModeDefault }),
    [project, activeWorld, activeWorldLoading, locale, t, modules, generationModeDefault],
  )
  const worldAssetGenerationStateByKey = useMemo(
    () => new Map((generationStates ?? []).map((state) => [getWorldAssetIdentity({ ...state }) ?? '', state])),
    [generationStates],
  )
  return { surroundings, stored: { worldAssetGenerationStateByKey, projectDraftAssets, upsertWorldAssetGenerationState } }
}

const NOTHING: never[] = []

function useDefaultGenerationMode(): GenerationMode {
  const { data } = useQuery({ queryKey: ['settings', 'generation'], queryFn: () => window.tovan?.settings?.getGeneration() ?? null })
  return defaultGenerationMode(data)
}
