/*
 * Draws the conversation as a scrolling log, with a status line below it while the assistant is at
 * work. The last message counts as growing as long as there is a status, which makes its Markdown
 * be parsed block by block. useFollowOutput holds the view at the end and starts afresh when the
 * id of the user's latest message changes.
 */
import { memo, useLayoutEffect, useRef } from 'react'
import type { AssistantMessage } from '#schema/records/assistant-conversation'
import { StatusDot } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { useConversation } from '../dock/assistant-queries'
import { statusLineKey } from '../dock/status-line'
import { AssistantAttachments } from '../inputs/assistant-attachments'
import { AssistantMarkdown } from './assistant-markdown'
import { AssistantMessageEvidence } from './message-evidence'

/** Nearer to the end than this, the user counts as reading along. */
const AT_END_PX = 32

export function MessageList() {
  const { t } = useI18n()
  const messages = useConversation((state) => state?.messages) ?? []
  const status = useConversation(statusLineKey)
  // A growing reply leaves this id as it is, so following restarts with a new request and not with
  // each piece of text.
  const { scrollerRef, onScroll } = useFollowOutput(messages.findLast(({ role }) => role === 'user')?.id)
  return (
    <div
      ref={scrollerRef}
      role="log"
      tabIndex={0}
      aria-label={t('assistantRuntime.conversation')}
      aria-busy={status !== undefined}
      className="min-h-0 flex-auto overflow-y-auto overscroll-contain -outline-offset-2"
      onScroll={onScroll}
    >
      <div className="space-y-4 px-4 pt-1 pb-3 select-text">
        {messages.length === 0 && <p className="text-fg-secondary">{t('assistantRuntime.welcome')}</p>}
        {messages.map((message, place) => (
          <Message key={message.id} message={message} isGrowing={status !== undefined && place === messages.length - 1} />
        ))}
        {status && (
          <p role="status" className="flex items-center gap-2 text-xs text-fg-secondary">
            <StatusDot status="online" />
            {t(status)}
          </p>
        )}
      </div>
    </div>
  )
}

/** A poll keeps the messages that haven't changed, so only the growing one is drawn again. */
const Message = memo(function Message({ message, isGrowing }: { message: AssistantMessage; isGrowing: boolean }) {
  // A message without text or operations draws nothing, even if it has attachments. A reply that
  // has just begun thus leaves no empty gap.
  const { role, text, input, operations } = message
  if (!text && !operations?.length) return null
  return (
    <article className="grid grid-cols-1 gap-1.5 [contain-intrinsic-size:auto_4rem] [content-visibility:auto]">
      {role === 'user' ? (
        <div className="ml-16 grid grid-cols-1 justify-items-end gap-1.5 *:max-w-full">
          {input && <AssistantAttachments attachments={input.attachments} />}
          <p className="max-h-80 overflow-y-auto rounded-lg bg-card4 px-3 py-2 leading-relaxed wrap-anywhere whitespace-pre-wrap">{text}</p>
          <AssistantMessageEvidence message={message} />
        </div>
      ) : (
        <>
          {text && <AssistantMarkdown text={text} isGrowing={isGrowing} />}
          <AssistantMessageEvidence message={message} />
        </>
      )}
    </article>
  )
})

/** Keeps the end in sight until the user scrolls back, and again from each new request on. */
function useFollowOutput(requestId: string | undefined) {
  const scrollerRef = useRef<HTMLDivElement>(null)
  // Kept in refs, since scrolling has to change them without drawing the list again.
  const isFollowing = useRef(true)
  const lastTop = useRef(0)
  useLayoutEffect(() => {
    const scroller = scrollerRef.current
    if (!scroller) return
    isFollowing.current = true
    // The observer also reports once when it starts to observe, which brings a new request into
    // view.
    const observer = new ResizeObserver(() => {
      if (isFollowing.current) scroller.scrollTop = scroller.scrollHeight
    })
    // Growing content doesn't change the scroller's own box, so its children are observed too. The
    // scroller is observed for changes of the panel's size.
    for (const element of [scroller, ...scroller.children]) observer.observe(element)
    return () => observer.disconnect()
  }, [requestId])

  function onScroll({ currentTarget: { scrollTop, scrollHeight, clientHeight } }: { currentTarget: HTMLElement }) {
    // With a height of 1000, a view of 400 and a top of 570, 30 pixels remain, which counts as the
    // end. If the text then grows by 100, 130 remain, but the top hasn't moved up, so following
    // goes on. Only a move upwards beyond the limit ends it.
    if (scrollHeight - scrollTop - clientHeight < AT_END_PX) isFollowing.current = true
    else if (scrollTop < lastTop.current) isFollowing.current = false
    lastTop.current = scrollTop
  }
  return { scrollerRef, onScroll }
}
