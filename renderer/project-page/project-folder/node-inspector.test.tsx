import { expect, test } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { AuthProvider } from '../../library/account/account-context'
import { QueryCacheProvider } from '../../library/query-cache-provider'
import { renderNodes } from '../../nodes/test-nodes'
import { NodeInspector } from './node-inspector'

test.each([
  { shape: 'upright', width: 360, height: 640 },
  { shape: 'wide', width: 640, height: 360 },
])('a picture that is $shape fits into the window', async ({ width, height }) => {
  const picture = createSampleWindow({ id: 'picture', type: 'image-generation', x: 5000, width, height })
  const { screen } = await renderNodes(
    [picture],
    { selectedWindowId: 'picture' },
    <div style={{ width: 900 }}>
      <QueryCacheProvider>
        <AuthProvider>
          <NodeInspector />
        </AuthProvider>
      </QueryCacheProvider>
    </div>,
  )
  const shown = screen.container.querySelector('[data-folder-node-inspector] [data-canvas-window]')!.getBoundingClientRect()
  expect(shown.width / shown.height).toBeCloseTo(width / height)
  expect(shown.height).toBeLessThan(window.innerHeight)
})
