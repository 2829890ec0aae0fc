import type { ImageEditOperation } from '#schema/generation/image-edits'
import { createNodeDialogState } from '../workbench/features/feature-state'

export type EditDialogKind = ImageEditOperation | 'management'

/** Kept outside the bar, which goes whenever the view moves or another node is selected. */
export const editDialog = createNodeDialogState<{ windowId: string; kind: EditDialogKind }>()
