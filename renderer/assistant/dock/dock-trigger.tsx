/*
 * Draws the button that opens and closes the assistant panel, and gives it the focus back after
 * closing. Openness comes from the dock store, the status from the cached conversation, which this
 * code only reads. While the panel is closed and a turn runs, the button widens to show a status
 * line; while it is open, only the dot on the mascot remains.
 */
import { Button, classNames } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { ToolbarTooltip } from '../../workbench/chrome/toolbar-tooltip'
import { useConversation } from './assistant-queries'
import { CLOSED, PANEL_ID, useAssistantDockState, useDock } from './dock-state'
import { Mascot } from './mascot'
import { statusLineKey } from './status-line'

/**
 * Links the button to focusDockTrigger, which finds it by id and so needs no ref from the panel.
 */
const TRIGGER_ID = 'assistant-trigger'
/**
 * Must equal the key that statusLineKey returns for a waiting permission, or the text below would
 * appear twice.
 */
const PENDING = 'assistantRuntime.pending'

export function AssistantDockTrigger() {
  const { t } = useI18n()
  const dock = useDock()
  const { visible, open } = useAssistantDockState(({ visible, open }) => ({ visible, open }))
  // Undefined both before a conversation has been loaded and while no turn runs; either way there
  // is no dot and no text.
  const status = useConversation(statusLineKey)
  // Asked separately, since a known activity hides the permission in the status key. With activity
  // "update_shot" and a permission waiting, the status names the tool and the pending text is put
  // before it.
  const isAsking = useConversation((state) => state?.permission !== undefined)
  // Must stay below the hooks, which have to run in the same order on each render.
  if (!visible) return null
  const showsStatus = status !== undefined && !open
  return (
    <div data-assistant-dock className="flex">
      <ToolbarTooltip label={t('assistantRuntime.dockHint')} hidden={open}>
        <Button
          id={TRIGGER_ID}
          type="button"
          variant="ghost"
          size={showsStatus ? 'md' : 'icon'}
          aria-label={t('assistantRuntime.title')}
          aria-haspopup="dialog"
          aria-expanded={open}
          aria-controls={open ? PANEL_ID : undefined}
          className={classNames(showsStatus && 'gap-2 pr-2.5 pl-1.5')}
          onClick={() => dock.setState(open ? CLOSED : { open: true })}
        >
          <span className="relative flex">
            <Mascot size={22} />
            {status && (
              <span
                className={classNames(
                  'absolute -right-1 -bottom-0.5 size-2 rounded-full ring-2 ring-card2 motion-safe:animate-pulse',
                  isAsking ? 'bg-warn' : 'bg-brand',
                )}
              />
            )}
          </span>
          {showsStatus && (
            <span
              role="status"
              className={classNames('max-w-40 truncate text-xs font-regular', isAsking ? 'text-fg-warn' : 'text-fg-secondary')}
            >
              {/* The tool that waits would else seem to be at work. */}
              {isAsking && status !== PENDING && `${t(PENDING)} · `}
              {t(status)}
            </span>
          )}
        </Button>
      </ToolbarTooltip>
    </div>
  )
}

/** Unless something else has the focus. */
export function focusDockTrigger(): void {
  // The body is the active element when nothing holds the focus. The button may be missing while
  // the dock isn't visible, and then nothing happens.
  if (document.activeElement === document.body) document.getElementById(TRIGGER_ID)?.focus()
}
