/*
 * Catches what is thrown while the interface below it renders, logs it and shows a message with a
 * retry button in its place. React doesn't bring errors from event handlers or promises here.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { Button } from '../foundation/controls'
import { useI18n } from '../foundation/texts/i18n'

interface Props {
  children: ReactNode
}

/** Stands in for the whole interface after a part of it could not be drawn. */
export class ErrorBoundary extends Component<Props, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override componentDidCatch(error: Error, info: ErrorInfo) {
    console.error('Renderer error boundary caught an error.', error, info.componentStack)
  }

  /**
   * Clearing the flag mounts the children anew, without their earlier state. If the cause is still
   * there, the message comes back.
   */
  override render() {
    return this.state.failed ? <ErrorBoundaryFallback onRetry={() => this.setState({ failed: false })} /> : this.props.children
  }
}

/**
 * A function of its own, since a class can't call hooks such as useI18n.
 */
function ErrorBoundaryFallback({ onRetry }: { onRetry: () => void }) {
  const { t } = useI18n()
  return (
    <main role="alert" className="flex h-full flex-col items-center justify-center gap-2 p-8 text-center">
      <h1 className="text-xl font-semibold">{t('common.errorBoundary.title')}</h1>
      <p className="text-fg-secondary">{t('common.errorBoundary.description')}</p>
      <Button className="mt-4" onClick={onRetry}>
        {t('common.errorBoundary.retry')}
      </Button>
    </main>
  )
}
