import { Shield } from 'lucide-react'
import type { DirectorBible } from '#schema/production/director-bible'
import { comprehensionTestFields, globalBibleFields } from '#interface-rules/script-state/index'
import { Button } from '../../foundation/controls'
import { useDialogText } from '../use-dialog-text'
import { DraftFormPopover, LinesField, TextField } from './draft-form'

export interface DirectorBiblePanelProps {
  value: DirectorBible
  /** The script stores no bible of its own: `value` is what it falls back to. */
  legacy: boolean
  onCommit: (bible: DirectorBible) => void
}

export function DirectorBiblePanel({ value, legacy, onCommit }: DirectorBiblePanelProps) {
  const text = useDialogText()
  return (
    <DraftFormPopover
      trigger={
        <Button type="button" variant="ghostSecondary" size="sm" iconLeft={<Shield className={legacy ? 'text-fg-warn' : undefined} />}>
          {text('directorBible.compactTitle')}
        </Button>
      }
      title={text('directorBible.title')}
      description={text('directorBible.description')}
      value={value}
      onCommit={onCommit}
    >
      {(draft, change) => (
        <>
          {globalBibleFields.map((field) => (
            <TextField
              key={field}
              label={text(`directorBible.fields.${field}`)}
              value={draft[field]}
              onChange={(typed) => change({ [field]: typed })}
            />
          ))}
          <LinesField
            label={text('directorBible.fields.globalPhysicalRules')}
            value={draft.globalPhysicalRules}
            onChange={(globalPhysicalRules) => change({ globalPhysicalRules })}
          />
          {comprehensionTestFields.map((field) => (
            <TextField
              key={field}
              label={text(`directorBible.comprehension.${field}`)}
              value={draft.viewerComprehensionTest[field]}
              onChange={(typed) => change({ viewerComprehensionTest: { ...draft.viewerComprehensionTest, [field]: typed } })}
            />
          ))}
        </>
      )}
    </DraftFormPopover>
  )
}
