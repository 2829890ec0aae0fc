import { lazy } from 'react'
import { scriptDialog } from './script-dialog-state'

const ScriptNodeDialog = lazy(async () => ({ default: (await import('./script-node-dialog')).ScriptNodeDialog }))

export function StoryboardLayer() {
  const opened = scriptDialog.useValue()
  return opened && <ScriptNodeDialog key={opened.windowId} {...opened} />
}
