/*
 * Follows one journey in which an outside agent and the studio's page act on the same project. The
 * connection text is copied in the settings, parsed and turned into a single `call` function,
 * through which each agent step goes. After the steps that matter to the user, the page is checked
 * too: the mark for the guide, the project and the film. The revocation has to come last, because
 * `call` is useless from then on.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startStandIns } from '../stand-ins'
import { connectAgent, endpointEnvironment } from './agent-client'
import { expectAgentFilm, finishTasks, makeFilm } from './agent-film'
import { button, clickForNotice } from './generation-steps'
import { startKeychain } from './keychain'
import { readChapter } from './main-road'
import { startStudio } from './studio'

test('an agent that is connected from the settings makes a film while the user watches, until it is revoked', async () => {
  const { env, ledger, close } = await startStandIns()
  onTestFinished(close)
  const { page } = await startStudio({ environment: { ...env, ...(await startKeychain()), ...(await endpointEnvironment()) } })
  const openConnections = async () => {
    await button(page, 'Settings').click()
    await page.getByRole('tab', { name: 'Assistants' }).click()
  }
  await openConnections()
  await clickForNotice(button(page, 'Copy connection'), 'Copied. Paste it to your assistant.')
  const handoff = await page.evaluate(() => navigator.clipboard.readText())
  // The copied text has words before its JSON, so parsing starts at the first brace. Text after
  // the closing brace would make the parse fail.
  const call = await connectAgent(JSON.parse(handoff.slice(handoff.indexOf('{'))).mcpServers['tovan-studio'])

  await call('read_production_guide')
  await page.getByRole('listitem').filter({ hasText: 'Film agent' }).getByText('Has read guide').waitFor()
  const { id: projectId } = await call('create_project', { name: 'The Keeper' })
  await button(page, 'Back').click()
  await page.getByText('The Keeper').first().click()
  await button(page, 'Add a node').waitFor()

  const film = await makeFilm(call, projectId, readChapter())
  await expectAgentFilm(page, film, ledger)

  // What needs the render worker.
  const { revision } = await call('get_canvas_document', { projectId })
  // Making the film has changed the canvas, so the revision is read just before this call and sent
  // along as the expected one.
  const stage = await call('update_director_stage', {
    projectId,
    expectedRevision: revision,
    objects: [{ id: 'mara', kind: 'actor', name: 'Mara', transform: { position: [0, 0, 0] } }],
    cameras: [{ id: 'front', name: 'Front', position: [0, 1.6, 4], target: [0, 1, 0] }],
  })
  const [capture] = (await call('capture_director_stage', { projectId, windowId: stage.windowId })).outputs
  const sourceBlobHash = capture.blobHash
  const { inputBlobHash, maskBlobHash } = await call('prepare_image_edit', { sourceBlobHash, operation: 'outpaint', aspectRatio: '4:3' })
  const edit = { projectId, operation: 'outpaint', sourceBlobHash, inputBlobHash, maskBlobHash, canvasWindowId: capture.windowId }
  await finishTasks(call, [(await call('submit_image_edit', edit)).id])
  const versions = await call('list_canvas_media_versions', { projectId, windowId: capture.windowId })
  // The outpaint keeps the width and adds height: 1920 / 4 × 3 = 1440. The edit comes first as the
  // current version, and the capture stays behind it.
  expect(versions).toMatchObject([{ source: 'edited', width: 1920, height: 1440, isCurrent: true }, { blobHash: sourceBlobHash }])

  await page.evaluate(async () => {
    const { settings } = window.tovan!
    await settings.revokeAssistant((await settings.getAssistantConnections()).connections[0]!.clientId)
  })
  // The same client and credentials as before are used, so the rejection shows that the revocation
  // also reaches a connection that is already set up.
  await expect(call('list_projects')).rejects.toThrow()
})
