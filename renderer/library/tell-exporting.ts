import type { Translate } from '../foundation/texts/i18n'
import { appToast } from '../foundation/toasts'

/** A package with many videos takes minutes to write, and nothing else on the screen would show that. */
export async function tellExporting<Result>(exported: Promise<Result>, t: Translate): Promise<Result> {
  const notice = appToast.loading(t('common.package.exporting'))
  try {
    return await exported
  } finally {
    appToast.dismiss(notice)
  }
}
