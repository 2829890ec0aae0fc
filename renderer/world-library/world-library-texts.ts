import type { TextTree } from '../foundation/texts/text-tree'

export const worldLibraryTexts = {
  worlds: {
    actions: {
      newProjectFromWorld: { en: 'New project in this World', zh: '用此世界新建项目', ja: 'このワールドで新規プロジェクト' },
    },
    assetDialog: {
      feedback: {
        generateFailed: { en: 'The picture could not be generated', zh: '图片生成失败', ja: '画像を生成できませんでした' },
        historyFailed: { en: 'That version could not be brought back', zh: '无法恢复该版本', ja: 'このバージョンに戻せませんでした' },
        historySuccess: { en: 'This version is now the current one', zh: '已切换到此版本', ja: 'このバージョンに切り替えました' },
        savedBesidePicture: {
          en: 'Saved. The picture still shows the earlier description, until you generate it again.',
          zh: '已保存。图片仍是按之前的描述画的，重新生成后才会更新。',
          ja: '保存しました。画像は以前の説明のままです。生成し直すと変わります。',
        },
        uploadFailed: { en: 'The picture could not be uploaded', zh: '图片上传失败', ja: '画像をアップロードできませんでした' },
        voiceFailed: { en: 'The voice could not be saved', zh: '音色保存失败', ja: '声を保存できませんでした' },
        voiceSuccess: { en: 'Voice saved', zh: '音色已保存', ja: '声を保存しました' },
      },
    },
    batchDelete: {
      deleted: { en: 'Assets deleted: {count}', zh: '已删除 {count} 个资产', ja: '{count}件のアセットを削除しました' },
      failed: { en: 'Not everything could be deleted', zh: '部分内容未能删除', ja: '一部を削除できませんでした' },
      restoreFailed: {
        en: 'The deletion could not be undone. Look in the recycle bin.',
        zh: '无法撤销删除，请到回收站查看。',
        ja: '削除を元に戻せませんでした。ごみ箱を確認してください。',
      },
      restored: { en: 'Deletion undone', zh: '已撤销删除', ja: '削除を元に戻しました' },
    },
    binding: {
      bindSelected: { en: 'Use this World', zh: '使用所选世界', ja: 'このワールドを使う' },
      createSectionTitle: { en: 'Start a new World', zh: '新建世界', ja: '新しいワールドを作る' },
      emptyHint: { en: 'Name a new one above to begin.', zh: '在上方输入名称即可新建。', ja: '上で名前を付けて作成できます。' },
      existingSectionTitle: { en: 'Use one of your Worlds', zh: '使用已有世界', ja: '既存のワールドを使う' },
      or: { en: 'or', zh: '或', ja: 'または' },
    },
    browser: {
      selectAsset: { en: 'Choose an asset to see it here', zh: '选择一个资产以在此查看', ja: 'アセットを選ぶと、ここに表示されます' },
    },
    cloud: {
      error: { en: 'Sync could not be switched on', zh: '无法开启同步', ja: '同期を有効にできませんでした' },
    },
    drafts: {
      empty: { en: 'No drafts', zh: '没有草稿', ja: '下書きはありません' },
      promote: { en: 'Make asset', zh: '转为资产', ja: 'アセットにする' },
      promoteInto: { en: 'Add it to', zh: '添加到', ja: '追加先' },
      remove: { en: 'Remove draft', zh: '移除草稿', ja: '下書きを削除' },
      removeDescription: {
        en: 'The picture leaves the drafts. Canvases that show it keep it.',
        zh: '该图片将从草稿中移除，画布上的图片不受影响。',
        ja: 'この画像を下書きから外します。キャンバス上の画像は残ります。',
      },
      removeTitle: { en: 'Remove this draft?', zh: '移除此草稿？', ja: 'この下書きを削除しますか？' },
      subtitle: {
        en: 'Pictures that can become characters, scenes or props',
        zh: '可转为角色、场景或道具的图片',
        ja: 'キャラクター・シーン・小道具にできる画像',
      },
      title: { en: 'Drafts', zh: '草稿', ja: '下書き' },
      untitled: { en: 'Untitled draft', zh: '未命名草稿', ja: '無題の下書き' },
    },
    empty: {
      gone: { en: 'This World is no longer here.', zh: '此世界已不存在。', ja: 'このワールドは見つかりません。' },
    },
    import: {
      backToWorlds: { en: 'All Worlds', zh: '全部世界', ja: 'すべてのワールド' },
      characters: { en: 'Characters', zh: '角色', ja: 'キャラクター' },
      confirm: { en: 'Import ({count})', zh: '导入（{count}）', ja: '読み込む（{count}）' },
      description: {
        en: 'Copy characters, scenes and props into “{world}”.',
        zh: '将角色、场景和道具复制到“{world}”。',
        ja: 'キャラクター・シーン・小道具を「{world}」にコピーします。',
      },
      done: { en: 'Assets imported: {count}', zh: '已导入 {count} 个资产', ja: '{count}件のアセットを読み込みました' },
      empty: { en: 'There is no other World.', zh: '没有其他世界。', ja: 'ほかのワールドはありません。' },
      entry: { en: 'From another World', zh: '从其他世界导入', ja: 'ほかのワールドから' },
      loading: { en: 'Loading assets', zh: '正在加载资产', ja: 'アセットを読み込み中' },
      props: { en: 'Props', zh: '道具', ja: '小道具' },
      scenes: { en: 'Scenes', zh: '场景', ja: 'シーン' },
      title: { en: 'Import from another World', zh: '从其他世界导入', ja: 'ほかのワールドから読み込む' },
    },
    select: {
      continueToStyle: { en: 'Choose a style', zh: '选择风格', ja: 'スタイルを選ぶ' },
      nameLabel: { en: 'Name of the World', zh: '世界名称', ja: 'ワールド名' },
    },
    selection: {
      audio: { en: 'Audio', zh: '音频', ja: '音声' },
      image: { en: 'Images', zh: '图片', ja: '画像' },
      overLimit: { en: 'More than this model takes', zh: '超出此模型的上限', ja: 'このモデルの上限を超えています' },
      total: { en: 'References', zh: '参考素材', ja: '参照' },
      video: { en: 'Videos', zh: '视频', ja: '動画' },
    },
    sync: {
      enableConfirm: { en: 'Create personal copy', zh: '创建个人副本', ja: '個人用コピーを作成' },
      enableDescription: {
        en: 'A copy goes to your personal workspace and to your other devices. This World stays as it is.',
        zh: '将在你的个人工作区创建一份副本，并同步到其他设备。此世界保持不变。',
        ja: '個人ワークスペースにコピーを作り、ほかのデバイスと同期します。このワールドはそのまま残ります。',
      },
      enableTitle: { en: 'Sync this World?', zh: '同步此世界？', ja: 'このワールドを同期しますか？' },
      projectArriving: {
        en: 'Some files of this project are still on their way from your other device. They will appear here.',
        zh: '此项目的部分文件仍在从你的另一台设备传来，完成后会显示在这里。',
        ja: 'このプロジェクトのファイルの一部は、ほかのデバイスから転送中です。届きしだい、ここに表示されます。',
      },
      projectIncomplete: {
        en: 'Some files of this project can’t reach your other devices. They are missing or too large, or the cloud has no room for them.',
        zh: '此项目的部分文件未同步到其他设备：文件缺失、超出云端大小限制，或云端空间不足。',
        ja: 'このプロジェクトの一部のファイルは、ほかのデバイスにありません。ファイルが見つからないか、大きすぎるか、クラウドに空きがありません。',
      },
      projectOversized: {
        en: 'The cloud has no more room for this project, so your other devices don’t get its changes. On this device it is complete.',
        zh: '云端已没有空间容纳此项目，其他设备收不到它的更改。本机上的内容是完整的。',
        ja: 'クラウドにこのプロジェクトを保存する空きがないため、変更がほかのデバイスに届きません。このデバイスには、すべて残っています。',
      },
      personalCopyCreated: { en: 'Personal copy created', zh: '已创建个人副本', ja: '個人用コピーを作成しました' },
      status: {
        arriving: { en: 'Some files are still on their way', zh: '部分文件仍在传输', ja: '一部のファイルを転送中' },
        conflict: { en: 'Sync conflict', zh: '同步冲突', ja: '同期が競合しています' },
        failed: { en: 'Sync failed', zh: '同步失败', ja: '同期に失敗しました' },
        incomplete: { en: 'Synced without some files', zh: '已同步，部分文件除外', ja: '一部のファイルを除いて同期済み' },
        localOnly: { en: 'Only on this device', zh: '仅在本机', ja: 'このデバイスのみ' },
        oversized: { en: 'No room in the cloud', zh: '云端空间不足', ja: 'クラウドに空きがありません' },
        pending: { en: 'Waiting to sync', zh: '等待同步', ja: '同期待ち' },
        synced: { en: 'Synced', zh: '已同步', ja: '同期済み' },
        syncing: { en: 'Syncing…', zh: '正在同步…', ja: '同期中…' },
      },
    },
    views: {
      searchPlaceholder: { en: 'Search assets', zh: '搜索资产', ja: 'アセットを検索' },
    },
    voices: {
      uploadFailed: { en: 'The recording could not be uploaded', zh: '音频上传失败', ja: '音声をアップロードできませんでした' },
    },
  },
} satisfies TextTree
