import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import {
  ASSISTANT_HOSTS,
  type AssistantHost,
  type AssistantInstallation,
  type AssistantInstallRecord,
  type AssistantInstallStatus,
} from '#bridge/assistant-connections'
import { isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'
import { parseEmbeddedJson } from '../../db'
import { replacePrivateFile } from '../../platform/private-files'
import type { ProductionGuide } from '../../production-guide'
import { type AssistantPackage, writeAssistantPackage } from './assistant-package'
import { type CommandResult, findExecutable, runCommand } from './host-commands'

interface Deps {
  /** Where the packages and the records of their installation are kept. */
  root: string
  guide: ProductionGuide
  env: NodeJS.ProcessEnv
  homepage?: string
}

type PluginCommand = (...args: string[]) => Promise<CommandResult>

/** Connects an agent host of this machine to the endpoint, through the host's own command-line tool. */
export class AssistantInstaller {
  readonly #deps: Deps
  #isInstalling = false

  constructor(deps: Deps) {
    this.#deps = deps
  }

  overview(): Promise<AssistantInstallation[]> {
    return Promise.all(
      ASSISTANT_HOSTS.map(async (host) => ({
        host,
        available: (await findExecutable(host, this.#deps.env)) !== undefined,
        ...(await this.#readRecord(host)),
      })),
    )
  }

  async install(host: AssistantHost, endpoint: string): Promise<AssistantInstallStatus> {
    if (this.#isInstalling) return 'busy'
    this.#isInstalling = true
    try {
      return await this.#install(host, endpoint)
    } catch (error) {
      console.error('[mcp] The assistant plugin could not be installed.', error)
      return 'install_failed'
    } finally {
      this.#isInstalling = false
    }
  }

  async #install(host: AssistantHost, endpoint: string): Promise<AssistantInstallStatus> {
    const { root, env, homepage } = this.#deps
    const executable = await findExecutable(host, env)
    if (!executable) return 'missing_cli'
    const guide = await this.#deps.guide.load()
    const plugin: PluginCommand = (...args) => runCommand(executable, ['plugin', ...args], env)
    if (!(await plugin(host === 'codex' ? 'add' : 'install', '--help')).ok) return 'unsupported_cli'

    const written = await writeAssistantPackage(root, host, { guide, endpoint, homepage })
    const { version } = guide.manifest
    await registerMarketplace(plugin, host, written)
    await replacePlugin(plugin, host, written, version)
    const record: AssistantInstallRecord = { version, digest: guide.digest, installedAt: Date.now(), endpoint }
    await replacePrivateFile(this.#recordPath(host), JSON.stringify(record))
    return 'installed'
  }

  async #readRecord(host: AssistantHost): Promise<AssistantInstallRecord | undefined> {
    const { version, digest, installedAt, endpoint } = toRecord(
      parseEmbeddedJson(await readFile(this.#recordPath(host), 'utf8').catch(() => '')),
    )
    const isWhole =
      typeof version === 'string' && typeof digest === 'string' && typeof installedAt === 'number' && typeof endpoint === 'string'
    return isWhole ? { version, digest, installedAt, endpoint } : undefined
  }

  #recordPath(host: AssistantHost): string {
    return join(this.#deps.root, `${host}.json`)
  }
}

async function registerMarketplace(plugin: PluginCommand, host: AssistantHost, { marketplaceName, marketplacePath }: AssistantPackage) {
  const registered = jsonEntries(await plugin('marketplace', 'list', '--json'), 'marketplaces').find(({ name }) => name === marketplaceName)
  if (!registered) return succeed(plugin, 'marketplace', 'add', marketplacePath)
  if (!containsPath(registered, marketplacePath)) throw new Error(`The marketplace ${marketplaceName} is registered for another folder.`)
  if (host !== 'codex') await succeed(plugin, 'marketplace', 'update', marketplaceName)
}

async function replacePlugin(plugin: PluginCommand, host: AssistantHost, { marketplaceName, pluginId }: AssistantPackage, version: string) {
  const { list, remove, add, option } =
    host === 'codex'
      ? { list: ['--marketplace', marketplaceName], remove: 'remove', add: 'add', option: ['--json'] }
      : { list: [], remove: 'uninstall', add: 'install', option: ['--scope', 'user'] }
  const findInstalled = async () =>
    jsonEntries(await plugin('list', ...list, '--json'), 'installed').filter((entry) =>
      [entry.pluginId, entry.id, entry.name].includes(pluginId),
    )
  if ((await findInstalled()).length > 0) await succeed(plugin, remove, pluginId, ...option)
  await succeed(plugin, add, pluginId, ...option)
  if (!(await findInstalled()).some((entry) => entry.version === version && entry.enabled !== false)) {
    throw new Error(`The host does not list ${pluginId} ${version} as enabled.`)
  }
}

async function succeed(plugin: PluginCommand, ...args: string[]): Promise<void> {
  if (!(await plugin(...args)).ok) throw new Error(`The host's command "plugin ${args.join(' ')}" failed.`)
}

/** A list that failed counts as empty. */
function jsonEntries({ ok, output }: CommandResult, key: string): JsonRecord[] {
  const answer = ok ? parseEmbeddedJson(output) : undefined
  return toList(isRecord(answer) ? answer[key] : answer).filter(isRecord)
}

function containsPath(value: unknown, path: string): boolean {
  return value === path || (isRecord(value) && Object.values(value).some((member) => containsPath(member, path)))
}
