/*
 * Builds the label of the button that generates all missing asset pictures, and appends the price
 * in credits when there is one. The price is derived from the assets without pictures, set against
 * the canvas windows, the active world and the running generations, and it is worked out anew only
 * when one of these inputs changes.
 */
import { useMemo } from 'react'
import { getImageGenerationTaskData } from '#schema/canvas/generation-state/index'
import type { ScriptData } from '#schema/canvas/node-data'
import { listDueAssetImages, priceDueAssetImages } from '#interface-rules/script-assets/due-asset-images'
import { resolveScriptGenerationSelection } from '#interface-rules/script-prompts/index'
import { getUngeneratedScriptAssets } from '#interface-rules/script-state/index'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { useCloudGenerationAccountQuery } from '../../generation-controls'
import { useWorldAssetGenerations } from '../../nodes/frame/use-node-display'
import { useEditorState } from '../../workbench/editor/editor-context'

/** What the button for all pictures of a script's assets is called, with what they take of the user's credits. */
export function useGenerateAllLabel(windowId: string, data: ScriptData | undefined): string {
  const { t } = useI18n()
  const credits = useBatchPrice(windowId, data)
  // Neither an unknown price nor a price of 0 is shown; the label then stands alone.
  const price = credits ? interpolateMessage(t('worlds.assetDialog.refine.credits'), { credits }) : ''
  return t('canvas.scriptDialog.footer.generateAllAssets') + price
}

/** Nothing while it isn't known, or isn't paid with credits. */
function useBatchPrice(scriptWindowId: string, data: ScriptData | undefined): number | undefined {
  const isCloud = useEditorState(
    ({ generationModeDefault }) => resolveScriptGenerationSelection(data, generationModeDefault).generationMode === 'cloud',
  )
  const models = useCloudGenerationAccountQuery({ enabled: isCloud }).data?.imageModels
  const windows = useEditorState(({ document }) => document.windows.filter((window) => getImageGenerationTaskData(window)))
  const bundle = useEditorState((state) => state.activeWorld)
  // While the bundle of the project's world is still loading, the ids differ and no price is
  // given, as it would rest on the wrong world or on none. With no world at all both sides are
  // undefined, which counts as known.
  const isWorldKnown = useEditorState(({ project, activeWorld }) => (project.activeWorldId ?? undefined) === activeWorld?.world.id)
  const generations = useWorldAssetGenerations()
  const script = data?.script
  return useMemo(() => {
    // All three must hold before the due pictures are listed: credits pay only in cloud mode, and
    // a list without the world or the script would mean nothing.
    if (!isCloud || !isWorldKnown || !script) return undefined
    const due = listDueAssetImages(getUngeneratedScriptAssets(script), { scriptWindowId, windows, bundle, generations })
    return priceDueAssetImages(due, models)
  }, [isCloud, isWorldKnown, script, scriptWindowId, windows, bundle, generations, models])
}
