import { useCallback } from 'react'
import { useI18n } from '../foundation/texts/i18n'
import { interpolateMessage } from '../foundation/texts/interpolate-message'
import type { MessageKey } from '../foundation/texts/messages'

type KeyIn<Key> = Key extends `canvas.scriptDialog.${infer Rest}` ? Rest : never

export type DialogTextKey = KeyIn<MessageKey>
export type DialogText = (key: DialogTextKey, values?: Readonly<Record<string, string | number>>) => string

/** Reads the texts under `canvas.scriptDialog` and fills their placeholders. */
export function useDialogText(): DialogText {
  const { t } = useI18n()
  return useCallback((key, values = {}) => interpolateMessage(t(`canvas.scriptDialog.${key}`), values), [t])
}
