/*
 * Wraps sonner's host with the studio's icons, classes and position, while appToast supplies the
 * notices through sonner's own store. Plain props replace the defaults, whereas icons, class names
 * and styles are merged entry by entry, so a caller can change one and keep the others.
 */
import { CircleAlert, CircleCheck, Info, TriangleAlert } from 'lucide-react'
import type { CSSProperties } from 'react'
import { Toaster as Host, type ToasterProps } from 'sonner'
import { buttonVariants } from '../controls/button'
import { Spinner } from '../controls/spinner'
import { useI18n } from '../texts/i18n'
import './toaster.css'
import { NOTICE_WIDTH, useNoticeTop } from './use-notice-top'

const ICONS: ToasterProps['icons'] = {
  success: <CircleCheck className="text-success" />,
  error: <CircleAlert className="text-danger-text" />,
  warning: <TriangleAlert className="text-warn" />,
  info: <Info className="text-fg-secondary" />,
  loading: <Spinner />,
}

/** A second choice, which the host takes for one that cancels, is no lesser one. */
const BUTTON = buttonVariants({ variant: 'secondary', size: 'sm' })

/**
 * The width comes from the constant with which useNoticeTop works out which fields lie beneath a
 * notice, so both must change together.
 */
const STYLE = { '--width': `${NOTICE_WIDTH}px`, zIndex: 'var(--z-toast)' } as CSSProperties

/** The one place on the page where notices appear. */
export function Toaster({ icons, toastOptions, style, ...props }: ToasterProps) {
  const { t } = useI18n()
  // Given for mobile too, as sonner otherwise uses its own offset on narrow screens.
  const offset = { top: useNoticeTop() }
  return (
    <Host
      theme="dark"
      position="top-center"
      offset={offset}
      mobileOffset={offset}
      className="toaster"
      customAriaLabel={t('common.notifications')}
      {...props}
      icons={{ ...ICONS, ...icons }}
      toastOptions={{
        unstyled: true,
        ...toastOptions,
        classNames: { toast: 'toast', actionButton: BUTTON, cancelButton: BUTTON, ...toastOptions?.classNames },
      }}
      style={{ ...STYLE, ...style }}
    />
  )
}
