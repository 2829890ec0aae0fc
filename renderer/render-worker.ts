// The hidden page in which the main process has stages captured and image edits checked.
import './all-texts'
import './page.css'
import { createRenderWorkerPage } from './director-stage/worker/render-worker-page'

Object.assign(window, { tovanRenderWorker: createRenderWorkerPage(document.getElementById('root')!) })
