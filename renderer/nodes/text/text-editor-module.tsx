/*
 * Draws a text node in one of four ways: an empty card while its text is open large, a choice of
 * how to begin, a text field, or a light resting view. The stored data and the editing state of
 * the canvas decide between them, together with a local flag for writing. Edits and imported
 * documents go through the patches for text nodes, which also drop what was derived from the old
 * text. The choice of how to begin can also start a production or lead to a connected one.
 */
import { Clapperboard, FileUp, Pencil } from 'lucide-react'
import { useState } from 'react'
import { indexTargets, indexWindows } from '#schema/canvas/canvas-index'
import { toIntlLocale } from '../../foundation/texts/locale'
import { useI18n } from '../../foundation/texts/i18n'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { WORKBENCH_NODE_DEFINITIONS } from '../../workbench/node-types/node-definitions'
import { CanvasNodeCard, CanvasNodeCenterIcon } from '../cards/canvas-node-card'
import { CanvasNodeStartAction } from '../cards/node-card-buttons'
import { readNodeText } from '../../workbench/node-actions/change-node-text'
import type { NodeModuleProps } from '../../workbench/node-types/module-definition'
import { createTextPatch, putDocument, stepInText } from './text-node-patches'
import { startsWithTitle, TextNodeEditor } from './text-node-editor'
import { toLines } from '../../foundation/text-lines'
import './text-node.css'
import { useNovelDocumentImport } from './use-novel-document-import'

/** A story or a note: first a choice of how to begin, then its text. */
export function TextEditorModule({ windowId, data, updateData, actions, state }: NodeModuleProps) {
  const { t, locale } = useI18n()
  const editor = useCanvasEditor()
  const { editing, editorExpanded } = state
  // Writing can begin without the canvas knowing, as by a double click, so it has a flag of its
  // own beside the state of the canvas.
  const [isWriting, setWriting] = useState(editing)
  const [wasEditing, setWasEditing] = useState(editing)
  // The flag follows the canvas at the moment when editing changes and is free in between. Setting
  // state while rendering makes React start over before it draws the children, so no outdated view
  // appears.
  if (wasEditing !== editing) {
    setWasEditing(editing)
    setWriting(editing)
  }
  // Whoever closes the large text is done with writing.
  if (editorExpanded && isWriting) setWriting(false)
  const text = readNodeText(data)
  // Spaces and line ends alone don't count, so such a text is replaced without asking.
  const hasText = text.trim() !== ''
  const novel = useNovelDocumentImport({
    hasText,
    onImported(document) {
      // The card turns to the text field along with the new document.
      setWriting(true)
      putDocument(editor, windowId, document)
    },
  })

  // It is open large, above the canvas.
  if (editorExpanded) return <CanvasNodeCard />

  // Any one of these leaves the choice behind for good or for now. A text that was emptied again
  // keeps its stored mode, so the card stays a text.
  if (!(data.editorMode === 'editing' || hasText || data.sourceDocument || editing)) {
    return (
      <CanvasNodeCard className="node-text-start">
        <CanvasNodeCenterIcon icon={WORKBENCH_NODE_DEFINITIONS['text-editor'].icon} />
        <div className="flex w-full flex-col">
          <CanvasNodeStartAction
            icon={Pencil}
            label={t('canvas.nodeCards.textImport.writeContent')}
            onClick={() => {
              // The flag opens the field at once and ends when the focus leaves. The stored mode
              // keeps the choice from coming back after that.
              setWriting(true)
              updateData({ editorMode: 'editing' })
            }}
          />
          <CanvasNodeStartAction
            icon={FileUp}
            label={t('canvas.nodeCards.textImport.uploadFile')}
            loading={novel.importing}
            onClick={novel.requestImport}
          />
          <ProductionAction windowId={windowId} onCreate={actions.prepareScriptFromText} />
        </div>
      </CanvasNodeCard>
    )
  }

  const placeholder = t('canvas.nodeCards.textImport.placeholder')
  return (
    <CanvasNodeCard onDoubleClick={() => setWriting(true)}>
      {editing || isWriting ? (
        <TextNodeEditor
          namespace={`text-node-${windowId}`}
          value={text}
          placeholder={placeholder}
          onChange={(next) => next !== text && updateData(createTextPatch(next))}
          onStep={(direction) => stepInText(editor, windowId, direction)}
          onBlur={() => setWriting(false)}
          onEscape={() => {
            setWriting(false)
            // The field shows while either state holds, so ending just the local one would leave
            // it open when the canvas started the editing.
            editor.set({ editingTextWindowId: null })
          }}
        />
      ) : (
        <TextNodeText text={text} placeholder={placeholder} />
      )}
      <p className="node-text-count">
        {text.length.toLocaleString(toIntlLocale(locale))} {t('canvas.nodeCards.textImport.characters')}
      </p>
    </CanvasNodeCard>
  )
}

interface ProductionActionProps {
  windowId: string
  onCreate: NodeModuleProps['actions']['prepareScriptFromText']
}

/** Starts a production with the text, or leads to the one that it is connected with. */
function ProductionAction({ windowId, onCreate }: ProductionActionProps) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  // The first connected window of type script counts, and other connected windows are passed over.
  // Without one the button offers to create it.
  const connectedId = useEditorState(({ document }) =>
    indexTargets(document.connections)
      .get(windowId)
      ?.find((id) => indexWindows(document.windows).get(id)?.type === 'script'),
  )
  function goToProduction(id: string) {
    editor.selectWindow(id)
    editor.revealWindows([id])
  }
  // With neither a connected script nor a function to create one, the button gets no click
  // handler.
  return (
    <CanvasNodeStartAction
      icon={Clapperboard}
      label={t(`canvas.nodeCards.textImport.${connectedId ? 'goToScript' : 'createScript'}`)}
      onClick={connectedId ? () => goToProduction(connectedId) : onCreate && (() => onCreate(windowId))}
    />
  )
}

/** More lines than this don't fit into any card. */
const SHOWN_LINES = 200
/**
 * This cut comes first, so that a very long text is not split as a whole. With lines of 80
 * characters it ends the text after about 148 lines, while with lines of 20 the limit of 200 lines
 * comes first.
 */
const SHOWN_LENGTH = 12_000

/** The text as the editor shows it, but as light as can be: canvases hold hundreds. */
function TextNodeText({ text, placeholder }: { text: string; placeholder: string }) {
  // An empty line gets a line break, as an empty paragraph would have no height and the blank line
  // would vanish.
  return (
    <div className="node-text node-text-resting">
      <div className="node-text-content" data-titled={startsWithTitle(text) || undefined}>
        {text === '' && <p className="text-fg-muted">{placeholder}</p>}
        {toLines(text.slice(0, SHOWN_LENGTH))
          .slice(0, SHOWN_LINES)
          .map((line, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: Lines have nothing else that tells them apart.
            <p key={index} dir="auto" className="node-text-line">
              {line || <br />}
            </p>
          ))}
      </div>
    </div>
  )
}
