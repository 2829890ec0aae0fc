/*
 * Puts a middleware around a language model that rewrites the tool list of each request just
 * before the provider gets it. The library still checks and runs calls by the tools it was given
 * itself.
 */
import { type LanguageModel, type LanguageModelMiddleware, wrapLanguageModel } from 'ai'

type Model = Exclude<LanguageModel, string>
type CallOptions = Parameters<NonNullable<LanguageModelMiddleware['transformParams']>>[0]['params']
export type DescribedTool = Extract<NonNullable<CallOptions['tools']>[number], { type: 'function' }>

/** The model, told of other tools or other schemas than the library knows. */
export function withTools(model: Model, describe: (tools: DescribedTool[]) => DescribedTool[]): Model {
  return wrapLanguageModel({
    model: model as Parameters<typeof wrapLanguageModel>[0]['model'],
    middleware: {
      specificationVersion: 'v3',
      // Tools of other types than `function` are dropped before `describe` sees the list. A
      // request without tools keeps `undefined`, and `describe` isn't called.
      transformParams: async ({ params }) => ({
        ...params,
        tools: params.tools && describe(params.tools.filter((tool) => tool.type === 'function')),
      }),
    },
  })
}
