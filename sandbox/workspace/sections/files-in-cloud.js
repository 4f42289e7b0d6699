/** Edits a file of the sample cloud task in a local copy, and makes the client's gateway calls for it. */

if (window.orvoDesktopCloudArtifactEdit)
  sample.section('cloud', '云端文件', ({ row, button }) => {
    const edits = window.orvoDesktopCloudArtifactEdit
    const showResult = row('result', '副本')
    const panel = sample.documentPanel(window.orvoDesktopOfficePreview, row('state', '状态'))
    /** `artifactId` is the file that the buttons work on. */
    const cloud = { artifactId: 1, resourceId: undefined, remoteVersion: undefined }
    // Only the open button sets this; `show` reuses it when the cloud's version is opened in place
    // of the local copy.
    let kind
    sample.cloud = cloud

    // Both outcomes resolve. A rejection of `askDevice` becomes `{ ok: false, error: { code } }`,
    // so of a failure only its code is passed on.
    edits.setRpcHandler((method, params) =>
      sample.askDevice(method, params, {}).then(
        result => ({ ok: true, result }),
        ({ code }) => ({ ok: false, error: { code } }),
      ),
    )

    button('open', '编辑', async () => {
      const target = { sessionId: 'sample-task', artifactId: cloud.artifactId }
      const { resourceId, fileName, restored } = await call('open', target)
      // The kind is the text after the last dot: "notes.v2.md" gives "markdown", "plan.docx" gives
      // "docx". A name without a dot comes out whole, and the case of the letters is kept.
      kind = fileName.split('.').at(-1).replace(/^md$/, 'markdown')
      await show(resourceId, restored ? '已恢复' : '已下载')
    })
    button('check', '检查', async () => {
      const { conflict, remoteChanged, remoteVersion, dirty } = await call('check')
      // `sync` and `useCloud` later send the version seen in this check. Before the first check it
      // is undefined, and then the overwrite button sends the same as a plain sync.
      cloud.remoteVersion = remoteVersion
      if (remoteChanged) showResult(conflict ? '有冲突' : '云端已更新')
      else showResult(dirty ? '未同步' : '已是最新')
    })
    button('sync', '同步', () => sync())
    button('overwrite', '覆盖云端', () => sync(cloud.remoteVersion))
    button('use', '使用云端版本', async () => {
      const { remoteVersion } = cloud
      const answer = await call('useCloud', { discardLocal: true, remoteVersion })
      if (answer.refreshed) await show(answer.resourceId, '已使用云端版本')
      else showResult('云端没有新版本')
    })
    button('close', '关闭', panel.close)
    button('switch', '切换任务', panel.switchAway)

    async function sync(confirmedVersion) {
      // A copy that is still dirty after a successful sync is reported as having further edits,
      // not as a failure.
      const { dirty } = await call('sync', { confirmedVersion })
      showResult(dirty ? '已同步，另有新修改' : '已同步')
    }

    async function show(resourceId, result) {
      // Stored before the panel opens, so the other buttons work on the new copy even when
      // `panel.open` throws.
      cloud.resourceId = resourceId
      await panel.open(resourceId, kind)
      showResult(result)
    }

    async function call(method, input) {
      showResult('')
      // Each call carries the current `resourceId`, undefined until the first `show`; fields of
      // `input` win over it.
      const answer = await edits[method]({ resourceId: cloud.resourceId, ...input })
      if (!answer.succ) throw new Error(answer.error.code)
      return answer
    }
  })
