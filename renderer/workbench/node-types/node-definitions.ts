import { AudioLines, Box, Clapperboard, Drama, FileText, Film, Image, PanelsTopLeft, ScrollText } from 'lucide-react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { isStoryboardGuideBoard } from '#schema/canvas/script-shots'
import { isOneOf } from '#schema/record-reading'
import type { IconComponent } from '../../foundation/page-chrome'

/** What users can add to a canvas, in the order in which lists show it. Guide boards are stored as image nodes. */
export const WORKBENCH_NODE_TYPES = [
  'text-editor',
  'script',
  'image-generation',
  'storyboard-guide-board',
  'video-generation',
  'audio',
  'world-asset',
  'composition',
  'director-stage',
] as const
export type WorkbenchNodeType = (typeof WORKBENCH_NODE_TYPES)[number]

/** The sections of the menu that adds nodes. Films get along without the optional ones. */
export const WORKBENCH_NODE_MENU_GROUPS = [
  { id: 'story', optional: false },
  { id: 'media', optional: false },
  { id: 'planning', optional: true },
] as const
export type WorkbenchNodeMenuGroupId = (typeof WORKBENCH_NODE_MENU_GROUPS)[number]['id']

export interface WorkbenchNodeDefinition {
  icon: IconComponent
  /** The colour of the type's icon and of its nodes in the minimap. */
  ink: string
  /** False hides the type from the menu that adds nodes. */
  showInPicker?: boolean
  menuGroup: WorkbenchNodeMenuGroupId
  /** The smallest comes first. */
  menuOrder: number
}

export const WORKBENCH_NODE_DEFINITIONS: Readonly<Record<WorkbenchNodeType, WorkbenchNodeDefinition>> = {
  'text-editor': { icon: FileText, ink: 'var(--node-text)', menuGroup: 'story', menuOrder: 1 },
  script: { icon: ScrollText, ink: 'var(--node-script)', menuGroup: 'story', menuOrder: 2 },
  'world-asset': { icon: Box, ink: 'var(--node-world)', menuGroup: 'story', menuOrder: 3 },
  'image-generation': { icon: Image, ink: 'var(--node-image)', menuGroup: 'media', menuOrder: 1 },
  'video-generation': { icon: Clapperboard, ink: 'var(--node-video)', menuGroup: 'media', menuOrder: 2 },
  audio: { icon: AudioLines, ink: 'var(--node-audio)', menuGroup: 'media', menuOrder: 3 },
  composition: { icon: Film, ink: 'var(--node-composition)', menuGroup: 'media', menuOrder: 4 },
  'storyboard-guide-board': { icon: PanelsTopLeft, ink: 'var(--node-guide)', menuGroup: 'planning', menuOrder: 1 },
  'director-stage': { icon: Drama, ink: 'var(--node-stage)', menuGroup: 'planning', menuOrder: 2 },
}

/** Undefined for types that this version doesn't know. */
export function getWorkbenchNodeDefinition(type: string): WorkbenchNodeDefinition | undefined {
  return isOneOf(WORKBENCH_NODE_TYPES, type) ? WORKBENCH_NODE_DEFINITIONS[type] : undefined
}

export const getWorkbenchNodeMenuGroupId = (type: string) => getWorkbenchNodeDefinition(type)?.menuGroup
export const getWorkbenchNodeMenuOrder = (type: string) => getWorkbenchNodeDefinition(type)?.menuOrder ?? 0

/** The type under which users know a node. */
export function getShownNodeType(node: Pick<CanvasWindow, 'type' | 'data'>): string {
  return isStoryboardGuideBoard(node) ? 'storyboard-guide-board' : node.type
}
