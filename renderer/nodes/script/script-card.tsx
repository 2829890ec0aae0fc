/*
 * Draws a script node that isn't being generated, in one of three forms. Without a script but with
 * a connected input, it hints whether the source can be used and offers to write. Without either,
 * it offers two ways to start. With a script, it shows the workflow steps with previews and a
 * button that opens the storyboard. A failure is described once at the top and the same notice is
 * handed to whichever form is drawn.
 */
import { Upload } from 'lucide-react'
import type { ReactNode } from 'react'
import { indexWindows } from '#schema/canvas/canvas-index'
import { getScriptSourceRefs } from '#schema/canvas/generation-inputs/index'
import { TEXT_ORDERED_ELSEWHERE } from '#schema/canvas/generation-state/index'
import { asNode, type ScriptData } from '#schema/canvas/node-data'
import { toRecord } from '#schema/record-reading'
import { canGenerateScriptNode } from '#interface-rules/canvas/is-canvas-node-workflow-active'
import { getBusyScriptWorkflowStep, getScriptWorkflowStepStatus } from '#interface-rules/script-state/index'
import { localizeGenerationError } from '../../foundation/errors'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import { CardNotice } from '../../library/collections/card-notice'
import { useEditorState } from '../../workbench/editor/editor-context'
import { WORKBENCH_NODE_DEFINITIONS } from '../../workbench/node-types/node-definitions'
import { CanvasNodeCard, CanvasNodeCenterIcon } from '../cards/canvas-node-card'
import { CanvasNodeStartAction, NodeCardActionButton } from '../cards/node-card-buttons'
import { NodeCardScaffold } from '../cards/node-card-scaffold'
import './script-card.css'
import { ScriptAssetPreviewPanel, ScriptShotPreviewPanel } from './script-previews'
import { ScriptWorkflowProgress } from './script-workflow-progress'
import { useScriptPrice } from './use-text-price'

/**
 * The callbacks may be undefined, in which case they are passed on as such and no handler is made
 * up for them.
 */
interface ScriptCardProps {
  windowId: string
  data: ScriptData
  hasInputConnection: boolean
  /**
   * Feeds the status of the workflow steps. Undefined is treated like false by the open button,
   * which then still counts as the next step.
   */
  hasAllShotVideos: boolean | undefined
  mediaActive: boolean
  /** Its panel is open, which begins the script as well. */
  selected?: boolean
  onOpen?: (() => void) | undefined
  onPrepareText?: (() => void) | undefined
  onWrite?: (() => void) | undefined
  /** For a canvas that is seen from far away: nothing can be pressed. */
  presentationOnly?: boolean
}

/** A script node at rest: how to begin, or how far its script has come. */
export function ScriptCard(props: ScriptCardProps) {
  const { data, onOpen, presentationOnly = false } = props
  const { t } = useI18n()
  const { script } = data
  const failure = describeFailure(data, t)
  // This error is a marker compared by identity with a constant. It gets a muted tone, and with a
  // connected source and no script it also removes the write button, since the notice then stands
  // alone.
  const isElsewhere = data.error === TEXT_ORDERED_ELSEWHERE
  const notice = failure && (
    <div className="script-card-notice">
      <CardNotice tone={isElsewhere ? 'muted' : 'danger'} {...failure} />
    </div>
  )
  if (!script && props.hasInputConnection) {
    return <NodeCardScaffold type="script" emptyAction={isElsewhere ? notice : <SourceHint {...props} notice={notice} />} />
  }
  // Nothing is connected and nothing is written. A failure, for example of a spreadsheet import,
  // stands above the start buttons, so the user can try again from the same place.
  if (!script) {
    const start = (
      <div className="grid justify-items-center gap-3">
        {notice}
        <StartActions {...props} />
      </div>
    )
    return <NodeCardScaffold type="script" emptyAction={start} />
  }

  // A busy step also silences the open button's call for attention. That call needs three things
  // at once: no busy step, no error, and a script that hasn't been opened yet.
  const busyStep = getBusyScriptWorkflowStep(data)
  return (
    <CanvasNodeCard
      className="script-card"
      onDoubleClick={
        onOpen &&
        ((event) => {
          // Keeps the double click from also reaching handlers further up, which would act on the
          // same gesture.
          event.stopPropagation()
          onOpen()
        })
      }
    >
      <CanvasNodeCenterIcon icon={WORKBENCH_NODE_DEFINITIONS.script.icon} />
      <ScriptWorkflowProgress
        status={getScriptWorkflowStepStatus(data, props.hasAllShotVideos)}
        busyStep={busyStep}
        sideContent={{
          assets: <ScriptAssetPreviewPanel script={script} active={props.mediaActive} />,
          prompts: <ScriptShotPreviewPanel script={script} />,
        }}
      />
      {notice}
      <NodeCardActionButton
        label={t('canvas.nodeCards.script.open')}
        onAction={onOpen}
        attention={!busyStep && !data.error && !data.scriptOpenedAt}
        isNextStep={!props.hasAllShotVideos}
        presentationOnly={presentationOnly}
      />
    </CanvasNodeCard>
  )
}

/** A text is connected before anything is written in it. What went wrong stands in place of the hint, and the script can be written again. */
function SourceHint({ windowId, selected = false, notice, onWrite, presentationOnly = false }: ScriptCardProps & { notice: ReactNode }) {
  const { t } = useI18n()
  const price = useScriptPrice(windowId)
  // Looks the node up in the live document, because the answer depends on its connected sources as
  // well as on its own data. A node that is gone counts as having no story.
  const hasStory = useEditorState(({ document }) => {
    const node = asNode(indexWindows(document.windows).get(windowId), 'script')
    return node !== undefined && canGenerateScriptNode(node.data, getScriptSourceRefs(node, document))
  })
  // The notice replaces the hint but not the button below, so a failed script can be ordered again
  // as long as the story is there.
  const hint = notice ?? (
    <p className="text-node-sm text-fg-muted">{t(`canvas.nodeCards.script.${hasStory ? 'readyFromSource' : 'storyMissing'}`)}</p>
  )
  // Without a usable story there is nothing to order, and in the distant view nothing may be
  // pressed, so the text stands alone.
  if (!hasStory || presentationOnly) return hint
  return (
    <div className="grid justify-items-center gap-5">
      {hint}
      <NodeCardActionButton label={t('canvas.nodeCards.script.generate') + price} onAction={onWrite} isNextStep={!selected} />
    </div>
  )
}

/**
 * The second button uses the same onOpen as the button of a finished script: importing a
 * storyboard begins in the dialog that later shows it.
 */
function StartActions({ onOpen, onPrepareText, presentationOnly = false }: ScriptCardProps) {
  const { t } = useI18n()
  return (
    <div className="relative grid gap-1">
      <CanvasNodeStartAction
        icon={WORKBENCH_NODE_DEFINITIONS['text-editor'].icon}
        label={t('canvas.nodeCards.script.generateFromStory')}
        onClick={onPrepareText}
        presentationOnly={presentationOnly}
      />
      <CanvasNodeStartAction
        icon={Upload}
        label={t('canvas.nodeCards.script.writeStoryboard')}
        onClick={onOpen}
        presentationOnly={presentationOnly}
      />
    </div>
  )
}

/**
 * Joins up to two independent failures: that of the generation and that of a spreadsheet import.
 * Undefined means neither happened, and the card then draws no notice.
 */
function describeFailure({ error, generationErrorCode, spreadsheetImportJob }: ScriptData, t: Translate) {
  const job = toRecord(spreadsheetImportJob)
  const hasImportFailed = job.status === 'failed'
  if (!error && !hasImportFailed) return undefined
  const reason = error && localizeGenerationError(error, generationErrorCode, t)
  const importFailure = t(`canvas.scriptDialog.spreadsheet.background.${job.restartRequired ? 'restartRequired' : 'failed'}`)
  // Filtering drops the part that didn't fail. With reasons A and B the summary is "A B" on one
  // line and the detail has A and B on two; with only a failed import both are that one text.
  const reasons = [reason, hasImportFailed && importFailure].filter(Boolean)
  return { summary: reasons.join(' '), detail: reasons.join('\n') }
}
