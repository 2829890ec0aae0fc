/*
 * Works out what the button for all missing asset pictures shows: its label with the price, the
 * number of pictures, and that number in words. The inner hook gathers the script, the canvas
 * windows with image tasks, the active world and the running generations, and derives the due
 * pictures from them. The outer hook only turns the result into texts, so an unknown world yields
 * the plain label and a count of 0.
 */
import { useMemo } from 'react'
import { getImageGenerationTaskData } from '#schema/canvas/generation-state/index'
import type { ScriptData } from '#schema/canvas/node-data'
import { listDueAssetImages, priceDueAssetImages } from '#interface-rules/script-assets/due-asset-images'
import { resolveScriptGenerationSelection } from '#schema/canvas/generation-selection'
import { getUngeneratedScriptAssets } from '#interface-rules/script-state/index'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { useCloudGenerationAccountQuery } from '../../generation-controls'
import { useWorldAssetGenerations } from '../../nodes/frame/use-node-display'
import { useEditorState } from '../../workbench/editor/editor-context'

/** What the button for all pictures of a script's assets says before they are ordered. */
export interface AssetImageOffer {
  /** Its name, with what the pictures take of the user's credits. */
  label: string
  pictureCount: number
  /** Tells the number in words. */
  description: string | undefined
}

export function useAssetImageOffer(windowId: string, data: ScriptData | undefined): AssetImageOffer {
  const { t } = useI18n()
  const { pictureCount = 0, credits } = useDueImages(windowId, data) ?? {}
  // Credits of 0 and unknown credits both leave the price out, so the label never shows a price of
  // zero.
  const price = credits ? interpolateMessage(t('worlds.assetDialog.refine.credits'), { credits }) : ''
  return {
    label: t('canvas.scriptDialog.footer.generateAllAssets') + price,
    pictureCount,
    description: pictureCount > 0 ? interpolateMessage(t('canvas.scriptDialog.footer.pictureCount'), { count: pictureCount }) : undefined,
  }
}

/** Nothing while the World isn't known. The credits are missing where they aren't known, or aren't what pays. */
function useDueImages(scriptWindowId: string, data: ScriptData | undefined) {
  const isCloud = useEditorState(
    ({ generationModeDefault }) => resolveScriptGenerationSelection(data, generationModeDefault).generationMode === 'cloud',
  )
  // The account is queried in cloud mode only, the one mode in which a price is worked out.
  const models = useCloudGenerationAccountQuery({ enabled: isCloud }).data?.imageModels
  const windows = useEditorState(({ document }) => document.windows.filter((window) => getImageGenerationTaskData(window)))
  const bundle = useEditorState((state) => state.activeWorld)
  // `activeWorldId` may name a world whose bundle isn't loaded yet, and then the ids differ. A
  // project without a world counts as known, because both sides are undefined; `?? undefined` is
  // there to make a null id match.
  const isWorldKnown = useEditorState(({ project, activeWorld }) => (project.activeWorldId ?? undefined) === activeWorld?.world.id)
  const generations = useWorldAssetGenerations()
  const script = data?.script
  return useMemo(() => {
    if (!isWorldKnown || !script) return undefined
    const due = listDueAssetImages(getUngeneratedScriptAssets(script), { scriptWindowId, windows, bundle, generations })
    // Entries with a `paidWindowId` aren't counted, though pricing gets the whole list: of five
    // due entries, two of them with such an id, the count is 3.
    const pictureCount = due.filter(({ paidWindowId }) => !paidWindowId).length
    return { pictureCount, credits: isCloud ? priceDueAssetImages(due, models) : undefined }
  }, [isCloud, isWorldKnown, script, scriptWindowId, windows, bundle, generations, models])
}
