/*
 * Opens a node's text in a large panel that grows out of the node and shrinks back onto it. The
 * editor state says which text is expanded, while a local id keeps the panel mounted after that
 * state is cleared. Closing runs in order: isOpen turns false, the node is measured again, the
 * panel shrinks, and only then is the local id dropped.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { WHEEL_SURFACE } from '#canvas/wheel-routing'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { toRecord, toText } from '#schema/record-reading'
import { CutText } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { ExpandableBottomPanel } from '../../foundation/overlays/expandable-bottom-panel'
import { useClosedPanel } from '../../foundation/overlays/use-closed-panel'
import { getNodeScreenRect } from '../../workbench/node-actions/node-activation'
import { readNodeText } from '../../workbench/node-actions/change-node-text'
import { TextNodeEditor } from './text-node-editor'
import { createTextPatch, stepInText } from './text-node-patches'

/** The text that is open large, above the canvas. It stays until it has shrunk back onto its node. */
export function ExpandedTextEditor() {
  const expandedId = useEditorState((state) => state.expandedTextWindowId)
  const [shownId, setShownId] = useState<string | null>(null)
  // Set during rendering, so a newly opened text appears without a detour over an effect. Null is
  // left out on purpose: it would unmount the panel before it could shrink.
  if (expandedId !== null && expandedId !== shownId) setShownId(expandedId)
  const window = useEditorState(({ document }) => document.windows.find(({ id }) => id === shownId))
  // The key gives each node a fresh panel, with its own measured place and its own growth. If the
  // node is deleted, no window is found and the panel disappears at once.
  return window && <ExpandedText key={window.id} window={window} isOpen={window.id === expandedId} onClosed={() => setShownId(null)} />
}

function ExpandedText({ window: node, isOpen, onClosed }: { window: CanvasWindow; isOpen: boolean; onClosed: () => void }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const { id, title, data } = node
  const [rect, setRect] = useState(() => getNodeScreenRect(editor, node))
  const [isGrown, setGrown] = useState(false)
  const panel = useRef<HTMLElement>(null)
  const text = readNodeText(data)

  // An effect event sees the node as it is now, without making the effect below run again at each
  // edit of the text.
  const resize = useEffectEvent((grown: boolean) => {
    // The node may have moved.
    if (!grown) setRect(getNodeScreenRect(editor, node))
    setGrown(grown)
  })
  useEffect(() => {
    // The first frame shows the panel on its node; only then can it be seen to grow.
    let frame = requestAnimationFrame(() => {
      // The same variable takes over the second frame's id, so the cleanup cancels whichever of
      // the two is still pending.
      frame = requestAnimationFrame(() => resize(isOpen))
    })
    return () => cancelAnimationFrame(frame)
  }, [isOpen])
  // Both conditions are needed: a panel just opened hasn't grown yet either, and would otherwise
  // count as closed at once.
  useClosedPanel(panel, !isOpen && !isGrown, onClosed)

  // The collapsed position is the node's horizontal centre: with a left edge of 100 and a width of
  // 300 it is 250. A change that equals the stored text is not written back, which avoids an
  // update without effect.
  return (
    <ExpandableBottomPanel
      ref={panel}
      {...{ [WHEEL_SURFACE]: `text-node-editor:${id}` }}
      aria-label={title}
      collapsedLeft={rect.left + rect.width / 2}
      collapsedTop={rect.top}
      collapsedWidth={rect.width}
      collapsedHeight={rect.height}
      collapsedMaxHeight={rect.height}
      expanded={isGrown}
      onExpandedChange={(expanded) => editor.changeTextEditorExpanded(id, expanded)}
      expandLabel={t('canvas.prompt.panel.maximize')}
      collapseLabel={t('canvas.prompt.panel.minimize')}
      firstRow={<CutText className="px-1 font-semibold">{title}</CutText>}
    >
      <TextNodeEditor
        // An imported document is another text, and opens at its own beginning.
        key={toText(toRecord(data.sourceDocument).importedAt)}
        namespace={`text-node-${id}`}
        value={text}
        placeholder={t('canvas.nodeCards.textImport.placeholder')}
        className="node-text-large"
        onChange={(next) => next !== text && editor.updateWindowData(id, createTextPatch(next))}
        onStep={(direction) => stepInText(editor, id, direction)}
      />
    </ExpandableBottomPanel>
  )
}
