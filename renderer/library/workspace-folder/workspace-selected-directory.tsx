import { useI18n } from '../../foundation/texts/i18n'

export function WorkspaceSelectedDirectory({ path }: { path: string | null | undefined }) {
  const { t } = useI18n()
  if (!path) return null
  return (
    <p className="text-xs break-all text-fg-muted select-text">
      {t('projects.workspaceUpgrade.selectedDirectory')} {path}
    </p>
  )
}
