/** A file that the user picks or drops here may be read and opened; a folder is only chosen and opened. */

sample.section('files', '本地文件', ({ element, row, button }) => {
  const [showPath, showSize] = [row('path', '文件（可拖到这里）'), row('size', '大小')]
  const showFolder = row('folder', '文件夹')
  const chooser = Object.assign(document.createElement('input'), { type: 'file', hidden: true })
  let path = ''
  let folder = ''

  // Picked and dropped files both come through here. The path is kept before the size is asked
  // for, so the open button has it even if that call fails.
  async function take(file) {
    path = external.GetLocalFilePath(file)
    showPath(path)
    const size = await external.GetLocalFileSize(path)
    // Only null leaves the size blank; an empty file shows as 0.
    showSize(size === null ? '' : `${size} 字节`)
  }

  element.append(chooser)
  chooser.onchange = () => take(chooser.files[0])
  // The browser offers an element as a drop target only when both events are cancelled.
  element.ondragenter = element.ondragover = event => event.preventDefault()
  element.ondrop = event => {
    // Without this the browser would handle the drop itself and could leave the page for the file.
    event.preventDefault()
    take(event.dataTransfer.files[0])
  }

  button('pick', '选择文件', () => chooser.click())
  button('open', '打开文件', () => external.OpenLocalFile(path))
  button('choose', '选择文件夹', async () => {
    // An answer without a path keeps the folder chosen before.
    folder = (await sample.command('ChooseDirectory')).path ?? folder
    showFolder(folder)
  })
  button('browse', '打开文件夹', () => sample.command('OpenDirectory', { path: folder }))
})
