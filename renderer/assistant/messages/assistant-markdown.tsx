import { Check } from 'lucide-react'
import { Lexer } from 'marked'
import { memo, type ReactNode } from 'react'
import Markdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import remend from 'remend'
import './assistant-markdown.css'

const PLUGINS = [remarkGfm]
/** What the studio opens. */
const WEB_ADDRESS = /^https:\/\//i

const components: Components = {
  h1: 'h3',
  h2: 'h3',
  h3: 'h4',
  table: ({ children }) => (
    <div className="assistant-table">
      <table>{children}</table>
    </div>
  ),
  a: ({ href = '', children }) => (WEB_ADDRESS.test(href) ? <Link href={href}>{children}</Link> : <span title={href}>{children}</span>),
  // Loading it would tell its server whatever the model has put into the address.
  img: ({ alt }) => (alt ? <span className="text-fg-secondary">{alt}</span> : null),
  input: ({ checked = false }) => (
    <span role="checkbox" aria-checked={checked} aria-disabled>
      {checked && <Check size={11} />}
    </span>
  ),
}

/** Neither an anchor, which the window itself could follow, nor a button, which doesn't wrap with the words around it. */
function Link({ href, children }: { href: string; children: ReactNode }) {
  const open = () => void window.tovan?.system.openExternalUrl(href).catch(() => {})
  return (
    <span role="link" tabIndex={0} title={href} onClick={open} onKeyDown={({ key }) => key === 'Enter' && open()}>
      {children}
    </span>
  )
}

/** A model's words, which nobody has checked: no HTML is drawn, and nothing is loaded. */
export function AssistantMarkdown({ text, isGrowing = false }: { text: string; isGrowing?: boolean }) {
  return (
    <div data-assistant-markdown>
      {(isGrowing ? splitBlocks(text) : [text]).map((part, place) => (
        <Part key={place} text={part} />
      ))}
    </div>
  )
}

const Part = memo(function Part({ text }: { text: string }) {
  return (
    <Markdown skipHtml remarkPlugins={PLUGINS} components={components}>
      {text}
    </Markdown>
  )
})

/** So that only the last block of a growing reply is parsed again. What is still open in it, such as an emphasis, is closed. */
function splitBlocks(text: string): string[] {
  const blocks = new Lexer().blockTokens(text.replace(/\r\n?/g, '\n')).filter(({ type }) => type !== 'space')
  return blocks.map(({ raw }, place) => (place === blocks.length - 1 ? remend(raw) : raw))
}
