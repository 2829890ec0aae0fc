import { vi } from 'vitest'
import type { TovanApi } from '#bridge/contract'
import { decode, encode } from '#bridge/message'
import { filePathHandlers } from '../../platform/bridge/file-paths'
import { Requests } from '../../platform/bridge/requests'
import { ScriptedDialogs } from '../../platform/dialogs'
import type { AppWindow } from '../../platform/windows/app-window'
import { openTestStore } from '../test-store'
import { registerLocalStoreIpc, type StoreRequestOptions } from './register-local-store-ipc'

type Options = Partial<Omit<StoreRequestOptions, 'store' | 'dialogs'>> & { userId?: string | null }

/** The requests over a real store, asked as pages of two windows do. */
export function openTestRequests({ userId = 'mei', ...options }: Options = {}) {
  const store = openTestStore({ userId })
  const dialogs = new ScriptedDialogs()
  const requests = new Requests()
  const broadcast = vi.fn()
  requests.add('pageScript', filePathHandlers)
  registerLocalStoreIpc(
    { handle: (namespace, handlers) => requests.add(namespace, handlers), broadcast },
    {
      store,
      dialogs,
      styleImageFolder: '',
      starterPackagePath: '',
      shareLinks: { fetch, policy: { shareDomain: null, allowDevelopmentHosts: false }, temporaryFolder: store.userDataFolder },
      ...options,
    },
  )

  function openPage() {
    let givenPath = ''
    const send = async (method: string) => (method === 'DOM.getFileInfo' ? { path: givenPath } : { result: { objectId: 'file' } })
    const sender = { window: { destroyed: false, page: { send } } as unknown as AppWindow, send: () => {} }
    const ask = async (name: string, args: unknown[]) =>
      decode(encode(await requests.answer(name, decode(encode(args)) as unknown[], sender, true)))
    const namespace = (group: string) =>
      new Proxy(
        {},
        {
          get:
            (_, method) =>
            (...args: unknown[]) =>
              ask(`${group}.${String(method)}`, args),
        },
      )
    return {
      ...({ localStore: namespace('localStore'), settings: namespace('settings') } as Pick<TovanApi, 'localStore' | 'settings'>),
      /** The user drops the file on the page. */
      give: async (...filePaths: string[]) => {
        for (const path of filePaths) {
          givenPath = path
          await ask('pageScript.readFilePath', [1])
        }
      },
    }
  }

  return { store, dialogs, broadcast, openPage, ...openPage() }
}
