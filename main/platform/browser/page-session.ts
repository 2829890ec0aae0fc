/** A line to one page of the browser, in the messages of the DevTools protocol. Only main/platform speaks them. */
export interface PageSession {
  send<T = unknown>(method: string, params?: object): Promise<T>
  /** Returns the function that ends the subscription. */
  on(event: string, listener: (params: any) => void): () => void
}
