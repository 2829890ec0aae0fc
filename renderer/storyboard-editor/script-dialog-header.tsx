import { Film, TextCursorInput, Trees } from 'lucide-react'
import type { ScriptData } from '#schema/canvas/node-data'
import type { GeneratedScript } from '#schema/production/generated-script'
import { parseWorldStyle } from '#schema/production/styles/world-style'
import {
  countReadyPrompts,
  getAllScriptAssets,
  listUnreadyScriptAssets,
  type ScriptWorkflowActionState,
} from '#interface-rules/script-state/index'
import { WorldStyleBindingCard, worldStyleProfileDisplayName, worldStyleProfilePreviewUrl } from '../asset-controls'
import { Tabs, TabsList, TabsTrigger } from '../foundation/controls'
import { WorkspaceHeaderBar, WorkspaceHeaderIdentity } from '../foundation/page-chrome'
import { useI18n } from '../foundation/texts/i18n'
import { interpolateMessage } from '../foundation/texts/interpolate-message'
import { WorkflowProgressIcon } from '../script-workflows/card/workflow-progress-icon'
import { selectWorldStyle } from '../script-workflows/generation/select-world-style'
import { useCanvasEditor, useEditorState } from '../workbench/editor/editor-context'
import type { ScriptWorkspace } from '../workbench/node-types/module-definition'
import { scriptDialog } from './script-dialog-state'
import { ScriptBatchVideoButtons } from './videos/script-batch-video-buttons'
import { StoryboardFormatMenu } from './videos/storyboard-format-menu'

export interface ScriptDialogHeaderProps {
  windowId: string
  workspace: ScriptWorkspace
  title: string
  data: ScriptData
  workflow: ScriptWorkflowActionState
}

export function ScriptDialogHeader(props: ScriptDialogHeaderProps) {
  const { t } = useI18n()
  const { windowId, title, workflow } = props
  const isPrepared = workflow.allAssetsGenerated && workflow.allPromptsReady
  const { script } = props.data
  return (
    <WorkspaceHeaderBar
      responsive
      closeLabel={t('common.actions.close')}
      leading={<WorkspaceHeaderIdentity icon={Film} title={title} description={script?.summary || t('canvas.scriptDialog.description')} />}
      center={script && <WorkspaceTabs {...props} script={script} />}
      actions={
        script && (
          <>
            <WorldStyleCard windowId={windowId} disabled={workflow.scriptGenerationActive} />
            <span aria-hidden className="mx-1 h-5 w-px bg-border-strong" />
            <StoryboardFormatMenu windowId={windowId} />
            <ScriptBatchVideoButtons windowId={windowId} isNextStep={isPrepared} />
          </>
        )
      }
    />
  )
}

function WorkspaceTabs({ windowId, workspace, script, workflow }: ScriptDialogHeaderProps & { script: GeneratedScript }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const { shotGroupingActive, shotGroupingBlocked } = workflow
  const prompts = shotGroupingBlocked
    ? ({ ready: 0, total: 0, status: shotGroupingActive ? 'grouping' : 'groupingFailed' } as const)
    : ({ ready: countReadyPrompts(script), total: script.shots.length, status: 'prompts' } as const)
  const assetCount = getAllScriptAssets(script).length
  const tabs = [
    { name: 'assets', Icon: Trees, ready: assetCount - listUnreadyScriptAssets(script).length, total: assetCount, status: 'assets' },
    { name: 'prompts', Icon: TextCursorInput, ...prompts },
  ] as const
  return (
    <Tabs
      value={workspace}
      onValueChange={(name) => scriptDialog.set(editor, { windowId, workspace: name === 'assets' ? name : 'prompts' })}
    >
      <TabsList className="flex">
        {tabs.map(({ name, Icon, ready, total, status }) => (
          // A press switches before the focus moves, and a cell that is being edited commits only when it loses the focus.
          <TabsTrigger
            key={name}
            value={name}
            // The workspaces lie outside of the tabs, in no panel that could be named here.
            aria-controls={undefined}
            className="h-11 gap-2.5 ps-2.5 pe-4"
            onPointerDown={({ currentTarget }) => currentTarget.focus()}
          >
            <WorkflowProgressIcon ready={ready} total={total}>
              <Icon size={14} />
            </WorkflowProgressIcon>
            <span className="grid text-start leading-tight">
              {t(`canvas.nodeCards.script.steps.${name}`)}
              <span className="text-2xs font-regular text-fg-secondary tabular-nums">
                {interpolateMessage(t(`canvas.nodeCards.script.stepProgress.${status}`), { ready, total })}
              </span>
            </span>
          </TabsTrigger>
        ))}
      </TabsList>
    </Tabs>
  )
}

function WorldStyleCard({ windowId, disabled }: { windowId: string; disabled: boolean }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const world = useEditorState(({ activeWorld }) => activeWorld?.world)
  const style = world && parseWorldStyle(world.style)
  const profile = style?.profiles.find(({ id }) => id === style.defaultProfileId)
  return (
    <WorldStyleBindingCard
      styleName={profile && worldStyleProfileDisplayName(profile, t)}
      previewUrl={profile && worldStyleProfilePreviewUrl(profile)}
      disabled={disabled || !world}
      onSwitch={() => selectWorldStyle(editor, windowId)}
    />
  )
}
