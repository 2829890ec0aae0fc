import { isRecord, type JsonRecord, toRecord, toText } from '../record-reading'
import { tellLine } from '../prompts/told-lines'
import { readOwnPrompt } from './script-linked-prompt'

/**
 * The clip of a shot into whose prompt a line has moved that an agent of an earlier version had kept beside it. What the clip was ordered with
 * tells it there as well: nobody has changed anything.
 */
export function tellLineBeside(clip: JsonRecord, dialogue: string): JsonRecord {
  const tell = ({ prompt }: JsonRecord) => tellLine({ prompt: toText(prompt), dialogue })
  const { generatedOrder, generationSource } = clip
  const settings = toRecord(generationSource).nodeGenerationSettings
  return {
    ...clip,
    ...(!readOwnPrompt(clip) && { prompt: tell(clip), sourceScriptPrompt: tell(clip) }),
    ...(isRecord(generatedOrder) && { generatedOrder: { ...generatedOrder, prompt: tell(generatedOrder) } }),
    ...(isRecord(settings) && {
      generationSource: { ...toRecord(generationSource), nodeGenerationSettings: { ...settings, prompt: tell(settings) } },
    }),
  }
}
