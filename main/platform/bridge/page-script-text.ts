import type { PageScriptSettings } from '#bridge/page-script'

/** How the message begins that the page's console gets when the script throws. */
export const PAGE_SCRIPT_FAILED = 'The bridge script failed:'

/** Wraps the bundled page script so that its settings exist for nothing else in the page. */
export function pageScriptText(bundle: string, settings: PageScriptSettings): string {
  const guarded = `try {${bundle}\n} catch (error) { console.error(${JSON.stringify(PAGE_SCRIPT_FAILED)}, error) }`
  return `((settings) => {${guarded}})(${JSON.stringify(settings)})`
}
