/*
 * Shows a button with a floating panel in which one agent connection at a time is chosen, edited,
 * tested and saved. The form holds a single useAgentConnections result and hands it to the fields,
 * so both work on the same draft and the same requests. Picking an entry creates the draft, each
 * keystroke replaces it through edit, and the outcome of a request appears below the fields.
 */
import { X } from 'lucide-react'
import { AGENT_PRESETS, isCustomAgentId } from '#schema/records/assistant-engines'
import {
  Button,
  Field,
  Input,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  Skeleton,
  Textarea,
} from '../../foundation/controls'
import { FloatingPanel, FloatingPanelContent, FloatingPanelTrigger, PopoverClose } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { PANEL_MARKS } from '../dock/dock-state'
import { type ConnectionDraft, connectionErrorWord, startConnectionDraft, toConfiguration } from './connection-draft'
import { useAgentConnections } from './use-agent-connections'

/** Where the user adds, tests and removes the agents that are installed on their computer. */
export function AssistantAgentSettings() {
  // The title serves as the button's text, the panel's accessible name and its heading, so it is
  // translated once here.
  const { t } = useI18n()
  const title = t('assistantRuntime.connections.manage')
  return (
    <FloatingPanel>
      <FloatingPanelTrigger asChild>
        <Button type="button" variant="secondary" size="sm">
          {title}
        </Button>
      </FloatingPanelTrigger>
      <FloatingPanelContent
        {...PANEL_MARKS}
        side="top"
        align="end"
        collisionPadding={16}
        aria-label={title}
        className="grid max-h-[min(640px,var(--radix-popover-content-available-height))] w-96 max-w-[calc(100vw-32px)] gap-3 scroll-pb-3 overflow-y-auto"
      >
        <div className="flex items-center justify-between">
          <h3 className="font-semibold">{title}</h3>
          <PopoverClose asChild>
            <Button variant="ghostSecondary" size="iconSm" aria-label={t('assistantRuntime.close')} iconLeft={<X size={16} />} />
          </PopoverClose>
        </div>
        <AgentConnectionForm />
      </FloatingPanelContent>
    </FloatingPanel>
  )
}

/** In a low window the outcome of a test or a save lies below the edge. */
function bringIntoSight(line: HTMLElement | null) {
  // With 'nearest' a line that is already in view causes no scrolling. React also calls a ref with
  // null when the line goes away, hence the optional call.
  line?.scrollIntoView({ block: 'nearest' })
}

/**
 * Renders the template list, the fields for the current draft and the messages about its requests.
 * The fields appear only once a draft exists. While the saved connections are loading a skeleton
 * stands in for the list, and if they can't be loaded the list is disabled and a retry button is
 * shown.
 */
function AgentConnectionForm() {
  const { t } = useI18n()
  const connections = useAgentConnections()
  // The messages below read straight from the requests. As edit resets these, changing the draft
  // also clears a success or failure that was reported for its earlier content.
  const { saved, draft, edit, save, probe, failure, isBusy } = connections
  // Until the saved connections have arrived they count as none, so the lookups below need no case
  // for missing data.
  const configurations = saved.data ?? []
  // True for a preset only if a configuration is stored under its id. A new agent has a fresh
  // custom id that is not among the options, so the list shows 'custom' for it; once it is saved
  // and the list is read again, its own id is selected.
  const isSaved = configurations.some(({ id }) => id === draft?.id)
  const template = t('assistantRuntime.connections.template')
  return (
    <>
      <p className="text-xs text-fg-secondary">{t('assistantRuntime.connections.hint')}</p>
      {saved.isPending ? (
        <Skeleton className="h-8" />
      ) : (
        <Select
          value={isCustomAgentId(draft?.id) && !isSaved ? 'custom' : (draft?.id ?? '')}
          disabled={isBusy || saved.isError}
          onValueChange={(value) => edit(startConnectionDraft(value, configurations, t))}
        >
          <SelectTrigger aria-label={template}>
            <SelectValue placeholder={template} />
          </SelectTrigger>
          <SelectContent {...PANEL_MARKS}>
            {[
              ...AGENT_PRESETS.map(({ id }) => ({ id, name: t(`assistantRuntime.${id}`) })),
              ...configurations.filter(({ id }) => isCustomAgentId(id)),
              { id: 'custom', name: t('assistantRuntime.connections.custom') },
            ].map(({ id, name }) => (
              <SelectItem key={id} value={id}>
                {name}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      )}
      {draft && <ConnectionFields draft={draft} isSaved={isSaved} connections={connections} />}
      <div role="status" className="grid gap-1 text-xs text-fg-secondary empty:hidden">
        {probe.isPending && <p ref={bringIntoSight}>{t('assistantRuntime.connections.testing')}</p>}
        {probe.data?.ok && (
          <p ref={bringIntoSight}>
            {[t('assistantRuntime.connections.success'), probe.data.name, probe.data.version].filter(Boolean).join(' ')}
          </p>
        )}
        {save.isSuccess && <p ref={bringIntoSight}>{t('assistantRuntime.connections.saved')}</p>}
      </div>
      {failure !== undefined && (
        <p ref={bringIntoSight} role="alert" className="text-xs text-fg-danger">
          {t(`assistantRuntime.connections.${connectionErrorWord(failure)}`)}
        </p>
      )}
      {saved.isError && (
        <Button variant="secondary" size="sm" className="justify-self-start" onClick={() => void saved.refetch()}>
          {t('assistantRuntime.retry')}
        </Button>
      )}
    </>
  )
}

/**
 * The whole hook result is passed down because a second call of the hook would have its own draft
 * and its own requests, and the form would not see what the fields do.
 */
interface ConnectionFieldsProps {
  draft: ConnectionDraft
  isSaved: boolean
  connections: ReturnType<typeof useAgentConnections>
}

/**
 * Edits the draft by handing edit a full copy with one field replaced. Testing and saving send the
 * configuration derived from the draft, while removing needs only its id. An agent with the id
 * 'codex' gets no test button.
 */
function ConnectionFields({ draft, isSaved, connections: { edit, save, probe, remove, browse, isBusy } }: ConnectionFieldsProps) {
  const { t } = useI18n()
  // Only a custom agent has a name field. The button that deletes the stored configuration says
  // 'remove' for it but 'reset' for a preset, since a preset stays in the list and falls back to
  // its built-in values.
  const isCustom = isCustomAgentId(draft.id)
  // Derived anew on each render and undefined while the draft is incomplete, which disables
  // testing and saving. The handlers check it again, which also narrows the type for mutate.
  const input = toConfiguration(draft)
  // Disabling the fieldset disables the native controls inside it at once, so a draft can't be
  // edited by hand while a request about it is under way.
  return (
    <fieldset disabled={isBusy} className="grid min-w-0 gap-3">
      {isCustom && (
        <Field label={t('assistantRuntime.connections.name')}>
          <Input maxLength={80} value={draft.name} onChange={({ target }) => edit({ ...draft, name: target.value })} />
        </Field>
      )}
      <div className="flex items-end gap-2">
        <Field label={t('assistantRuntime.connections.command')} className="flex-1">
          <Input
            maxLength={4096}
            spellCheck={false}
            value={draft.command}
            onChange={({ target }) => edit({ ...draft, command: target.value })}
          />
        </Field>
        <Button variant="secondary" onClick={() => browse.mutate()}>
          {t('assistantRuntime.connections.browse')}
        </Button>
      </div>
      <Field label={t('assistantRuntime.connections.arguments')} hint={t('assistantRuntime.connections.argumentsHint')}>
        <Textarea
          rows={3}
          maxLength={12_000}
          spellCheck={false}
          className="font-mono"
          value={draft.argumentsText}
          onChange={({ target }) => edit({ ...draft, argumentsText: target.value })}
        />
      </Field>
      <p className="text-xs text-fg-muted">{t(`assistantRuntime.connections.${draft.id === 'claude' ? 'claudeHint' : 'loginHint'}`)}</p>
      <div className="flex justify-end gap-2">
        {isSaved && (
          <Button variant="ghostSecondary" className="mr-auto" onClick={() => remove.mutate(draft.id)}>
            {t(`assistantRuntime.connections.${isCustom ? 'remove' : 'reset'}`)}
          </Button>
        )}
        {draft.id !== 'codex' && (
          <Button variant="secondary" disabled={!input} loading={probe.isPending} onClick={() => input && probe.mutate(input)}>
            {t('assistantRuntime.connections.test')}
          </Button>
        )}
        <Button disabled={!input} loading={save.isPending} onClick={() => input && save.mutate(input)}>
          {t('assistantRuntime.connections.save')}
        </Button>
      </div>
    </fieldset>
  )
}
