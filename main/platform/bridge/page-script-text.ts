import type { PageScriptSettings } from '#bridge/page-script'

/** Wraps the bundled page script so that its settings exist for nothing else in the page. */
export function pageScriptText(bundle: string, settings: PageScriptSettings): string {
  return `((settings) => {${bundle}\n})(${JSON.stringify(settings)})`
}
