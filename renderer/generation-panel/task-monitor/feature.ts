/*
 * Fills the task monitor slot of the workbench, with `createElement` because a `.ts` file can't
 * hold JSX.
 */
import { createElement } from 'react'
import type { CanvasFeature } from '../../workbench/features/canvas-feature'
import { taskMonitorSlot } from '../../workbench/features/generation-task-slot'
import { GenerationTaskMonitor } from './generation-task-monitor'

export const taskMonitorFeature: CanvasFeature = { fills: [taskMonitorSlot.fill(() => createElement(GenerationTaskMonitor))] }
