/*
 * Provides the frame that the inspectors share: a fixed heading, a scrolling body split into
 * groups, and a fixed row of actions. The heading, body and action row are meant as siblings in a
 * flex column of limited height, where the body takes the space that is left.
 */
import { Copy, RotateCcw, Trash2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { directorStagePaletteColor } from '#interface-rules/canvas/director-stage-colors'
import { Button } from '../../foundation/controls'
import { CutText, type IconComponent } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'

/**
 * Children land at the right end, after the title. The title may shrink to nothing, so a long name
 * gives way to them.
 */
export function InspectorHeading({ icon: Icon, title, children }: { icon: IconComponent; title: string; children?: ReactNode }) {
  return (
    <div className="flex h-12 flex-none items-center gap-2 border-b border-border pr-2 pl-4">
      <Icon size={17} className="flex-none text-fg-muted" />
      <CutText className="min-w-0 flex-1 font-semibold">{title}</CutText>
      {children}
    </div>
  )
}

/**
 * Without min-h-0 a flex child does not shrink below its content, and a long form would push the
 * action row out of the panel instead of scrolling.
 */
export function InspectorBody({ children }: { children: ReactNode }) {
  return <div className="min-h-0 flex-1 overflow-y-auto">{children}</div>
}

/**
 * The dividing line is left out on the last group, so groups need to be direct siblings for the
 * lines to fall between them.
 */
export function InspectorGroup({ icon: Icon, label, children }: { icon: IconComponent; label: string; children: ReactNode }) {
  return (
    <section className="grid grid-cols-1 gap-3 border-border p-4 not-last:border-b">
      <h3 className="flex items-center gap-2 text-xs font-semibold text-fg-secondary">
        <Icon size={15} />
        {label}
      </h3>
      {children}
    </section>
  )
}

/**
 * The heading row has a fixed height, so sections line up with or without an action.
 */
export function StagePanelSection({ label, action, children }: { label: string; action?: ReactNode; children: ReactNode }) {
  return (
    <section className="flex flex-col gap-0.5">
      <div className="flex h-7 items-center justify-between pl-2">
        <h3 className="text-xs font-semibold text-fg-muted">{label}</h3>
        {action}
      </div>
      {children}
    </section>
  )
}

/**
 * Takes the palette's name and looks the colour up, so the swatch has no colours of its own.
 */
export function PaletteSwatch({ palette }: { palette: string }) {
  return (
    <span
      className="inline-block size-3 flex-none rounded-full border border-border-strong"
      style={{ background: directorStagePaletteColor(palette) }}
    />
  )
}

export interface InspectorActions {
  onDuplicate: () => void
  onDelete: () => void
}

/**
 * Columns are created per button and share the width equally: two without onReset, three with it.
 */
export function InspectorActionRow({ onReset, onDuplicate, onDelete }: InspectorActions & { onReset?: () => void }) {
  const { t } = useI18n()
  return (
    <div className="grid flex-none auto-cols-fr grid-flow-col gap-1 border-t border-border p-2 *:px-1">
      {onReset && (
        <Button variant="ghostSecondary" iconLeft={<RotateCcw size={15} />} onClick={onReset}>
          {t('directorStage.actions.reset')}
        </Button>
      )}
      <Button variant="ghostSecondary" iconLeft={<Copy size={15} />} onClick={onDuplicate}>
        {t('directorStage.actions.duplicate')}
      </Button>
      <Button variant="ghostSecondary" className="text-fg-danger" iconLeft={<Trash2 size={15} />} onClick={onDelete}>
        {t('directorStage.actions.delete')}
      </Button>
    </div>
  )
}
