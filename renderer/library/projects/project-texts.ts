/*
 * Holds the texts of the project library in English, Chinese and Japanese, grouped by where they
 * are used. It is plain data: callers name a text by its dotted path, as the package feedback does
 * with `projects.package.exportPartialTitle`, where the part after `projects` is the path in this
 * tree. Renaming or moving a key therefore breaks the callers that spell it out. Words in braces,
 * such as {count} and {name}, are places for values and must keep the same spelling in all three
 * languages. The default project names come from the schema instead of being repeated here.
 */
import { DEFAULT_PROJECT_NAMES } from '#schema/default-names'
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * `satisfies` checks the shape of the tree but keeps its exact keys in the type, which an
 * annotation as `TextTree` would widen. Where one English wording serves every number, the number
 * stands after a colon: 'Projects deleted: 1' reads as well as 'Projects deleted: 5'. Where it
 * stands inside the phrase, there are two keys, `countOne` and `countMany`. `recoverable` and
 * `irreversible` contradict each other, so a dialog may show just one of them. `embeddedWorldOn`
 * is shown after an export without a check for a world, hence its 'if it has one'.
 */
export const projectTexts = {
  actions: {
    deleteProject: { en: 'Delete project', zh: '删除项目', ja: 'プロジェクトを削除' },
    exportProject: { en: 'Export project', zh: '导出项目', ja: 'プロジェクトを書き出す' },
    importProject: { en: 'Import project', zh: '导入项目', ja: 'プロジェクトを読み込む' },
    more: { en: 'More', zh: '更多', ja: 'その他' },
    newProject: { en: 'New project', zh: '新建项目', ja: '新規プロジェクト' },
  },
  batchDelete: {
    deleted: { en: 'Projects deleted: {count}', zh: '已删除 {count} 个项目', ja: '{count}件のプロジェクトを削除しました' },
    deleting: { en: 'Deleting…', zh: '正在删除…', ja: '削除中…' },
    description: {
      en: 'Selected projects: {count}. Their canvases and storyboards go with them. Worlds stay.',
      zh: '已选择 {count} 个项目，其中的画布和分镜会一并删除，世界会保留。',
      ja: '選択中のプロジェクト：{count}件。キャンバスと絵コンテも削除されます。ワールドは残ります。',
    },
    failed: { en: 'The projects could not be deleted', zh: '项目删除失败', ja: 'プロジェクトを削除できませんでした' },
    irreversible: { en: 'This can’t be undone.', zh: '删除后无法恢复。', ja: 'この操作は取り消せません。' },
    recoverable: {
      en: 'You find them in the recycle bin.',
      zh: '删除后可在回收站中找到。',
      ja: '削除したものはごみ箱に入ります。',
    },
    title: { en: 'Delete the selected projects?', zh: '删除所选项目？', ja: '選択したプロジェクトを削除しますか？' },
  },
  deletedElsewhere: {
    en: '“{name}” was deleted or moved outside this window. Look for it in the recycle bin here, or in that of your computer. If its folder was moved, put it back.',
    zh: '“{name}”已在此窗口之外被删除或移走，请在这里的回收站或电脑的回收站中查找。如果移动过它的文件夹，放回原处即可。',
    ja: '「{name}」はこのウィンドウの外で削除または移動されました。ここのごみ箱か、パソコンのごみ箱を確認してください。フォルダーを移動した場合は、元の場所に戻してください。',
  },
  /** Followed by a number. */
  defaultName: DEFAULT_PROJECT_NAMES,
  deleteDialog: {
    description: {
      en: 'The project moves to the recycle bin.',
      zh: '项目将移到回收站。',
      ja: 'プロジェクトはごみ箱に移動します。',
    },
    failed: { en: 'The project could not be deleted', zh: '项目删除失败', ja: 'プロジェクトを削除できませんでした' },
    irreversible: {
      en: 'The project and its canvas are deleted for good.',
      zh: '项目及其画布将被永久删除。',
      ja: 'プロジェクトとキャンバスは完全に削除されます。',
    },
    title: { en: 'Delete this project?', zh: '删除此项目？', ja: 'このプロジェクトを削除しますか？' },
  },
  empty: {
    description: {
      en: 'Start with a novel, or with one idea.',
      zh: '从一部小说或一个想法开始。',
      ja: '小説から、またはひとつのアイデアから始めましょう。',
    },
    title: { en: 'No projects yet', zh: '还没有项目', ja: 'プロジェクトはまだありません' },
  },
  package: {
    copyWorldAndImport: { en: 'Import the World as a copy', zh: '将世界导入为副本', ja: 'ワールドをコピーとして読み込む' },
    embeddedWorldOn: { en: 'With its World, if it has one', zh: '如已绑定世界，则一并包含', ja: 'ワールドがあれば一緒に含まれます' },
    exportCompleteTitle: { en: 'Project exported', zh: '项目已导出', ja: 'プロジェクトを書き出しました' },
    exportFailed: { en: 'The project could not be exported', zh: '项目导出失败', ja: 'プロジェクトを書き出せませんでした' },
    exportPartialTitle: {
      en: 'Project exported, with media missing',
      zh: '项目已导出，但缺少部分媒体',
      ja: 'プロジェクトを書き出しました（一部のメディアなし）',
    },
    importCompleteTitle: { en: 'Project imported', zh: '项目已导入', ja: 'プロジェクトを読み込みました' },
    importConflictProject: {
      en: 'This project is in your library already.',
      zh: '你的项目库中已有此项目。',
      ja: 'このプロジェクトはすでにライブラリにあります。',
    },
    importConflictProjectAndWorld: {
      en: 'This project and its World are in your library already.',
      zh: '你的项目库中已有此项目及其世界。',
      ja: 'このプロジェクトとワールドはすでにライブラリにあります。',
    },
    importConflictTitle: { en: 'Keep or replace?', zh: '保留还是替换？', ja: '残しますか、置き換えますか？' },
    importConflictWorld: {
      en: 'The World of this project is in your library already.',
      zh: '你的项目库中已有此项目所用的世界。',
      ja: 'このプロジェクトのワールドはすでにライブラリにあります。',
    },
    importFailed: { en: 'The project could not be imported', zh: '项目导入失败', ja: 'プロジェクトを読み込めませんでした' },
    importOutdated: {
      en: 'The file or your library has changed since you chose it. Choose the file again.',
      zh: '选择之后，文件或项目库已有变动。请重新选择文件。',
      ja: '選んだあとで、ファイルまたはライブラリが変わりました。ファイルを選び直してください。',
    },
    importPartialTitle: {
      en: 'Project imported, with media missing',
      zh: '项目已导入，但缺少部分媒体',
      ja: 'プロジェクトを読み込みました（一部のメディアなし）',
    },
    keepExistingAndImportCopy: { en: 'Import as a copy', zh: '作为副本导入', ja: 'コピーとして読み込む' },
    mergeWorldAndImport: { en: 'Merge the World', zh: '合并世界', ja: 'ワールドを統合' },
    replaceProject: { en: 'Replace the project', zh: '替换项目', ja: 'プロジェクトを置き換える' },
    replaceProjectAndMergeWorld: {
      en: 'Replace the project, merge the World',
      zh: '替换项目，合并世界',
      ja: 'プロジェクトを置き換え、ワールドを統合',
    },
    replaceProjectAndWorld: { en: 'Replace both', zh: '两者都替换', ja: '両方を置き換える' },
    replaceWorldAndImport: { en: 'Replace the World', zh: '替换世界', ja: 'ワールドを置き換える' },
  },
  recent: {
    description: { en: 'Novels on their way to the screen', zh: '正在走向银幕的小说', ja: '映像になっていく小説たち' },
    title: { en: 'Projects', zh: '项目', ja: 'プロジェクト' },
  },
  selection: {
    batchDelete: { en: 'Delete', zh: '删除', ja: '削除' },
    batchExport: { en: 'Export', zh: '导出', ja: '書き出す' },
    countMany: { en: '{count} projects selected', zh: '已选择 {count} 个项目', ja: '{count}件のプロジェクトを選択中' },
    countOne: { en: '1 project selected', zh: '已选择 1 个项目', ja: '1件のプロジェクトを選択中' },
    exported: { en: 'Projects exported: {count}', zh: '已导出 {count} 个项目', ja: '{count}件のプロジェクトを書き出しました' },
    exportFailed: { en: 'The projects could not be exported', zh: '项目导出失败', ja: 'プロジェクトを書き出せませんでした' },
    toggle: { en: 'Select project', zh: '选择项目', ja: 'プロジェクトを選択' },
  },
} satisfies TextTree
