import { useMemo, useState } from 'react'
import { estimateVideoRun } from '#schema/generation/run-estimates'
import { planPricedShotVideo } from '#interface-rules/script-videos/index'
import {
  GenerationCreditCost,
  useCloudGenerationAccountQuery,
  useGenerationSettingsQuery,
  useVideoCreditInput,
} from '../../generation-controls'
import { readShotVideoSource } from '../../script-workflows/videos/shot-video-source'
import { isFormatOpen, readFormatOfScript } from '../../script-workflows/videos/storyboard-format'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { scriptDialog } from '../script-dialog-state'
import type { ShotOperations } from '../table/use-shot-operations'
import { FormatQuestion } from '../videos/format-question'
import { ShotVideoButton, type ShotVideoState } from './shot-video-button'

const NONE: readonly string[] = []

interface PricedShotVideoButtonProps extends ShotVideoState {
  shotId: string
  operations: ShotOperations
}

/** Orders the video of one shot at the price that it shows. */
export function PricedShotVideoButton({ shotId, operations, ...state }: PricedShotVideoButtonProps) {
  const editor = useCanvasEditor()
  const price = useShotVideoPrice(shotId)
  const [asksFormat, setAsksFormat] = useState(false)
  const order = () => operations.tryShotVideo(shotId, price?.credits)
  return (
    <FormatQuestion open={asksFormat} onOpenChange={setAsksFormat} onAnswer={order}>
      <ShotVideoButton
        {...state}
        price={price && <GenerationCreditCost {...price} />}
        onCreate={() => (isFormatOpen(editor) ? setAsksFormat(true) : order())}
        onFollowStoryboard={() => operations.requestToFollowStoryboard(shotId)}
        onUnavailable={operations.reportVideoUnavailable}
      />
    </FormatQuestion>
  )
}

/** What it takes of the user's credits. Nothing with own keys. */
function useShotVideoPrice(shotId: string) {
  const editor = useCanvasEditor()
  const scriptWindowId = scriptDialog.useValue()?.windowId
  const settings = useGenerationSettingsQuery().data
  const account = useCloudGenerationAccountQuery({ enabled: settings?.cloudGenerationAllowed === true }).data
  // What it is planned from is read from the editor, and changes with these.
  const canvas = useEditorState(({ document, generationModeDefault, showAspectRatioId }) => ({
    ...{ document, generationModeDefault, showAspectRatioId },
  }))
  const planned = useMemo(() => {
    const source = scriptWindowId === undefined ? undefined : readShotVideoSource(editor, scriptWindowId)
    if (!source || !canvas || !account) return undefined
    const aspectRatioId = readFormatOfScript(editor, source.scriptWindow.id)
    return planPricedShotVideo(source, shotId, {
      ...{ aspectRatioId, models: account.videoModels, defaultModelId: settings?.cloudModelDefaults.video },
    })
  }, [editor, canvas, scriptWindowId, shotId, account, settings])
  const { input } = useVideoCreditInput(planned?.videoHashes ?? NONE, planned?.operation, planned !== undefined)
  const estimate = planned && input && estimateVideoRun(planned.model, planned.order, input)
  return estimate && { ...estimate, model: planned.model, insufficient: estimate.credits > (account?.balanceCredits ?? Infinity) }
}
