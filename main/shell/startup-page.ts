interface StartupPage {
  locale: string
  /** Why start-up failed, as text. Without it the page says that the studio is starting. */
  failure?: { reason: string; logPath: string }
}

const TEXTS = {
  en: {
    starting: 'TovanStudio is starting',
    preparing: 'Preparing your local workspace…',
    failed: 'TovanStudio could not start',
    failure: 'The studio could not finish its local set-up. Please leave this window open and send the start-up log to support.',
    log: 'Start-up log: ',
  },
  zh: {
    starting: 'TovanStudio 正在启动',
    preparing: '正在准备本地工作区，请稍候…',
    failed: 'TovanStudio 启动失败',
    failure: '应用未能完成本地初始化。请保留此窗口，并将启动日志发给支持人员。',
    log: '启动日志：',
  },
  ja: {
    starting: 'TovanStudio を起動しています',
    preparing: 'ローカルワークスペースを準備しています…',
    failed: 'TovanStudio を起動できませんでした',
    failure: 'ローカルの初期化を完了できませんでした。このウィンドウを開いたまま、起動ログをサポートにお送りください。',
    log: '起動ログ：',
  },
}

const CLIPS = [
  { width: 8, color: '#d9b945' },
  { width: 16, color: '#ee7a62' },
  { width: 24, color: '#72d63e' },
  { width: 16, color: '#4c98ad' },
  { width: 8, color: '#8878b5' },
]

/** What the main window shows until the interface can be loaded, and instead of it when start-up has failed. */
export function startupPageHtml({ locale, failure }: StartupPage): string {
  const language = locale.startsWith('zh') ? 'zh' : locale.startsWith('ja') ? 'ja' : 'en'
  const texts = TEXTS[language]
  const detail = failure && `${failure.reason}\n\n${texts.log}${failure.logPath}`
  return `<!doctype html>
<html lang="${language === 'zh' ? 'zh-CN' : language}">
<head>
<meta charset="UTF-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(failure ? texts.failed : texts.starting)}</title>
<style>
  html, body { height: 100%; margin: 0 }
  body {
    display: flex; flex-direction: column; align-items: center; justify-content: center; gap: 28px;
    background: #0f1014; color: #ecefe8; font: 14px/1.6 system-ui, "Noto Sans CJK SC", sans-serif;
  }
  h1 { margin: 0; animation: float 4s ease-in-out infinite }
  p { display: flex; align-items: baseline; gap: 10px; max-width: 560px; margin: 0 32px }
  i { flex: none; width: 8px; height: 8px; border-radius: 50%; background: #72d63e; animation: breathe 2s ease-in-out infinite }
  pre {
    box-sizing: border-box; max-width: min(760px, calc(100% - 64px)); max-height: 40vh; margin: 0; padding: 16px; overflow: auto;
    border-radius: 10px; background: #1a1c20; white-space: pre-wrap; overflow-wrap: anywhere; user-select: text;
    font: 12px/1.6 ui-monospace, monospace;
  }
  .failed h1, .failed i { animation: none }
  .failed i { background: #ef4444 }
  @keyframes float { 50% { transform: translateY(-5px) } }
  @keyframes breathe { 50% { opacity: .35 } }
  @media (prefers-reduced-motion: reduce) { h1, i { animation: none !important } }
</style>
</head>
<body class="${failure ? 'failed' : ''}">
<h1 aria-label="Tovan Studio">${wordmark(failure ? 'currentColor' : undefined)}</h1>
<p role="status"><i aria-hidden="true"></i><span>${escapeHtml(failure ? texts.failure : texts.preparing)}</span></p>
${detail ? `<pre tabindex="0">${escapeHtml(detail)}</pre>` : ''}
</body>
</html>`
}

/** The product's clips with its name, in the product's colours or in one. */
function wordmark(color?: string): string {
  const clips = CLIPS.map((clip, row) => {
    const y = 4 + row * 8
    return `<rect x="0" y="${y}" width="${clip.width * 1.5}" height="6" rx="3" fill="${color ?? clip.color}"/>`
  })
  return `<svg width="260" height="46" viewBox="0 0 260 46" aria-hidden="true">${clips.join('')}<text x="52" y="32"
    fill="currentColor" font-family="system-ui, sans-serif" font-size="30" font-weight="650" textLength="200">TovanStudio</text></svg>`
}

const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', "'": '&#39;', '"': '&quot;' }

const escapeHtml = (text: string) => text.replace(/[&<>'"]/g, (character) => ESCAPES[character]!)
