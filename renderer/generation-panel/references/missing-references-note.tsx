/*
 * Lists the references that the active world can't supply for a node, taking into account the
 * characters that are only heard. That last question needs the whole canvas graph, not just the
 * node's inputs. Without an active world the list is empty.
 */
import { listMissingWorldReferences, listOnlyHeardCharacters } from '#schema/canvas/generation-inputs/index'
import type { JsonRecord } from '#schema/record-reading'
import { MissingReferences } from '../../generation-controls'
import { useEditorState } from '../../workbench/editor/editor-context'
import { useCanvasGraph } from '../prompt/use-node-prompt'

/** What the World of an open node has nothing to send of. */
export function MissingReferencesNote({ data, speakingCharacterIds }: { data: JsonRecord; speakingCharacterIds?: string[] }) {
  const world = useEditorState((state) => state.activeWorld)
  const onlyHeardIds = listOnlyHeardCharacters(data, useCanvasGraph())
  return <MissingReferences missing={world ? listMissingWorldReferences(data, world, speakingCharacterIds, onlyHeardIds) : []} />
}
