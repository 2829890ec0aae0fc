import type { ComponentProps } from 'react'
import { classNames } from '../../foundation/controls'
import type { IconComponent } from '../../foundation/page-chrome'
import './node-cards.css'

/** What a node's frame holds. */
export function CanvasNodeCard({ className, ...props }: ComponentProps<'div'>) {
  return <div {...props} className={classNames('node-card', className)} />
}

/** The icon of a node's type, where there is nothing else to show. */
export function CanvasNodeCenterIcon({ icon: Icon }: { icon: IconComponent }) {
  return <Icon size={48} className="node-center-icon" />
}
