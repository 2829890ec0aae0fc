/*
 * Draws the form in which a request is written, given its settings and sent. Hardly any state
 * lives here: text, attachments, skills, route and production draft sit in the dock store, the
 * controls write their changes there, and what is running or may be sent comes in through the two
 * props. The send button and the Enter key of the editor end in the same submit. Some controls are
 * closed only while a request is being sent, others during the whole turn.
 */
import { useQuery } from '@tanstack/react-query'
import { ArrowUp, Paperclip, Square, SquareDashedMousePointer } from 'lucide-react'
import { useState } from 'react'
import type { AssistantSkillSelection } from '#schema/records/assistant-skills'
import { Button, Select, SelectContent, SelectItem, SelectTrigger } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import { CutText } from '../../foundation/page-chrome/cut-text'
import { ToolButton } from '../../foundation/page-chrome/tool-button'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { useGenerationSettingsQuery } from '../../generation-controls'
import { useEditorState } from '../../workbench/editor/editor-context'
import { AssistantProductionControls } from '../budget/production-controls'
import { skillsQuery, useAssistantScope, useConversation } from '../dock/assistant-queries'
import { PANEL_MARKS, useAssistantDockState, useDock } from '../dock/dock-state'
import { AssistantModelPicker } from '../engines/model-picker'
import { isCloudRoute, type RouteChoice } from '../engines/route-choice'
import { AssistantAttachments } from '../inputs/assistant-attachments'
import { importFiles } from '../inputs/import-files'
import { AssistantNotice } from '../panel/assistant-notice'
import { getSelectedNodes } from '../panel/assistant-selection'
import type { AssistantRequests } from '../panel/use-assistant-requests'
import type { AssistantSettings } from '../panel/use-assistant-settings'
import { AssistantSkillChips } from '../skills/skill-chips'
import { AssistantSkillPicker, type AssistantSkillView } from '../skills/skill-picker'
import { ConnectionInfo } from './connection-info'
import { focusPrompt } from './focus-prompt'
import { PromptEditor } from './prompt-editor'

export function AssistantComposer({ settings, requests }: { settings: AssistantSettings; requests: AssistantRequests }) {
  const { t } = useI18n()
  const dock = useDock()
  const { projectId } = useAssistantScope()
  const { route, engines } = settings
  const { running, sending, submit } = requests
  const { inputDraft, importing, production } = useAssistantDockState(({ inputDraft, importing, production }) => ({
    inputDraft,
    importing,
    production,
  }))
  // One selected node with a string shotId is enough. Repairs are offered only if the route may
  // edit as well.
  const hasShot = useEditorState((state) => getSelectedNodes(state).some(({ data }) => typeof data.shotId === 'string'))
  // False as well while there is no conversation state. In the line below the buttons, a pending
  // request takes precedence over the general note on billing.
  const pendingUsage = useConversation((state) => Boolean(state?.pendingRequests?.length))
  const { data: catalog } = useQuery(skillsQuery)
  const { data: generationSettings } = useGenerationSettingsQuery()
  // Held here because two siblings share it: a chip sets the id to inspect, and the picker shows
  // that view and reports its own changes back.
  const [skillView, setSkillView] = useState<AssistantSkillView>()

  // Fixes the model and the mode for the whole turn. Attachments and the production draft look at
  // sending instead, so they can be prepared for the next message while a turn runs.
  const locked = running || sending
  const cloud = isCloudRoute(route)
  // Starts from the route in the store at the time of the call, so a partial choice such as {
  // editable: false } leaves the other stored fields as they are.
  const choose = (chosen: Partial<RouteChoice>) => dock.setState((state) => ({ route: { ...state.route, ...chosen } }))
  // Shared by the chips and the picker. The chips give their own onChange after the spread, and
  // the later one wins.
  const skillProps = {
    value: settings.skills,
    locked: settings.skillsLocked || sending,
    onChange: (skills: AssistantSkillSelection) => dock.setState({ skills }),
  }
  // The data attribute is how focusPrompt finds the text box, so it has to stay on an element
  // around the editor. With noValidate the browser's own checks can't hold back the submit event.
  return (
    <form
      data-assistant-composer
      noValidate
      className="grid flex-none grid-cols-1 gap-1.5 border-t border-border p-3 pb-2.5"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault()
        submit()
      }}
    >
      <AssistantSkillChips
        {...skillProps}
        onChange={(skills) => {
          // Comes before the state change, while the pressed chip is still in the document and the
          // focus can be moved off it.
          focusPrompt()
          dock.setState({ skills })
        }}
        onInspect={(id) => setSkillView({ id })}
      />
      <SelectionLine />
      <AssistantAttachments
        attachments={inputDraft.attachments}
        disabled={sending || importing}
        onChange={(attachments) => {
          // Only a removal takes a control away. Going from two attachments to one moves the
          // focus, while a change within an attachment keeps the length and must leave the focus
          // in its field.
          if (attachments.length < inputDraft.attachments.length) focusPrompt()
          // The input draft is replaced as a whole, so the spread has to carry over its other
          // fields, such as the mentions.
          dock.setState({ inputDraft: { ...inputDraft, attachments } })
        }}
      />
      <PromptEditor sending={sending} onSubmit={submit} />
      <AssistantNotice requests={requests} routeProblem={settings.routeProblem} />
      <div className="flex items-center gap-0.5">
        <ToolButton
          icon={Paperclip}
          size="iconSm"
          label={t('assistantRuntime.inputs.add')}
          disabled={sending || importing}
          onClick={() => {
            // This button is disabled while files are imported, so the focus leaves it beforehand.
            // The import isn't awaited: its progress and its error are read from the dock store by
            // the prompt editor.
            focusPrompt()
            void importFiles(dock, projectId, t)
          }}
        />
        <AssistantModelPicker route={route} engines={engines} loading={settings.isLoading} locked={locked} onChange={choose} />
        <span className="flex-1" />
        <ModeSelect editable={route.editable} locked={locked} onChange={(editable) => choose({ editable })} />
        <AssistantProductionControls
          value={production}
          onChange={(next) => dock.setState({ production: next })}
          disabled={sending}
          canRepair={route.editable && hasShot}
          paysCredits={cloud || generationSettings?.cloudGenerationAllowed === true}
          external={route.engine !== 'builtin'}
        />
        <AssistantSkillPicker {...skillProps} catalog={catalog} view={skillView} onViewChange={setSkillView} />
        <ConnectionInfo settings={settings} locked={locked} />
        <SendButton requests={requests} />
      </div>
      {(cloud || pendingUsage) && (
        <p role="status" className="text-right text-2xs text-fg-muted">
          {t(pendingUsage ? 'assistantRuntime.cloudPending' : 'assistantRuntime.tokenBilling')}
        </p>
      )}
    </form>
  )
}

/** The nodes that the request will be about. */
function SelectionLine() {
  const { t } = useI18n()
  // An empty title becomes the untitled text instead of being dropped, so the count stays right:
  // two nodes, one of them without a title, still read as 2 selected.
  const titles = useEditorState((state) => getSelectedNodes(state).map(({ title }) => title || t('assistantRuntime.untitledTarget')))
  if (titles.length === 0) return null
  return (
    <p className="flex items-center gap-1.5 px-1 text-xs text-fg-secondary">
      <SquareDashedMousePointer size={14} className="flex-none text-brand" />
      <CutText>{interpolateMessage(t('assistantRuntime.selection'), { count: titles.length, titles: titles.join(' · ') })}</CutText>
    </p>
  )
}

/**
 * Turns the flag into the values 'edit' and 'read' of the list and back again. An empty value is
 * ignored, since it would otherwise count as 'read' and switch editing off.
 */
function ModeSelect({ editable, locked, onChange }: { editable: boolean; locked: boolean; onChange: (editable: boolean) => void }) {
  const { t } = useI18n()
  return (
    <Select
      variant="plain"
      size="sm"
      value={editable ? 'edit' : 'read'}
      disabled={locked}
      onValueChange={(mode) => mode && onChange(mode === 'edit')}
    >
      <SelectTrigger
        aria-label={t('assistantRuntime.mode')}
        title={locked ? t('assistantRuntime.fixedSettings') : undefined}
        className="w-auto flex-none gap-1"
      >
        {t(editable ? 'assistantRuntime.createShort' : 'assistantRuntime.readShort')}
      </SelectTrigger>
      <SelectContent {...PANEL_MARKS} side="top">
        <SelectItem value="read">{t('assistantRuntime.read')}</SelectItem>
        <SelectItem value="edit">{t('assistantRuntime.create')}</SelectItem>
      </SelectContent>
    </Select>
  )
}

/** Two buttons, so that the press that stops a turn can never become one that sends. */
function SendButton({ requests: { running, sending, stopping, canSend, stop } }: { requests: AssistantRequests }) {
  const { t } = useI18n()
  // The const assertion keeps 'icon' a literal type, which a plain string would lose when the
  // object is spread into the button.
  const look = { size: 'icon', round: true, className: 'ml-1.5 flex-none' } as const
  // The different keys make React remove one button and mount the other when running changes,
  // instead of turning the type of one element from button to submit in the middle of a press. The
  // send button needs no click handler, as its submit type goes through the form.
  return running ? (
    <WithTooltip key="stop" tooltip={t('assistantRuntime.stop')}>
      <Button
        {...look}
        type="button"
        variant="secondary"
        aria-label={t('assistantRuntime.stop')}
        loading={stopping}
        iconLeft={<Square size={12} fill="currentColor" />}
        onClick={stop}
      />
    </WithTooltip>
  ) : (
    <WithTooltip key="send" tooltip={t('assistantRuntime.enterHint')}>
      <Button
        {...look}
        type="submit"
        aria-label={t('assistantRuntime.send')}
        loading={sending}
        disabled={!canSend}
        iconLeft={<ArrowUp size={17} />}
      />
    </WithTooltip>
  )
}
