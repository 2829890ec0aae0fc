import type { ComponentType } from 'react'

/** An icon that is still to be drawn, in the size that its place needs. */
export type IconComponent = ComponentType<{ size?: number | string; className?: string }>
