/*
 * Puts two stores, each with a service on a folder of its own, on either side of a simulated
 * drive, and checks that both come to rest with the same content. openStudios builds the pair. A
 * test then mixes edits, drive steps and rescans through wait, or lets both sides change something
 * before the drive takes a step, and as a rule calls settle before it compares. The drive, the
 * edits and the mixing draw from one seeded generator, so one more draw anywhere changes all that
 * follows it.
 */
import { readdirSync, readFileSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import { WORLD_ASSET_KINDS } from '#schema/records/world'
import { copyFolder } from '../../scripts/copy-folder.mjs'
import { openTestStore } from '../store/test-store'
import { createRandom, TestDrive } from './test-drive'
import { generate, imageNode, newFolder, openTestFolder, picture, startService, textNode } from './test-folder'

/**
 * The loop over the World asset kinds takes its seeds by position, so this list has to be at least
 * as long as WORLD_ASSET_KINDS.
 */
const SEEDS = [2, 4, 7]
const ROUNDS = 3
const STEPS = 25

/**
 * Fills the fields of a media version that the history test does not look at. The fields that
 * matter there are spread over it.
 */
const UNKNOWN_VERSION = {
  ...({ mediaKind: 'image', source: 'generated', mimeType: 'image/png', sizeBytes: null, width: null, height: null } as const),
  ...{ durationSeconds: null, generationRunId: null, generationTaskId: null, generationSnapshot: {} },
}

/** Two computers with a folder each, and the drive that keeps both the same. */
async function openStudios(seed: number) {
  const random = createRandom(seed)
  // The studios wait for what may be still on its way, and scan only when they are told to.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'], now: Math.ceil(Date.now() / 1000) * 1000 })
  // This also runs after a failure, so the faked clock does not reach the next test.
  onTestFinished(() => void vi.useRealTimers())
  const first = await openTestFolder()
  // Saved before the folder is copied, so that both studios begin with this node in a project of
  // the same id. That is why first.projectId serves for either of them below.
  await first.save(textNode('start', 'start'))
  const root = newFolder()
  copyFolder(first.root, root, { preserveTimestamps: true })
  const drive = new TestDrive([first.root, root], random)
  const store = openTestStore()
  const service = await startService(store)
  await service.selectRoot(root)
  const studios = [first, { store, service, root }].map((studio) => ({
    store: studio.store,
    service: studio.service,
    root: studio.root,
    // The store stays and this.service is replaced, so a service that was taken out of the studio
    // earlier is the stopped one afterwards. No folder is selected again: the new service is
    // handed nothing but the store.
    async restart() {
      await this.service.stop()
      this.service = await startService(studio.store)
    },
    nodes: () => toList(studio.store.canvas.getCanvasDocument(first.projectId)?.windows).map(toRecord),
    lines: () => toList(studio.store.canvas.getCanvasDocument(first.projectId)?.connections).map(toRecord),
    // Replaces the whole canvas. Nodes left out of windows are deleted, and a call without
    // connections removes every line.
    save(windows: JsonRecord[], connections: JsonRecord[] = []) {
      this.service.saveCanvasDocument(first.projectId, { windows, connections })
    },
  }))
  // Repeats delivery, scans and a jump in time until calm reaches 3. A step of the drive sets calm
  // to 0 and the end of that same round makes it 1, so two quiet rounds after the last delivery
  // are enough. Two studios that kept answering each other would go on for ever, hence the limit
  // of 39 rounds.
  const settle = async () => {
    for (let [calm, looks] = [0, 0]; calm < 3; calm++) {
      expect(++looks, 'They come to rest').toBeLessThan(40)
      while (drive.step()) calm = 0
      // A scan with a message fails the test here, so a test that expects one has to call rescan
      // by itself.
      for (const { service } of studios) expect(await service.rescan()).toMatchObject({ message: null })
      // Setting the time moves Date but fires no faked timeout, so waits that are measured by the
      // clock run out while scans on a timer stay still.
      vi.setSystemTime(Date.now() + 61_000)
    }
  }
  /** While the drive is at work and both look at their folders now and then. */
  const wait = async (act: () => void) => {
    for (let step = 0; step < STEPS; step++) {
      vi.setSystemTime(Date.now() + 10)
      // Draws 0 and 1 act, 2 to 6 let the drive take a step, and 7 to 9 scan a studio picked at
      // random. In 25 steps that makes about five edits, with files half delivered between them.
      // What these scans report is not checked.
      const chance = random(10)
      if (chance < 2) act()
      else if (chance < 7) drive.step()
      else await studios[random(2)]!.service.rescan()
    }
  }
  await settle()
  return { random, studios, settle, wait }
}

type Studio = Awaited<ReturnType<typeof openStudios>>['studios'][number]

/** What a user does next, who sees what this studio has. Answers the texts that have been written and replaced by it. */
function edit(studio: Studio, random: (below: number) => number, id: string) {
  // Read once, because the node is found again below by object identity. On an empty canvas node
  // is undefined, and each choice ends in adding a node.
  const [nodes, lines] = [studio.nodes(), studio.lines()]
  const node = nodes[random(nodes.length)]
  const change = (changed: JsonRecord) => nodes.map((other) => (other === node ? { ...node, ...changed } : other))
  // 0 deletes, 1 changes the title, 2 rewrites, and both 3 and 4 add, so the canvas tends to grow.
  const choice = random(5)
  if (choice === 0 && node) {
    // Lines at either end of the node go with it, so that none points at a missing node.
    const isKept = (line: JsonRecord) => line.fromWindowId !== node.id && line.toWindowId !== node.id
    studio.save(
      nodes.filter((other) => other !== node),
      lines.filter(isKept),
    )
    return { replaced: textOf(node) }
  }
  if (choice === 1 && node) {
    studio.save(change({ title: id }), lines)
    return {}
  }
  // The full stop matters, as the tests look for these texts with includes: without it, the words
  // of node 1 would also be found in those of node 12.
  const written = `Words of ${id}.`
  if (choice === 2 && node) {
    const field = node.type === 'text-editor' ? 'text' : 'prompt'
    studio.save(change({ data: { ...toRecord(node.data), [field]: written } }), lines)
    return { written, replaced: textOf(node) }
  }
  const added = random(2) ? textNode(id, written) : { id, type: 'image-generation', title: id, data: { prompt: written } }
  studio.save([...nodes, added], node ? [...lines, { id, fromWindowId: node.id, toWindowId: id }] : lines)
  return { written }
}

/**
 * An empty text falls through to the prompt, where the image nodes that edit makes keep their
 * words.
 */
const textOf = ({ data }: JsonRecord) => toText(toRecord(data).text) || toText(toRecord(data).prompt)

for (const seed of SEEDS) {
  test(`what one of two computers does reaches the other whole, in whatever order a cloud drive brings the files (${seed})`, async () => {
    const { random, studios, settle, wait } = await openStudios(seed)
    let count = 0
    for (let round = 0; round < ROUNDS; round++) {
      // One studio writes during the whole round, so what it has at the end of wait is what both
      // must show after settle.
      const writer = studios[random(2)]!
      await wait(() => edit(writer, random, `node ${++count}`))
      const made = [writer.nodes(), writer.lines()]
      await settle()
      for (const { nodes, lines, root } of studios) {
        expect([nodes(), lines()]).toEqual(made)
        // A second copy of a text, or a file left behind by a deleted node, would make this count
        // too high.
        const texts = readdirSync(join(root, 'local/Pilot.project')).filter((name) => name.endsWith('.md'))
        expect(texts).toHaveLength(nodes().filter(({ type }) => toText(type) === 'text-editor').length)
      }
    }
  })
}

for (const seed of SEEDS) {
  test(`two computers that edit the same canvas at once end alike, and lose no words of either (${seed})`, async () => {
    const { random, studios, settle, wait } = await openStudios(seed)
    let count = 0
    for (let round = 0; round < ROUNDS; round++) {
      const words = new Set<string>()
      await wait(() => {
        const { written, replaced = '' } = edit(studios[random(2)]!, random, `node ${++count}`)
        // Words that a user saw and replaced may go; words that the acting studio had not yet
        // received may not. If node 7 rewrites the node that holds "Words of node 3.", that text
        // leaves the set and "Words of node 7." enters it. If the studio still showed an older
        // text there, both stay in the set and must be found at the end.
        for (const text of words) if (replaced.includes(text)) words.delete(text)
        if (written) words.add(written)
      })
      await settle()
      // Maps by id leave the order of the nodes out of the comparison.
      const [one, other] = studios.map(({ nodes }) => new Map(nodes().map((node) => [node.id, [node.title, textOf(node)]])))
      expect(one).toEqual(other)
      // Words count as kept if any file under the first root holds them, on the canvas or not.
      // They contain nothing that JSON would escape, so they are found in JSON files as well.
      const files = readdirSync(studios[0]!.root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
      const kept = files.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'utf8')).join('\n')
      expect([...words].filter((text) => !kept.includes(text))).toEqual([])
    }
  })
}

test('two computers that work on the same World at once end alike, and lose nothing of either', async () => {
  const { random, studios, settle, wait } = await openStudios(SEEDS[0]!)
  const worldId = studios[0]!.store.worlds.createWorld({ name: 'Harbour' }).id
  const quay = studios[0]!.store.worlds.createScene(worldId, { name: 'Quay', description: 'Stones.' })
  const ship = studios[0]!.store.worlds.createProp(worldId, { name: 'Ship' })
  await settle()
  const made: string[] = []
  // Both know the ship by now. The other studio still has it while it makes changes of its own,
  // and these must not bring it back.
  studios[0]!.store.worlds.deleteProp(ship.id)
  await wait(() => {
    const [{ worlds }, text] = [studios[random(2)]!.store, `Lamp ${made.length}.`]
    // Read from the studio that acts, so the text is appended to what that one has seen so far.
    // When both append before the drive delivers, neither description holds the other's words, and
    // both have to survive.
    const { description } = worlds.getWorld(worldId)!.scenes[0]!
    if (random(2)) worlds.createProp(worldId, { name: text })
    else worlds.updateScene(quay.id, { description: `${description} ${text}` })
    made.push(text)
  })
  await settle()
  // The props are compared by sorted name, so their order is not part of the check.
  const [one, other] = studios.map(({ store }) => {
    const { scenes, props } = store.worlds.getWorld(worldId)!
    return [scenes[0]!.description, ...props.map(({ name }) => name).sort()]
  })
  expect(one).toEqual(other)
  expect(one).not.toContain('Ship')
  expect(made.filter((text) => !one!.join().includes(text))).toEqual([])
})

for (const [at, kind] of WORLD_ASSET_KINDS.entries()) {
  test(`a ${kind} for which two computers make a picture at once has one of them, and the other in its history`, async () => {
    const { studios, settle } = await openStudios(SEEDS[at]!)
    const { worlds, generatedWorldAssets } = studios[0]!.store
    const worldId = worlds.createWorld({ name: '港' }).id
    // The entity is on both sides before any picture is, so the two pictures compete for one
    // entityId instead of making two entities of one name.
    const { entityId } = generatedWorldAssets.materializeGeneratedWorldAsset({ worldId, kind, name: '码头' })
    await settle()
    const made = await Promise.all(
      studios.map(async ({ store }, index) => {
        const blobHash = await generate(store, await picture(['red', 'blue'][index]!))
        const image = { blobHash, imageVersion: { source: 'generated' as const } }
        store.generatedWorldAssets.materializeGeneratedWorldAsset({ worldId, kind, entityId, name: '码头', ...image })
        return blobHash
      }),
    )
    // Each folder takes in its own picture while the drive stands still, so the drive then has two
    // versions of one entity to carry.
    for (const { service } of studios) await service.rescan()
    await settle()
    for (const { store, root } of studios) {
      const { assetImageVersions, ...world } = store.worlds.getWorld(worldId)!
      // With the kind scene, this reads world.scenes and world.sceneAssets.
      expect([world[`${kind}s`].map(({ name }) => name), world[`${kind}Assets`].length]).toEqual([['码头'], 1])
      expect(new Set(assetImageVersions.map(({ blobHash }) => blobHash))).toEqual(new Set(made))
      // toMatchObject also compares the length of arrays, so exactly one version is current, and
      // it is the one that the entity shows.
      expect(assetImageVersions.filter(({ isCurrent }) => isCurrent)).toMatchObject([{ blobHash: world[`${kind}Assets`][0]!.blobHash }])
      for (const blobHash of made) expect(store.blobs.getAssetFile(blobHash)).not.toBeNull()
      // Both pictures can still be opened, yet just one of them lies as a .png under local.
      const pictures = readdirSync(join(root, 'local'), { recursive: true, encoding: 'utf8' }).filter((path) => path.endsWith('.png'))
      expect(pictures).toEqual([expect.stringMatching(/码头\.png$/)])
    }
  })
}

test('what two computers put into the recycle bin at once is one thing there, and comes back once', async () => {
  const { studios, settle } = await openStudios(SEEDS[0]!)
  const worldId = studios[0]!.store.worlds.createWorld({ name: 'Harbour' }).id
  const { id: entityId } = studios[0]!.store.worlds.createScene(worldId, { name: 'Quay', description: 'Stones.' })
  await settle()
  const listItems = () => Promise.all(studios.map(({ service }) => service.recycleBin.listRecycleBinItems()))
  for (const [at, studio] of studios.entries()) {
    await studio.service.recycleBin.deleteWorldAssets({ worldId, assets: [{ kind: 'scene', entityId }] })
    // Each side rewrites the same node with words of its own, so one version is replaced and goes
    // to the bin as a copy.
    studio.save([textNode('start', `Words of ${at}.`)])
    await studio.service.rescan()
  }
  await settle()
  // Capitals sort first, so sorting gives Quay and then start, and the reversal below turns that
  // into this order.
  const names = [expect.stringMatching(/^start .*copy/), 'Quay']
  expect(
    (await listItems()).map((items) =>
      items
        .map(({ displayName }) => displayName)
        .sort()
        .reverse(),
    ),
  ).toEqual([names, names])

  const { recycleBin } = studios[0]!.service
  const quay = (await recycleBin.listRecycleBinItems()).find(({ displayName }) => displayName === 'Quay')!
  expect((await recycleBin.restoreRecycleBinItems([quay.id])).failures).toEqual([])
  await settle()
  for (const { store } of studios) expect(store.worlds.getWorld(worldId)!.scenes).toMatchObject([{ name: 'Quay', description: 'Stones.' }])
  // The copy of start is what remains. Quay has left the bin on both sides, though it was restored
  // on one.
  expect((await listItems()).map((items) => items.length)).toEqual([1, 1])
})

for (const seed of SEEDS) {
  test(`what one of two computers renames while both work on it stays one, with all that they have made (${seed})`, async () => {
    const { random, studios, settle, wait } = await openStudios(seed)
    const { store, service } = studios[0]!
    const worldId = store.worlds.createWorld({ name: 'Quay' }).id
    await settle()
    // There is no settle between the renames and the edits, so the other studio goes on for a
    // while under the old names.
    await service.updateWorld(worldId, { name: 'Port' })
    await service.renameProject(store.projects.listProjects()[0]!.id, 'Ferry')
    let count = 0
    await wait(() => {
      const [studio, name] = [studios[random(2)]!, `lamp ${++count}`]
      studio.store.worlds.createProp(worldId, { name })
      studio.save([...studio.nodes(), textNode(name, name)])
    })
    await settle()
    for (const {
      store: { worlds, projects },
      nodes,
      root,
    } of studios) {
      expect([...worlds.listWorlds(), ...projects.listProjects()].map(({ name }) => name)).toEqual(['Port', 'Ferry'])
      // Each act adds one prop and one node; the extra node is start.
      expect([worlds.getWorld(worldId)!.props.length, nodes().length]).toEqual([count, count + 1])
      // A folder left behind under an old name would be a third.
      expect(readdirSync(join(root, 'local')).filter((name) => /\.(world|project)$/.test(name))).toHaveLength(2)
    }
  })
}

test('a copy that users make of a World’s folder stays beside it, also where several computers use the folder', async () => {
  const { studios, settle } = await openStudios(1)
  const { store, service, root } = studios[0]!
  store.worlds.createWorld({ name: 'Quay' })
  await settle()
  const folder = join(root, 'local/Quay')
  const [name] = readdirSync(join(root, 'local')).filter((each) => each.endsWith('.world'))
  copyFolder(join(root, 'local', name!), `${folder} copy.world`)
  // settle cannot serve here, as it demands scans without a message. The clock still moves 61
  // seconds after each look, so the copy has to outlast such waits too.
  for (let look = 0; look < 3; look++) {
    expect((await service.rescan()).message).toContain('both directories retained')
    vi.setSystemTime(Date.now() + 61_000)
  }
  expect(readdirSync(`${folder} copy.world`)).toContain('world.json')
})

test('what two computers have done apart, one of them for long and the other before it was closed, is put together', async () => {
  const { studios, settle } = await openStudios(1)
  const [desk, laptop] = studios as [Studio, Studio]
  desk.save(['ferry', 'harbour', 'storm'].map((id) => textNode(id, id)))
  await settle()
  const rewrite = ({ nodes }: Studio, id: string, text: string) => nodes().map((node) => (node.id === id ? textNode(id, text) : node))
  laptop.save(rewrite(laptop, 'ferry', 'The last ferry').filter(({ id }) => id !== 'storm'))
  await laptop.service.rescan()
  // Nothing has been delivered yet, and what the old service held in memory is gone. The edit and
  // the deletion have to come from the store and the folder.
  await laptop.restart()
  // Each draft is scanned into the desk's folder while the drive stands still, so the laptop's one
  // round of changes meets 25 later ones.
  for (let draft = 1; draft <= 25; draft++) {
    desk.save(rewrite(desk, 'harbour', `Draft ${draft}`))
    await desk.service.rescan()
  }
  await settle()
  for (const { nodes } of studios)
    expect(new Map(nodes().map((node) => [node.id, textOf(node)]))).toEqual(
      new Map([
        ['ferry', 'The last ferry'],
        ['harbour', 'Draft 25'],
      ]),
    )
})

test('projects that two computers give one name at once stay apart, and are called the same on both', async () => {
  const { studios, settle } = await openStudios(1)
  for (const [at, { store, service }] of studios.entries())
    service.saveCanvasDocument(store.projects.createProject('New').id, { windows: [textNode(`scene ${at}`, 'Rain')], connections: [] })
  await settle()
  // Maps each project name to the ids of its nodes. Which project becomes New-1 is left open as
  // long as both studios agree, so the sets below check names and nodes apart.
  const [one, other] = studios.map(({ store: { projects, canvas } }) => {
    const nodesOf = (id: string) => toList(canvas.getCanvasDocument(id)?.windows).map((node) => toRecord(node).id)
    return new Map(projects.listProjects().map(({ id, name }) => [name, nodesOf(id).join()]))
  })
  expect(one).toEqual(other)
  expect(new Set(one!.keys())).toEqual(new Set(['Pilot', 'New', 'New-1']))
  expect(new Set(one!.values())).toEqual(new Set(['start', 'scene 0', 'scene 1']))
})

test('a project that one computer deletes while another works on it stays, with its pictures', async () => {
  for (const seed of SEEDS) {
    const { studios, settle } = await openStudios(seed)
    const [desk, laptop] = studios as [Studio, Studio]
    const { id } = desk.store.projects.listProjects()[0]!
    const shown = await Promise.all(['red', 'blue', 'green'].map(async (color) => generate(desk.store, await picture(color))))
    desk.save([...desk.nodes(), ...shown.map((blobHash, at) => imageNode(`picture ${at}`, blobHash))])
    await settle()
    // The laptop's edit is scanned and the desk's deletion is done before the drive moves either
    // of them.
    laptop.save(laptop.nodes().map((node) => (node.id === 'start' ? textNode('start', 'On the train.') : node)))
    await laptop.service.rescan()
    await desk.service.recycleBin.moveProjectToRecycleBin(id)
    await settle()
    for (const { store, nodes, root, service } of studios) {
      expect(nodes().map((node) => node.id)).toEqual(['start', 'picture 0', 'picture 1', 'picture 2'])
      expect(textOf(nodes()[0]!)).toBe('On the train.')
      for (const blobHash of shown) expect(store.blobs.getAssetFile(blobHash)).not.toBeNull()
      const pictures = readdirSync(join(root, 'local/Pilot.project')).filter((name) => name.endsWith('.png'))
      expect(pictures).toHaveLength(3)
      // The nodes are back with their project, so none may be left in the bin as an item of its
      // own.
      expect((await service.recycleBin.listRecycleBinItems()).filter(({ kind }) => kind === 'node')).toEqual([])
    }
  }
})

test('a World that one computer deletes while another works on it stays, with its pictures', async () => {
  for (const seed of SEEDS) {
    const { studios, settle } = await openStudios(seed)
    const [desk, laptop] = studios as [Studio, Studio]
    const { id: worldId } = desk.store.worlds.createWorld({ name: '港' })
    const names = ['林夏', '陈伯', '阿满']
    for (const [at, name] of names.entries()) {
      const image = {
        blobHash: await generate(desk.store, await picture(['red', 'blue', 'green'][at]!)),
        imageVersion: { source: 'generated' as const },
      }
      desk.store.generatedWorldAssets.materializeGeneratedWorldAsset({ worldId, kind: 'character', name, ...image })
    }
    await settle()
    // This one prop is all that the laptop does, and it has to be enough to keep the World with
    // its three characters.
    laptop.store.worlds.createProp(worldId, { name: '铜铃' })
    await laptop.service.rescan()
    await desk.service.recycleBin.moveWorldToRecycleBin(worldId)
    await settle()
    for (const { store } of studios) {
      const { characters, characterAssets, props } = store.worlds.getWorld(worldId)!
      expect(new Set([...characters, ...props].map(({ name }) => name))).toEqual(new Set([...names, '铜铃']))
      for (const { blobHash } of characterAssets) expect(store.blobs.getAssetFile(blobHash)).not.toBeNull()
      expect(characterAssets).toHaveLength(3)
    }
  }
})

test('what each of two computers has made for one node at once stays in its history, and so does what the other has replaced', async () => {
  const { studios, settle } = await openStudios(SEEDS[0]!)
  const [desk, laptop] = studios as [Studio, Studio]
  const { id } = desk.store.projects.listProjects()[0]!
  const make = async (studio: Studio, color: string) => {
    const blobHash = await generate(studio.store, await picture(color))
    const made = { projectId: id, windowId: 'shot', blobHash, createdAt: new Date().toISOString() }
    studio.store.mediaVersions.upsertCanvasMediaVersion({ ...UNKNOWN_VERSION, ...made })
    studio.save([imageNode('shot', blobHash)])
    return blobHash
  }
  const historyOf = ({ store }: Studio) => store.mediaVersions.listCanvasMediaVersions(id, 'shot')
  const first = await make(desk, 'white')
  await settle()
  // Neither studio has seen the other's picture when it makes its own, and both save it in the
  // node "shot".
  const own = [await make(desk, 'red'), await make(laptop, 'blue')]
  for (const { service } of studios) await service.rescan()
  await settle()
  const last = await make(desk, 'black')
  await settle()
  for (const [at, studio] of studios.entries()) {
    const history = historyOf(studio)
    // Other entries are allowed: the desk must list white, red and black, the laptop white, blue
    // and black.
    expect(history.map(({ blobHash }) => blobHash)).toEqual(expect.arrayContaining([first, own[at], last]))
    expect(history.filter(({ isCurrent }) => isCurrent)).toMatchObject([{ blobHash: last }])
  }
})

test('files to which a cloud drive gives other times are all read, however many there are', async () => {
  const { studios, settle } = await openStudios(SEEDS[0]!)
  const [desk, laptop] = studios as [Studio, Studio]
  const names = Array.from({ length: 12 }, (_, at) => `Scene ${at}`)
  desk.save(names.map((name) => textNode(name, `Words of ${name}.`)))
  await settle()
  // The contents stay as they were; just the access and modification times change, which
  // utimesSync takes in seconds.
  for (const name of names) utimesSync(join(laptop.root, 'local/Pilot.project', `${name}.md`), 1_700_000_000, 1_700_000_000)
  // A computer that is so busy that only some of the files are read in a turn.
  let now = performance.now()
  // performance is not among the timers faked above, so it is replaced here. Each call moves it
  // half a second on, so a limit of two seconds, say, is used up after about four calls.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 500))
  onTestFinished(() => clock.mockRestore())
  expect(await laptop.service.rescan()).toMatchObject({ status: 'ready', message: null })
  expect(laptop.nodes()).toEqual(desk.nodes())
})
