import { agentRuntime } from './agent-runtime'
import { assistantConnections } from './assistant-connections'
import { auth } from './auth'
import { billing } from './billing'
import { byok } from './byok'
import { capabilities } from './capabilities'
import { databaseRecovery } from './database-recovery'
import { diagnostics } from './diagnostics'
import { files } from './files'
import { localStore } from './local-store'
import type { Event, PageFunction } from './method'
import { pageScript } from './page-script'
import { proxySettings } from './proxy-settings'
import { settings } from './settings'
import { sync } from './sync'
import { system } from './system'
import { updates } from './updates'
import { volcengineAssets } from './volcengine-assets'

/**
 * Everything that the interface may ask of the main process. A new request is one line in the file of its namespace, a new
 * namespace one file and its name here; the page's object, the handlers and their checks take their types from it.
 */
export const contract = {
  agentRuntime,
  auth: { ...auth, ...billing },
  byok,
  capabilities,
  databaseRecovery,
  diagnostics,
  files,
  localStore,
  settings: { ...settings, ...proxySettings, ...assistantConnections },
  sync,
  system,
  updates,
  volcengineAssets,
}

/** The interface's `window.tovan`. */
export type TovanApi = {
  readonly [Group in keyof typeof contract]: {
    readonly [Name in keyof (typeof contract)[Group]]: PageFunction<(typeof contract)[Group][Name]>
  }
}

type Methods = typeof contract & { pageScript: typeof pageScript }

export type Namespace = keyof Methods

type FullName = { [Group in Namespace]: `${Group}.${keyof Methods[Group] & string}` }[Namespace]

type MethodOf<Name extends string> = Name extends `${infer Group extends Namespace}.${infer Member}`
  ? Member extends keyof Methods[Group]
    ? Methods[Group][Member]
    : never
  : never

type NameOf<Kind> = { [Name in FullName]: MethodOf<Name> extends { kind: Kind } ? Name : never }[FullName]

/** Names such as `updates.onStateChanged`. */
export type EventName = NameOf<'event'>

export type EventPayload<Name extends EventName> = MethodOf<Name> extends Event<infer Payload> ? Payload : never

export type PageMethods = { [Name in NameOf<'page-method'>]: PageFunction<MethodOf<Name>> }

/** The requests of one namespace, as the page calls them. */
export type RequestsOf<Group extends Namespace> = {
  [Name in keyof Methods[Group] as Methods[Group][Name] extends { kind: 'request' } ? Name : never]: PageFunction<Methods[Group][Name]>
}
