import { useI18n } from '../../foundation/texts/i18n'
import { getWorkbenchNodeDefinition } from '../../workbench/node-types/node-definitions'
import { getWorkbenchNodeTitle } from '../../workbench/node-types/node-title'

export function FolderNodeGroupHeading({ type }: { type: string }) {
  const { t } = useI18n()
  const { icon: Icon, ink } = getWorkbenchNodeDefinition(type) ?? {}
  return (
    <h2 className="flex h-full items-center gap-2 font-semibold">
      {Icon && (
        <span style={{ color: ink }}>
          <Icon size={16} />
        </span>
      )}
      <span className="truncate">{getWorkbenchNodeTitle(type, t)}</span>
    </h2>
  )
}
