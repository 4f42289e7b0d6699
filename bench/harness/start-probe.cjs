/**
 * Loaded between devshell and a main script. Prints the main thread's processor time, in which Chromium's start and other
 * work on the machine have no part, from the main script to ready and from there to the first page of the workspace. The
 * third number is the moment of that navigation.
 */
if (process.type === 'browser') {
  const { app } = require('electron')
  const now = () => {
    const { user, system } = process.threadCpuUsage()
    return (user + system) / 1000
  }
  app.getLocale() // devshell's first answer takes 20 ms, and Electron's none
  const scriptAt = now()
  let readyAt
  app.whenReady().then(() => {
    readyAt = now()
  })
  app.on('browser-window-created', (_event, window) => {
    const { loadURL } = window
    window.loadURL = (url, ...rest) => {
      if (url.startsWith('https:'))
        process.stdout.write(`\nprobe ${readyAt - scriptAt} ${now() - readyAt} ${Date.now()}\n`)
      return loadURL(url, ...rest)
    }
  })
}
