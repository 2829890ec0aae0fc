/** Of the dialog that asks for the workspace folder. */
export const FOLDER_DIALOG_TITLE = {
  zh: '选择 TovanStudio Workspace 文件夹',
  en: 'Choose a folder for TovanStudio',
  ja: 'TovanStudio のフォルダーを選択',
}
