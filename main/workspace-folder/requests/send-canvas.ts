import { setImmediate } from 'node:timers/promises'
import { toList } from '#schema/record-reading'
import { createRepeatsOmission } from '#schema/repeated-texts'
import { answer, type Handlers } from '../../platform/bridge'
import type { LocalStore } from '../../store/local-store'
import { requireString } from '../../store/requests/argument-readers'

/** About two megabytes of a production. */
const NODES_PER_PIECE = 100

/** Sends the nodes of a large canvas piece by piece, with time for other work in between, and answers the rest of it. */
export function sendCanvas(canvas: Pick<LocalStore['canvas'], 'openCanvas'>): Handlers<'pageScript'>['readCanvas'] {
  return answer(
    (projectId, id) => [requireString(projectId, 'Project id'), requireString(id, 'Id of the pieces')],
    async (projectId, id, sender) => {
      const stored = await canvas.openCanvas(projectId)
      const nodes = toList(stored?.document.windows)
      if (!stored || nodes.length <= NODES_PER_PIECE) return stored
      const omitRepeats = createRepeatsOmission()
      for (let start = 0; start < nodes.length; start += NODES_PER_PIECE) {
        sender.send('pageScript.onCanvasPiece', { id, nodes: omitRepeats(nodes.slice(start, start + NODES_PER_PIECE)) })
        await setImmediate()
      }
      return { ...stored, document: { ...stored.document, windows: [] } }
    },
  )
}
