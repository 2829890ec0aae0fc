import { lazy, Suspense } from 'react'
import { WindowCover } from '../foundation/overlays'
import { scriptDialog } from './script-dialog-state'

const ScriptNodeDialog = lazy(async () => ({ default: (await import('./script-node-dialog')).ScriptNodeDialog }))

export function StoryboardLayer() {
  const opened = scriptDialog.useValue()
  return (
    opened && (
      <Suspense fallback={<WindowCover />}>
        <ScriptNodeDialog key={opened.windowId} {...opened} />
      </Suspense>
    )
  )
}
