/*
 * Draws the dialogs for the open question of which world a project gets: pick or name a world,
 * choose a preset style, or write a style. The question lives in the editor's flow state, whose
 * `step` says which dialog is open. The callbacks go to worldBinding, which changes the step,
 * binds a world or ends the question, and the new state then comes back here. Only the form for a
 * custom style is kept in the component.
 */
import { useEffect, useState } from 'react'
import { emptyStyleForm, isStyleFormComplete } from '#interface-rules/styles/style-changes'
import { WorldStyleEditorDialog, WorldStyleLibraryDialog, worldStylePresetName } from '../../asset-controls'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { WorldBindingDialog } from '../world-binding-dialog'
import { suggestWorldName } from './suggest-world-name'
import { type WorldBindingFlow, worldBinding, worldBindingFlow } from './world-binding'

/** An existing world or the name of a new one, and then the new one's style. */
export function WorldBindingDialogs() {
  const editor = useCanvasEditor()
  const flow = worldBindingFlow.useValue()
  // When the canvas goes away the question is answered with false, so whoever awaits it isn't left
  // waiting.
  useEffect(() => () => worldBinding(editor).finishWorldBinding(false), [editor])
  // Each question has its own id, so a new one remounts the steps and starts with an empty style
  // form.
  return flow && <Steps key={flow.id} flow={flow} />
}

function Steps({ flow }: { flow: WorldBindingFlow }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const binding = worldBinding(editor)
  const project = useEditorState((state) => state.project)
  // Held above the dialogs, so what was typed is still there after a look at the presets.
  const [form, setForm] = useState(emptyStyleForm)

  function createWithCustomStyle() {
    // Trimmed before the check, which therefore sees what would be stored. An empty negative
    // prompt becomes undefined.
    const style = { name: form.name.trim(), stylePrompt: form.stylePrompt.trim(), negativePrompt: form.negativePrompt.trim() || undefined }
    // Needs no catch, because createStyledWorld reports a failure itself and resolves to false.
    if (isStyleFormComplete(style)) void binding.createStyledWorld(style)
    else appToast.warning(t('worlds.styles.required'))
  }

  // Closing the custom style goes back to the presets, while closing one of the other two cancels
  // the question. The preset dialog first compares ids, so that a late close can't cancel a newer
  // question.
  return (
    <>
      <WorldBindingDialog
        open={flow.step === 'world'}
        projectWorkspaceId={project.workspaceId}
        defaultWorldName={flow.worldName ?? suggestWorldName(editor, flow.scriptWindowId)}
        onOpenChange={binding.cancel}
        onBindWorld={binding.bindExistingWorld}
        onCreateNew={binding.nameNewWorld}
      />
      <WorldStyleLibraryDialog
        open={flow.step === 'preset'}
        onOpenChange={() => worldBindingFlow.get(editor)?.id === flow.id && binding.cancel()}
        onBack={() => binding.showStep('world')}
        onCreateCustom={() => binding.showStep('custom')}
        onSelectPreset={(preset) => {
          const { id: presetId, stylePrompt, negativePrompt } = preset
          // The dialog gets the promise back, which gives false if no world was made.
          return binding.createStyledWorld({ presetId, name: worldStylePresetName(preset, t), stylePrompt, negativePrompt })
        }}
      />
      <WorldStyleEditorDialog
        open={flow.step === 'custom'}
        mode="create"
        form={form}
        isSaving={flow.creating ?? false}
        onOpenChange={() => binding.showStep('preset')}
        onBrowseLibrary={() => binding.showStep('preset')}
        onFormChange={(patch) => setForm({ ...form, ...patch })}
        onSave={createWithCustomStyle}
      />
    </>
  )
}
