/*
 * Shows Windows dialogs by running a PowerShell script for each request. A common beginning loads
 * Windows Forms, reads the request and creates the owner window; the script of the wanted dialog
 * follows and relies on both. Results come back as lines of output: paths, or one fixed word for a
 * confirmed message. Cancelling writes nothing, so an empty list means that the user chose
 * nothing, while a failing script throws.
 */
import { statSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { runPowerShell } from '../programs'
import { DialogError, type Dialogs, type FileFilter, type MessageDialog, type OpenDialog, type SaveDialog } from './dialogs'

/** The common dialogs, shown by PowerShell in front of all windows. The request is data, never part of the script. */
export class WindowsDialogs implements Dialogs<string> {
  async showOpenDialog(dialog: OpenDialog<string>): Promise<string[]> {
    const start = dialog.defaultPath
    // A file, or a path that doesn't exist, is replaced by the folder part of its path.
    const folder = start && (statSync(start, { throwIfNoEntry: false })?.isDirectory() ? start : dirname(start))
    if (dialog.pick === 'folder') return ask(FOLDER, { title: dialog.title, folder })
    return ask(OPEN, { title: dialog.title, folder, several: dialog.pick === 'files', filter: filterText(dialog.filters) })
  }

  async showSaveDialog(dialog: SaveDialog<string>): Promise<string | null> {
    const place = { folder: dirname(dialog.defaultPath), name: basename(dialog.defaultPath) }
    // The list is empty after cancelling, and its missing first entry becomes null.
    return (await ask(SAVE, { title: dialog.title, ...place, filter: filterText(dialog.filters) }))[0] ?? null
  }

  async showMessageDialog(dialog: MessageDialog): Promise<boolean> {
    // The dialog is handed over as it is, so the script reads the very property names of
    // MessageDialog. Renaming one there means renaming it in the script.
    return (await ask(MESSAGE, dialog)).includes('confirmed')
  }
}

// The system may hide the first window of a new process: that is the invisible one which the dialog belongs to.
const PREPARE = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Windows.Forms
[Windows.Forms.Application]::EnableVisualStyles()
$request = $env:TOVAN_DIALOG | ConvertFrom-Json
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
$owner.Show()
$owner.Activate()
`
/**
 * FileNames holds every chosen path, and PowerShell writes each on a line of its own.
 */
const OPEN = `
$dialog = New-Object Windows.Forms.OpenFileDialog -Property @{ Title = $request.title; InitialDirectory = $request.folder; Filter = $request.filter; Multiselect = $request.several }
if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.FileNames }
`
/**
 * This dialog has no filter. SelectedPath is both the folder to begin in and the answer.
 */
const FOLDER = `
$dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $request.title; SelectedPath = $request.folder }
if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.SelectedPath }
`
/**
 * SaveFileDialog asks by itself before an existing file is replaced, as the Dialogs interface
 * promises.
 */
const SAVE = `
$dialog = New-Object Windows.Forms.SaveFileDialog -Property @{ Title = $request.title; InitialDirectory = $request.folder; FileName = $request.name; Filter = $request.filter }
if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.FileName }
`
/**
 * A form built by hand, since the system's message box doesn't take labels for its buttons. The
 * dismissing button has the focus at first and also answers Escape. Only the other button gives
 * OK, so closing the window never counts as confirming. UseMnemonic is off so that an "&" in a
 * text is shown instead of marking a shortcut key.
 */
const MESSAGE = `
$form = New-Object Windows.Forms.Form -Property @{ Text = $request.title; FormBorderStyle = 'FixedDialog'; StartPosition = 'CenterScreen'; MinimizeBox = $false; MaximizeBox = $false; AutoSize = $true; AutoSizeMode = 'GrowAndShrink'; Padding = '16, 16, 16, 16' }
$rows = New-Object Windows.Forms.FlowLayoutPanel -Property @{ FlowDirection = 'TopDown'; WrapContents = $false; AutoSize = $true }
foreach ($text in $request.message, $request.detail) {
  $rows.Controls.Add((New-Object Windows.Forms.Label -Property @{ Text = $text; UseMnemonic = $false; AutoSize = $true; MaximumSize = '460, 0'; Margin = '0, 0, 0, 16' }))
}
$buttons = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true }
$dismiss = New-Object Windows.Forms.Button -Property @{ Text = $request.dismiss; UseMnemonic = $false; AutoSize = $true; DialogResult = 'Cancel' }
$buttons.Controls.Add($dismiss)
if ($request.confirm) {
  $buttons.Controls.Add((New-Object Windows.Forms.Button -Property @{ Text = $request.confirm; UseMnemonic = $false; AutoSize = $true; DialogResult = 'OK' }))
}
$rows.Controls.Add($buttons)
$form.Controls.Add($rows)
$form.AcceptButton = $dismiss
$form.CancelButton = $dismiss
$form.ActiveControl = $dismiss
if ($form.ShowDialog($owner) -eq 'OK') { 'confirmed' }
`

/** The lines that the script writes; none when the user cancels. */
async function ask(script: string, request: object): Promise<string[]> {
  // The request travels in an environment variable, so quotes or "$" in a title can't change the
  // script.
  const env = { ...process.env, TOVAN_DIALOG: JSON.stringify(request) }
  const { code, stdout, stderr } = await runPowerShell(PREPARE + script, { env })
  if (code !== 0) throw new DialogError('failed', `The dialog could not be shown: ${stderr.trim()}`)
  // The output ends with a line break, which would leave an empty last entry; the filter removes
  // it.
  return stdout.split(/\r?\n/).filter(Boolean)
}

/**
 * Name and patterns alternate between bars: World with the extension world and Pictures with png
 * and jpg give "World|*.world|Pictures|*.png;*.jpg". A bar inside a name would shift all that
 * follows, so it becomes a space. A filter without extensions shows all files.
 */
function filterText(filters: readonly FileFilter<string>[] = []): string {
  return filters
    .map(({ name, extensions }) => `${name.replaceAll('|', ' ')}|${extensions.map((end) => `*.${end}`).join(';') || '*.*'}`)
    .join('|')
}
