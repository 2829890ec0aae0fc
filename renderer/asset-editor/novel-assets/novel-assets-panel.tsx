/*
 * Renders the dialog body that extracts story entities from one text node and turns them into
 * assets of the active world. The canvas windows, the world and the per-window work state are all
 * read from shared stores, so the panel keeps no state of its own and follows whatever the two
 * actions write there. Extraction needs text; preparation also needs a world. Each candidate is
 * paired with a step worked out from the current windows, and that step decides which candidates
 * the button for all of them takes.
 */
import { Images, ScanText } from 'lucide-react'
import { fingerprint } from '#schema/fingerprint'
import { resolveWorldStyleProfile } from '#schema/production/styles/world-style-resolution'
import { toRecord } from '#schema/record-reading'
import type { WorldBundle } from '#schema/records/world'
import { readExtractedAssets, resolveExtractedAssetStep } from '#interface-rules/materialization/extracted-assets'
import { WorldStyleBindingControl } from '../../asset-controls'
import { Button } from '../../foundation/controls'
import { DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { CardNotice } from '../../library/collections/card-notice'
import { useWorldEdits } from '../../workbench/editing/use-world-edits'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { worldAccessSlot } from '../../workbench/features/workbench-slots'
import { readNodeText } from '../../workbench/node-actions/change-node-text'
import { novelAssetActions, novelAssetWork } from './novel-asset-actions'
import { NovelAssetCandidateRow } from './novel-asset-candidate-row'

/** Finds the characters, scenes and props of a text node's story, and makes them assets of the project's world. */
export function NovelAssetsPanel({ textWindowId }: { textWindowId: string }) {
  // Hooks run before any check for a missing node or world, because their order has to be the same
  // on each render. What is missing is replaced by an empty value further down.
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const windows = useEditorState((state) => state.document.windows)
  const world = useEditorState((state) => state.activeWorld)
  // The hook can't be skipped while no world is bound, so it gets an empty id then. The edit
  // function is handed on only in the branch where `world` exists.
  const editWorld = useWorldEdits(world?.world.id ?? '')
  // Work is kept per text window, so another window's extraction doesn't show here. A window
  // without an entry falls back to the defaults: not extracting, no error, nothing being prepared.
  const { extracting = false, extractError, preparingIds = [] } = novelAssetWork.useValue()[textWindowId] ?? {}
  const { extractAssets, prepareAssets } = novelAssetActions(editor)

  // The text window can be gone from the canvas while the dialog is still mounted. The text is
  // then empty, which disables extraction.
  const node = windows.find(({ id }) => id === textWindowId)
  const text = node ? readNodeText(node.data) : ''
  // The step depends on the other windows as well as on the candidate, so a change on the canvas
  // can move a row to another step without a new extraction.
  const rows = readExtractedAssets(node).map((candidate) => ({ candidate, step: resolveExtractedAssetStep(candidate, windows) }))
  // Candidates at any other step are left out of the batch. With steps `prepareAsset`, `retry` and
  // a third one, two ids are sent and the button's label counts 2; with none left the button is
  // disabled.
  const actionableIds = rows.filter(({ step }) => step === 'prepareAsset' || step === 'retry').map(({ candidate }) => candidate.id)
  // One candidate under way is enough to disable all rows and to show the batch button as loading,
  // while `preparingIds` still tells which row is the one at work.
  const preparing = preparingIds.length > 0
  // Tells an extraction that came back empty from one that hasn't run on this text. The stored
  // fingerprint has to match the present text, so editing the story after an empty result brings
  // back the `empty` message. It is a function so that the text is fingerprinted just when there
  // are no rows to show.
  const foundNothing = () => !extractError && toRecord(node?.data.assetExtraction).sourceTextFingerprint === fingerprint(text)

  return (
    <>
      <DialogHeader>
        <DialogTitle>{t('canvas.nodeCards.novelAssets.title')}</DialogTitle>
        <DialogDescription>{t('canvas.nodeCards.novelAssets.subtitle')}</DialogDescription>
      </DialogHeader>
      {rows.length === 0 ? (
        <div className="grid justify-items-center gap-3 py-12 text-center text-fg-secondary">
          <ScanText size={28} className="text-fg-muted" />
          {t(`canvas.nodeCards.novelAssets.${foundNothing() ? 'noAssetsFound' : 'empty'}`)}
        </div>
      ) : (
        <>
          <section className="flex flex-none items-center justify-between gap-3 rounded-lg bg-card3 p-3">
            <p>{t(`canvas.nodeCards.novelAssets.${describeWorld(world)}`)}</p>
            {world ? (
              <WorldStyleBindingControl bundle={world} editWorld={editWorld} className="size-12" />
            ) : (
              <Button type="button" onClick={() => void worldAccessSlot.of(editor)?.requestWorldSelect()}>
                {t('canvas.nodeCards.novelAssets.bindWorld')}
              </Button>
            )}
          </section>
          <ul tabIndex={0} className="-mx-5 min-h-0 overflow-y-auto px-5 -outline-offset-2">
            {rows.map((row) => (
              <NovelAssetCandidateRow
                key={row.candidate.id}
                {...row}
                preparing={preparingIds.includes(row.candidate.id)}
                disabled={!world || preparing}
                onPrepare={() => void prepareAssets(textWindowId, [row.candidate.id])}
              />
            ))}
          </ul>
        </>
      )}
      {extractError && <CardNotice tone="danger" summary={t('common.cardNotices.operationFailed')} detail={extractError} />}
      <DialogFooter className="items-center">
        {rows.length > 0 && <p className="mr-auto text-xs text-fg-muted">{t('canvas.nodeCards.novelAssets.costHint')}</p>}
        <Button
          type="button"
          variant={rows.length > 0 ? 'secondary' : 'default'}
          iconLeft={<ScanText />}
          loading={extracting}
          disabled={text.trim() === ''}
          onClick={() => void extractAssets(textWindowId)}
        >
          {t(`canvas.nodeCards.novelAssets.${extracting ? 'extracting' : 'extract'}`)}
        </Button>
        {rows.length > 0 && (
          <Button
            type="button"
            iconLeft={<Images />}
            loading={preparing}
            disabled={!world || extracting || actionableIds.length === 0}
            onClick={() => void prepareAssets(textWindowId, actionableIds)}
          >
            {interpolateMessage(t('canvas.nodeCards.novelAssets.prepareAll'), { count: actionableIds.length })}
          </Button>
        )}
      </DialogFooter>
    </>
  )
}

/**
 * Returns the last part of a text key under `canvas.nodeCards.novelAssets`, so each returned word
 * needs an entry there. Having no world comes before having no style, since the style is read from
 * the world.
 */
function describeWorld(bundle: WorldBundle | null | undefined) {
  if (!bundle) return 'worldRequired'
  return resolveWorldStyleProfile(bundle.world.style).profile ? 'styleTitle' : 'styleRequired'
}
