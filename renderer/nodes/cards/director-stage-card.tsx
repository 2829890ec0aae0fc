import type { ReactNode } from 'react'
import { type DirectorStageData, normalizeDirectorStageData } from '#schema/production/director-stage/director-stage'
import { getDirectorStageActiveSceneObjects } from '#schema/production/director-stage/director-stage-editing'
import type { JsonRecord } from '#schema/record-reading'
import { useI18n } from '../../foundation/texts/i18n'
import { WORKBENCH_NODE_DEFINITIONS } from '../../workbench/node-types/node-definitions'
import { CanvasNodeCard, CanvasNodeCenterIcon } from './canvas-node-card'
import { NodeCardActionButton, type NodeCardActionButtonProps } from './node-card-buttons'

interface DirectorStageCardProps extends Pick<NodeCardActionButtonProps, 'onAction'> {
  data: DirectorStageData
  /** The live 3D view, while the card may have one. */
  preview?: ReactNode
}

export function DirectorStageCard({ data, preview = <DirectorStagePreviewFallback />, ...action }: DirectorStageCardProps) {
  const { t } = useI18n()
  const [objects, cameras] = [getDirectorStageActiveSceneObjects(data).length, data.cameras.length]
  return (
    <CanvasNodeCard className="relative items-center justify-between p-5">
      <div aria-hidden className="pointer-events-none absolute inset-0 overflow-hidden rounded-[inherit]">
        {preview}
      </div>
      <div className="relative flex gap-2">
        <DirectorStageMetricBadge value={objects} label={t(`directorStage.node.${objects === 1 ? 'object' : 'objects'}`)} />
        <DirectorStageMetricBadge value={cameras} label={t(`directorStage.node.${cameras === 1 ? 'camera' : 'cameras'}`)} />
      </div>
      <div className="relative">
        <NodeCardActionButton label={t('directorStage.node.doubleClickOpen')} {...action} />
      </div>
    </CanvasNodeCard>
  )
}

export function DirectorStageSummaryCard({ data, onAction }: { data: JsonRecord; onAction: () => void }) {
  return <DirectorStageCard data={normalizeDirectorStageData(data)} onAction={onAction} />
}

export function DirectorStagePreviewFallback() {
  return (
    <div className="grid size-full place-items-center">
      <CanvasNodeCenterIcon icon={WORKBENCH_NODE_DEFINITIONS['director-stage'].icon} />
    </div>
  )
}

function DirectorStageMetricBadge({ label, value }: { label: string; value: number }) {
  return (
    <p className="rounded-md bg-fill-overlay px-3 py-1 text-node-sm whitespace-nowrap text-fg-secondary">
      <b className="font-semibold text-fg-on-media tabular-nums">{value}</b> {label}
    </p>
  )
}
