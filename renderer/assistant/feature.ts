/*
 * Plugs the assistant into the canvas: the dock as a layer, its trigger in a slot, and a callback
 * for each editor that stops following by changing the state of that editor's dock.
 */
import { createElement } from 'react'
import type { CanvasFeature } from '../workbench/features/canvas-feature'
import { assistantTriggerSlot } from '../workbench/features/assistant-slots'
import { pauseAssistantFollowSlot } from '../workbench/production-focus/production-focus'
import { AssistantDock } from './dock/assistant-dock'
import { AssistantDockTrigger } from './dock/dock-trigger'
import { dockOf } from './dock/dock-state'

export const assistantFeature: CanvasFeature = {
  Layer: AssistantDock,
  fills: [
    assistantTriggerSlot.fill(() => createElement(AssistantDockTrigger)),
    pauseAssistantFollowSlot.fill((editor) => () => dockOf(editor).setState({ following: false })),
  ],
}
