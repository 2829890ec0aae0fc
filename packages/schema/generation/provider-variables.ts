import type { LocalByokProviderId } from './own-key-providers'

type Variables = { apiKey: string[] } & Record<string, string[]>

/** The environment variables that give a provider's settings. Of several, the first that is set counts. */
export const PROVIDER_VARIABLES: Partial<Record<LocalByokProviderId, Variables>> = {
  kie: {
    apiKey: ['KIE_API_KEY', 'SEEDANCE_API_KEY'],
    baseUrl: ['KIE_API_BASE_URL'],
    imageModel: ['KIE_IMAGE_MODEL'],
    imageResolution: ['KIE_IMAGE_RESOLUTION'],
    videoApiKey: ['SEEDANCE_API_KEY', 'KIE_API_KEY'],
    videoBaseUrl: ['SEEDANCE_API_BASE_URL', 'KIE_VIDEO_API_BASE_URL', 'KIE_API_BASE_URL'],
    videoModel: ['KIE_VIDEO_MODEL', 'SEEDANCE_VIDEO_MODEL'],
    videoResolution: ['KIE_VIDEO_RESOLUTION', 'SEEDANCE_VIDEO_RESOLUTION'],
  },
  openai: {
    apiKey: ['OPENAI_API_KEY'],
    baseUrl: ['OPENAI_API_BASE_URL'],
    imageModel: ['OPENAI_IMAGE_MODEL'],
    imageResolution: ['OPENAI_IMAGE_RESOLUTION'],
    textModel: ['OPENAI_TEXT_MODEL'],
    maxOutputTokens: ['OPENAI_MAX_OUTPUT_TOKENS'],
  },
  openrouter: {
    apiKey: ['OPENROUTER_API_KEY'],
    baseUrl: ['OPENROUTER_API_BASE_URL'],
    textModel: ['OPENROUTER_TEXT_MODEL', 'OPENROUTER_MODEL'],
    maxOutputTokens: ['OPENROUTER_MAX_OUTPUT_TOKENS'],
  },
  gemini: {
    apiKey: ['GEMINI_API_KEY', 'GOOGLE_API_KEY', 'GOOGLE_GENERATIVE_AI_API_KEY'],
    baseUrl: ['GEMINI_API_BASE_URL'],
    apiMode: ['GEMINI_API_MODE'],
    textModel: ['GEMINI_TEXT_MODEL', 'GEMINI_MODEL'],
    maxOutputTokens: ['GEMINI_MAX_OUTPUT_TOKENS'],
  },
  runway: {
    apiKey: ['RUNWAYML_API_SECRET', 'RUNWAY_API_KEY'],
    baseUrl: ['RUNWAYML_BASE_URL'],
    videoModel: ['RUNWAY_VIDEO_MODEL', 'RUNWAY_MODEL'],
    videoResolution: ['RUNWAY_VIDEO_RESOLUTION'],
  },
  volcengine: {
    apiKey: ['VOLCENGINE_ARK_API_KEY', 'ARK_API_KEY'],
    baseUrl: ['VOLCENGINE_ARK_BASE_URL', 'ARK_API_BASE_URL'],
    videoModel: ['VOLCENGINE_VIDEO_MODEL', 'ARK_VIDEO_MODEL'],
    videoResolution: ['VOLCENGINE_VIDEO_RESOLUTION', 'ARK_VIDEO_RESOLUTION'],
  },
  seedream: {
    apiKey: ['SEEDREAM_VOLCENGINE_API_KEY'],
    baseUrl: ['SEEDREAM_IMAGE_BASE_URL'],
    imageModel: ['SEEDREAM_IMAGE_MODEL', 'SEEDREAM_IMAGE_MODEL_LITE'],
    imageResolution: ['SEEDREAM_IMAGE_RESOLUTION'],
  },
}
