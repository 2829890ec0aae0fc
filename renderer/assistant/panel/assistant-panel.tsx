/*
 * Lays out the assistant's panel: a header, the messages or the history, a pending permission
 * request, and the composer. Settings and requests are created once here and handed down, so the
 * header, history and composer act on the same state of sending and running. Files pasted or
 * dropped anywhere in the panel are caught here and go to importFiles, which puts them into the
 * draft.
 */
import { History, Maximize2, Minimize2, SquarePen, X } from 'lucide-react'
import { type ClipboardEvent, type DragEvent, useState } from 'react'
import { Badge, classNames } from '../../foundation/controls'
import { ToolButton } from '../../foundation/page-chrome/tool-button'
import { useI18n } from '../../foundation/texts/i18n'
import { AssistantComposer } from '../composer/assistant-composer'
import { useAssistantScope, useConversation } from '../dock/assistant-queries'
import { CLOSED, useAssistantDockState, useDock } from '../dock/dock-state'
import { Mascot } from '../dock/mascot'
import { importFiles } from '../inputs/import-files'
import { AssistantHistory } from '../messages/assistant-history'
import { MessageList } from '../messages/message-list'
import { PermissionRequest } from './permission-request'
import { type AssistantRequests, useAssistantRequests } from './use-assistant-requests'
import { useAssistantSettings } from './use-assistant-settings'

/** The conversation of the project, and the form for its next request. */
export function AssistantPanel() {
  const { t } = useI18n()
  const dock = useDock()
  const { projectId } = useAssistantScope()
  const settings = useAssistantSettings()
  const requests = useAssistantRequests(settings)
  const expanded = useAssistantDockState((state) => state.expanded)
  const conversationId = useConversation((state) => state?.conversationId)
  const permission = useConversation((state) => state?.permission)
  const [showsHistory, setShowsHistory] = useState(false)
  // Sending a request brings the messages back. React allows setting state while drawing if a
  // condition ends it: the next pass finds showsHistory false and goes on.
  if (showsHistory && requests.sending) setShowsHistory(false)

  // Text without files passes through untouched, so ordinary pasting still works in the composer.
  function takeFiles(event: ClipboardEvent | DragEvent, { files }: DataTransfer) {
    if (files.length === 0) return
    // Comes before the check for sending. Otherwise a file dropped during a request would be left
    // to the browser's own handling, which may open it in place of the app.
    consume(event)
    // Copied into an array because a FileList lacks the some and map that importFiles calls.
    if (!requests.sending) void importFiles(dock, projectId, t, [...files])
  }

  // The capture handlers run before those of the fields inside, which therefore never see a paste
  // or drop with files. Dragging over must be consumed too, as a browser permits a drop only where
  // that default is prevented. The history closes after adopt has succeeded and stays open if it
  // fails. The permission request is keyed by its id, so a new one starts with fresh state.
  return (
    <div
      className="contents"
      onPasteCapture={(event) => takeFiles(event, event.clipboardData)}
      onDragOverCapture={(event) => event.dataTransfer.types.includes('Files') && consume(event)}
      onDropCapture={(event) => takeFiles(event, event.dataTransfer)}
    >
      <Header requests={requests} showsHistory={showsHistory} onShowHistory={setShowsHistory} />
      {/* Low enough to leave the canvas in sight, where the work appears. */}
      <div className={classNames('flex min-h-0 shrink-100 grow flex-col', !expanded && 'max-h-[26vh]')}>
        {showsHistory ? (
          <AssistantHistory
            activeId={conversationId}
            running={requests.running}
            onRestore={(state) => requests.adopt(state).then(() => setShowsHistory(false))}
          />
        ) : (
          <MessageList />
        )}
      </div>
      {permission && (
        <PermissionRequest key={permission.id} request={permission} answering={requests.answering} onAnswer={requests.answer} />
      )}
      <AssistantComposer settings={settings} requests={requests} />
    </div>
  )
}

/**
 * Stopping the event as well keeps handlers further in or out from taking the same files a second
 * time.
 */
function consume(event: ClipboardEvent | DragEvent) {
  event.preventDefault()
  event.stopPropagation()
}

interface HeaderProps {
  requests: AssistantRequests
  showsHistory: boolean
  onShowHistory: (shows: boolean) => void
}

function Header({ requests: { running, sending, resetting, reset }, showsHistory, onShowHistory }: HeaderProps) {
  const { t } = useI18n()
  const dock = useDock()
  const expanded = useAssistantDockState((state) => state.expanded)
  const exists = useConversation((state) => state !== null)
  const restored = useConversation((state) => state?.restored)
  // The badge for a run needs a goal and a conversation that is ready again, so it doesn't show
  // while work goes on. A status of completed gets the brand tone, any other the warning tone.
  const outcome = useConversation((state) => (state?.status === 'ready' && state.run?.goal ? state.run.status : undefined))
  return (
    <header className="flex flex-none items-center gap-0.5 py-2 pr-2 pl-3.5">
      <Mascot size={22} />
      <h2 className="mx-1.5 font-semibold">{t('assistantRuntime.title')}</h2>
      {restored && <Badge>{t('assistantRuntime.restored')}</Badge>}
      {outcome && <Badge tone={outcome === 'completed' ? 'brand' : 'warn'}>{t(`assistantRuntime.production.status.${outcome}`)}</Badge>}
      <ToolButton
        icon={SquarePen}
        label={t('assistantRuntime.newChat')}
        className="ml-auto"
        disabled={!exists || running || sending || resetting}
        onClick={() => {
          // Leaves the history first, so that the panel shows the messages when the conversation
          // is reset.
          onShowHistory(false)
          reset()
        }}
      />
      <ToolButton
        icon={History}
        label={t('assistantRuntime.history')}
        pressed={showsHistory}
        onClick={() => onShowHistory(!showsHistory)}
      />
      <ToolButton
        icon={expanded ? Minimize2 : Maximize2}
        label={t(expanded ? 'assistantRuntime.collapse' : 'assistantRuntime.expand')}
        onClick={() => dock.setState({ expanded: !expanded })}
      />
      <ToolButton icon={X} label={t('assistantRuntime.close')} onClick={() => dock.setState(CLOSED)} />
    </header>
  )
}
