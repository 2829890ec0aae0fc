import type { ReactNode } from 'react'
import { classNames } from '../../foundation/controls'
import type { IconComponent } from '../../foundation/page-chrome'
import { CanvasNodeCard, CanvasNodeCenterIcon } from './canvas-node-card'
import { NodeCardActionButton, type NodeCardActionButtonProps } from './node-card-buttons'

/** The labels of one grid differ. */
export interface NodeCardMetric {
  value: string
  label: string
}

function NodeCardPanel({ className, children }: { className?: string; children: ReactNode }) {
  return <div className={classNames('node-card-panel', className)}>{children}</div>
}

function NodeCardMetricGrid({ items }: { items: readonly NodeCardMetric[] }) {
  return (
    <dl className="grid grid-cols-2 gap-4">
      {items.map(({ value, label }) => (
        <div key={label} className="flex min-w-0 flex-col-reverse">
          <dt className="truncate text-node-sm text-fg-muted">{label}</dt>
          <dd className="truncate text-node font-semibold tabular-nums">{value}</dd>
        </div>
      ))}
    </dl>
  )
}

function NodeCardMetricPanel({ items, children }: { items: readonly NodeCardMetric[]; children?: ReactNode }) {
  return (
    <NodeCardPanel>
      <NodeCardMetricGrid items={items} />
      {children}
    </NodeCardPanel>
  )
}

export interface NodeCardActionSummaryProps extends Pick<NodeCardActionButtonProps, 'isNextStep' | 'onAction'> {
  icon: IconComponent
  /** In place of the icon. It takes the room that the rest leaves. */
  picture?: ReactNode
  metrics?: readonly NodeCardMetric[]
  description?: string | undefined
  actionLabel: string
}

/** A card that sums up what is done elsewhere, with the way there. */
export function NodeCardActionSummary({ icon, picture, metrics = [], description, actionLabel, ...action }: NodeCardActionSummaryProps) {
  return (
    <CanvasNodeCard className="items-center justify-center gap-5 p-6 text-center">
      {picture ?? <CanvasNodeCenterIcon icon={icon} />}
      {metrics.length > 0 && <NodeCardMetricPanel items={metrics} />}
      {description && <p className="text-node-sm text-fg-muted">{description}</p>}
      <NodeCardActionButton label={actionLabel} {...action} />
    </CanvasNodeCard>
  )
}
