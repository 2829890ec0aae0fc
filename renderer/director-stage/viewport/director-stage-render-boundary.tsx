/*
 * Catches errors thrown while its children render and shows a fallback in their place. The
 * fallback can clear the failure itself, and a changed reset key clears it too; either way the
 * children are rendered again.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react'

interface Props {
  /** Names in the log what has failed. */
  scope: string
  /** A new one tries again. */
  resetKey?: unknown
  fallback: (reset: () => void, error: unknown) => ReactNode
  onError?: (error: unknown) => void
  children: ReactNode
}

interface State {
  /**
   * The error is wrapped in an object, so that a thrown undefined or null still counts as a
   * failure.
   */
  failure: { error: unknown } | undefined
  resetKey: unknown
}

export class DirectorStageRenderBoundary extends Component<Props, State> {
  override state: State = { failure: undefined, resetKey: this.props.resetKey }

  static getDerivedStateFromError(error: unknown): Partial<State> {
    return { failure: { error } }
  }

  static getDerivedStateFromProps({ resetKey }: Props, state: State): State | null {
    // The key is kept in state because this method isn't given the previous props. An unchanged
    // key must leave the failure standing, or the fallback would vanish at once.
    return Object.is(resetKey, state.resetKey) ? null : { failure: undefined, resetKey }
  }

  override componentDidCatch(error: unknown, info: ErrorInfo) {
    console.error(`Director Stage ${this.props.scope} failed.`, error, info)
    this.props.onError?.(error)
  }

  readonly #reset = () => this.setState({ failure: undefined })

  override render() {
    const { failure } = this.state
    return failure ? this.props.fallback(this.#reset, failure.error) : this.props.children
  }
}
