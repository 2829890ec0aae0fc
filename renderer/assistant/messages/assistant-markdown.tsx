import { Check } from 'lucide-react'
import { memo } from 'react'
import Markdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import './assistant-markdown.css'

const PLUGINS = [remarkGfm]
const WEB_ADDRESS = /^https?:\/\//i

const components: Components = {
  h1: 'h3',
  h2: 'h3',
  h3: 'h4',
  table: ({ children }) => (
    <div className="assistant-table">
      <table>{children}</table>
    </div>
  ),
  a: ({ href = '', children }) =>
    WEB_ADDRESS.test(href) ? (
      <button type="button" title={href} onClick={() => void window.tovan?.system.openExternalUrl(href).catch(() => {})}>
        {children}
      </button>
    ) : (
      <span>{children}</span>
    ),
  // Loading it would tell its server whatever the model has put into the address.
  img: ({ alt }) => (alt ? <span className="text-fg-secondary">{alt}</span> : null),
  input: ({ checked = false }) => (
    <span role="checkbox" aria-checked={checked} aria-disabled>
      {checked && <Check size={11} />}
    </span>
  ),
}

/** A model's words, which nobody has checked: no HTML is drawn, and nothing is loaded. */
export const AssistantMarkdown = memo(function AssistantMarkdown({ text }: { text: string }) {
  return (
    <div data-assistant-markdown>
      <Markdown skipHtml remarkPlugins={PLUGINS} components={components}>
        {text}
      </Markdown>
    </div>
  )
})
