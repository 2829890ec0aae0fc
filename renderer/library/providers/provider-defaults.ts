/** Which provider serves each capability until the saved choice is known. */
export const defaultRouting = { text: 'gemini', image: 'kie', video: 'kie' } as const

/** The form of a provider that nothing is saved for. */
export const defaultProviderValues = {
  apiKey: '',
  apiMode: 'native',
  baseUrl: '',
  imageApiMode: 'kie',
  imageModel: '',
  imageResolution: '',
  maxOutputTokens: '',
  mediaProtocol: 'openrouter',
  textModel: '',
  videoModel: '',
  videoResolution: '',
}

/** The form of the Volcengine asset library before anything is typed. */
export const emptyForm = { accessKeyId: '', secretAccessKey: '', sessionToken: '', projectName: 'default' }
