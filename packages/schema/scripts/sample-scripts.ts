import { synchronizeGeneratedScriptShotDirectorPlan } from '../production/director-plan'
import type { GeneratedScript, GeneratedScriptShot } from '../production/generated-script'

/** For tests: a silent shot of six seconds as a model writes it, completed as every stored shot is. */
export function createSampleShot(fields: Partial<GeneratedScriptShot> & { index: number }): GeneratedScriptShot {
  return synchronizeGeneratedScriptShotDirectorPlan({
    id: `shot-${fields.index}`,
    unitRole: 'editorial_shot',
    durationSeconds: 6,
    visualDescription: '林夏推开木门，雨水顺着门檐滴落。',
    shotSize: '中景',
    lightingMood: '冷蓝雨夜',
    cameraMotion: '固定镜头',
    speechMode: 'none',
    sourceEvidence: [],
    requiredAssetNames: [],
    referencedAssetIds: [],
    finalPromptSource: 'generated',
    finalPromptStatus: 'pending',
    ...fields,
  })
}

/** For tests. */
export function createSampleScript(shots: GeneratedScriptShot[], fields: Partial<GeneratedScript> = {}): GeneratedScript {
  return { title: '雨夜来客', summary: '林夏在雨夜里等来了一位不速之客。', characters: [], scenes: [], props: [], shots, ...fields }
}

/** For tests: three short Chinese rows of one scene with a line, a sound and a dissolve. */
export function createRainNightScript(): GeneratedScript {
  const place = { sceneLocation: '老屋门口', cameraAngle: '平视' }
  return createSampleScript([
    createSampleShot({
      index: 1,
      editorialDurationSeconds: 2.5,
      requiredAssetNames: ['林夏', '老屋'],
      referencedAssetIds: ['asset-linxia', 'asset-house'],
      directorPlan: { ...place, sceneBeat: '林夏听见敲门声', openingFrame: '木门紧闭', closingFrame: '林夏手扶门闩' },
    }),
    createSampleShot({
      index: 2,
      editorialDurationSeconds: 3,
      visualDescription: '门外站着浑身湿透的陈伯，手里提着灯笼。',
      cameraMotion: '缓慢推进',
      dialogueOrNarration: '陈伯：孩子，让我避避雨。',
      speechMode: 'dialogue',
      emotionChange: '警惕转为心软',
      requiredAssetNames: ['陈伯', '老屋'],
      referencedAssetIds: ['asset-chenbo', 'asset-house'],
      directorPlan: { ...place, sceneBeat: '陈伯求宿' },
    }),
    createSampleShot({
      index: 3,
      editorialDurationSeconds: 4.5,
      visualDescription: '灯笼在檐下摇晃，门缓缓合上。',
      shotSize: '特写',
      soundEffect: '木门吱呀作响',
      directorPlan: { ...place, sceneBeat: '门在两人身后关上', closingFrame: '门已合拢' },
    }),
  ])
}

/** For tests: the same kind of rows in English. */
export function createLighthouseScript(): GeneratedScript {
  const plan = { sceneLocation: 'Lamp room', cameraAngle: 'level angle' }
  return createSampleScript(
    [
      createSampleShot({
        index: 1,
        editorialDurationSeconds: 2.5,
        visualDescription: 'Mara wipes the salt from the lamp glass.',
        lightingMood: 'cold dawn light',
        cameraMotion: '',
        directorPlan: plan,
      }),
      createSampleShot({
        index: 2,
        editorialDurationSeconds: 3,
        visualDescription: 'She stops: a sail stands on the horizon.',
        lightingMood: 'cold dawn light',
        cameraMotion: 'slow push-in',
        dialogueOrNarration: 'Mara: He came back.',
        speechMode: 'dialogue',
        directorPlan: plan,
      }),
      createSampleShot({
        index: 3,
        editorialDurationSeconds: 4.5,
        visualDescription: 'Her hand closes around the lamp key.',
        shotSize: 'close-up',
        lightingMood: 'warm lamp glow',
        cameraMotion: 'locked camera',
        soundEffect: 'gulls far off',
        directorPlan: plan,
      }),
    ],
    { title: 'The Keeper', summary: 'A lighthouse keeper sees the sail that she stopped waiting for.' },
  )
}
