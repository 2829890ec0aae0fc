import { localizeUserError } from '../foundation/errors'
import type { Translate } from '../foundation/texts/i18n'
import { appToast } from '../foundation/toasts'

/** Refusals whose message is written for the user already. */
const REFUSALS = [
  'mediaHistoryRestore.busy',
  'canvas.imageEditor.sourceUnavailable',
  'canvas.imageEditor.nodeUnchanged',
  'mediaUpscale.sourceUnavailable',
  'canvas.prompt.errors.providerConfigMissing',
] as const

export function describeEditFailure(error: unknown, t: Translate): string {
  const refusal = REFUSALS.map((key) => t(key)).find((text) => error instanceof Error && error.message === text)
  return refusal ?? localizeUserError(error, t, 'common.errors.unknown')
}

export function reportEditFailure(error: unknown, t: Translate, what: string, title: string): void {
  console.error(`[TovanStudio][canvas] ${what} failed`, error)
  appToast.errorFrom(error, title, { description: describeEditFailure(error, t) })
}
